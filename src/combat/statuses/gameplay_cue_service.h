#pragma once

#include <optional>
#include <vector>

#include "combat/ability_system/cues/cue_request.h"
#include "combat/ability_system/values/service_set.h"

namespace game {

class GameplayCueCatalog;
class GameplayEntityMap;

// The session's cues. Only that of a new freeze shows anything: it stops the effects of the enemy's weapon.
class GameplayCueService final : public IGameplayCueService {
public:
    explicit GameplayCueService(const GameplayCueCatalog& cues);

    void Attach(GameplayEntityMap* entityMap) { entityMap_ = entityMap; }

    void Execute(const GameplayCueRequest& request) override;
    std::int32_t Start(const GameplayCueRequest& request) override;
    void Update(std::int32_t serviceHandle, const GameplayCueRequest& request) override;
    void Stop(std::int32_t serviceHandle, const GameplayCueRequest& request) override;

private:
    bool IsLive(std::int32_t handle) const;

    GameplayCueId frozenAdded_;
    // By handle.
    std::vector<std::optional<GameplayCueRequest>> activeCues_;
    std::vector<std::int32_t> freeHandles_;
    GameplayEntityMap* entityMap_ = nullptr;
};

}  // namespace game

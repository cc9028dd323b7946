#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "combat/statuses/status_session.h"
#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/ordered_map.h"

namespace game {

struct TowerTagConfiguration;
struct TrapTowerConfiguration;

// Mines and spikes: towers that strike when an enemy steps on them, and pay for it with their health.
class TrapRuntimeService {
public:
    explicit TrapRuntimeService(const StatusSession& session) : session_(session) {}

    static bool IsMine(std::string_view contentId);

    // False for a tower that is no trap. A trap that was running goes on with the new numbers.
    bool Register(TowerBase* tower, const TrapTowerConfiguration& configuration);
    // The strength of its tag effect stays unless it is to be forgotten.
    void Remove(std::int32_t objectId, bool forgetReusableState);
    bool Contains(std::int32_t objectId) const { return states_.Contains(objectId); }
    // A trap lies in wait while its tower's passive ability runs.
    void Activate(EntityHandle entity);
    void Deactivate(EntityHandle entity);
    // A trap that fails is logged once, and holds up no other.
    void Tick(float deltaSeconds);
    // Some mines go off with their death.
    void NotifyTowerDying(TowerBase* tower);
    void Dispose();

    // These two answer false for a tower whose tag effect is not that of a trap.
    bool ConfigureTag(TowerBase* tower, const TowerTagConfiguration& configuration,
                      std::vector<EItemTag>& affectedTags);
    bool TryGetTagEffectState(const TowerBase* tower, std::int32_t applyIndex, std::int32_t& state) const;
    std::optional<float> TryGetTagMagnitude(std::int32_t objectId) const;

private:
    class TrapState;
    // Shared, so that a trap which dies of its own strike outlives that call.
    using StatePtr = std::shared_ptr<TrapState>;

    StatePtr Find(std::int32_t objectId) const;
    void CopyStates(std::vector<StatePtr>& into) const;

    const StatusSession& session_;
    OrderedMap<std::int32_t, StatePtr> states_;
    std::unordered_map<std::int32_t, float> tagMagnitudes_;
    std::vector<StatePtr> ticked_;
    bool disposed_ = false;
};

}  // namespace game

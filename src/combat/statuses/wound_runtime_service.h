#pragma once

#include <cstdint>
#include <memory>

#include "combat/statuses/pooled_map.h"
#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
class GameplayStatusHostService;
class TowerBase;
struct StatusSession;
struct WoundStatusContent;

// How the game wounds enemies and reads their wounds.
class WoundRuntimeService {
public:
    WoundRuntimeService(const StatusSession& session, const GameplayStatusHostService& statusHost)
        : session_(session), statusHost_(statusHost) {}
    void Initialize(std::shared_ptr<const WoundStatusContent> content) { content_ = std::move(content); }
    void Dispose();
    bool IsActive() const;

    // A negative delta heals. True says that the service is live; `applied` that the stacks have changed.
    bool TryApplyWound(EnemyBase* target, TowerBase* sourceTower, SceneObject* sourceObject,
                       std::int32_t stackDelta, bool& applied);
    // A dead enemy keeps the stacks that it died with, for whatever happens on its death.
    std::int32_t GetWoundStack(const EnemyBase* enemy) const;
    bool HasStoneSkin(const EnemyBase* enemy) const;

    void CaptureDeathWoundStack(const EnemyBase* enemy);
    void ClearDeathWoundStack(std::int32_t objectId) { deathWoundStacks_.erase(objectId); }

private:
    std::int32_t GetLiveWoundStack(const EnemyBase& enemy) const;

    const StatusSession& session_;
    const GameplayStatusHostService& statusHost_;
    std::shared_ptr<const WoundStatusContent> content_;
    // By the object's id.
    PooledMap<std::int32_t, std::int32_t> deathWoundStacks_;
};

struct WoundDamageRules {
    // What so many wounds add to a direct hit on this enemy.
    static std::int32_t BonusDamage(const EnemyBase& enemy, std::int32_t stacks);
};

}  // namespace game

#pragma once

#include <vector>

#include "combat/statuses/pooled_map.h"
#include "core/prelude.h"
#include "engine/base/function_ref.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
class TowerBase;
struct BulletInfo;
struct ProjectileHitRuleSpec;
struct StatusSession;

// The fog that one tower will release when one enemy dies.
struct FrozenFogKillWatcher {
    Ref<SceneObject> SourceObject;
    Ref<TowerBase> SourceTower;
    float Radius = 0;
    float Duration = 0;
    std::int32_t Damage = 0;
};

// It freezes all around it, hurts like an explosion and is gone.
void ReleaseFrozenFog(Vector3 position, const FrozenFogKillWatcher& fog, const BulletInfo& info);

// Remembers which enemies were hit by shots that release a freezing fog on their death.
class FrozenFogRuntimeService {
public:
    explicit FrozenFogRuntimeService(const StatusSession& session) : session_(session) {}
    void Dispose();
    bool IsActive() const;

    // Only a tower's first hit counts.
    void Register(EnemyBase* enemy, const ProjectileHitRuleSpec& rule);
    // A fog is released when its own tower has killed the enemy, or when the killer or the tower is unknown.
    void ConsumeForKill(const EnemyBase* enemy, const SceneObject* killingSourceObject,
                        FunctionRef<void(const FrozenFogKillWatcher&)> spawn);
    // The object may be an enemy or a tower.
    void ReleaseEntity(std::int32_t objectId);

    std::int32_t PendingTargetCount() const { return static_cast<std::int32_t>(killTargets_.size()); }
    std::int32_t PendingWatcherCount() const;

private:
    const StatusSession& session_;
    // By the id of the enemy's object.
    PooledMap<std::int32_t, std::pmr::vector<FrozenFogKillWatcher>> killTargets_;
    bool disposed_ = false;
};

}  // namespace game

#pragma once

#include <memory>

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/frozen_status_snapshot.h"

namespace game {

class EnemyBase;
class GameplayStatusHostService;
class TowerBase;
struct FrozenStatusContent;
struct StatusSession;

// The one way in which the game freezes an enemy. A negative duration never ends. The result says that the
// call could be made; `applied` says whether the freeze took.
class FrozenEffectService {
public:
    FrozenEffectService(const StatusSession& session, std::shared_ptr<const FrozenStatusContent> content,
                        const GameplayStatusHostService& statusHost);
    void Dispose() { disposed_ = true; }

    bool TryApply(EnemyBase* target, TowerBase* sourceTower, SceneObject* sourceObject, float duration,
                  float massFactor, bool accumulateDuration, bool& applied,
                  GameplayEffectSpecFlags flags = GameplayEffectSpecFlags::None);
    // For a duration that has been through FreezingService::ResolveIncomingFrozenDuration.
    bool TryApplyResolved(EnemyBase* target, TowerBase* sourceTower, SceneObject* sourceObject,
                          float duration, float massFactor, bool accumulateDuration, bool& applied,
                          GameplayEffectSpecFlags flags = GameplayEffectSpecFlags::None);
    bool TryRefresh(EnemyBase* target, TowerBase* sourceTower, SceneObject* sourceObject, float duration,
                    float massFactor, bool& applied);
    bool TryGetSnapshot(const EnemyBase* target, FrozenStatusSnapshot& snapshot) const;

private:
    const StatusSession& session_;
    std::shared_ptr<const FrozenStatusContent> content_;
    const GameplayStatusHostService& statusHost_;
    bool disposed_ = false;
};

}  // namespace game

#pragma once

#include "combat/statuses/status_session.h"
#include "engine/base/ordered_map.h"
#include "field/bullets/laser_projectile_effects.h"

#include <functional>
#include <unordered_map>

namespace game {

class EnemyBase;
class LaserTowerBinding;

// Runs the laser towers of one combat session: a tower whose passive ability is live fires beams in place of
// its bullets.
class LaserTowerRuntimeService : public Receiver {
public:
    LaserTowerRuntimeService(const StatusSession& session,
                             std::function<bool(EntityHandle)> hasLivePassiveAbility);

    void InitializeLaserTowerGameplay();
    void Dispose();

    bool HasConfig(EntityHandle entity) const { return laserTowerConfigs_.contains(entity); }
    void SetLaserTowerPassiveConfig(EntityHandle entity, const LaserTowerConfiguration& config);
    void RemoveLaserTowerPassiveConfig(EntityHandle entity);
    void ActivateLaserTowerMechanic(EntityHandle entity);
    void DeactivateLaserTowerMechanic(EntityHandle entity);
    void OnLaserTowerEntityReleased(std::int32_t objectId, bool forget);

    // These do nothing, or give 0, for a tower that isn't a laser.
    bool HasActiveBinding(const SceneObject* towerObject) const;
    std::int32_t GetBounceCount(const SceneObject* towerObject) const;
    std::int32_t GetPoisonStack(const SceneObject* towerObject) const;
    std::int32_t GetLaserTowerExtraShotBonus(const TowerBase* tower) const;
    float GetLaserTowerCoinAttackPercent(const TowerBase* tower) const;
    std::int32_t GetLaserTowerArmorBounceBonus(const TowerBase* tower) const;
    void SetLaserTowerTagMagnitudes(TowerBase* tower, float primary, float secondary);
    void PrepareLaserTowerForReload(TowerBase* tower);
    void NotifyLaserTowerRestored(TowerBase* tower);
    void RefreshLaserTowerAdjacentRecipients(TowerBase* tower);

private:
    friend class LaserTowerBinding;
    using BindingPtr = std::shared_ptr<LaserTowerBinding>;

    bool IsSessionCurrent() const { return assets_ && session_.isActive(); }
    BindingPtr FindBinding(const SceneObject* towerObject) const;
    BindingPtr FindBinding(const TowerBase* tower) const;
    void DisposeBinding(std::int32_t objectId);
    // A listener may add or remove lasers.
    void ForEachLiveBinding(FunctionRef<void(LaserTowerBinding&)> visit) const;
    void DispatchLaserTowerEnemyKilled(EnemyBase* enemy, std::int32_t sourceEntityId);
    void DispatchLaserTowerCoinChanged(std::int32_t coins);

    const StatusSession& session_;
    std::function<bool(EntityHandle)> hasLivePassiveAbility_;
    LaserProjectileEffect::Pool laserEffectPool_;
    std::shared_ptr<SessionScreenBoundsCache> laserBoundsCache_;
    std::shared_ptr<const LaserTowerAssets> assets_;  // Null outside the session.
    std::unordered_map<EntityHandle, LaserTowerConfiguration> laserTowerConfigs_;
    OrderedMap<std::int32_t, BindingPtr> laserTowerBindings_;  // By the id of the tower's object.
};

}  // namespace game

#pragma once

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "field/bullets/bullet_info.h"
#include "field/bullets/laser_projectile_effects.h"
#include "field/entities/attack_solver.h"

namespace game {

class FieldItem;
class LaserTowerRuntimeService;

// One laser tower's attack, and what its kind gains from coins, mana, armor and kills. Only the attack for
// coins is stored; the rest is read anew for every volley.
class LaserTowerBinding final : public IAttackSolver, public std::enable_shared_from_this<LaserTowerBinding> {
public:
    static constexpr std::string_view AttackOverrideId = "Combat.LaserTower.Attack";

    LaserTowerBinding(LaserTowerRuntimeService& service, TowerBase& tower, EntityHandle entity);

    EntityHandle Entity() const { return entity_; }
    // Becomes the tower's attack, with no tag magnitudes.
    void Reconfigure(const LaserTowerConfiguration& config);
    // Afterwards it does nothing.
    void Dispose();

    void ExecuteAttack() override { FireLaserVolley(); }
    void SetTagMagnitudes(float primary, float secondary);
    void HandleEnemyKilled(std::int32_t sourceEntityId);
    void RefreshAdjacentRecipients();
    void RefreshCoinAttackBonus();
    void RemoveCoinAttackSource();

    std::int32_t ResolveBounceCount() const;
    std::int32_t ResolveArmorBounceBonus() const;
    std::int32_t ResolveExtraShotBonus() const;
    std::int32_t ResolvePoisonStack() const;
    float ResolveCoinAttackPercent() const;

private:
    // The magnitude for a tower of one of these kinds, else 0.
    float PrimaryFor(std::initializer_list<LaserTowerKind> kinds) const;
    float SecondaryFor(std::initializer_list<LaserTowerKind> kinds) const;
    std::int32_t ResolveExternalBounceCount() const;
    float ResolvePreserveBounceChancePercent() const;
    float ResolveBounceExplosionDamageBonusPercent() const;
    float ResolveLavaSpawnChancePercent() const;
    void FireLaserVolley();
    void FireSingleLaser(Vector3 origin, Vector2 direction, SceneObject* target);
    std::shared_ptr<LaserProjectileEffect> RentEffect(std::int32_t bounces) const;

    LaserTowerRuntimeService& service_;
    Ref<TowerBase> tower_;  // Null once disposed.
    EntityHandle entity_;
    std::shared_ptr<AttributeContributionService> contributions_;
    LaserTowerConfiguration config_;
    Ref<SceneObject> trailVisual_;
    float primaryTagMagnitude_ = 0, secondaryTagMagnitude_ = 0;
    BulletInfo reusableBulletInfo_;
    std::vector<Ref<FieldItem>> adjacentRecipients_;
    AttributeContributionHandle coinAttackContribution_;
};

}  // namespace game

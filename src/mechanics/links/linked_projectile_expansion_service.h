/*
 * Declares the service that puts a tower's contributions into the effects, hit rules and spawn
 * modifiers of a shot, through writers that the caller passes in. Separate calls serve an
 * explosion when it resolves and hand their bonuses back through reference parameters.
 */
#pragma once

#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "mechanics/links/linked_projectile_contribution.h"

#include <span>

namespace game {

class CombatHostServices;
class GameplayEntityMap;

// Turns a tower's own rules, and what is linked to it, into the hit rules, statuses and effects of its shots.
class LinkedProjectileExpansionService {
public:
    LinkedProjectileExpansionService(const CombatHostServices& services, GameplayEntityMap& entityMap)
        : services_(services), entityMap_(entityMap) {}

    void PreloadResources(const LinkedProjectileRuleSet& rules);
    // The effects pointer itself is passed by reference, so the call can change which writer the
    // caller holds; read it again afterwards.
    void AppendProviders(EntityHandle target, ProjectileEffectSpecWriter*& effects,
                         ProjectileHitRuleWriter& rules, ProjectileSpawnModifierWriter& modifiers);
    void AppendLinkedExplosionRule(ProjectileHitRuleWriter& rules, TowerBase* tower,
                                   std::int32_t projectileDamage,
                                   const LinkedProjectileContribution& contribution);

    // ---- asked when an explosion resolves
    void AccumulateExplosionRadiusBonuses(TowerBase* tower, const BulletInfo* info, float& flatBonus,
                                          float& percentBonus);
    void AccumulateExplosionDamageBonuses(TowerBase* tower, float& percentBonus);
    bool TryRollExplosionCritical(TowerBase* tower, const BulletInfo* info, float& criticalMultiplier);

private:
    class Shot;

    std::span<const LinkedProjectileContribution> ProvidersOf(const TowerBase* tower) const;

    // Held by reference and not owned, so both objects must outlive this service.
    const CombatHostServices& services_;
    GameplayEntityMap& entityMap_;
};

}  // namespace game

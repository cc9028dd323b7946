#pragma once

#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "mechanics/links/linked_projectile_contribution.h"

namespace game {

class CombatHostServices;
class GameplayEntityMap;

// Turns what is linked to a tower into the rules, statuses and effects of its shots.
class LinkedProjectileExpansionService {
public:
    LinkedProjectileExpansionService(const CombatHostServices&, GameplayEntityMap&) {}

    // UNBUILT: must load the templates that the rules spawn.
    void PreloadResources(const LinkedProjectileRuleSet&) {}
    // UNBUILT: must append every contribution that is registered for the tower.
    void AppendProviders(EntityHandle /*target*/, ProjectileEffectSpecWriter*&, ProjectileHitRuleWriter&,
                         ProjectileSpawnModifierWriter&) {}
    // UNBUILT: must add the explosion rule of the contribution's kind.
    void AppendLinkedExplosionRule(ProjectileHitRuleWriter&, TowerBase*, std::int32_t /*projectileDamage*/,
                                   const LinkedProjectileContribution&) {}
    // UNBUILT: must add the radius bonuses of the tower's links.
    void AccumulateExplosionRadiusBonuses(TowerBase*, const BulletInfo*, float& /*flatBonus*/,
                                          float& /*percentBonus*/) {}
    // UNBUILT: must add the damage bonuses of the tower's links.
    void AccumulateExplosionDamageBonuses(TowerBase*, float& /*percentBonus*/) {}
    // UNBUILT: must roll when a link lets the tower's explosions be critical.
    bool TryRollExplosionCritical(TowerBase*, const BulletInfo*, float& /*criticalMultiplier*/) {
        return false;
    }
};

}  // namespace game

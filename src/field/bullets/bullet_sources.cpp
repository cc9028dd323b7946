/*
 * Settles who is credited for what a bullet causes, and visits the enemies around a point. The
 * tower is asked first and the bullet's own record is the fallback, so a bullet without a tower
 * still gets an answer. PlaceSeedFor passes these answers on to the seed manager.
 */
#include "field/bullets/bullet_sources.h"

#include "engine/base/scratch_list.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "seeds/seed_manager.h"

namespace game {

// The result refers into the tower's data or the bullet, so copy it if it must outlive them.
const std::string& SourceIdOf(const BulletRuntime& bullet, const TowerBase* tower) {
    return tower && tower->Data() ? tower->Data()->ID : bullet.Refs.SourceID;
}

std::int32_t SourceEntityIdOf(const TowerBase* tower) {
    return tower && tower->Persistence() ? tower->Persistence()->EntityID() : 0;
}

std::int32_t SeedDamageOf(const BulletRuntime& bullet, const TowerBase* tower) {
    if (tower && tower->UnitState())
        return ProjectileRuleMath::RoundToAmount(tower->ReadPropertyValue(EUnitProperty::Atk));
    // A negative damage counts as 0.
    return std::max(0, bullet.Combat.Damage);
}

bool PlaceSeedFor(const BulletRuntime& bullet, TowerBase* tower, std::int32_t baseDamage, Vector3 position) {
    SeedManager* seeds = SeedManager::TryGetExisting();
    return seeds && seeds
                        ->PlaceSeed(position, false, baseDamage, SourceIdOf(bullet, tower), tower,
                                    SourceEntityIdOf(tower))
                        .IsValid();
}

void ForEachEnemyInCircle(BulletWorld& world, Vector2 center, float radius, LayerMask layers,
                          FunctionRef<void(EnemyBase&)> visit) {
    const ScratchList<Ref<LightCollider2D>> colliders;
    const ScratchList<EnemyBase*> handled;
    if (!world.OverlapCircle(center, radius, layers, *colliders)) return;
    for (const Ref<LightCollider2D>& collider : colliders) {
        EnemyBase* enemy = collider ? collider->Object().TryGetAbove<EnemyBase>() : nullptr;
        // The list stays sorted by address, so a binary search finds enemies met before. One with
        // three colliders is visited at the first and skipped at the other two.
        const auto place = std::ranges::lower_bound(*handled, enemy);
        if (!enemy || (place != handled.end() && *place == enemy)) continue;
        handled->insert(place, enemy);
        visit(*enemy);
    }
}

}  // namespace game

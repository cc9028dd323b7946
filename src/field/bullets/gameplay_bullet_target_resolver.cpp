/*
 * Judges by the sides of units what a bullet may collide with, chase and hurt. A collider becomes
 * a resolved target by climbing to the nearest damageable object, and that record is then checked
 * against the bullet's side, its source and its ignore set. The class keeps no state of its own:
 * whom a bullet must spare is remembered in that bullet's ignore set, under the same instance ids
 * that a resolved target carries.
 */
#include "field/bullets/gameplay_bullet_target_resolver.h"

#include "catalog/black_board/game_black_board.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "run/waves/spawn_manager.h"

namespace game {
namespace {

// Null entries, inactive objects and dead units don't count, so a list of nothing else gives
// false, as an empty one does.
template <class Unit>
bool HasAlive(const std::vector<Ref<Unit>>& units) {
    return std::ranges::any_of(units, [](const Ref<Unit>& unit) {
        return unit && unit->Object().IsActiveSelf() && !unit->IsDead();
    });
}

bool HasAliveBasement() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const SceneObject* base = board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr;
    return base && base->IsActiveSelf();
}

// The nearest object, from this one upwards, that can be damaged.
SceneObject* FindDamageableObject(SceneObject* object) {
    while (object && !object->TryGet<IDamageable>()) object = object->Parent();
    return object;
}

}  // namespace

bool GameplayBulletTargetResolver::IsAliveObject(const SceneObject* targetObject) const {
    return targetObject && !targetObject->IsDestroyed() && targetObject->IsActiveSelf();
}

bool GameplayBulletTargetResolver::HasPotentialTarget(const BulletRuntime& bullet) const {
    SpawnManager* units = SpawnManager::TryGetExisting();
    // Without a spawn manager there are no lists to search, so a target is taken to be possible.
    if (!units) return true;
    if (bullet.Refs.StandPoint == UnitStandPoint::Monster)
        return HasAlive(units->TowerList()) || HasAlive(units->GeneList()) || HasAliveBasement();
    return bullet.Refs.StandPoint != UnitStandPoint::Gun || HasAlive(units->EnemyList());
}

// The shots of towers and of the princess also meet grid units, for the lenses and plates among them.
LayerMask GameplayBulletTargetResolver::ResolveCollisionMask(UnitStandPoint standPoint) const {
    switch (standPoint) {
        case UnitStandPoint::Player: return {Layers::kEnemy, Layers::kObstacle, Layers::kGridUnit};
        case UnitStandPoint::Monster: return {Layers::kGridUnit, Layers::kBase};
        case UnitStandPoint::Gun: return {Layers::kEnemy, Layers::kGridUnit};
        case UnitStandPoint::none:
        case UnitStandPoint::Obstacle: break;
    }
    return {Layers::kDefault};
}

LayerMask GameplayBulletTargetResolver::ResolveRetargetMask(UnitStandPoint standPoint) const {
    return IUnit::GetIUnitOppositeLayer(standPoint);
}

bool GameplayBulletTargetResolver::TryResolveTarget(LightCollider2D* collider, BulletResolvedTarget& target) {
    SceneObject* object = collider ? FindDamageableObject(&collider->Object()) : nullptr;
    IUnit* unit = object ? object->TryGet<IUnit>() : nullptr;
    // On failure the caller's record is emptied too, so nothing of an earlier target stays in it.
    // The climb stops at the first damageable object: if that one has no IUnit, its parents aren't
    // tried.
    target = unit ? BulletResolvedTarget{object, unit, object->TryGet<IDamageable>(), object->InstanceId()}
                  : BulletResolvedTarget{};
    return unit != nullptr;
}

bool GameplayBulletTargetResolver::CanDamageTarget(const BulletRuntime& bullet,
                                                   const BulletResolvedTarget& target) const {
    if (!IsAliveObject(target.HitObject) || !target.TargetUnit) return false;
    const UnitStandPoint side = bullet.Refs.StandPoint;
    // A monster's bullet may hurt an obstacle whatever the check of opposite sides says, but only
    // the one it was aimed at.
    const bool isObstacleAimedAt = side == UnitStandPoint::Monster &&
                                   target.TargetUnit->StandPoint() == UnitStandPoint::Obstacle &&
                                   bullet.Refs.TargetObject == target.HitObject;
    return (isObstacleAimedAt || target.TargetUnit->CheckOppositeStandPoint(side)) &&
           bullet.Refs.SourceObject != target.HitObject &&
           !DetectTargetCompBase::IsGhosted(target.HitObject) &&
           !bullet.IgnoreTargetIdSet.Contains(target.EntityId);
}

void GameplayBulletTargetResolver::AddIgnoreTarget(BulletRuntime& bullet, SceneObject* targetObject) const {
    if (!targetObject) return;
    bullet.IgnoreTargetIdSet.Add(targetObject->InstanceId());
    // CanDamageTarget looks up the id of the damageable object, while the object given here may be
    // a child of it. With the child's id alone the unit could be hurt again.
    if (const SceneObject* unit = FindDamageableObject(targetObject))
        bullet.IgnoreTargetIdSet.Add(unit->InstanceId());
}

}  // namespace game

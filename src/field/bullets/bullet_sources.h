#pragma once

#include "engine/base/function_ref.h"
#include "field/bullets/bullet_runtime.h"

// What the rules and effects of bullets ask again and again: who is credited, and who stands around.

namespace game {

class EnemyBase;

// The tower's content id, else the id that the bullet carries.
const std::string& SourceIdOf(const BulletRuntime& bullet, const TowerBase* tower);
// 0 without a tower.
std::int32_t SourceEntityIdOf(const TowerBase* tower);
// The tower's attack as it is now, else the bullet's damage.
std::int32_t SeedDamageOf(const BulletRuntime& bullet, const TowerBase* tower);
// An ordinary seed. False when none was placed, as without a seed world.
bool PlaceSeedFor(const BulletRuntime& bullet, TowerBase* tower, std::int32_t baseDamage, Vector3 position);

// Each enemy once, however many colliders it has.
void ForEachEnemyInCircle(BulletWorld& world, Vector2 center, float radius, LayerMask layers,
                          FunctionRef<void(EnemyBase&)> visit);

}  // namespace game

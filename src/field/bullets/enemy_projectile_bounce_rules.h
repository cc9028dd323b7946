#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

namespace game {

class BulletRuntime;
struct DamageInfo;

// For the enemies whose traits turn shots away.
struct EnemyProjectileBounceRules {
    // Both give how many bounces the bullet's effects had left to give.
    static std::int32_t ConsumeSourceBounceBudget(const DamageInfo& damageInfo, std::int32_t requestedCount);
    static std::int32_t ConsumeRuntimeBounceBudget(BulletRuntime& bullet, std::int32_t requestedCount);
    static void ReduceSourceBulletDamage(const DamageInfo& damageInfo, float reductionFraction);
    // False for a bullet that has no bounce left.
    static bool TryReflectRuntime(BulletRuntime& bullet, Vector2 hitPosition, Vector2 reflectedDirection);
    static void ApplyGenericRuntimeReflection(BulletRuntime& bullet, Vector2 hitPosition,
                                              Vector2 reflectedDirection);
    static float GetRuntimeCollisionRadius(const BulletRuntime* bullet);
};

}  // namespace game

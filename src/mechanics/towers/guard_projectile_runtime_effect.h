#pragma once

#include "field/bullets/bullet_runtime_effect.h"

namespace game {

class EnemyBase;

// What a marking guard's shot carries.
class GuardProjectileRuntimeEffect : public IBulletRuntimeEffect {
public:
    // UNBUILT: must apply the guard's mark through the projectile runtime.
    void BeforeDamage(EnemyBase*, DamageInfo&) {}
};

}  // namespace game

#pragma once

#include "combat/ability_system/definitions/projectile_effects.h"
#include "engine/base/vector.h"

namespace game {

struct GameplayProjectileHit {
    ProjectileHandle projectile;
    EntityHandle target;
    engine::Vector2 position;
};

struct GameplayProjectileSpawnRequest {
    InternedText contentId;  // this and the ability are for the caller
    AbilityHandle ability;
    ProjectileId projectileId;
    EntityHandle source;  // must live
    EntityHandle target;  // may be nobody
    engine::Vector2 position;
    engine::Vector2 direction;
    float speed = 0;  // world units a second
    float baseDamage = 0;
    float criticalChance = 0;
    float criticalMultiplier = 0;  // 0 or less means 1
    std::int32_t damageTypeId = 0;
    std::int32_t penetration = 0;
    // Copied when the projectile is spawned.
    ProjectileEffectSpecBuffer hitEffects;
};

}  // namespace game

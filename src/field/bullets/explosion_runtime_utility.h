#pragma once

#include <cstdint>

namespace game {

class TowerBase;
struct BulletInfo;

struct ExplosionDamageResult {
    std::int32_t Damage = 0;
    bool IsCritical = false;
};

struct ExplosionDamageRuntimeUtility {
    // UNBUILT: must add the tower's and the skills' bonuses, and roll for a critical hit.
    static ExplosionDamageResult ResolveFinalDamageResult(std::int32_t baseDamage, TowerBase*,
                                                          const BulletInfo*) {
        return {baseDamage};
    }
};

struct ExplosionRadiusRuntimeUtility {
    // UNBUILT: must add the tower's and the skills' bonuses, up to the maximum.
    static float ResolveFinalRadius(float baseRadius, TowerBase*, const BulletInfo*, float /*maximum*/) {
        return baseRadius;
    }
};

}  // namespace game

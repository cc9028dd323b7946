#pragma once

#include "field/bullets/bullet_info.h"

namespace game {

// The skill that strengthens the explosions of towers beside explosive units.
class Skill_RocketModel {
public:
    // UNBUILT: raises the damage by the skill's bonus when the source tower has an explosive neighbour.
    static std::int32_t GetModifiedExplosionDamage(std::int32_t damage, const BulletInfo*,
                                                   SceneObject* /*source*/) {
        return damage;
    }
};

}  // namespace game

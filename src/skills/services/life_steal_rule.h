#pragma once

#include "field/bullets/projectile_hit_rule.h"

namespace game {

// The rule by which the shots of a tower heal it, as skills and food give it.
inline ProjectileHitRuleSpec MakeSkillLifeStealRule(Ref<TowerBase> tower, std::int32_t stacks) {
    return {.Type = ProjectileHitRuleType::LifeSteal,
            .Chance = 15,
            .Factor = 1,
            .Amount = stacks,
            .SourceTower = std::move(tower)};
}

}  // namespace game

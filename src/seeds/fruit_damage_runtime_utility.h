#pragma once

#include "core/prelude.h"

namespace game {

class TowerBase;

struct FruitDamageRuntimeUtility {
    // UNBUILT: must give the multiplier 1 and the sum of the tower's bonuses to fruit damage.
    static void ResolveFruitBonuses(const TowerBase*, float& /*fruitMultiplier*/,
                                    float& /*damageBonusPercent*/) {}
};

}  // namespace game

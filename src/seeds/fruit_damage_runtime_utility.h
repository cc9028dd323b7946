#pragma once

#include "core/prelude.h"

namespace game {

class TowerBase;

// What a tower's items and the run's skills add to the fruits that it makes.
struct FruitDamageRuntimeUtility {
    static float ResolveTotalFruitDamageBonusPercent(const TowerBase* sourceTower);
    static void ResolveFruitBonuses(const TowerBase* sourceTower, std::int32_t& fruitMultiplier,
                                    float& damageBonusPercent);
    static float CombineFruitDamageBonusPercent(float geneBonusPercent, float redAppleFraction);
};

}  // namespace game

#pragma once

#include <cstdint>

namespace game {

// Chooses a floating text's colour, size and lifetime, and which texts it is drawn over.
enum class EFloatingTextType : std::int32_t {
    EnemyNormalHurt,
    EnemyNormalCriHurt,
    EnemyFireHurt,
    EnemyPoisonHurt,
    EnemyIceHurt,
    EnemyExcetuted,
    TowerHurt,
    ObstacleHurt,
    UnitRecovery,
    StatBuffChanged,
    StatDebuffChanged,
    ManaGain,
    EnemyManaHurt,
};

}  // namespace game

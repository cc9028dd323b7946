#pragma once

#include <string_view>

namespace game {

class EnemyBase;

// What an enemy's trait means to other rules. Without an enemy or a session the answer is false or 0.
class EnemyTraitQueries {
public:
    static bool HasTrait(const EnemyBase* enemy, std::string_view id);
    static bool IsShapeShiftImmune(const EnemyBase* enemy);
    static float GetRefractionRadius(const EnemyBase* enemy);
    static float GetPhantomLifetimeReduction(const EnemyBase* enemy);
};

}  // namespace game

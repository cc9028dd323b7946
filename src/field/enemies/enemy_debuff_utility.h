#pragma once

namespace game {

class EnemyBase;

// Which debuffs an enemy takes.
class EnemyDebuffUtility {
public:
    static bool CanApplySheepTransform(EnemyBase* enemy, bool rollDifficultyResistance);
};

}  // namespace game

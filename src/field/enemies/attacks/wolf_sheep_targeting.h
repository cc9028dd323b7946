#pragma once

#include <string_view>

namespace game {

class EnemyBase;

// Wolves forget the dragon while a sheep is near.
class WolfSheepTargeting {
public:
    static constexpr std::string_view WolfEnemyID = "Wolf";
    static constexpr float SheepPriorityRange = 3;
    static constexpr float TargetBodyRadiusPadding = 0.5f;

    // Both give null for an enemy that is no wolf.
    static EnemyBase* TryFindPrioritySheep(const EnemyBase* wolf) {
        return TryFindNearestSheep(wolf, SheepPriorityRange);
    }
    static EnemyBase* TryFindNearestSheep(const EnemyBase* wolf, float range);
    static bool IsWolf(const EnemyBase* enemy);
    static bool IsValidSheepTarget(const EnemyBase* wolf, const EnemyBase* candidate);
    static bool IsInBiteRange(const EnemyBase* wolf, const EnemyBase* sheep);
};

}  // namespace game

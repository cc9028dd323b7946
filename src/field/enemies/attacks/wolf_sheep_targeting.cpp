#include "field/enemies/attacks/wolf_sheep_targeting.h"

#include "engine/base/scratch_list.h"
#include "field/enemies/enemy_base.h"
#include "mechanics/towers/sheep_identity.h"
#include "run/waves/spawn_manager.h"

namespace game {
namespace {

float DistanceBetween(const EnemyBase& a, const EnemyBase& b) {
    return Distance(a.Transform().Position(), b.Transform().Position());
}

}  // namespace

bool WolfSheepTargeting::IsWolf(const EnemyBase* enemy) {
    return EnemyBase::IsAliveOnField(enemy) && enemy->Data() && enemy->Data()->ID == WolfEnemyID;
}

bool WolfSheepTargeting::IsValidSheepTarget(const EnemyBase* wolf, const EnemyBase* candidate) {
    return candidate != wolf && EnemyBase::IsAliveOnField(candidate) &&
           SheepIdentity::IsActualSheep(candidate);
}

EnemyBase* WolfSheepTargeting::TryFindNearestSheep(const EnemyBase* wolf, float range) {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner || !IsWolf(wolf)) return nullptr;
    ScratchList<EnemyBase*> neighbours;
    spawner->GetEnemiesInRange(wolf->StandPoint(), wolf->Transform().Position(), range, *neighbours);
    EnemyBase* nearest = nullptr;
    for (EnemyBase* candidate : neighbours)
        if (IsValidSheepTarget(wolf, candidate) &&
            (!nearest || DistanceBetween(*wolf, *candidate) < DistanceBetween(*wolf, *nearest)))
            nearest = candidate;
    return nearest;
}

bool WolfSheepTargeting::IsInBiteRange(const EnemyBase* wolf, const EnemyBase* sheep) {
    return IsValidSheepTarget(wolf, sheep) && IsWolf(wolf) &&
           DistanceBetween(*wolf, *sheep) <=
               std::max(0.0f, wolf->Data()->MeleeAttackRange) + TargetBodyRadiusPadding;
}

}  // namespace game

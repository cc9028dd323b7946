#pragma once

#include "engine/scene/routine.h"
#include "field/enemies/attacks/enemy_attack_strategy.h"

namespace game {

class GridTile;

// Pulses a status onto the enemy and its allies nearby. It never stops the enemy.
class AuraAttackStrategy : public EnemyAttackStrategy {
public:
    // Each aura pulses on one fixed tick in so many, and they take turns.
    static constexpr std::int32_t AuraUpdateBucketCount = 4;

    EnemyAttackType AttackType() const override { return EnemyAttackType::Aura; }
    bool RequiresDetector() const override { return false; }
    bool BlocksMovement() const override { return false; }
    void Init(EnemyBase& owner, EnemyAttackController& controller, DetectTargetCompBase* detector) override;
    void ResetRuntimeState() override;

protected:
    void HandleAttackLogic() override;

private:
    void ApplyAuraEffect();
    void ApplyEffectTo(EnemyBase& target) const;

    std::int32_t auraBucketIndex_ = 0;
};

// Calls waves of enemies round the caster. They need not be killed to clear the round.
class SummonAttackStrategy : public EnemyAttackStrategy {
public:
    EnemyAttackType AttackType() const override { return EnemyAttackType::Summon; }
    bool RequiresDetector() const override { return false; }
    void ResetRuntimeState() override;
    // Even over the ring's area.
    static Vector2 GetRandomPointInAnnulus(float minRadius, float maxRadius);

protected:
    void HandleAttackLogic() override;

private:
    struct PendingSummonRequest {
        std::string_view SummonId;
        Vector3 SpawnPosition;
        float RemainingDelay = 0;
    };

    void ProcessPendingSummons();
    void ExecuteSummonWave();

    std::vector<PendingSummonRequest> pendingSummonRequests_;
};

// Once in its life the engineer stops and builds a statue on a free tile beside it.
class EngineerBuildAttackStrategy : public EnemyAttackStrategy {
public:
    static constexpr std::string_view DefaultBuildObstacleId = "O_EngineerStatue";

    EnemyAttackType AttackType() const override { return EnemyAttackType::Build; }
    bool RequiresDetector() const override { return false; }
    bool HasExclusiveAttackPriority() const override { return true; }
    bool IsExclusiveActionActive() const override { return engineerIsBuilding_; }
    void ResetRuntimeState() override;

protected:
    void HandleAttackLogic() override;

private:
    GridTile* TryFindEngineerBuildTile() const;
    Routine Build(Ref<GridTile> tile, float duration);

    bool engineerHasBuiltStatue_ = false;
    bool engineerIsBuilding_ = false;
    RoutineHandle buildRoutine_;
};

}  // namespace game

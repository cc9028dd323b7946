#pragma once

#include "core/prelude.h"
#include "core/vocabulary/enemy_kinds.h"
#include "engine/base/enumerators.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <array>
#include <memory>
#include <optional>
#include <span>

namespace game {

class DetectTargetCompBase;
class EnemyAttackStrategy;
class EnemyBase;
class IUnit;
class ObstacleBase;
struct GameplayAttributeDebugSnapshot;

// An attack that was just made.
struct EnemyAttackContext {
    Ref<EnemyBase> Attacker;
    EnemyAttackType AttackType = EnemyAttackType::Melee;
    Vector3 AttackPosition;
    // The first target, or what the attack centred on.
    Ref<SceneObject> PrimaryTarget;
    std::int32_t TargetCount = 0;
};

// Runs an enemy's attacks, one strategy for each attack type of its record. The strategies and the detectors
// that they use are kept from life to life; the detectors must be in the template.
class EnemyAttackController : public Component {
public:
    static constexpr float FlyAttackDetectorYOffset = 1.25f;

    Event<const EnemyAttackContext&> OnAttackPerformed;

    EnemyAttackController();
    ~EnemyAttackController() override;

    void Bind(EnemyBase* enemy);
    void InitializeAttacks();
    void UpdateAttack();
    void CleanupBeforeRecycle();
    void NotifyAttackPerformed(const EnemyAttackContext& context) const { OnAttackPerformed.Raise(context); }

    // ---- what it attacks with

    // Without repeats; Melee for a record that names none.
    std::vector<EnemyAttackType> GetAttackTypes() const;
    std::span<EnemyAttackStrategy* const> AttackStrategies() const { return attackStrategies_; }
    bool HasAttackType(EnemyAttackType type) const { return TryGetActive(type) != nullptr; }
    float GetFinalAttackValue(EnemyAttackType type) const;
    float GetFinalAttackSpeed(EnemyAttackType type) const;
    // Reaches that vary are rolled once a life.
    float GetResolvedAttackRange(EnemyAttackType type) const;
    float GetDebugAttackValue() const;
    GameplayAttributeDebugSnapshot ExplainAttack(EnemyAttackType type) const;
    GameplayAttributeDebugSnapshot ExplainAttackSpeed(EnemyAttackType type) const;

    // ---- what weakens it

    // It attacks only while every suppression has been removed again.
    void AddAttackSuppression();
    void RemoveAttackSuppression();
    bool IsAttackSuppressed() const { return attackSuppressionCount_ > 0; }
    void SetClownMaskAttackDamageMultiplier(float multiplier);
    void ResetClownMaskAttackDamageMultiplier() { clownMaskAttackDamageMultiplier_ = 1; }
    bool IsClownMaskDamageSuppressed() const { return clownMaskAttackDamageMultiplier_ <= 0; }

    // ---- for movement

    bool ShouldStopMovementForAttack() const;
    // The obstacle that it must break to reach a walled-in dragon, and the place from which to attack it.
    ObstacleBase* BlockingObstacle() const { return blockingObstacle_.Get(); }
    Vector2 ObstacleApproachPosition() const { return obstacleApproachPosition_; }
    bool IsBreachAttackTargetAllowed(const IUnit& target) const;

    // ---- detectors

    std::span<const Ref<DetectTargetCompBase>> AttackDetectors() const { return attackDetectors_; }
    void RefreshAttackDetectorStandPoints();
    void SetAllAttackDetectorOffsets(float x, float y);
    void SetRuntimeFlyTrait(bool isApplied);

    // ---- for the view

    // Null when it aims at nothing.
    SceneObject* TryGetCurrentAimTarget();
    SceneObject* TryGetCurrentAimTarget(EnemyAttackType type);
    bool IsSummonCasting() const;
    bool IsDisableProjectileEmpoweredReady() const;
    bool IsSuicideExploding() const;
    bool TryGetSuicideExplodeTiming(float& countdown, float& duration) const;

private:
    static constexpr std::size_t kTypeCount = kEvery<EnemyAttackType>.size();

    EnemyAttackStrategy* GetCachedStrategy(EnemyAttackType type);
    EnemyAttackStrategy* TryGetActive(EnemyAttackType type) const;
    void ForEachCachedStrategy(void (EnemyAttackStrategy::*step)());
    void PrepareAttackDetectors(std::size_t count);
    void DeactivateDetectors();
    void RefreshFlyAttackDetectorOffset();
    void RefreshBlockingObstacle();
    void UpdateAttackStrategies();

    Ref<EnemyBase> owner_;
    // Both by EnemyAttackType.
    std::array<std::unique_ptr<EnemyAttackStrategy>, kTypeCount> cachedStrategies_;
    std::array<std::optional<float>, kTypeCount> resolvedAttackRanges_;
    // Those of this life, in the record's order.
    std::vector<EnemyAttackStrategy*> attackStrategies_;
    std::vector<Ref<DetectTargetCompBase>> cachedDetectors_, attackDetectors_;
    Ref<ObstacleBase> blockingObstacle_;
    Vector2 obstacleApproachPosition_;
    std::optional<float> currentFlyAttackDetectorYOffset_;
    bool hasFlyTag_ = false;
    std::int32_t attackSuppressionCount_ = 0;
    float runtimeAttackDamageMultiplier_ = 1;
    float clownMaskAttackDamageMultiplier_ = 1;
};

}  // namespace game

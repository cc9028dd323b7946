#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <optional>
#include <string>
#include <vector>

namespace game {

class EnemyBase;
class EnemyFlowField;
class LightBody2D;

// Steers an enemy's body: forced motion first, then the way that the derived class chooses. A negative speed
// argument means the enemy's own speed.
class EnemyMovementStrategy {
public:
    virtual ~EnemyMovementStrategy() = default;

    virtual void Init(EnemyBase& enemy);
    virtual void ResetRuntimeState();
    void UpdateMovement();

    void MoveTo(Vector2 target, float speed = -1);
    void MoveInDirection(Vector2 moveDirection, Vector2 facingDirection, float speed = -1);
    void StopMovement();

    void ApplyKnockback(Vector2 direction, float strength);
    void ApplyPush(Vector2 direction, float speed, float duration);
    void ApplyReverseMove(Vector2 direction, float speed, float duration);
    void ApplyAttract(Vector2 point, float speed, float duration);
    // An ordinary push goes on.
    void CancelReverseMove();
    // The body keeps its velocity.
    void ClearExternalMotion() { forced_ = {}; }
    bool IsReverseMoving() const { return forced_.pushIsReverseMove && forced_.pushTimer > 0; }

    // With all slows and bonuses.
    float CurMoveSpeed() const;
    void SetSpeed(float speed);
    float EffectiveMaxSpeed() const;
    void SetTemporaryMaxSpeedBonus(float bonus);
    void SetStatusMaxSpeedBonus(std::string_view sourceId, float bonus);

protected:
    virtual void HandleMovementLogic() = 0;

    // A decoy puppet's taunt, or the sheep that a wolf is after. False when there is neither.
    bool TryFollowLure() { return TryMoveToDecoyPuppet() || TryMoveToPrioritySheep(); }
    void MoveDirectlyToBasement();
    void MoveByFlowField();
    Vector2 Position() const;

    // A stretch of its own way.
    struct Stretch {
        std::optional<Vector2> start;
        float seconds = 0;
    };
    // True when it has hardly got on for some seconds, though it wanted to.
    bool IsStuck(Stretch& stretch) const;

    Ref<EnemyBase> owner_;

private:
    // Timers are the seconds that are left.
    struct ForcedMotion {
        float knockbackTimer = 0;
        float pushTimer = 0;
        Vector2 pushVelocity;
        bool pushIsReverseMove = false;
        float attractTimer = 0, attractTotalDuration = 0, attractSpeed = 0;
        Vector2 attractTargetPosition;
        // Its own steering has not taken over again yet.
        bool isRecovering = false;
    };

    LightBody2D& Body() const;
    // 0 for a body that passes through others.
    float RadiusInTheWay() const;
    bool FitsStraightTo(Vector2 target, EnemyFlowField& field) const;
    bool MustStandForAttack() const;
    void StepOutFromUnderStones();
    bool GivesWay();
    bool TryMoveToBlockingObstacle();
    bool TryMoveToDecoyPuppet();
    bool TryMoveToPrioritySheep();
    bool TryMoveToLure(SceneObject* lure);
    Vector2 WithLateralDrift(Vector2 flow) const;
    Vector2 RoundThePrincess(Vector2 way);
    bool BeginPush(Vector2 direction, float speed, float duration, bool isReverseMove);
    void EndReverseMove();
    void UpdateFrozenMovement();
    void UpdatePulledMovement(float timeLeft);
    void DampKnockback();

    ForcedMotion forced_;
    float rbMaxSpeed_ = 0, rbAcceleration_ = 0, rbDeceleration_ = 0;
    float temporaryMaxSpeedBonus_ = 0;
    std::vector<std::pair<std::string, float>> statusMaxSpeedBonuses_;
    float flowFieldLateralOffsetSeed_ = 0;
    Stretch wayByFlowField_, wayToLure_;
    Ref<SceneObject> unreachableLure_;
    float secondsToGiveWay_ = 0;
    // For so long it has leaned on the princess.
    float secondsBehindHer_ = 0;
    float secondsUnderStones_ = 0, secondsInTheOpen_ = 0;
};

// Straight at the dragon.
class DirectMovementStrategy : public EnemyMovementStrategy {
protected:
    void HandleMovementLogic() override;
};

// Round the obstacles.
class FlowFieldMovementStrategy : public EnemyMovementStrategy {
protected:
    void HandleMovementLogic() override;
};

// Straight on until it is stuck, then round the obstacles for the rest of its life.
class DirectThenFlowFieldMovementStrategy : public EnemyMovementStrategy {
public:
    void ResetRuntimeState() override;

protected:
    void HandleMovementLogic() override;

private:
    Stretch directWay_;
    bool isUsingFlowField_ = false;
};

}  // namespace game

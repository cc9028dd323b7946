#pragma once

#include "core/prelude.h"
#include "core/vocabulary/enemy_kinds.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <array>
#include <memory>

namespace game {

class EnemyBase;
class EnemyMovementStrategy;

// Moves an enemy by the strategy of its record and decides which way it faces. Whatever pushes, pulls or
// freezes an enemy does it here.
class EnemyMovementController : public Component {
public:
    // With whether it is frozen now.
    Event<EnemyBase*, bool> OnFrozenStateChanged;

    EnemyMovementController();
    ~EnemyMovementController() override;

    void Bind(EnemyBase* enemy);
    void InitializeMovement();
    void UpdateMovement();
    void CleanupBeforeRecycle();
    // Null before the first load.
    EnemyMovementStrategy* CurrentStrategy() const { return currentStrategy_; }

    // ---- forced motion; a freeze wins over a push, a push over a knockback, a knockback over a pull

    void ApplyKnockback(Vector2 direction, float strength);
    void ApplyPush(Vector2 direction, float speed, float duration);
    // A push within the enemy's own top speed, during which it faces the way it goes.
    void ApplyReverseMove(Vector2 direction, float speed, float duration);
    void ApplyAttract(Vector2 point, float speed, float duration);
    void CancelReverseMove();
    void ClearExternalMotion();
    bool IsReverseMoving() const;

    // ---- its own pace

    // A negative speed means the enemy's own.
    void MoveTo(Vector2 target, float speed = -1);
    void SetTemporaryMaxSpeedBonus(float bonus);
    // A bonus of 0 or less takes that source's away.
    void SetStatusMaxSpeedBonus(std::string_view sourceId, float bonus);

    // ---- freezing and immunities

    bool IsFrozen() const { return isFrozen_; }
    void SetFrozen(bool isFrozen);
    bool IsKnockbackImmune() const {
        return baseKnockbackImmune_ || statusKnockbackImmune_ || isForcedMovementImmune_;
    }
    bool IsForcedMovementImmune() const { return isForcedMovementImmune_; }
    void SetBaseKnockbackImmune(bool isImmune) { baseKnockbackImmune_ = isImmune; }
    void SetStatusKnockbackImmune(bool isImmune) { statusKnockbackImmune_ = isImmune; }
    void SetForcedMovementImmune(bool isImmune);
    void ResetControlStates();

    // ---- facing; a turn must be asked for in several steps in a row, so that enemies don't flicker

    void UpdateAttackFacing(Vector3 targetPosition);
    void UpdateNavigationFacing(Vector2 direction);
    void UpdateReverseMoveFacing(Vector2 direction) { UpdateFacing(direction, true); }
    void UpdateFacing(Vector2 direction, bool immediate);

private:
    void StopBody();

    Ref<EnemyBase> owner_;
    // By EnemyMovementType.
    std::array<std::unique_ptr<EnemyMovementStrategy>, 3> cachedStrategies_;
    EnemyMovementStrategy* currentStrategy_ = nullptr;
    float oppositeFacingDuration_ = 0;
    // These two hold for one fixed step.
    bool hasAttackFacingRequest_ = false;
    bool hasFacingUpdate_ = false;
    bool hasResolvedFacing_ = false;
    bool isFrozen_ = false;
    bool baseKnockbackImmune_ = false;
    bool statusKnockbackImmune_ = false;
    bool isForcedMovementImmune_ = false;
};

}  // namespace game

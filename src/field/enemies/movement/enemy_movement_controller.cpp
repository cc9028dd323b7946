/*
 * Stands between an enemy and its movement strategy: it picks one of three ready strategies by the
 * enemy's data, lets forced motion through unless an immunity forbids it, and settles which way
 * the enemy faces. Bind comes first, then InitializeMovement, then UpdateMovement once a fixed
 * step. Requests to face a target must arrive before UpdateMovement, because the strategy asks for
 * its own facing during it and yields to them. UpdateMovement then ends the step by clearing the
 * flags of both requests.
 */
#include "field/enemies/movement/enemy_movement_controller.h"

#include "core/logging/game_log.h"
#include "engine/registry/register.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_strategy.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/physics2d/light_body.h"

namespace game {

REGISTER_TYPE(EnemyMovementController);

namespace {

// These two measure the level part of a unit direction.
constexpr float kFacingHorizontalDeadZone = 0.18f;
// Against a unit direction, 0.18 is about 10 degrees off the vertical and 0.65 about 40. In
// between, a turn needs the longer confirmation.
constexpr float kFacingStrongHorizontalThreshold = 0.65f;
constexpr float kFacingConfirmationSeconds = 0.1f;
constexpr float kFacingStrongConfirmationSeconds = 0.04f;
// Unlike the two above, this is a distance along x and not a share of a direction.
constexpr float kAttackFacingDistanceDeadZone = 0.05f;
// Sums of fixed steps fall short of their round numbers by this much.
constexpr float kStepDrift = 0.000001f;

}  // namespace

// Both are defined here because the header only declares EnemyMovementStrategy, and a unique_ptr
// needs the whole type to delete it.
EnemyMovementController::EnemyMovementController() = default;
EnemyMovementController::~EnemyMovementController() = default;

void EnemyMovementController::Bind(EnemyBase* enemy) {
    owner_ = enemy;
    currentStrategy_ = nullptr;
    // The places must follow the values of EnemyMovementType, which InitializeMovement uses as the
    // index.
    cachedStrategies_ = {std::make_unique<FlowFieldMovementStrategy>(),
                         std::make_unique<DirectMovementStrategy>(),
                         std::make_unique<DirectThenFlowFieldMovementStrategy>()};
}

void EnemyMovementController::InitializeMovement() {
    CleanupBeforeRecycle();
    const EnemyDataSO& data = *owner_->Data();
    // Must come after the cleanup, which clears this immunity along with the others.
    baseKnockbackImmune_ = data.IsBoss;
    const auto kind = static_cast<std::size_t>(data.MovementType);
    // Without a body there is no strategy, since the strategies use it unchecked. The forwarding
    // methods then do nothing.
    currentStrategy_ =
        kind < cachedStrategies_.size() && owner_->Rb() ? cachedStrategies_[kind].get() : nullptr;
    if (currentStrategy_)
        currentStrategy_->Init(*owner_);
    else
        GameLog::ErrorOnce(Format("{0}缺少移动策略：{1}", Name(), kind));
}

void EnemyMovementController::UpdateMovement() {
    if (currentStrategy_) currentStrategy_->UpdateMovement();
    // A step without any facing request breaks the row, so the time towards a turn starts again.
    if (!hasFacingUpdate_) oppositeFacingDuration_ = 0;
    hasAttackFacingRequest_ = hasFacingUpdate_ = false;
}

void EnemyMovementController::CleanupBeforeRecycle() {
    for (const auto& strategy : cachedStrategies_)
        if (strategy) strategy->ResetRuntimeState();
    StopBody();
    ResetControlStates();
}

void EnemyMovementController::ResetControlStates() {
    // With hasResolvedFacing_ cleared, the next clear direction is taken at once, without
    // confirmation.
    hasAttackFacingRequest_ = hasFacingUpdate_ = hasResolvedFacing_ = false;
    oppositeFacingDuration_ = 0;
    SetFrozen(false);
    baseKnockbackImmune_ = statusKnockbackImmune_ = isForcedMovementImmune_ = false;
}

void EnemyMovementController::StopBody() {
    LightBody2D* body = owner_ ? owner_->Rb() : nullptr;
    if (!body) return;
    body->SetLinearVelocity({});
    body->SetAngularVelocity(0);
}

void EnemyMovementController::ApplyKnockback(Vector2 direction, float strength) {
    if (currentStrategy_ && !IsKnockbackImmune()) currentStrategy_->ApplyKnockback(direction, strength);
}

// Unlike a knockback, a push, a reverse move and a pull heed only the immunity to forced movement,
// so a boss that withstands knockbacks can still be pushed.
void EnemyMovementController::ApplyPush(Vector2 direction, float speed, float duration) {
    if (currentStrategy_ && !isForcedMovementImmune_) currentStrategy_->ApplyPush(direction, speed, duration);
}

void EnemyMovementController::ApplyReverseMove(Vector2 direction, float speed, float duration) {
    if (currentStrategy_ && !isForcedMovementImmune_)
        currentStrategy_->ApplyReverseMove(direction, speed, duration);
}

void EnemyMovementController::ApplyAttract(Vector2 point, float speed, float duration) {
    if (currentStrategy_ && !isForcedMovementImmune_) currentStrategy_->ApplyAttract(point, speed, duration);
}

void EnemyMovementController::CancelReverseMove() {
    if (currentStrategy_) currentStrategy_->CancelReverseMove();
}

void EnemyMovementController::ClearExternalMotion() {
    if (currentStrategy_) currentStrategy_->ClearExternalMotion();
}

bool EnemyMovementController::IsReverseMoving() const {
    return currentStrategy_ && currentStrategy_->IsReverseMoving();
}

void EnemyMovementController::MoveTo(Vector2 target, float speed) {
    if (currentStrategy_) currentStrategy_->MoveTo(target, speed);
}

void EnemyMovementController::SetTemporaryMaxSpeedBonus(float bonus) {
    if (currentStrategy_) currentStrategy_->SetTemporaryMaxSpeedBonus(bonus);
}

void EnemyMovementController::SetStatusMaxSpeedBonus(std::string_view sourceId, float bonus) {
    if (currentStrategy_) currentStrategy_->SetStatusMaxSpeedBonus(sourceId, bonus);
}

// Each freeze stops the body again, even when it was frozen already. The event is raised on a
// change alone.
void EnemyMovementController::SetFrozen(bool isFrozen) {
    const bool wasFrozen = std::exchange(isFrozen_, isFrozen);
    if (isFrozen) {
        ClearExternalMotion();
        StopBody();
    }
    if (owner_ && owner_->ViewController()) owner_->ViewController()->SetFrozenVisual(isFrozen);
    if (wasFrozen != isFrozen) OnFrozenStateChanged.Raise(owner_.Get(), isFrozen);
}

void EnemyMovementController::SetForcedMovementImmune(bool isImmune) {
    isForcedMovementImmune_ = isImmune;
    // Forced motion that has already begun must end too; the flag by itself would only turn away
    // new ones.
    if (isImmune) ClearExternalMotion();
}

void EnemyMovementController::UpdateAttackFacing(Vector3 targetPosition) {
    // The first request in a step counts. The flag is set even if no turn follows, which keeps
    // navigation from turning the enemy away from its target.
    if (std::exchange(hasAttackFacingRequest_, true) || IsReverseMoving()) return;
    const Vector2 offset = (targetPosition - Transform().Position()).XY();
    if (std::abs(offset.x) <= kAttackFacingDistanceDeadZone)
        oppositeFacingDuration_ = 0;
    else
        UpdateFacing(offset.Normalized(), false);
}

void EnemyMovementController::UpdateNavigationFacing(Vector2 direction) {
    if (!hasAttackFacingRequest_ && !IsReverseMoving()) UpdateFacing(direction, false);
}

// Turns at once if the facing isn't settled yet or the call is immediate; otherwise the other side
// must be asked for long enough. If a step were 0.02 s, a direction with x = 0.3 would need five
// steps in a row and one with x = 0.8 two. A request for the present side, or one near the
// vertical, starts the count again.
void EnemyMovementController::UpdateFacing(Vector2 direction, bool immediate) {
    // One ordinary request a step, or the time would grow twice in the same step.
    if (std::exchange(hasFacingUpdate_, true) && !immediate) return;
    const float sideways = std::abs(direction.x);
    if (sideways <= kFacingHorizontalDeadZone) {
        oppositeFacingDuration_ = 0;
        return;
    }
    const bool wantsLeft = direction.x < 0;
    if (wantsLeft != owner_->FacingLeft() && hasResolvedFacing_ && !immediate) {
        oppositeFacingDuration_ += Clock().FixedDelta();
        const float needed = sideways >= kFacingStrongHorizontalThreshold ? kFacingStrongConfirmationSeconds
                                                                          : kFacingConfirmationSeconds;
        if (oppositeFacingDuration_ + kStepDrift < needed) return;
    }
    oppositeFacingDuration_ = 0;
    hasResolvedFacing_ = true;
    owner_->SetFacingLeft(wantsLeft);
}

}  // namespace game

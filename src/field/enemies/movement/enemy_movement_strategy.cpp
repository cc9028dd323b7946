/*
 * Decides the velocity of an enemy's body in each fixed step. Outside motion comes first: the
 * Apply methods store it in forced_, and UpdateMovement plays it out by rank. If none is active,
 * the kind's HandleMovementLogic chooses between a lure, a blocking obstacle, the straight way to
 * the base and the flow field, and the choice ends in MoveInDirection, which steers the body
 * within its acceleration and top speed. Init must run before the first step, and the owner must
 * have a body.
 */
#include "field/enemies/movement/enemy_movement_strategy.h"

#include "combat/unit_state/state/unit_state.h"
#include "engine/base/smoothing.h"
#include "engine/scene/process_hooks.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/attacks/wolf_sheep_targeting.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/player_controller.h"
#include "field/grid/enemy_flow_field.h"
#include "field/grid/grid_map_manager.h"
#include "field/maps/map_atmosphere.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "skills/catalogue/decoy_puppet_armor.h"
#include "skills/new_meta_skill_runtime.h"

#include <algorithm>

namespace game {
namespace {

constexpr auto kStep = static_cast<float>(FrameClock::kFixedStep);
// A shorter direction is taken as none, since normalizing it would give noise.
constexpr float kLeastSquaredDirection = 1e-10f;

// A knockback's speed and length both grow with the root of its strength.
constexpr float kKnockbackImpulse = 2.5f * 3;
constexpr float kKnockbackSeconds = 0.04f;
constexpr float kKnockbackDampingPerSecond = 12;
// One tile in a physics step: whoever flies faster would jump over a stone.
constexpr float kFastestKnockback = 1 / kStep;

// A pull lasts as long as asked on a body of this mass, and shorter on heavier ones.
constexpr float kAttractReferenceMass = 5;
constexpr float kAttractForce = 45;
constexpr float kAttractArrivalDistance = 0.02f;

constexpr float kFlowFieldLateralOffsetStrength = 0.14f;
constexpr float kFlowFieldLateralOffsetFrequency = 0.25f;
constexpr float kFlowFieldLateralOffsetMinForwardDot = 0.97f;

constexpr float kStuckCheckDuration = 3;
constexpr float kMaxStuckDistance = 0.1f;
constexpr float kExpectedMoveDistanceRatio = 0.25f;
constexpr float kLongestWayGiven = 3;
constexpr float kPatienceWithHer = 0.4f;
constexpr float kMostSecondsUnderStones = 0.3f, kLeastSecondsInTheOpen = 0.1f;

std::uint32_t flowFieldLateralOffsetSequence = 0;
REGISTER_HOOK(ProcessStage::Reset, "EnemyMovementStrategy", [] { flowFieldLateralOffsetSequence = 0; });

Vector2 LimitedTo(Vector2 velocity, float speed) {
    return velocity.SquaredLength() > speed * speed ? velocity.Normalized() * speed : velocity;
}

}  // namespace

void EnemyMovementStrategy::Init(EnemyBase& enemy) {
    owner_ = enemy;
    ResetRuntimeState();
    const EnemyDataSO& data = *enemy.Data();
    // The factor is read once, here; a later change to it shows after the next Init.
    rbMaxSpeed_ = data.RbMaxSpeed * enemy.RuntimeEnemySpeedFactor();
    rbAcceleration_ = data.RbAcceleration;
    rbDeceleration_ = data.RbDeceleration;
    // Counted, and not taken from the object's id: that depends on all that was made before in this process,
    // and a fight must repeat. The factor spreads neighbours over the noise.
    const std::uint32_t mixed = ++flowFieldLateralOffsetSequence * 2654435761u;
    // The first enemy gets (2654435761 >> 1) % 10000 = 7880 and so 1079.56, the second 2113 and
    // 289.481. The whole part later picks a side, the fraction a waiting time, and the full value
    // a row of the noise.
    flowFieldLateralOffsetSeed_ = static_cast<float>((mixed >> 1) % 10000) * 0.137f;
}

void EnemyMovementStrategy::ResetRuntimeState() {
    ClearExternalMotion();
    temporaryMaxSpeedBonus_ = 0;
    statusMaxSpeedBonuses_.clear();
    wayByFlowField_ = wayToLure_ = {};
    secondsToGiveWay_ = secondsBehindHer_ = secondsUnderStones_ = 0;
    // Starts at the limit, so that the first step in the open already counts as being free.
    secondsInTheOpen_ = kLeastSecondsInTheOpen;
    unreachableLure_ = nullptr;
}

LightBody2D& EnemyMovementStrategy::Body() const {
    return *owner_->Rb();
}

// Zero means that nothing can bump into it: no collider, or just a trigger. StepOutFromUnderStones
// and RoundThePrincess then have nothing to do.
float EnemyMovementStrategy::RadiusInTheWay() const {
    const LightCollider2D* body = Body().AttachedCollider();
    return body && !body->IsTrigger() ? owner_->BodyRadius() : 0;
}

Vector2 EnemyMovementStrategy::Position() const {
    return owner_->Transform().Position().XY();
}

bool EnemyMovementStrategy::MustStandForAttack() const {
    const EnemyAttackController* attacks = owner_->AttackController();
    return attacks && attacks->ShouldStopMovementForAttack();
}

// ---- speed

float EnemyMovementStrategy::CurMoveSpeed() const {
    const UnitState* state = owner_->UnitState();
    return state ? state->ReadScalar(EUnitProperty::MoveSpeed) : 0;
}

void EnemyMovementStrategy::SetSpeed(float speed) {
    if (UnitState* state = owner_->UnitState())
        state->SetRuntimeAttributeInput(EUnitProperty::MoveSpeed, EPropertyBonusType::BaseValue, speed,
                                        "Enemy.Spawn.MoveSpeed");
}

float EnemyMovementStrategy::EffectiveMaxSpeed() const {
    float speed = rbMaxSpeed_ + temporaryMaxSpeedBonus_;
    for (const auto& [source, bonus] : statusMaxSpeedBonuses_) speed += bonus;
    return speed;
}

void EnemyMovementStrategy::SetTemporaryMaxSpeedBonus(float bonus) {
    temporaryMaxSpeedBonus_ = std::max(0.0f, bonus);
}

void EnemyMovementStrategy::SetStatusMaxSpeedBonus(std::string_view sourceId, float bonus) {
    if (sourceId.empty()) return;
    // The old entry goes first, so a source replaces its bonus and doesn't stack it: 0.5 followed
    // by 0.3 leaves 0.3.
    std::erase_if(statusMaxSpeedBonuses_, [&](const auto& entry) { return entry.first == sourceId; });
    if (bonus > 0) statusMaxSpeedBonuses_.emplace_back(sourceId, bonus);
}

// ---- the fixed step

void EnemyMovementStrategy::UpdateMovement() {
    if (!owner_ || owner_->IsDead()) return;
    // Kept from before the subtraction, so that the step in which the timer reaches 0 still pulls.
    const float pullTimeLeft = forced_.attractTimer;
    // The times of a pull and a push run on during a freeze, and a pull's also under a push or a
    // knockback. What was covered up is lost and not made up for later.
    forced_.attractTimer = std::max(0.0f, pullTimeLeft - kStep);
    if (forced_.pushTimer > 0) {
        forced_.pushTimer = std::max(0.0f, forced_.pushTimer - kStep);
        if (forced_.pushTimer <= 0 && forced_.pushIsReverseMove) EndReverseMove();
    }
    if (owner_->MovementController()->IsFrozen()) return UpdateFrozenMovement();

    forced_.knockbackTimer = std::max(0.0f, forced_.knockbackTimer - kStep);
    if (forced_.pushTimer > 0) {
        // Written anew each step, so that a collision doesn't wear the push down.
        Body().SetLinearVelocity(forced_.pushVelocity);
        if (IsReverseMoving())
            owner_->MovementController()->UpdateReverseMoveFacing(forced_.pushVelocity.Normalized());
    } else if (forced_.knockbackTimer > 0) {
        DampKnockback();
    } else if (pullTimeLeft > 0) {
        UpdatePulledMovement(pullTimeLeft);
    } else {
        StepOutFromUnderStones();
        HandleMovementLogic();
    }
}

// One stone pushes it out by itself. Several that were raised over it only hand it to each other, and nobody
// looks for the last of a wave inside a wall. A gun beside the stone hands it back too, so that it is under
// the stone in every other step.
void EnemyMovementStrategy::StepOutFromUnderStones() {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    EnemyFlowField* field = grid ? grid->EnemyFlowField() : nullptr;
    Vector2 place;
    const float radius = RadiusInTheWay();
    if (radius <= 0 || !field) return;
    const bool isUnderStone = field->TryGetWayOutOfObstacles(Position(), radius, place);
    secondsInTheOpen_ = isUnderStone ? 0 : secondsInTheOpen_ + kStep;
    // A short moment in the open doesn't count as free. A body that is under a stone in every
    // other step never gets past one step here, so its time under stones keeps growing. After more
    // than 0.3 s it is set down at the place found, but only in a step when it is under a stone,
    // as there is no such place otherwise.
    if (secondsInTheOpen_ > kLeastSecondsInTheOpen) {
        secondsUnderStones_ = 0;
    } else if ((secondsUnderStones_ += kStep) > kMostSecondsUnderStones && isUnderStone) {
        secondsUnderStones_ = 0;
        Body().SetPosition(place);
    }
}

void EnemyMovementStrategy::UpdateFrozenMovement() {
    if (forced_.knockbackTimer > 0 && NewMetaSkillRuntime::CanKnockbackFrozenEnemy(owner_.Get())) {
        forced_.knockbackTimer = std::max(0.0f, forced_.knockbackTimer - kStep);
        DampKnockback();
    } else {
        // The rest of the knockback is dropped and not saved, or the enemy would fly on when it
        // thaws.
        forced_.knockbackTimer = 0;
        Body().SetLinearVelocity({});
    }
}

void EnemyMovementStrategy::DampKnockback() {
    const Vector2 velocity = Body().LinearVelocity();
    // If a step were 0.02 s, it would take 0.24 of the speed and leave 0.76. The clamp makes a
    // very long step stop the body and not reverse it.
    Body().SetLinearVelocity(velocity - velocity * Clamp01(kStep * kKnockbackDampingPerSecond));
}

// The pull fades with the square of the time that is left, and never carries the body past its point.
void EnemyMovementStrategy::UpdatePulledMovement(float timeLeft) {
    LightBody2D& body = Body();
    const Vector2 toPoint = forced_.attractTargetPosition - body.Position();
    const float distance = toPoint.Length();
    // Ends the pull's motion close to the point, before the division by the distance loses its
    // meaning.
    if (distance <= kAttractArrivalDistance) return body.SetLinearVelocity({});
    // The total can't be 0: ApplyAttract makes it at least one step.
    const float share = Clamp01(timeLeft / forced_.attractTotalDuration);
    // The share enters twice. A pull of speed 2 on a mass of 5 accelerates by 2 * 45 / 5 = 18 at
    // first, and by a quarter of that, 4.5, at half time.
    const float acceleration = share * (forced_.attractSpeed * share) * kAttractForce / body.Mass();
    // The speed from which this acceleration could still brake to a halt at the point: 18 over a
    // distance of 1 gives the root of 36, which is 6.
    const float speed = std::min(EffectiveMaxSpeed(), std::sqrt(2 * acceleration * distance));
    const Vector2 velocity =
        MoveTowards(body.LinearVelocity(), toPoint / distance * speed, acceleration * kStep);
    // At distance / kStep the body lands on the point in one step; anything faster would overshoot
    // and swing back.
    body.SetLinearVelocity(LimitedTo(velocity, std::min(EffectiveMaxSpeed(), distance / kStep)));
}

// ---- forced motion

void EnemyMovementStrategy::ApplyKnockback(Vector2 direction, float strength) {
    // Written as a negation so that NaN is turned away too.
    if (!(strength > 0) || direction.SquaredLength() < kLeastSquaredDirection) return;
    const float root = std::sqrt(strength);
    forced_.isRecovering = true;
    // Strength 4 has the root 2, so it lasts 0.08 s, and on a mass of 5 it flies at 2 * 7.5 / 5 =
    // 3. A new knockback replaces the one before, even a stronger one.
    forced_.knockbackTimer = root * kKnockbackSeconds;
    Body().SetLinearVelocity(direction.Normalized() *
                             std::min(kFastestKnockback, root * kKnockbackImpulse / Body().Mass()));
}

// Returns false and leaves a running push as it is when there is no speed, time or direction.
// Otherwise the new push replaces it. Only a reverse move is held to the enemy's top speed.
bool EnemyMovementStrategy::BeginPush(Vector2 direction, float speed, float duration, bool isReverseMove) {
    if (!(speed > 0) || !(duration > 0) || direction.SquaredLength() < kLeastSquaredDirection) return false;
    forced_.pushTimer = duration;
    forced_.pushIsReverseMove = isReverseMove;
    forced_.isRecovering = true;
    forced_.pushVelocity =
        direction.Normalized() * (isReverseMove ? std::min(speed, EffectiveMaxSpeed()) : speed);
    Body().SetLinearVelocity(forced_.pushVelocity);
    return true;
}

void EnemyMovementStrategy::ApplyPush(Vector2 direction, float speed, float duration) {
    BeginPush(direction, speed, duration, false);
}

void EnemyMovementStrategy::ApplyReverseMove(Vector2 direction, float speed, float duration) {
    // Turns the enemy at once if the move began, and not one step later in UpdateMovement.
    if (BeginPush(direction, speed, duration, true))
        owner_->MovementController()->UpdateReverseMoveFacing(forced_.pushVelocity.Normalized());
}

void EnemyMovementStrategy::CancelReverseMove() {
    if (IsReverseMoving()) EndReverseMove();
}

// Stops the body as well. After a plain push the speed is left for MoveInDirection to brake.
void EnemyMovementStrategy::EndReverseMove() {
    forced_.pushTimer = 0;
    forced_.pushIsReverseMove = false;
    forced_.pushVelocity = {};
    Body().SetLinearVelocity({});
}

void EnemyMovementStrategy::ApplyAttract(Vector2 point, float speed, float duration) {
    if (!(speed > 0) || !(duration > 0)) return;
    forced_.attractTargetPosition = point;
    forced_.attractSpeed = speed;
    forced_.isRecovering = true;
    forced_.attractTimer = forced_.attractTotalDuration =
        std::max(kStep, duration * kAttractReferenceMass / Body().Mass());
}

// ---- its own way

void EnemyMovementStrategy::MoveInDirection(Vector2 moveDirection, Vector2 facingDirection, float speed) {
    if (MustStandForAttack())
        speed = 0;
    else if (speed < 0)
        speed = CurMoveSpeed();
    if (speed > 0) moveDirection = RoundThePrincess(moveDirection);
    const float wind = MapAtmosphere::MovementMultiplier(owner_->Object().Scene(), moveDirection);
    const float topSpeed = EffectiveMaxSpeed();
    // The wind is applied after the limit: a speed of 4 under a top speed of 3 with a multiplier
    // of 1.2 gives 3.6. The last limit below has the same factor, or it would cut the tailwind off
    // again.
    const float desiredSpeed = wind * std::min(speed, topSpeed);

    LightBody2D& body = Body();
    const Vector2 velocity = body.LinearVelocity();
    const float speedAlong = Dot(velocity, moveDirection);
    float rate = desiredSpeed > speedAlong ? rbAcceleration_ : rbDeceleration_;
    if (forced_.isRecovering) {
        // Recovery lasts while the body still flies against its way or the enemy wants to stand.
        // Thrown back at 3, it brakes with the larger of the two rates until its speed along the
        // way is no longer negative, and then goes by the usual one.
        forced_.isRecovering = desiredSpeed <= 0 || speedAlong < 0;
        if (forced_.isRecovering) rate = std::max(rbAcceleration_, rbDeceleration_);
    }
    body.SetLinearVelocity(
        LimitedTo(MoveTowards(velocity, moveDirection * desiredSpeed, rate * kStep), wind * topSpeed));
    // An enemy that stands keeps its facing.
    if (desiredSpeed > 0) owner_->MovementController()->UpdateNavigationFacing(facingDirection);
}

void EnemyMovementStrategy::MoveTo(Vector2 target, float speed) {
    const Vector2 direction = (target - Position()).Normalized();
    MoveInDirection(direction, direction, speed);
}

void EnemyMovementStrategy::StopMovement() {
    MoveInDirection({}, {}, 0);
}

// Both ways to the base ask this first, so an obstacle reported by the attack controller is
// approached before anything else.
bool EnemyMovementStrategy::TryMoveToBlockingObstacle() {
    const EnemyAttackController* attacks = owner_->AttackController();
    if (!attacks || !attacks->BlockingObstacle()) return false;
    MoveTo(attacks->ObstacleApproachPosition());
    return true;
}

bool EnemyMovementStrategy::TryMoveToDecoyPuppet() {
    return TryMoveToLure(DecoyPuppetArmor::TryGetTauntTarget(owner_.Get()));
}

bool EnemyMovementStrategy::TryMoveToPrioritySheep() {
    const EnemyBase* sheep = WolfSheepTargeting::TryFindPrioritySheep(owner_.Get());
    return TryMoveToLure(sheep ? &sheep->Object() : nullptr);
}

// It walks straight at a lure. When stones keep it from there, it goes its own way until it sees the lure.
bool EnemyMovementStrategy::TryMoveToLure(SceneObject* lure) {
    if (!lure) return false;
    const Vector2 place = lure->Transform().Position().XY();
    // IsStuck notices a lack of progress after 3 s, and only then is the line of sight checked. A
    // lure behind stones is remembered, and its sight is checked in each later step until it is
    // clear. A different lure gets a fresh try.
    if (lure == unreachableLure_.Get() || IsStuck(wayToLure_)) {
        const GridMapManager* grid = GridMapManager::TryGetExisting();
        EnemyFlowField* field = grid ? grid->EnemyFlowField() : nullptr;
        // The time starts again, so that a lure seen anew gets its full 3 s.
        wayToLure_ = {};
        unreachableLure_ = field && !field->HasClearLineOfSight(Position(), place) ? lure : nullptr;
        if (unreachableLure_) return false;
    }
    MoveTo(place);
    return true;
}

void EnemyMovementStrategy::MoveDirectlyToBasement() {
    if (TryMoveToBlockingObstacle()) return;
    if (const SceneObject* base = owner_->BasementTower())
        MoveTo(base->Transform().Position().XY());
    else
        StopMovement();
}

void EnemyMovementStrategy::MoveByFlowField() {
    if (TryMoveToBlockingObstacle()) return;
    const SceneObject* base = owner_->BasementTower();
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    EnemyFlowField* field = grid ? grid->EnemyFlowField() : nullptr;
    Vector2 flow;
    // The flow field is for when the straight way is too narrow. Without a field or a direction at
    // this place, the straight way has to do.
    if (base && field && !FitsStraightTo(base->Transform().Position().XY(), *field) &&
        field->TryGetInterpolatedDirection(Position(), flow))
        MoveInDirection(WithLateralDrift(GivesWay() ? -flow : flow), flow);
    else
        MoveDirectlyToBasement();
}

// Whoever has a clear way only for its middle would meet the corner of a stone head-on, and stand there.
bool EnemyMovementStrategy::FitsStraightTo(Vector2 target, EnemyFlowField& field) const {
    const Vector2 way = (target - Position()).Normalized();
    const Vector2 side = Vector2{-way.y, way.x} * RadiusInTheWay();
    return field.HasClearLineOfSight(Position() + side, target + side) &&
           field.HasClearLineOfSight(Position() - side, target - side);
}

// Compares where the enemy is with where it was 3 s before, so pacing to and fro counts as stuck.
// It adds a step's time, so each stretch may be asked about once a step. It is true for one step
// per stretch of 3 s, and callers must remember the answer.
bool EnemyMovementStrategy::IsStuck(Stretch& stretch) const {
    // Standing still on purpose is not being stuck.
    if (!owner_->BasementTower() || MustStandForAttack() || CurMoveSpeed() <= 0) {
        stretch = {};
        return false;
    }
    if (!stretch.start) stretch = {Position()};
    stretch.seconds += kStep;
    if (stretch.seconds < kStuckCheckDuration) return false;
    const float moved = Distance(*std::exchange(stretch.start, Position()), Position());
    stretch.seconds = 0;
    return moved <
           std::min(kMaxStuckDistance, CurMoveSpeed() * kStuckCheckDuration * kExpectedMoveDistanceRatio);
}

// Two large ones who meet in a gap between stones would hold each other up for ever. Each steps back for a
// time of its own, so that one is through before the other returns.
bool EnemyMovementStrategy::GivesWay() {
    if (secondsToGiveWay_ > 0) {
        secondsToGiveWay_ -= kStep;
        return true;
    }
    if (IsStuck(wayByFlowField_))
        secondsToGiveWay_ =
            kLongestWayGiven * (flowFieldLateralOffsetSeed_ - std::floor(flowFieldLateralOffsetSeed_));
    return false;
}

// Nobody can hurt her, so whoever has leaned on her for a moment slips by on the side that is nearer to its
// way. It goes on pushing a little: in a gap between stones there is no other way.
Vector2 EnemyMovementStrategy::RoundThePrincess(Vector2 way) {
    constexpr float kTouch = 0.05f, kForwardShare = 0.5f, kHeadOn = 0.05f;
    const PlayerController* princess = PlayerController::MainPlayer();
    const float radius = RadiusInTheWay();
    if (!princess || radius <= 0) return way;
    const Vector2 toHer = princess->BodyPosition() - Body().Position();
    const float reach = radius + princess->BodyRadius() + kTouch;
    // The patience starts again when she is out of touch, beside it or behind it.
    if (toHer.SquaredLength() > reach * reach || Dot(toHer, way) <= 0) {
        secondsBehindHer_ = 0;
        return way;
    }
    if ((secondsBehindHer_ += kStep) < kPatienceWithHer) return way;
    const Vector2 aside = Vector2{-toHer.y, toHer.x}.Normalized();
    const float lean = Dot(aside, way);
    const bool isLeft =
        std::abs(lean) > kHeadOn ? lean > 0 : static_cast<int>(flowFieldLateralOffsetSeed_) % 2 == 0;
    // With her at (1, 0) and a way of (1, 0), an odd seed gives (0, -1) + (0.5, 0), which
    // normalizes to about (0.45, -0.89).
    return ((isLeft ? aside : -aside) + way * kForwardShare).Normalized();
}

// Each enemy weaves a little in its own way, so that a crowd doesn't walk in single file.
Vector2 EnemyMovementStrategy::WithLateralDrift(Vector2 flow) const {
    const float time = static_cast<float>(owner_->Clock().FixedTime()) * kFlowFieldLateralOffsetFrequency;
    // The seed chooses the row and time moves along it, so the drift changes smoothly. Noise from
    // 0 to 1 becomes -1 to 1.
    const float noise = 2 * PerlinNoise(flowFieldLateralOffsetSeed_, time) - 1;
    const Vector2 drifted =
        (flow + Vector2{-flow.y, flow.x} * (noise * kFlowFieldLateralOffsetStrength)).Normalized();
    // For a flow of length 1, the full drift of 0.14 leaves a product of about 0.99 and passes. A
    // flow shorter than about 0.97 can't reach the limit and is returned without drift.
    return Dot(flow, drifted) < kFlowFieldLateralOffsetMinForwardDot ? flow : drifted;
}

// ---- the three kinds

void DirectMovementStrategy::HandleMovementLogic() {
    if (!TryFollowLure()) MoveDirectlyToBasement();
}

void FlowFieldMovementStrategy::HandleMovementLogic() {
    if (!TryFollowLure()) MoveByFlowField();
}

void DirectThenFlowFieldMovementStrategy::ResetRuntimeState() {
    EnemyMovementStrategy::ResetRuntimeState();
    // A recycled enemy tries the straight way again; nothing else takes it off the flow field.
    isUsingFlowField_ = false;
    directWay_ = {};
}

void DirectThenFlowFieldMovementStrategy::HandleMovementLogic() {
    if (TryFollowLure()) {
        // Time spent following a lure must not count as being stuck on the way to the base.
        directWay_ = {};
        return;
    }
    if (isUsingFlowField_) return MoveByFlowField();
    MoveDirectlyToBasement();
    // Once stuck, it stays with the flow field. Standing to attack an obstacle doesn't lead here,
    // since IsStuck starts again whenever the enemy stands on purpose.
    isUsingFlowField_ = IsStuck(directWay_);
    if (isUsingFlowField_) MoveByFlowField();
}

}  // namespace game

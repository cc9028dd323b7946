/*
 * Turns keys, stick or a held pointer into a direction each frame, and that direction into a body
 * velocity each fixed step. OnUpdate fills moveInput_, and OnFixedUpdate eases currentVelocity_
 * toward it, unless a dash routine has taken over the velocity. CanMove gates walking and dashing
 * alike, by a switch and by timed roots. The body is reached through virtual methods, so that a
 * subclass can move another kind of body. The main player and the suppression count are shared by
 * the whole process.
 */
#include "field/entities/player_controller.h"

#include "engine/animation/animator.h"
#include "engine/animation/feedback_player.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/bodies/body.h"
#include "engine/bodies/collider.h"
#include "engine/platform/platform.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "engine/ui/pointer/pointer_events.h"
#include "field/entities/tower_base.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "field/maps/map_atmosphere.h"
#include "field/physics2d/light_composite_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "meta/achievement_events.h"
#include "presentation/effects/ghost_trail.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/skill_event_manager.h"
#include "ui/widgets/joystick/virtual_joystick.h"

namespace game {

REGISTER_TYPE(PlayerController)
    .Field("isMainPlayer", &PlayerController::isMainPlayer)
    .Field("moveSpeed", &PlayerController::moveSpeed)
    .Field("accelerationTime", &PlayerController::accelerationTime)
    .Field("decelerationTime", &PlayerController::decelerationTime)
    .Field("movementThreshold", &PlayerController::movementThreshold)
    .Field("mouseMovementEnabled", &PlayerController::mouseMovementEnabled)
    .Field("mouseMoveStopDistance", &PlayerController::mouseMoveStopDistance)
    .Field("ghostInterval", &PlayerController::ghostInterval)
    .Field("attackFeedback", &PlayerController::attackFeedback)
    .Field("blowFeedback", &PlayerController::blowFeedback)
    .Field("virtualJoystick", &PlayerController::virtualJoystick)
    .Field("visualCenterTransform", &PlayerController::visualCenterTransform);
// May stay empty because OnCreate searches the world for a joystick when the main player has none.
MAY_STAY_EMPTY(PlayerController, "virtualJoystick");

namespace {

// A direction whose squared length is no more than this counts as none.
constexpr float kNoDirection = 0.0001f;
constexpr double kDashWindUpSeconds = 0.05;
constexpr float kShortestDashSeconds = 0.01f;
constexpr float kSmallestReportedMove = 0.001f;

Ref<PlayerController> mainPlayer;
// A count and not a flag, so that suppressions can nest.
int registrationSuppressed = 0;

REGISTER_HOOK(ProcessStage::Reset, "PlayerController", [] {
    mainPlayer = nullptr;
    registrationSuppressed = 0;
});

// Opposite keys cancel out. Right and up together give (1, 1), which is longer than 1;
// GetMovementInput normalizes it.
Vector2 ReadKeys() {
    const auto* keys = KeyBoardManager::TryGetExisting();
    if (!keys) return {};
    const auto held = [keys](EKeyBoardType action) { return keys->GetKey(action) ? 1.0f : 0.0f; };
    return {held(EKeyBoardType::Right) - held(EKeyBoardType::Left),
            held(EKeyBoardType::Up) - held(EKeyBoardType::Down)};
}

}  // namespace

PlayerController* PlayerController::MainPlayer() {
    return mainPlayer.Get();
}

// Giving up the role clears the shared reference only if it points here, so a copy can't unseat
// the real main player.
void PlayerController::SetMainPlayerState(bool isMain) {
    isMainPlayer = isMain;
    if (isMain)
        mainPlayer = this;
    else if (mainPlayer == this)
        mainPlayer = nullptr;
}

void PlayerController::PushMainPlayerRegistrationSuppressed() {
    ++registrationSuppressed;
}

void PlayerController::PopMainPlayerRegistrationSuppressed() {
    if (registrationSuppressed > 0) --registrationSuppressed;
}

void PlayerController::OnCreate() {
    // Gives readers a sensible speed before the first fixed step has run.
    effectiveMoveSpeed_ = moveSpeed;
    // Has to come before the isMainPlayer test below. The cleared flag also keeps OnEnable from
    // registering this copy.
    if (registrationSuppressed > 0) {
        isMainPlayer = false;
        Object().SetTag("Untagged");
    }
    // Comes before the calls that configure the body and read the radius, since both use what is
    // cached here.
    CacheMovementComponents();
    animator_ = TryGet<Animator>();
    spriteRenderer_ = TryGet<SpriteRenderer>();
    if (const SceneObject* body = Object().FindPath("BodyHolder/Body"); body && !spriteRenderer_)
        spriteRenderer_ = body->TryGet<SpriteRenderer>();
    ghostTrail_ = Object().TryGetBelow<GhostTrail>();
    ConfigureMovementBody();
    SetTouchRadius(ReadTouchColliderRadius());
    // Kept as the radius to which an expansion returns when it runs out.
    defaultTouchRadius_ = touchRadius_;
    if (!isMainPlayer) return;
    if (!virtualJoystick) virtualJoystick = World().FindFirst<VirtualJoystick>(true);
    mainPlayer = this;
}

// Starts afresh: roots, a pointer walk, a dash or a movement lock from before don't carry over.
void PlayerController::OnEnable() {
    movementRoots_.clear();
    mouseMoveTarget_.reset();
    isDashing_ = false;
    isMovementEnabled_ = true;
    if (isMainPlayer) mainPlayer = this;
}

void PlayerController::OnDisable() {
    // Goes through the animation state too, so that listeners learn that she has stopped.
    StopMovement();
    isDashing_ = false;
    isMovementEnabled_ = true;
    if (mainPlayer == this) mainPlayer = nullptr;
}

// Clears the binding only for the service that is bound now, so a late call from an earlier one
// leaves its successor in place.
void PlayerController::UnbindCampFood(const CampFoodService* service) {
    if (campFood_ == service) campFood_ = nullptr;
}

void PlayerController::UnbindProjectileStatuses(const ProjectileStatusService* service) {
    if (projectileStatuses_ == service) projectileStatuses_ = nullptr;
}

void PlayerController::PlayAttackFeedback() {
    if (attackFeedback) attackFeedback->Play();
}

void PlayerController::PlayBlowFeedback() {
    if (blowFeedback) blowFeedback->Play();
}

// ---- the rigid body

void PlayerController::CacheMovementComponents() {
    body_ = TryGet<Body>();
    circle_ = TryGet<CircleCollider>();
}

// Without a body she stays in place but nothing fails: velocity reads as zero and writes to it are
// ignored.
void PlayerController::ConfigureMovementBody() {
    if (!body_) return GameLog::LogError("[PlayerController] " + Name() + " 缺少 2D 刚体组件!");
    body_->gravityScale = 0;
    body_->isRotationFrozen = body_->isContinuous = body_->isInterpolated = true;
}

float PlayerController::BodyMass() const {
    return body_ ? body_->mass : 0;
}

void PlayerController::SetBodyMass(float mass) {
    if (body_) body_->mass = mass;
}

float PlayerController::ReadTouchColliderRadius() const {
    return circle_ ? circle_->Radius() : touchRadius_;
}

Vector2 PlayerController::GetTouchOffset() const {
    return circle_ ? circle_->Offset() : Vector2::Zero();
}

Vector2 PlayerController::GetBodyPosition() const {
    return body_ ? body_->Position() : Transform().Position().XY();
}

// Sets both the body and the transform, so that readers of either see the new place at once. The
// depth is kept.
void PlayerController::SetBodyPosition(Vector2 position) {
    if (body_) body_->SetPosition(position);
    Transform().SetPosition({position, Transform().Position().z});
}

Vector2 PlayerController::GetBodyLinearVelocity() const {
    return body_ ? body_->velocity : Vector2::Zero();
}

void PlayerController::SetBodyLinearVelocity(Vector2 velocity) {
    if (body_) body_->velocity = velocity;
}

Transform* PlayerController::VisualCenterTransform() const {
    return visualCenterTransform ? visualCenterTransform.Get() : &Transform();
}

Vector3 PlayerController::VisualCenterPosition() const {
    return visualCenterTransform ? visualCenterTransform->Position()
                                 : Vector3(BodyPosition(), Transform().Position().z);
}

// The offset is added as it stands, without the object's rotation or scale.
Vector2 PlayerController::TouchCenter() const {
    return Transform().Position().XY() + GetTouchOffset();
}

// ---- input

void PlayerController::OnUpdate() {
    // While she is held, input isn't read and no distance is reported; the fixed step keeps her
    // stopped.
    if (!CanMove()) return;
    GetMovementInput();
    UpdateAnimationState();
    if (LevelManager::IsInCombat()) ReportDistanceFromBasement();
}

void PlayerController::GetMovementInput() {
    const Vector2 stick = virtualJoystick ? virtualJoystick->InputDirection : Vector2::Zero();
    const Vector2 keys = ReadKeys();
    // The longer input wins and the two are never added; a tie goes to the keys.
    const Vector2 input = stick.SquaredLength() > keys.SquaredLength() ? stick : keys;
    // Strength is dropped once it passes the threshold: with the default of 0.1, a stick at 0.3
    // walks at full speed and one at 0.05 not at all.
    moveInput_ = input.Length() < movementThreshold ? Vector2::Zero() : input.Normalized();
    const bool isSteered = moveInput_.SquaredLength() > kNoDirection;
    // Survives the end of the input, so that a dash from a standstill still has a direction.
    if (isSteered) lastMoveInput_ = moveInput_;
    if (!isSteered && !Platform::IsMobile() && mouseMovementEnabled && CanUseMouseMovement())
        WalkTowardPointer();
    else
        mouseMoveTarget_.reset();
}

bool PlayerController::CanUseMouseMovement() const {
    if (!isMainPlayer) return false;
    // Either sign of the camp is enough: the name of her scene, or the current index of the
    // transition manager.
    if (Object().Scene() && Object().Scene()->Name() == "Camp") return true;
    const auto* scenes = TransitionManager::TryGetExisting();
    return scenes && scenes->CurSceneIndex() == scenes->campIndex;
}

bool PlayerController::IsPointerOverMouseMovementBlocker() const {
    // By its place: it may be a finger.
    const auto pointer = GameplayInputGate::PointerScreenPosition();
    return World().Module<PointerEvents>().IsOverInterface(Vector2{pointer.x, pointer.y});
}

Camera* PlayerController::ResolveMouseMovementCamera() const {
    return World().Module<Cameras>().Main();
}

std::optional<Vector2> PlayerController::TryPointerWorldPosition() {
    if (!movementCamera_) movementCamera_ = ResolveMouseMovementCamera();
    if (!movementCamera_) return std::nullopt;
    return movementCamera_->ScreenToWorld(GameplayInputGate::PointerScreenPosition()).XY();
}

// A walk begins only with a press: one that a key has interrupted doesn't resume.
void PlayerController::WalkTowardPointer() {
    if (!GameplayInputGate::CanHandleGameplayPointerAction()) return EndPointerWalk();
    if (GameplayInputGate::PrimaryPointerDownThisFrame()) {
        // A press on the interface leaves no target. Dragging off it then starts no walk, since
        // the branch below needs a target.
        mouseMoveTarget_ = IsPointerOverMouseMovementBlocker() ? std::nullopt : TryPointerWorldPosition();
    } else if (mouseMoveTarget_ && GameplayInputGate::PrimaryPointerHeld()) {
        // The target follows the held pointer; if its place can't be read, the former target
        // stays.
        if (const auto pointer = TryPointerWorldPosition()) mouseMoveTarget_ = pointer;
    }
    // Checked after the press, so that a press and release within one frame leave no target
    // behind.
    if (GameplayInputGate::PrimaryPointerUpThisFrame()) return EndPointerWalk();
    if (!mouseMoveTarget_) return;
    const Vector2 offset = *mouseMoveTarget_ - BodyPosition();
    // Nearer than this, moveInput_ keeps the zero it got from GetMovementInput and she slows down.
    // The target stays, so she sets off again when the pointer moves away.
    if (offset.Length() > std::max(0.0f, mouseMoveStopDistance))
        lastMoveInput_ = moveInput_ = offset.Normalized();
}

void PlayerController::EndPointerWalk() {
    // The test matters because this is called in every frame in which the gate is closed: stopping
    // each time would cut off the easing out of a walk.
    if (mouseMoveTarget_) StopMovement();
}

// Zero if she has not moved yet, so callers must be ready for no direction.
Vector2 PlayerController::GetCurrentOrLastMoveDirection() const {
    const Vector2 direction = moveInput_.SquaredLength() > kNoDirection ? moveInput_ : lastMoveInput_;
    return direction.SquaredLength() > kNoDirection ? direction.Normalized() : Vector2::Zero();
}

void PlayerController::UpdateAnimationState() {
    if (!animator_) return;
    const bool isMoving = moveInput_.Length() > movementThreshold;
    // Raised on a change only, and after isMoving_ has been updated. Without an animator this line
    // isn't reached.
    if (std::exchange(isMoving_, isMoving) != isMoving) OnMovementStateChanged.Raise(isMoving);
    animator_->SetBool("IsMoving", isMoving);
    // Leaves the direction and the flip as they were, so that she keeps facing the way she last
    // walked.
    if (!isMoving) return;
    animator_->SetFloat("MoveX", moveInput_.x);
    animator_->SetFloat("MoveY", moveInput_.y);
    if (spriteRenderer_) spriteRenderer_->SetFlipX(moveInput_.x < 0);
}

void PlayerController::ReportDistanceFromBasement() {
    // The search repeats until a basement tower turns up; from then on its transform is reused.
    if (auto* spawner = SpawnManager::TryGetExisting(); spawner && !basementTransform_) {
        const auto& towers = spawner->TowerList();
        const auto dragon =
            std::ranges::find_if(towers, [](const auto& tower) { return tower && tower->IsBasement(); });
        if (dragon != towers.end()) basementTransform_ = (*dragon)->Transform();
    }
    if (basementTransform_)
        AchievementEvents::TriggerDistanceFromBasement(
            Distance(Transform().Position().XY(), basementTransform_->Position().XY()));
}

// ---- walking

void PlayerController::OnFixedUpdate() {
    if (!CanMove()) return StopMovement();
    // The dash routine sets the velocity itself, and easing toward the walking speed here would
    // fight it.
    if (isDashing_) return;
    const Scene* scene = Object().Scene();
    const float speed = SkillEventManager::ModifyValue(ESkillTriggerType::OnPlayerMoved, moveSpeed) *
                        MapAtmosphere::MovementMultiplier(scene, moveInput_);
    effectiveMoveSpeed_ = std::max(0.0f, speed);
    const bool hasInput = moveInput_ != Vector2::Zero();
    // Without input she eases toward the drift of the map, which need not be zero.
    const Vector2 target = hasInput ? moveInput_ * speed : MapAtmosphere::IdlePlayerDrift(scene);
    const float seconds = hasInput ? accelerationTime : decelerationTime;
    // Covers a share of the remaining gap in each step. With steps of 0.02 s, a time of 0.1 s and
    // a target of 5, the speed goes 0, 1, 1.8 and so on. A time of zero jumps to the target at
    // once.
    currentVelocity_ +=
        (target - currentVelocity_) * (seconds > 0 ? Clamp01(Clock().FixedDelta() / seconds) : 1);
    SetBodyLinearVelocity(currentVelocity_);
}

void PlayerController::StopMovement() {
    mouseMoveTarget_.reset();
    // Cleared before UpdateAnimationState, which reads moveInput_ to decide whether she moves.
    moveInput_ = currentVelocity_ = {};
    SetBodyLinearVelocity({});
    UpdateAnimationState();
}

void PlayerController::SetMovementEnabled(bool isEnabled) {
    // Only the change from enabled to disabled stops her; a repeated call does nothing.
    if (std::exchange(isMovementEnabled_, isEnabled) && !isEnabled) StopMovement();
}

void PlayerController::ApplyMovementRoot(float duration, const void* source) {
    if (duration <= 0) return;
    // Roots without a source share one entry, under the controller's own address.
    const void* key = source ? source : this;
    const double until = Clock().Time() + duration;
    std::erase_if(movementRoots_, [this](const MovementRoot& root) { return root.until <= Clock().Time(); });
    // A root from the same source extends to the later end and doesn't add up: 2 s, followed half
    // a second later by 1 s, still ends at 2 s.
    if (const auto known = std::ranges::find(movementRoots_, key, &MovementRoot::source);
        known != movementRoots_.end())
        known->until = std::max(known->until, until);
    else
        movementRoots_.push_back({key, until});
    ++movementRootVersion_;
    StopMovement();
}

// Doesn't lower movementRootVersion_, so a dash that the root has cut short doesn't resume.
void PlayerController::RemoveMovementRoot(const void* source) {
    std::erase_if(movementRoots_,
                  [key = source ? source : this](const MovementRoot& root) { return root.source == key; });
}

bool PlayerController::HasMovementRoot(const void* source) const {
    const auto root = std::ranges::find(movementRoots_, source ? source : this, &MovementRoot::source);
    // Outside combat the entry stays in the list without holding her, and its time runs on.
    return root != movementRoots_.end() && Clock().Time() < root->until && LevelManager::IsInCombat();
}

bool PlayerController::IsMovementRooted() const {
    return std::ranges::any_of(movementRoots_,
                               [this](const MovementRoot& root) { return Clock().Time() < root.until; }) &&
           LevelManager::IsInCombat();
}

// ---- dashing

void PlayerController::Dash(float dashSpeed, float dashDuration, DashCompleted onCompleted, DashMoved onMoved,
                            bool passThroughEnemies) {
    // A request during another dash, or while she is held, is dropped, and onCompleted isn't
    // called for it.
    if (!isDashing_ && CanMove())
        StartRoutine(
            RunDash(dashSpeed, dashDuration, std::move(onCompleted), std::move(onMoved), passThroughEnemies));
}

void PlayerController::DashDistance(float dashDistance, float dashDuration, DashCompleted onCompleted,
                                    DashMoved onMoved, bool passThroughEnemies) {
    if (dashDistance <= 0) return;
    // The speed falls evenly to her walking speed, so its mean must cover the distance.
    const float seconds = std::max(kShortestDashSeconds, dashDuration);
    // For 3 tiles in 0.2 s at a walking speed of 5, the dash starts at 2 * 3 / 0.2 − 5 = 25; the
    // mean of 25 and 5 is 15, and 15 * 0.2 = 3. The floor at walking speed means that a very short
    // distance is overshot.
    Dash(std::max(moveSpeed, 2 * dashDistance / seconds - moveSpeed), seconds, std::move(onCompleted),
         std::move(onMoved), passThroughEnemies);
}

Routine PlayerController::RunDash(float dashSpeed, float dashDuration, DashCompleted onCompleted,
                                  DashMoved onMoved, bool passThroughEnemies) {
    // Set before the wind-up, so that a second dash is refused and the fixed step already leaves
    // the velocity alone.
    isDashing_ = true;
    const Vector2 start = BodyPosition();
    // The version is taken at the start, so a root applied later ends the dash even where CanMove
    // still holds.
    const auto mayGoOn = [this, version = movementRootVersion_] {
        return CanMove() && movementRootVersion_ == version;
    };
    auto reportMove = [this, &onMoved, last = start]() mutable {
        const Vector2 now = BodyPosition();
        // A tiny move isn't lost: `last` stays put, so small steps add up until they are long
        // enough to report.
        if (!onMoved || Distance(last, now) <= kSmallestReportedMove) return;
        try {
            onMoved(std::exchange(last, now), now);
        } catch (...) {
            // An exception from the listener must not end the routine, or the pass-through and
            // isDashing_ would never be reset below.
            GameLog::LogException(std::current_exception());
        }
    };
    co_await Delay(kDashWindUpSeconds);

    if (mayGoOn()) {
        // Read after the wind-up, so a turn made during it still counts. If she has never walked,
        // she dashes to the right.
        const Vector2 direction =
            lastMoveInput_.SquaredLength() < kNoDirection ? Vector2{1, 0} : lastMoveInput_.Normalized();
        if (passThroughEnemies) SetDashEnemyPassThrough(true);
        if (ghostTrail_) ghostTrail_->StartContinuousGhostByDuration(ghostInterval, dashDuration);
        for (float elapsed = 0; elapsed < dashDuration && mayGoOn();) {
            // Falls from dashSpeed to moveSpeed over the duration. The floor keeps a slow dash
            // from being slower than walking.
            SetBodyLinearVelocity(direction *
                                  std::max(moveSpeed, Lerp(dashSpeed, moveSpeed, elapsed / dashDuration)));
            elapsed += Clock().Delta();
            co_await NextFrame();
            reportMove();
        }
    }

    // Reports what is left since the last report, including movement during the wind-up if the
    // loop never ran.
    reportMove();
    if (passThroughEnemies) SetDashEnemyPassThrough(false);
    // Needed only when the dash is cut short; otherwise the trail was started with the dash's own
    // duration.
    if (!mayGoOn() && ghostTrail_) ghostTrail_->StopContinuousGhost();
    isDashing_ = false;
    if (mayGoOn() && moveInput_.Length() > movementThreshold) {
        // currentVelocity_ dates from before the dash, so it is set to full walking speed;
        // otherwise the next fixed step would ease from a stale value.
        currentVelocity_ = moveInput_.Normalized() * moveSpeed;
        SetBodyLinearVelocity(currentVelocity_);
    } else {
        StopMovement();
    }
    const float distance = Distance(start, BodyPosition());
    // Called for a dash that was cut short as well. isDashing_ is already false, so a listener may
    // start the next dash from here.
    if (onCompleted) onCompleted(distance);
    OnDashCompleted.Raise(distance);
}

// ---- touching

void PlayerController::SetTouchRadius(float radius) {
    // Keeps listeners from hearing of a change that is none.
    if (Approximately(radius, touchRadius_)) return;
    touchRadius_ = radius;
    OnTouchRadiusChanged.Raise(radius);
}

void PlayerController::ExpandTouchRadius(float radius, float duration) {
    if (duration <= 0) return;
    SetTouchRadius(std::max(touchRadius_, radius));
    // Adds to whichever is later, the present end or now. At time 10 with an end at 12, 3 s more
    // gives 15; with no expansion running it gives 13.
    expandTouchRadiusEndTime_ = std::max(expandTouchRadiusEndTime_, Clock().Time()) + duration;
    // One routine is enough, since it reads the end time anew in each frame and so notices an
    // extension.
    if (!touchRadiusExpiry_.IsRunning()) touchRadiusExpiry_ = StartRoutine(RunTouchRadiusExpiry());
}

Routine PlayerController::RunTouchRadiusExpiry() {
    while (Clock().Time() < expandTouchRadiusEndTime_) co_await NextFrame();
    expandTouchRadiusEndTime_ = 0;
    // Goes back to the radius read at creation, whatever was set just before the expansion.
    SetTouchRadius(defaultTouchRadius_);
}

// Only a unit's body counts: not its range sensor, nor anything else that hangs below it.
SceneObject* PlayerController::ResolveSurroundingObject(LightCollider2D& collider) {
    SceneObject* unit = &collider.Object();
    while (unit && !unit->TryGet<IUnit>()) unit = unit->Parent();
    const auto* cells = collider.Object().TryGetAbove<LightCompositeCollider2D>();
    return unit == &collider.Object() || (cells && cells->ContainsRuntimeCollider(&collider)) ? unit
                                                                                              : nullptr;
}

void PlayerController::GetSurroundingObjects(std::vector<Ref<SceneObject>>& results, float radius,
                                             LayerMask layers) {
    // Cleared before the physics check, so that without a physics system the caller gets an empty
    // list and not old results.
    results.clear();
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!physics) return;
    const ScratchList<Ref<LightCollider2D>> colliders;
    physics->Queries().OverlapCircle(TouchCenter(), radius < 0 ? touchRadius_ : radius, layers, *colliders);
    for (const Ref<LightCollider2D>& collider : colliders) {
        const Ref<SceneObject> unit = collider ? ResolveSurroundingObject(*collider) : nullptr;
        // A unit made of several cells can be hit several times but is listed once.
        if (unit && std::ranges::count(results, unit) == 0) results.push_back(unit);
    }
}

std::vector<Ref<SceneObject>> PlayerController::GetSurroundingObjects(float radius, LayerMask layers) {
    std::vector<Ref<SceneObject>> results;
    GetSurroundingObjects(results, radius, layers);
    return results;
}

void PlayerController::GetTouchedObjects(std::vector<Ref<SceneObject>>& results) {
    GetSurroundingObjects(results, -1);
}

}  // namespace game

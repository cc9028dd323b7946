/*
 * Ties a scene object to the body world that simulates it. While a body is in that world, its
 * position and velocity are read from and written to it; outside, the body answers from its own
 * fields or its transform. Enabling puts it on the shared list and into the bound world, disabling
 * takes it out of both, and a world bound later picks up those already listed. Each position the
 * world writes back also leaves the offset from which the picture is drawn between steps.
 */
#include "field/physics2d/light_body.h"

#include "core/logging/game_log.h"
#include "engine/base/prefetch.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>

namespace game {

std::vector<LightBody2D*> LightBody2D::activeBodies_;

namespace {

// Shorter vectors count as none.
constexpr float kSmallestForceSqr = 9.9999994e-11f;

constexpr std::int32_t kBodiesPerPrefetch = 32;
// Who is put farther away than this, in tiles, is seen there at once. A shorter push mustn't make the picture
// jerk.
constexpr float kFarJump = 0.5f;

// The range begins with the body being written, so body 64 covers 64 to 95. Sources of another
// type are passed over.
void PrefetchBodies(const LightBodyRuntimeWorld& world, std::int32_t first) {
    for (std::int32_t index = first; index < first + kBodiesPerPrefetch; ++index)
        if (const auto* body = dynamic_cast<const LightBody2D*>(world.GetBody(index))) {
            engine::PrefetchWhole(body);
            engine::PrefetchWhole(&body->Object());
        }
}

}  // namespace

REGISTER_ENUM(LightBodyType).All();
REGISTER_TYPE(LightBody2D)
    .Property("attachedCollider", &LightBody2D::AttachedCollider, &LightBody2D::SetAttachedCollider)
    .Property("attachedCompositeCollider", &LightBody2D::AttachedCompositeCollider,
              &LightBody2D::SetAttachedCompositeCollider)
    .Property("bodyType", &LightBody2D::BodyType, &LightBody2D::SetBodyType)
    .Property("mass", &LightBody2D::Mass, &LightBody2D::SetMass)
    .Property("linearDrag", &LightBody2D::LinearDrag, &LightBody2D::SetLinearDrag)
    .Property("skinWidth", &LightBody2D::SkinWidth, &LightBody2D::SetSkinWidth)
    .Field("fadeInSeconds", &LightBody2D::fadeInSeconds);

void LightBody2D::SetBodyType(LightBodyType type) {
    bodyType_ = type;
    // Both the shape's static flag and the inverse mass in the world's settings hang on the type,
    // so both are renewed.
    ApplyToShape();
    SettingsChanged();
}

void LightBody2D::SetMass(float mass) {
    // The floor keeps the inverse mass at 10000 or less. Zero, negative values and NaN all end up
    // at the floor, as the comparison fails for them.
    mass_ = mass > MinMass ? mass : MinMass;
    SettingsChanged();
}

void LightBody2D::SetLinearDrag(float drag) {
    linearDrag_ = drag > 0 ? drag : 0;
    SettingsChanged();
}

void LightBody2D::SetSkinWidth(float width) {
    skinWidth_ = width > 0 ? width : 0;
    SettingsChanged();
}

void LightBody2D::SettingsChanged() {
    // Outside the world nothing needs sending: the fields hold the values that ReadSettings hands
    // out.
    if (IsInWorld()) runtimeWorld_->SyncBodySettings(this);
}

float LightBody2D::InverseMass() const {
    // Zero stands for a mass that no push can move. A Dynamic body of mass 4 gives 0.25.
    return IsImmovableBody() ? 0 : 1 / std::max(mass_, MinMass);
}

void LightBody2D::SetAttachedCollider(LightCollider2D* collider) {
    // Has to come before the fields change, since it finds the shapes to release through them. A
    // new collider drives out the composite; null leaves the composite in place, and ApplyToShape
    // binds it again.
    ClearOwnerBinding();
    collider_ = collider;
    if (collider) composite_ = nullptr;
    ApplyToShape();
}

void LightBody2D::SetAttachedCompositeCollider(LightCompositeCollider2D* composite) {
    ClearOwnerBinding();
    composite_ = composite;
    if (composite) collider_ = nullptr;
    ApplyToShape();
}

void LightBody2D::ClearOwnerBinding() {
    if (composite_) composite_->UnbindOwnerBody(this);
    if (collider_) collider_->UnbindOwnerBody(this);
}

// Others meet an immovable body as they meet a wall.
void LightBody2D::ApplyToShape() {
    // The static flag is passed on in any case, but ownership is claimed only by a created and
    // enabled body. OnEnable calls this again to claim it.
    const bool isOwner = WasCreated() && IsActiveAndEnabled();
    if (composite_) {
        if (isOwner) composite_->BindOwnerBody(this);
        composite_->SetStatic(IsImmovableBody());
    } else if (collider_) {
        if (isOwner) collider_->BindOwnerBody(this);
        collider_->SetStatic(IsImmovableBody());
    }
}

void LightBody2D::BindOwnShape() {
    // A choice made beforehand wins. Otherwise a composite beside the body is preferred to a
    // simple collider.
    if (composite_ || collider_) return;
    composite_ = TryGet<LightCompositeCollider2D>();
    if (!composite_) collider_ = TryGet<LightCollider2D>();
}

bool LightBody2D::HasValidBinding() {
    // Unequal means exactly one is set; with none or both the error is logged.
    if (static_cast<bool>(collider_) != static_cast<bool>(composite_)) return true;
    GameLog::LogError(Name() +
                          " 的 LightBody2D 绑定非法，必须且只能绑定 attachedCollider 或 "
                          "attachedCompositeCollider 其中一个。",
                      this);
    return false;
}

Vector2 LightBody2D::LinearVelocity() const {
    // The world's value is also kept, so that a later read outside the world still has an answer.
    if (IsInWorld()) velocity_ = runtimeWorld_->GetLinearVelocity(RuntimeBodyIndex());
    return velocity_;
}

void LightBody2D::SetLinearVelocity(Vector2 velocity) {
    velocity_ = velocity;
    if (IsInWorld()) runtimeWorld_->SetLinearVelocity(RuntimeBodyIndex(), velocity);
}

// The world writes its bodies in order, and every write visits all parts of a figure: now and then a body
// fetches those of the next ones.
void LightBody2D::WriteTransformPosition(Vector2 position) {
    if (IsInWorld() && RuntimeBodyIndex() % kBodiesPerPrefetch == 0)
        PrefetchBodies(*runtimeWorld_, RuntimeBodyIndex());
    // Must be taken before the transform is overwritten. Going from x = 3 to 3.2 stores -0.2.
    stepBack_ = Transform().Position().XY() - position;
    movingStep_ = Clock().FixedSteps();
    transformPose_.Write(Transform(), position);
}

Vector2 LightBody2D::WayToLastStep() const {
    const FrameClock& clock = Clock();
    // The offset counts only until the next fixed step. A body that wasn't written in that step is
    // seen at its place.
    if (movingStep_ != clock.FixedSteps()) return {};
    const double passed = (clock.Time() - clock.FixedTime()) / FrameClock::kFixedStep;
    // Shrinks from the whole offset to none as the step passes: with -0.2 stored and a quarter of
    // a step gone it is -0.15, so a body at 3.2 is seen at 3.05.
    return stepBack_ * static_cast<float>(1 - std::clamp(passed, 0.0, 1.0));
}

float LightBody2D::Opacity() const {
    // Also keeps the division below from meeting zero. With a fade of 0.5 seconds, 0.1 seconds
    // after enabling gives 0.2.
    if (fadeInSeconds <= 0) return 1;
    return std::min(static_cast<float>(Clock().Time() - enabledAt_) / fadeInSeconds, 1.0f);
}

Vector3 LightBody2D::SeenPosition(const SceneObject& object) {
    const auto* body = object.TryGet<LightBody2D>();
    return object.Transform().Position() + (body ? body->WayToLastStep() : Vector2{});
}

Vector2 LightBody2D::Position() const {
    if (IsInWorld()) return runtimeWorld_->GetPosition(RuntimeBodyIndex());
    return hasRuntimePose_ ? runtimePose_.WorldPosition : Transform().Position().XY();
}

void LightBody2D::SetPosition(Vector2 position) {
    // Compared with the old position, so this comes before any write. Dropping the step number
    // cancels the offset that would draw the body on its way from the old place.
    if (Distance(position, Position()) > kFarJump) movingStep_ = -1;
    runtimePose_.WorldPosition = position;
    if (IsInWorld()) runtimeWorld_->SetPosition(RuntimeBodyIndex(), position);
    LightPhysicsSystem::NotifyQueryPoseChanged();
    // During a step the transform and shapes are left alone here; the new position is already in
    // the world.
    if (IsSimulationActive()) return;
    transformPose_.Write(Transform(), position);
    RefreshAttachedShapes();
}

void LightBody2D::AddForce(Vector2 force, LightForceMode mode) {
    if (force.SquaredLength() < kSmallestForceSqr || IsImmovableBody()) return;
    // An impulse of 10 on mass 2 adds a speed of 5 at once; a force of 10 adds 5 times the length
    // of a fixed step.
    const float seconds = mode == LightForceMode::Force ? static_cast<float>(FrameClock::kFixedStep) : 1;
    SetLinearVelocity(LinearVelocity() + force * InverseMass() * seconds);
}

bool LightBody2D::TryGetRuntimeTransformData(LightColliderTransformData& pose) const {
    if (IsInWorld()) return runtimeWorld_->TryGetTransformData(RuntimeBodyIndex(), pose);
    // Without a pose the caller gets a default one along with false, not its former contents.
    pose = hasRuntimePose_ ? runtimePose_ : LightColliderTransformData{};
    return hasRuntimePose_;
}

void LightBody2D::SetRuntimePose(const LightColliderTransformData& pose) {
    runtimePose_ = pose;
    hasRuntimePose_ = true;
}

bool LightBody2D::SyncRuntimePoseFromTransformIfChanged() {
    // Within a step the transform is behind the body, not ahead of it.
    if (IsSimulationActive() && IsInWorld() && !IsImmovableBody()) return false;
    const LightColliderTransformData sample = ReadTransform();
    LightColliderTransformData known;
    // The known pose has to be fetched before SetRuntimePose replaces it, or a body outside the
    // world would find its own sample and report no change.
    const bool isNew = !TryGetRuntimeTransformData(known) || known != sample;
    SetRuntimePose(sample);
    if (isNew && IsInWorld()) runtimeWorld_->SetTransformData(RuntimeBodyIndex(), sample);
    return isNew;
}

void LightBody2D::RefreshAttachedShapes() {
    LightColliderTransformData pose;
    // The world's pose is taken over first, so the shapes follow the simulation and not an older
    // kept pose.
    if (IsInWorld() && runtimeWorld_->TryGetTransformData(RuntimeBodyIndex(), pose)) SetRuntimePose(pose);
    if (composite_) {
        if (hasRuntimePose_) return composite_->SyncRuntimeState(runtimePose_);
        // Without a pose the shapes refresh themselves, and a composite needs its runtime
        // colliders in place before that.
        composite_->EnsureRuntimeColliders();
        composite_->RefreshRuntimeColliders();
    } else if (collider_) {
        if (hasRuntimePose_) return collider_->SyncRuntimeState(runtimePose_);
        collider_->RefreshWorldShape();
    }
}

void LightBody2D::BindRuntimeWorld(LightBodyRuntimeWorld& world) {
    runtimeWorld_ = &world;
    // Brings in bodies that were enabled before this world was bound.
    EnsureRegisteredBodies();
}

void LightBody2D::UnbindRuntimeWorld(const LightBodyRuntimeWorld& world) {
    // Another world may have been bound since; that one stays.
    if (runtimeWorld_ == &world) runtimeWorld_ = nullptr;
}

void LightBody2D::EnsureRegisteredBodies() {
    if (!runtimeWorld_) return;
    // The check for bodies already inside lets this run repeatedly without registering one twice.
    for (LightBody2D* body : activeBodies_)
        if (body->IsActiveAndEnabled() && !runtimeWorld_->ContainsBody(body))
            runtimeWorld_->RegisterBody(body);
}

void LightBody2D::OnCreate() {
    BindOwnShape();
    if (!HasValidBinding()) SetEnabled(false);
}

void LightBody2D::OnEnable() {
    // Checked again because the colliders can be changed after creation.
    if (!HasValidBinding()) return SetEnabled(false);
    if (!isRegistered_) {
        activeBodies_.push_back(this);
        isRegistered_ = true;
    }
    // Forgets the step before disabling, so the picture isn't shifted by an old offset.
    movingStep_ = -1;
    enabledAt_ = Clock().Time();
    if (runtimeWorld_) runtimeWorld_->RegisterBody(this);
    ApplyToShape();
}

void LightBody2D::OnDisable() {
    ClearOwnerBinding();
    // A body turned away by the binding check was not listed, so there is nothing more to undo.
    if (!isRegistered_) return;
    if (runtimeWorld_) runtimeWorld_->UnregisterBody(this);
    std::erase(activeBodies_, this);
    isRegistered_ = false;
}

}  // namespace game

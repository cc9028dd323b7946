/*
 * Tests enemy bullets against circles along their whole way through a tick, and ends those that
 * hit a collider of the princess. Enabled relays stand in one shared list. TryGetRuntimeCollider
 * first moves a relay's collider to where the body is by now, so it comes before any hit test; a
 * hit then goes to TryHandleRuntimeBullet, which marks the bullet to be ended.
 */
#include "player/bullet_interception.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world.h"
#include "field/entities/player_controller.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "presentation/effects/particle_manager.h"

namespace game {

REGISTER_TYPE(PrincessEnemyBulletCollisionRelay);

namespace {

using Interception = PrincessEnemyBulletInterceptionUtility;

std::vector<Ref<PrincessEnemyBulletCollisionRelay>> activeRelays;
REGISTER_HOOK(ProcessStage::Reset, "PrincessEnemyBulletCollisionRelay", [] { activeRelays.clear(); });

bool IsEnemyProjectile(const BulletRuntime& bullet) {
    return bullet.Identity.Kind == BulletKind::Projectile &&
           bullet.Refs.StandPoint == UnitStandPoint::Monster;
}

bool IsRound(const BulletRuntime& bullet) {
    return bullet.Collision.ShapeType == LightColliderShapeType::Circle;
}

}  // namespace

bool Interception::IsEnemyRuntimeProjectile(const BulletRuntime* bullet) {
    return bullet && bullet->IsFlying() && IsEnemyProjectile(*bullet);
}

float Interception::ResolveRuntimeBulletRadius(const BulletRuntime* bullet) {
    if (!bullet) return 0;
    // For a shape with sides, half the diagonal: 3 by 4 gives 2.5, where the inner radius gives 2.
    return IsRound(*bullet) ? bullet->Collision.Radius : bullet->Collision.Size.Length() / 2;
}

float Interception::ResolveInnerBulletRadius(const BulletRuntime& bullet) {
    const BulletCollisionState& shape = bullet.Collision;
    return IsRound(bullet) ? std::max(shape.Radius, 0.0f) : std::max(shape.Size.x, shape.Size.y) / 2;
}

Vector2 Interception::CollisionCenterAt(const BulletRuntime& bullet, Vector2 position) {
    // The offset turns with the bullet, so it is rotated before it is added.
    return position + BulletWorld::RotateOffset(bullet.Collision.Offset, bullet.Visual.Rotation);
}

Vector2 Interception::ClosestPointOnSegment(Vector2 point, Vector2 start, Vector2 end) {
    const Vector2 way = end - start;
    // A bullet that hasn't moved would mean a division by zero, so its start is the answer.
    // Otherwise the share of the way is clamped to the segment: from (0, 0) to (10, 0), the point
    // (4, 3) gives 0.4 and so (4, 0).
    return way.SquaredLength() <= 0 ? start
                                    : start + way * Clamp01(Dot(point - start, way) / way.SquaredLength());
}

bool Interception::IntersectsSweptCircle(Vector2 guardCenter, float guardRadius, Vector2 start, Vector2 end,
                                         float bulletRadius) {
    const float reach = guardRadius + bulletRadius;
    // Compares squares to spare a root, and touching counts: radii of 2 and 1 reach a path 3 away.
    return (ClosestPointOnSegment(guardCenter, start, end) - guardCenter).SquaredLength() <= reach * reach;
}

bool Interception::CrossesCircle(const BulletRuntime& bullet, Vector2 guardCenter, float guardRadius) {
    // Both ends use the bullet's present rotation, so only its movement is swept, not a turn
    // within the tick.
    return IntersectsSweptCircle(
        guardCenter, guardRadius, CollisionCenterAt(bullet, bullet.Motion.PrevPosition),
        CollisionCenterAt(bullet, bullet.Motion.Position), ResolveRuntimeBulletRadius(&bullet));
}

bool Interception::IsMeleeWeaponId(std::string_view weaponId) {
    return weaponId == "SwordAndShield" || weaponId == "Shovel";
}

bool Interception::TrySyncWithBody(LightCollider2D* collider, const LightBody2D* body) {
    if (!collider || !collider->IsActiveAndEnabled()) return false;
    LightColliderTransformData pose;
    // Without a pose from the body the collider falls back on its own transform, and that still
    // counts as success. A collider on the body's own object takes the pose as it is; one on a
    // child needs it composed.
    if (!body || !body->TryGetRuntimeTransformData(pose))
        collider->RefreshWorldShape();
    else if (&collider->Object() == &body->Object())
        collider->SyncRuntimeState(pose);
    else
        collider->SyncRuntimeState(ComposeChildRuntimeTransformData(*collider, *body, pose));
    return true;
}

// Expresses the child in the root's space by their transforms, then carries it over to the body's
// pose. With the body at (10, 0), a quarter turn and a scale of 1, a child 2 to the right of the
// root lands at (10, 2).
LightColliderTransformData Interception::ComposeChildRuntimeTransformData(
    const LightCollider2D& collider, const LightBody2D& rootBody,
    const LightColliderTransformData& rootData) {
    const Transform& root = rootBody.Transform();
    const Transform& child = collider.Transform();
    const Quaternion rootTurn = Quaternion::FromZ(rootData.WorldRotation);
    // Takes a vector from the root's own space to where the root's body is by now.
    const auto carry = [&](Vector3 inRoot) {
        return (rootTurn * Vector3(inRoot.XY() * rootData.WorldScale)).XY();
    };
    const auto axis = [&](Vector3 ofChild) {
        return carry(root.VectorToLocal(child.VectorToWorld(ofChild)));
    };

    LightColliderTransformData pose;
    pose.WorldPosition = rootData.WorldPosition + carry(root.PointToLocal(child.Position()));
    pose.WorldRotation = Repeat(rootData.WorldRotation + DeltaAngle(root.Angle(), child.Angle()), 360);
    // Measured along the turned axes, so that a mirrored one keeps its sign.
    const Vector2 right = (Quaternion::FromZ(pose.WorldRotation) * Vector3(1, 0)).XY();
    // A flipped child has its second axis at (0, -1) when the first is (1, 0), and the cross
    // product gives -1.
    pose.WorldScale = {Dot(right, axis({1, 0})), Cross(right, axis({0, 1}))};
    return pose;
}

void DeflectEffect::Play(const BulletRuntime& bullet, Vector2 position, std::string_view particleId,
                         std::int32_t frame) {
    // Ids are compared only within one frame number; the first call with another number empties
    // the list.
    if (std::exchange(frame_, frame) != frame) bulletIds_.clear();
    if (std::ranges::count(bulletIds_, bullet.Identity.InstanceId) > 0) return;
    bulletIds_.push_back(bullet.Identity.InstanceId);
    if (auto* particles = ParticleManager::TryGetExisting()) particles->PlayOneShot(particleId, position);
}

const std::vector<Ref<PrincessEnemyBulletCollisionRelay>>& PrincessEnemyBulletCollisionRelay::ActiveRelays() {
    return activeRelays;
}

void PrincessEnemyBulletCollisionRelay::FindParts() {
    // Looks up only what is still missing, so it can run on creation and again on each enabling.
    if (!relayCollider_) relayCollider_ = TryGet<LightCollider2D>();
    if (!playerController_) playerController_ = Object().TryGetAbove<PlayerController>();
    if (!playerBody_) playerBody_ = Object().TryGetAbove<LightBody2D>();
}

void PrincessEnemyBulletCollisionRelay::OnEnable() {
    FindParts();
    activeRelays.emplace_back(this);
}

void PrincessEnemyBulletCollisionRelay::OnDisable() {
    // Enabling and disabling change the vector that ActiveRelays returns by reference, so neither
    // may happen while someone walks it.
    std::erase(activeRelays, Ref(this));
}

SceneObject* PrincessEnemyBulletCollisionRelay::RelayTargetObject() const {
    return playerController_ ? &playerController_->Object() : &Object();
}

LightCollider2D* PrincessEnemyBulletCollisionRelay::TryGetRuntimeCollider() {
    // The order matters: the collider is moved only once the relay is known to belong to the main
    // player.
    const bool isReady = playerController_ && playerController_->IsMainPlayer() &&
                         Interception::TrySyncWithBody(relayCollider_.Get(), playerBody_.Get());
    return isReady ? relayCollider_.Get() : nullptr;
}

bool PrincessEnemyBulletCollisionRelay::TryHandleRuntimeBullet(BulletRuntime* bullet, BulletWorld* world,
                                                               Vector2 contactPoint) {
    if (!bullet || !world || !IsEnemyProjectile(*bullet)) return false;
    // The bullet is only marked here, and the contact point takes its height from the bullet. True
    // tells the caller that the hit was dealt with.
    world->MarkPendingEnd(*bullet, BulletEndReason::FinalHit, RelayTargetObject(), &Object(),
                          {contactPoint, bullet->Visual.WorldZ});
    return true;
}

}  // namespace game

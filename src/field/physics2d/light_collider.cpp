/*
 * Keeps the shape, settings and contact listeners of a collider and tells LightPhysicsSystem what
 * changed. A pose, from the transform or handed in by SyncRuntimeState, passes through
 * UpdateWorldShape, which each shape implements; CreateSnapshot then copies the result for the
 * physics code without working it out again. Setters report one of two kinds of change: state
 * (mask, static, trigger, owner) or shape (offset, size, radius). OnEnable refreshes owner,
 * listeners and shape before it registers, so the world gets a collider that is ready. Contacts
 * come back through Dispatch, which hands them to the listeners of the phase.
 */
#include "field/physics2d/light_collider.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

// The list may grow or shrink while it is walked: a listener can have it rebuilt. Each gets a copy, so that
// none changes what the next one sees.
template <class List, class Tell>
void TellAll(const List& listeners, const LightCollisionInfo& info, Tell tell) {
    // The size is read anew on each pass, so a list that shrinks during a call ends the walk in
    // bounds: with three entries cut to one by the first listener, index 1 fails the test and the
    // loop stops. An iterator would dangle after such a rebuild.
    for (std::size_t at = 0; at < listeners.size(); ++at) {
        // The listener pointer is raw, so it is used only after the component behind it proves to
        // be there and enabled. The reference is copied since the entry itself may be gone once
        // the listener has run.
        const Ref<Component> behaviour = listeners[at].behaviour;
        if (!behaviour || !behaviour->IsActiveAndEnabled()) continue;
        const LightCollisionInfo copy = info;
        tell(*listeners[at].listener, copy);
    }
}

}  // namespace

REGISTER_TYPE(LightCollider2D)
    .Property("collisionMask", &LightCollider2D::CollisionMask, &LightCollider2D::SetCollisionMask)
    .Property("isStatic", &LightCollider2D::IsStatic, &LightCollider2D::SetStatic)
    .Property("isTrigger", &LightCollider2D::IsTrigger, &LightCollider2D::SetTrigger)
    .Property("offset", &LightCollider2D::Offset, &LightCollider2D::SetOffset);
REGISTER_TYPE(LightBoxCollider2D)
    .Base<LightCollider2D>()
    .Property("size", &LightBoxCollider2D::Size, &LightBoxCollider2D::SetSize);
REGISTER_TYPE(LightCircleCollider2D)
    .Base<LightCollider2D>()
    .Property("radius", &LightCircleCollider2D::Radius, &LightCircleCollider2D::SetRadius);

void LightCollider2D::SetCollisionMask(LayerMask mask) {
    // An equal value returns early and leaves the world unmarked. LightCompositeCollider2D relies
    // on this when it writes all its settings to each box although one has changed.
    if (mask == collisionMask_) return;
    collisionMask_ = mask;
    StateChanged();
}

void LightCollider2D::SetStatic(bool isStatic) {
    if (isStatic == isStatic_) return;
    isStatic_ = isStatic;
    StateChanged();
}

void LightCollider2D::SetTrigger(bool isTrigger) {
    if (isTrigger == isTrigger_) return;
    isTrigger_ = isTrigger;
    StateChanged();
}

void LightCollider2D::SetOffset(Vector2 offset) {
    // Compared before the assignment, as ShapeChanged needs the new offset in place to work out
    // the shape.
    const bool isChange = offset != offset_;
    offset_ = offset;
    ShapeChanged(isChange);
}

void LightCollider2D::StateChanged() {
    LightPhysicsSystem::MarkColliderStateDirty(this);
}

void LightCollider2D::ShapeChanged(bool isChange) {
    // Runs for an unchanged value too, so setting the same size again still brings the shape back
    // to the transform after SyncRuntimeState has put it elsewhere.
    RefreshWorldShape();
    if (isChange) LightPhysicsSystem::MarkColliderShapeDirty(this);
}

void LightCollider2D::RefreshWorldShape() {
    // The word class is needed here: inside the component the name Transform means the method and
    // hides the type.
    const class Transform& transform = Transform();
    const Vector3 scale = transform.WorldScale();
    UpdateWorldShape(transform.Position().XY(), scale.XY(), transform.Angle());
}

void LightCollider2D::SyncRuntimeState(const LightColliderTransformData& pose) {
    UpdateWorldShape(pose.WorldPosition, pose.WorldScale, pose.WorldRotation);
}

// Copies the world shape as last computed. A caller that needs the transform of this moment must
// call RefreshWorldShape first, as LightCollisionUtility::OverlapSnapshot does.
LightColliderSnapshot LightCollider2D::CreateSnapshot() const {
    LightColliderSnapshot snapshot;
    snapshot.InstanceId = InstanceId();
    if (const LightBody2D* body = ownerBody_.Get()) {
        // Shifted by one so that the first body can be told from no body: index 0 is written as 1,
        // and without an owner the field keeps its default.
        snapshot.BodyRuntimeIndexPlusOne = body->RuntimeBodyIndex() + 1;
        snapshot.BodyPosition = body->Position();
    }
    snapshot.Layer = Object().Layer();
    snapshot.CollisionMask = static_cast<std::int32_t>(collisionMask_.bits);
    snapshot.IsStatic = isStatic_;
    snapshot.IsTrigger = isTrigger_;
    WriteSnapshot(snapshot);
    return snapshot;
}

// Asks both masks, so the answer is the same from either side. Owner, static flag and whether
// either one is enabled play no part here; ShouldQueryPair adds the tests that a query needs.
bool LightCollider2D::CanCollideWith(const LightCollider2D* other) const {
    return other && !other->IsDestroyed() && (collisionMask_.bits & LayerBit(other->Layer())) != 0 &&
           (other->collisionMask_.bits & LayerBit(Layer())) != 0;
}

bool LightCollider2D::IsDebugColliding() const {
    return LightPhysicsSystem::HadContact(*this);
}

std::int32_t LightCollider2D::Layer() const {
    return Object().Layer();
}

// Tells the world where the collider is now, or false when it is inactive. The body's pose goes
// first; the collider's own transform counts when there is no owner or the owner has no runtime
// pose to give.
bool LightCollider2D::TryReadPose(LightColliderTransformData& pose) {
    if (!IsActiveAndEnabled()) return false;
    if (LightBody2D* body = ownerBody_.Get()) {
        // Must come before the read below: a transform moved since the last step would otherwise
        // be missed and the old pose returned.
        body->SyncRuntimePoseFromTransformIfChanged();
        if (body->TryGetRuntimeTransformData(pose)) {
            // A body on the same object shares its transform, so its pose fits as it is. For a
            // collider on another object, the place and angle relative to the body are carried
            // over to the body's pose.
            if (&body->Object() != &Object())
                pose = CarryOntoBody(pose, body->Transform().WorldToLocal(), Transform().LocalToWorld(),
                                     body->Transform().Angle(), Transform().Angle());
            return true;
        }
    }
    pose = pose_.Read(Transform());
    return true;
}

// Looks at the components of its own object, not at parents or children. One component may enter
// several lists, once for each interface it has. Components added later are missed until this runs
// again, which OnEnable sees to.
void LightCollider2D::RefreshListenerCache() {
    enterListeners_.clear();
    stayListeners_.clear();
    exitListeners_.clear();
    const SceneObject& object = Object();
    for (std::size_t at = 0; at < object.ComponentCount(); ++at) {
        Component& component = object.ComponentAt(at);
        if (auto* enter = ComponentClass::Cast<ILightCollisionEnterListener2D>(&component))
            enterListeners_.push_back({component, enter});
        if (auto* stay = ComponentClass::Cast<ILightCollisionStayListener2D>(&component))
            stayListeners_.push_back({component, stay});
        if (auto* exit = ComponentClass::Cast<ILightCollisionExitListener2D>(&component))
            exitListeners_.push_back({component, exit});
    }
}

bool LightCollider2D::ListensTo(LightContactPhase phase) const {
    switch (phase) {
        case LightContactPhase::Enter: return !enterListeners_.empty();
        case LightContactPhase::Stay: return !stayListeners_.empty();
        case LightContactPhase::Exit: return !exitListeners_.empty();
    }
    // Reached only by a value outside the three phases.
    return false;
}

void LightCollider2D::Dispatch(LightContactPhase phase, const LightContactView& contact) {
    // Built from this collider's side: it is the first in the info and the other one second. The
    // cast relies on each source in the world being a LightCollider2D, which is what
    // RegisterCollider takes.
    const LightCollisionInfo info{this, contact.Other.StaticCast<LightCollider2D>(), contact.Normal,
                                  contact.ContactPoint, contact.Penetration};
    switch (phase) {
        case LightContactPhase::Enter:
            return TellAll(enterListeners_, info,
                           [](auto& to, const auto& about) { to.OnLightCollisionEnter(about); });
        case LightContactPhase::Stay:
            return TellAll(stayListeners_, info,
                           [](auto& to, const auto& about) { to.OnLightCollisionStay(about); });
        case LightContactPhase::Exit:
            return TellAll(exitListeners_, info,
                           [](auto& to, const auto& about) { to.OnLightCollisionExit(about); });
    }
}

// A bound body wins while it is active and enabled; otherwise the one on the same object is taken
// under the same condition, or none. The bound body stays remembered, so it comes back into force
// when this runs after it has been enabled again.
void LightCollider2D::CacheOwnerBody() {
    const auto usable = [](LightBody2D* body) { return body && body->IsActiveAndEnabled() ? body : nullptr; };
    LightBody2D* body = usable(explicitOwnerBody_.Get());
    ownerBody_ = body ? body : usable(TryGet<LightBody2D>());
}

void LightCollider2D::BindOwnerBody(LightBody2D* body) {
    if (!body) return;
    explicitOwnerBody_ = ownerBody_ = body;
    StateChanged();
}

void LightCollider2D::UnbindOwnerBody(const LightBody2D* body) {
    // A match with either reference clears both. A call from a body that is neither changes
    // nothing, so a late unbind can't take the collider from its new owner.
    if (!body || (explicitOwnerBody_.Get() != body && ownerBody_.Get() != body)) return;
    explicitOwnerBody_ = ownerBody_ = nullptr;
    StateChanged();
}

void LightCollider2D::OnCreate() {
    CacheOwnerBody();
    RefreshListenerCache();
    RefreshWorldShape();
}

void LightCollider2D::OnEnable() {
    // Done again at each enabling, since bodies and listeners may have come or gone while the
    // collider was off.
    OnCreate();
    LightPhysicsSystem::RegisterCollider(this);
}

void LightCollider2D::OnDisable() {
    LightPhysicsSystem::UnregisterCollider(this);
}
void LightCollider2D::OnDestroy() {
    LightPhysicsSystem::UnregisterCollider(this);
}

void LightBoxCollider2D::SetSize(Vector2 size) {
    // A mirrored size is stored as its positive twin: (-2, 3) becomes (2, 3), and setting it over
    // (2, 3) counts as no change.
    const Vector2 positive{std::fabs(size.x), std::fabs(size.y)};
    const bool isChange = positive != box_.size;
    box_.size = positive;
    ShapeChanged(isChange);
}

void LightBoxCollider2D::UpdateWorldShape(Vector2 position, Vector2 scale, float degrees) {
    // The returned bounds are kept beside box_ because WriteSnapshot passes on both; they must
    // come from the same pose.
    worldBounds_ = box_.Update(Offset(), position, scale, degrees);
}

void LightCircleCollider2D::SetRadius(float radius) {
    // Negative values become 0, and so does NaN, as it fails the comparison.
    const float positive = radius > 0 ? radius : 0;
    const bool isChange = positive != circle_.radius;
    circle_.radius = positive;
    ShapeChanged(isChange);
}

void LightCircleCollider2D::UpdateWorldShape(Vector2 position, Vector2 scale, float degrees) {
    worldBounds_ = circle_.Update(Offset(), position, scale, degrees);
}

}  // namespace game

/*
 * Keeps simulated bodies and the scene's transforms in agreement, in both directions. Moves
 * reported on one channel become new poses and refitted shapes before a step; then the space
 * simulates, and the results go back to the transforms and on to the contacts. Between steps,
 * transforms show a blend of the last two poses. Our own writes are reported on the channel too,
 * so a body remembers the position, angle and move count it was last seen with, to tell them from
 * the game's. Bodies are handled parents first, because writing a parent also moves what hangs
 * below it.
 */
#include "engine/bodies/bodies.h"

#include "engine/bodies/body_space.h"
#include "engine/bodies/contact_book.h"
#include "engine/bodies/pointer_colliders.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace engine {
namespace {

constexpr float kRadians = std::numbers::pi_v<float> / 180;

Body* LiveBodyOn(const SceneObject& object) {
    Body* body = object.TryGet<Body>();
    return body && body->IsLive() ? body : nullptr;
}

// The search begins at the object itself, and the nearest live body wins.
Body* LiveBodyAbove(const SceneObject* object) {
    for (; object; object = object->Parent())
        if (Body* body = LiveBodyOn(*object)) return body;
    return nullptr;
}

int DepthOf(const SceneObject& object) {
    int depth = 0;
    for (const SceneObject* at = object.Parent(); at; at = at->Parent()) ++depth;
    return depth;
}

}  // namespace

Bodies::Bodies(World& world)
    : world_(world),
      space_(std::make_unique<BodySpace>()),
      contacts_(std::make_unique<ContactBook>(world)),
      channel_(world.OpenMoveChannel()) {
    world.AddToFrame(FramePlace::FixedStep, 0, [this] { Step(); });
    // Before the pointer looks for what it sees.
    world.AddToFrame(FramePlace::PointerEvents, -100, [this] { ShowBetweenSteps(); });
    world.Module<PointerColliders>();
}
Bodies::~Bodies() = default;

// ---- coming and going

void Bodies::Join(Collider& collider) {
    collider.Transform().WatchMoves(channel_);
    // Shapes aren't made here but when the changes are next taken up.
    NoteChange(collider);
}

void Bodies::Leave(Collider& collider) {
    contacts_->Remember(collider);
    // No host means that it isn't in the space, as before its first fitting.
    if (!collider.host_) return;
    space_->Detach(collider);
    // On a body, the collider shares the body's host and only leaves its list. Without one, the
    // host was made for it alone and goes with it.
    if (collider.body_)
        std::erase(collider.body_->colliders_, &collider);
    else
        space_->RemoveHost(collider.host_);
    collider.host_ = nullptr;
    collider.body_ = nullptr;
    collider.shapes_.clear();
}

void Bodies::NoteChange(Collider& collider) {
    // The flag keeps a collider from being queued again while it still waits.
    if (std::exchange(collider.isChanged_, true)) return;
    changed_.emplace_back(collider);
}

void Bodies::Join(Body& body) {
    body.host_ = space_->AddHost();
    body.builtMass_ = 0;
    body.Transform().WatchMoves(channel_);
    body.seenPosition_ = body.Transform().Position().XY();
    body.seenDegrees_ = body.Transform().Angle();
    body.seenMoves_ = body.Transform().MoveCount();
    // All three poses start out equal, so the first picture has nothing to blend. Poses hold
    // radians, transforms degrees.
    body.pose_ = body.before_ = body.shown_ = {body.seenPosition_, body.seenDegrees_ * kRadians};
    space_->Place(body.host_, body.pose_);
    space_->ApplySimulated(body);
    bodies_.push_back(&body);
    isSorted_ = false;
    // Colliders below may so far have stood alone or belonged to a body further up.
    Rehost(body);
}

void Bodies::Leave(Body& body) {
    // Queues the colliders below, so that the next take-up looks for another body for them.
    Rehost(body);
    // Walks a copy, since each Leave erases the collider from the body's own list.
    for (Collider* collider : std::vector<Collider*>(body.colliders_)) Leave(*collider);
    space_->RemoveHost(body.host_);
    body.host_ = nullptr;
    body.isMoving_ = body.isTurning_ = false;
    std::erase(bodies_, &body);
}

// All colliders below look for their body anew.
void Bodies::Rehost(Body& body) {
    body.Object().VisitBelow([this](SceneObject& object) {
        for (Collider* collider : object.GetAll<Collider>())
            if (collider->IsLive()) NoteChange(*collider);
    });
}

void Bodies::ApplySimulated(Body& body) {
    space_->ApplySimulated(body);
}

void Bodies::ApplyTorqueImpulse(Body& body, float impulse) {
    space_->ApplyTorqueImpulse(body, impulse);
}

// ---- where transforms are

void Bodies::TakeUpTransforms() {
    const std::vector<Transform*> moved = world_.TakeMoved(channel_);
    // Bodies come first: Fit turns shapes back by the body's shown angle, which has to match the
    // transform by then.
    for (const Transform* transform : moved)
        if (Body* body = LiveBodyOn(transform->Object())) TakeUpWrites(*body);
    for (const Transform* transform : moved) {
        const SceneObject& object = transform->Object();
        for (std::size_t i = 0; i < object.ComponentCount(); ++i)
            if (auto* collider = ComponentClass::Cast<Collider>(&object.ComponentAt(i)))
                if (collider->IsLive()) Fit(*collider);
    }
    if (changed_.empty()) return;
    // The list is taken out before the walk, so a change noted meanwhile goes to a fresh list and
    // doesn't disturb this one.
    for (const Ref<Collider>& ref : std::exchange(changed_, {}))
        if (Collider* collider = ref.Get()) {
            // A cleared flag means that the loop above has already fitted it.
            if (collider->IsLive() && collider->isChanged_) Fit(*collider);
            collider->isChanged_ = false;
        }
}

// Somebody wrote the transform, or a parent's. What still reads as it was left is no write.
void Bodies::TakeUpWrites(Body& body) {
    // Most reports are of what we wrote ourselves.
    if (body.Transform().MoveCount() == body.seenMoves_) return;
    // The object now hangs at another depth, so the order of parents first may no longer hold.
    if (DepthOf(body.Object()) != body.depth_) isSorted_ = false;
    const Vector2 position = body.Transform().Position().XY();
    const float degrees = body.Transform().Angle();
    body.seenMoves_ = body.Transform().MoveCount();
    // The sum is a short test of all three. Values that aren't finite are passed over, and the
    // body keeps its pose.
    if (!std::isfinite(position.x + position.y + degrees)) return;
    // Position and angle are judged apart because the transform may show a blend. With the pose at
    // x 10 and 9.5 shown, a write of the angle alone must not pull the body back to 9.5.
    if (position != body.seenPosition_)
        body.pose_.position = body.before_.position = body.shown_.position = position;
    if (degrees != body.seenDegrees_)
        body.pose_.angle = body.before_.angle = body.shown_.angle = degrees * kRadians;
    body.seenPosition_ = position;
    body.seenDegrees_ = degrees;
    space_->Place(body.host_, body.pose_);
}

void Bodies::Teleport(Body& body, const Body::Pose& pose) {
    if (!std::isfinite(pose.position.x + pose.position.y + pose.angle)) return;
    // `before_` jumps along, or the picture would slide from the old place to the new one.
    // `shown_` is left to Show, which compares against it.
    body.pose_ = body.before_ = pose;
    space_->Place(body.host_, pose);
    Show(body, pose);
}

void Bodies::Fit(Collider& collider) {
    Body* body = LiveBodyAbove(&collider.Object());
    ShapePlace placement;
    Body::Pose stand;
    if (body) {
        // From the body's object downwards the path stays the same to the last bit however the body moves.
        Matrix4 path;
        // Climbs from the collider to just below the body, putting each parent's matrix on the
        // left.
        for (const Transform* at = &collider.Transform(); at != &body->Transform(); at = at->Parent())
            path = Matrix4::FromTransform(at->LocalPosition(), at->LocalRotation(), at->LocalScale()) * path;
        // Brings in the scale of the body and of its parents. The translation is dropped, as the
        // host carries the position.
        Matrix4 scaled = body->Transform().LocalToWorld();
        scaled.m[12] = scaled.m[13] = scaled.m[14] = 0;
        // Turned back by the shown angle, not the pose's, because the shown one is what the
        // transform holds.
        const ShapePlace turned = ShapePlace::Of(scaled * path),
                         back = ShapePlace::Turned(-body->shown_.angle);
        placement = {back.Point(turned.x), back.Point(turned.y), back.Point(turned.origin)};
    } else {
        placement = ShapePlace::Of(collider.Transform().LocalToWorld());
        // Without a body, the host takes the position and the shape keeps only turn and scale, so
        // mere shifting never rebuilds it.
        stand.position = std::exchange(placement.origin, {});
    }
    // Out of the space until a later fitting finds finite values; having no host, it is then
    // attached anew.
    if (!placement.IsFinite() || !std::isfinite(stand.position.x + stand.position.y)) return Leave(collider);

    const bool isHosted = collider.host_ && collider.body_ == body;
    // Near is enough, so that rounding while a body turns doesn't rebuild its shapes.
    if (!isHosted || collider.isChanged_ || !placement.IsNear(collider.placement_)) {
        if (!isHosted) {
            // Has to come before the new body and host are set, because it takes the collider off
            // the old ones.
            Leave(collider);
            collider.body_ = body;
            collider.host_ = body ? body->host_ : space_->AddHost();
            if (body) body->colliders_.push_back(&collider);
        } else {
            space_->Detach(collider);
        }
        if (!body) space_->Place(collider.host_, stand);
        collider.placement_ = placement;
        collider.isChanged_ = false;
        collider.shapes_.clear();
        collider.MakeShapes(placement, collider.shapes_);
        // Last, once the host, placement and shapes are all in place.
        space_->Attach(collider);
    } else if (!body) {
        space_->Place(collider.host_, stand);
    }
}

// ---- the step

void Bodies::SortBodies() {
    if (std::exchange(isSorted_, true)) return;
    for (Body* body : bodies_) body->depth_ = DepthOf(body->Object());
    // Stable, so bodies of equal depth keep the order they had.
    std::stable_sort(bodies_.begin(), bodies_.end(),
                     [](const Body* a, const Body* b) { return a->depth_ < b->depth_; });
}

void Bodies::Step() {
    TakeUpTransforms();
    SortBodies();
    const float seconds = world_.Clock().FixedDelta();
    for (Body* body : bodies_) {
        // The pose before the step is kept as the start of the blend.
        body->before_ = body->pose_;
        space_->Prepare(*body, seconds);
    }
    // Runs once for all bodies, after every one of them has been prepared and before any is read.
    space_->Step(seconds);
    for (Body* body : bodies_) {
        space_->Read(*body);
        Show(*body, body->pose_);
    }
    // Our own writes are no moves of the game's, but a body at rest may hang below one that moves.
    for (const Transform* transform : world_.TakeMoved(channel_))
        if (Body* body = LiveBodyOn(transform->Object())) TakeUpWrites(*body);
    contacts_->Update(space_->Meetings());
}

// The picture trails the bodies by less than a step, and so never jerks.
void Bodies::ShowBetweenSteps() {
    if (std::none_of(bodies_.begin(), bodies_.end(), [](const Body* body) { return body->isInterpolated; }))
        return;
    TakeUpTransforms();
    SortBodies();
    const FrameClock& clock = world_.Clock();
    // How far the clock has gone into the next step: halfway gives 0.5. The limits below keep the
    // picture from running past the latest pose.
    const double share = (clock.Time() - clock.FixedTime()) / FrameClock::kFixedStep;
    const float t = static_cast<float>(std::clamp(share, 0.0, 1.0));
    // All of them: who hangs below another was carried along.
    for (Body* body : bodies_) {
        // A body that isn't interpolated starts from its latest pose, so the blend is that pose
        // itself. Otherwise x 1 before and x 2 now give 1.25 at a t of 0.25.
        const Body::Pose &from = body->isInterpolated ? body->before_ : body->pose_, &to = body->pose_;
        Show(*body, from == to ? to
                               : Body::Pose{LerpUnclamped(from.position, to.position, t),
                                            from.angle + (to.angle - from.angle) * t});
    }
    // Takes our own writes off the channel, and takes up bodies that were carried along by a
    // parent.
    for (const Transform* transform : world_.TakeMoved(channel_))
        if (Body* body = LiveBodyOn(transform->Object())) TakeUpWrites(*body);
}

void Bodies::Show(Body& body, const Body::Pose& pose) {
    Transform& transform = body.Transform();
    // A falling body isn't carried along by one above it; others are.
    const bool wasCarried = body.kind == BodyKind::Dynamic && transform.MoveCount() != body.seenMoves_;
    // Leaves `seenMoves_` alone, so TakeUpWrites still notices when a body of another kind was
    // carried.
    if (pose == body.shown_ && !wasCarried) return;
    if (wasCarried || pose.position != body.shown_.position) {
        transform.SetPosition({pose.position, transform.Position().z});
        // Read back rather than copied from the pose: the transform may return a slightly
        // different value, and the later comparison is exact.
        body.seenPosition_ = transform.Position().XY();
    }
    if (wasCarried || pose.angle != body.shown_.angle) {
        // With x and y both 0 the turn is about z alone and can be set outright. Otherwise only
        // the difference from the shown angle is added: from 30 to 40 degrees turns it by 10.
        const Quaternion rotation = transform.Rotation();
        // An object that is also tilted or turned over stays so.
        if (rotation.x == 0 && rotation.y == 0)
            transform.SetRotation(Quaternion::FromZ(pose.angle / kRadians));
        else
            transform.SetRotation(Quaternion::FromZ((pose.angle - body.shown_.angle) / kRadians) * rotation);
        body.seenDegrees_ = transform.Angle();
    }
    body.shown_ = pose;
    // Counted after the writes, so that they don't look like the game's.
    body.seenMoves_ = transform.MoveCount();
}

}  // namespace engine

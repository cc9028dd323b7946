/*
 * Moves falling bodies through a world of boxes and tells both sides who met whom. Boxes and
 * bodies enter the module's lists as they go live. Each step notes where the boxes lie, moves the
 * bodies one after another against those notes, then compares the pairs that meet now with those
 * of the last step. Handlers run last, when the notes are no longer read.
 */
#include "engine/bodies/falling_boxes.h"

#include "engine/registry/register.h"

#include <algorithm>
#include <cmath>

namespace engine {
namespace {

constexpr float kGravity = -9.81f;
// Left between what fell and what it landed on, so that rounding never lets them overlap.
constexpr float kGap = 0.001f;

float Vector3::*const kAxes[] = {&Vector3::x, &Vector3::y, &Vector3::z};

// How much of the way a box can go before it meets another; 1 when they don't meet. Two that overlap already
// let each other go.
float FreeShare(const Bounds& moving, Vector3 way, const Bounds& other) {
    // Both are shares of the way: where overlap on all axes begins, and where it ends. A box from
    // 4.5 to 5.5 that moves by -10 meets one from -1.5 to -0.5 at 0.5 and is through it at 0.7.
    float enter = 0, leave = 1;
    bool isApart = false;
    for (float Vector3::*axis : kAxes) {
        const float low = other.Min().*axis - moving.Max().*axis,
                    high = other.Max().*axis - moving.Min().*axis;
        const float step = way.*axis;
        isApart |= low >= 0 || high <= 0;
        if (step == 0) {
            if (low >= 0 || high <= 0) return 1;
            continue;
        }
        enter = std::max(enter, std::min(low / step, high / step));
        leave = std::min(leave, std::max(low / step, high / step));
    }
    // What lies behind brings leave to 0 or below, and what lies beyond the end brings enter to 1
    // or above, so neither counts as a meeting.
    if (!isApart || enter >= leave) return 1;
    return std::max(0.0f, enter - kGap / way.Length());
}

}  // namespace

// ---- components

Bounds SolidBox::Bounds() const {
    const Matrix4& toWorld = Transform().LocalToWorld();
    Vector3 extents;
    for (int column = 0; column < 3; ++column) {
        // Each half side is spread over the world's axes by the absolute entries of its column. A
        // unit cube turned 45 degrees about z reaches 2 * 0.5 * 0.707 = 0.707 along x and y.
        const float half = std::abs(size.*kAxes[column]) / 2;
        for (int row = 0; row < 3; ++row)
            extents.*kAxes[row] += half * std::abs(toWorld.m[static_cast<std::size_t>(column * 4 + row)]);
    }
    return {toWorld.MultiplyPoint(center), extents};
}

void SolidBox::OnLiveChanged(bool isLive) {
    std::vector<SolidBox*>& boxes = World().Module<FallingBoxes>().boxes_;
    if (isLive)
        boxes.push_back(this);
    else
        std::erase(boxes, this);
}

void FallingBody::OnLiveChanged(bool isLive) {
    std::vector<FallingBody*>& bodies = World().Module<FallingBoxes>().bodies_;
    if (isLive)
        bodies.push_back(this);
    else
        std::erase(bodies, this);
}

Vector3 FallingBody::Position() const {
    return Transform().Position();
}
void FallingBody::SetPosition(Vector3 position) {
    // Drops a waiting MoveTo, which would pull the body away again in the next step.
    isMoving_ = false;
    Transform().SetPosition(position);
}
void FallingBody::MoveTo(Vector3 position) {
    isMoving_ = true;
    target_ = position;
}
void FallingBody::SetKinematicBelow(SceneObject& object, bool isKinematic) {
    for (FallingBody* body : object.GetAllBelow<FallingBody>()) body->isKinematic = isKinematic;
}

// ---- the step

FallingBoxes::FallingBoxes(World& world) : world_(world) {
    world.AddToFrame(FramePlace::FixedStep, 10, [this] { Step(); });
}

void FallingBoxes::Step() {
    if (bodies_.empty()) return;
    placed_.clear();
    for (SolidBox* box : boxes_) {
        // A box without a live body is noted with none, and still stands in the way of others.
        FallingBody* body = box->Object().TryGetAbove<FallingBody>();
        placed_.push_back({box, body && body->IsLive() ? body : nullptr, box->Bounds()});
    }
    stopped_.clear();
    // Each body meets those before it in the list where they have just gone, so the order of the
    // list matters.
    for (FallingBody* body : bodies_) Move(*body, world_.Clock().FixedDelta());
    FindEntered();
}

void FallingBoxes::Move(FallingBody& body, float seconds) {
    const bool isLed = std::exchange(body.isMoving_, false);
    // The velocity changes before it is used: from rest, a step of 0.02 s gives -0.196 and a way
    // of -0.0039. Kinematic bodies still drift by a velocity they were given.
    if (!isLed && !body.isKinematic) body.velocity.y += kGravity * seconds;
    const Vector3 end = isLed ? body.target_ : body.Position() + body.velocity * seconds;
    const Vector3 way = end - body.Position();
    if (way == Vector3{}) return;

    float share = 1;
    const Placed* stopper = nullptr;
    SolidBox* stopped = nullptr;
    for (const Placed& own : placed_) {
        if (body.isKinematic) break;
        if (own.body != &body || own.box->isTrigger) continue;
        for (const Placed& other : placed_) {
            if (other.body == &body || other.box->isTrigger) continue;
            const float free = FreeShare(own.bounds, way, other.bounds);
            if (free >= share) continue;
            share = free;
            stopper = &other;
            stopped = own.box;
        }
    }
    if (stopper) {
        body.velocity = {};
        // Gravity pulls a resting body against its support again and again. Noting each stop keeps
        // the pair in touching_, so that it is told once and not in every step.
        stopped_.emplace_back(stopped, stopper->box);
    }
    if (share <= 0) return;
    // An unhindered body gets the end itself, as a sum could miss the target by rounding.
    body.Transform().SetPosition(share < 1 ? body.Position() + way * share : end);
    for (Placed& own : placed_)
        if (own.body == &body) own.bounds = own.box->Bounds();
}

void FallingBoxes::FindEntered() {
    std::vector<std::pair<Pair, bool>> now;
    for (const Pair& pair : stopped_) now.emplace_back(pair, false);
    for (std::size_t i = 0; i < placed_.size(); ++i)
        for (std::size_t k = i + 1; k < placed_.size(); ++k) {
            const Placed &a = placed_[i], &b = placed_[k];
            // Comparing bodies leaves out two boxes of one body, and also two without any, since
            // both hold null.
            if ((a.box->isTrigger || b.box->isTrigger) && a.body != b.body && a.bounds.Intersects(b.bounds))
                now.emplace_back(Pair{a.box, b.box}, true);
        }

    const auto before = std::exchange(touching_, {});
    struct Entry {
        Ref<SolidBox> a, b;
        bool isTrigger;
    };
    std::vector<Entry> entered;
    for (const auto& [pair, isTrigger] : now) {
        // Sorted, so that 3 with 7 and 7 with 3 are one key. The braces make minmax return values
        // instead of references to temporaries.
        const std::pair<std::int32_t, std::int32_t> ids =
            std::minmax({pair.first->InstanceId(), pair.second->InstanceId()});
        if (touching_.insert(ids).second && !before.contains(ids))
            entered.push_back({pair.first, pair.second, isTrigger});
    }
    // From here on handlers may end anything.
    for (const Entry& entry : entered) {
        Tell(entry.a, entry.b, entry.isTrigger);
        Tell(entry.b, entry.a, entry.isTrigger);
    }
}

void FallingBoxes::Tell(Ref<SolidBox> own, const Ref<SolidBox>& other, bool isTrigger) {
    if (!own || !other || !own->Object().IsActive()) return;
    // Looked up before the first event, whose handlers may destroy the box and with it the way to
    // its body.
    const Ref<FallingBody> body(own->Object().TryGetAbove<FallingBody>());
    (isTrigger ? own->triggerEntered : own->collisionEntered).RaiseLogged(*other);
    if (body && other && body->Object().IsActive())
        (isTrigger ? body->triggerEntered : body->collisionEntered).RaiseLogged(*other);
}

REGISTER_TYPE(SolidBox)
    .Field("isTrigger", &SolidBox::isTrigger)
    .Field("center", &SolidBox::center)
    .Field("size", &SolidBox::size);
REGISTER_TYPE(FallingBody)
    .Field("isKinematic", &FallingBody::isKinematic)
    .Field("velocity", &FallingBody::velocity)
    .Field("angularVelocity", &FallingBody::angularVelocity);

}  // namespace engine

/*
 * Keeps the moving state of bodies in arrays that share one index, while each body remembers its
 * world and its place there. A step begins with BeginStep, which takes over transforms moved by
 * hand and moves the bodies. ResolveBodyCollisions then solves the contacts it is given, and
 * WriteBackTransforms hands the resulting positions to the transforms. Impulses are carried from
 * one step to the next by contact key. Positions stand in both the states and the poses, and
 * whatever changes one must change the other.
 */
#include "field/physics2d/world/body_world.h"

#include "engine/jobs/parallel_for.h"

#include <algorithm>

namespace game {
namespace {

// Moving a body takes a few nanoseconds: fewer than this aren't worth other threads.
constexpr std::int32_t kBatch = 8192;
// Two steps' normals may differ by about 75 degrees; beyond that it is another contact.
constexpr float kSameContactCosine = 0.25f;

std::size_t At(std::int32_t index) {
    return static_cast<std::size_t>(index);
}

template <class List>
void SwapBack(List& list, std::int32_t index) {
    list[At(index)] = std::move(list.back());
    list.pop_back();
}

// Leaves position and velocity alone, so settings can change while a body is moving.
void Apply(const LightBodySettings& settings, LightBodyState& state) {
    state.type = settings.type;
    state.linearDrag = settings.linearDrag;
    state.inverseMass = settings.inverseMass;
    state.skinWidth = settings.skinWidth;
}

}  // namespace

void LightBodyRuntimeWorld::RegisterBody(BodySource* body) {
    if (!body) return;
    // A second registration refreshes the settings; the body keeps its place, position and speed.
    if (ContainsBody(body)) return SyncBodySettings(body);
    const LightColliderTransformData pose = body->ReadTransform();
    LightBodyState state{.position = pose.WorldPosition, .linearVelocity = body->ReadInitialLinearVelocity()};
    Apply(body->ReadSettings(), state);
    // Count() is the new body's index just until the arrays grow, so this comes before them.
    body->place_ = {this, Count()};
    bodies_.emplace_back(body);
    states_.push_back(state);
    poses_.push_back(pose);
    body->SetRuntimePose(pose);
}

void LightBodyRuntimeWorld::UnregisterBody(BodySource* body) {
    if (ContainsBody(body))
        RemoveAt(body->RuntimeBodyIndex());
    else if (body)
        body->ClearRuntimePose();
}

// A body that now belongs to another world is left alone, since its pose and place are that
// world's.
void LightBodyRuntimeWorld::Release(BodySource* body) const {
    if (!ContainsBody(body)) return;
    body->ClearRuntimePose();
    body->place_ = {};
}

void LightBodyRuntimeWorld::RemoveAt(std::int32_t index) {
    if (!Has(index)) return;
    Release(GetBody(index));
    // The last body is about to fill the gap: removing 0 of three gives body 2 the index 0. It
    // must be told before the swap, while it is still found at the back.
    if (BodySource* moved = bodies_.back().Get(); index != Count() - 1 && ContainsBody(moved))
        moved->place_.index = index;
    SwapBack(bodies_, index);
    SwapBack(states_, index);
    SwapBack(poses_, index);
    // Its keys are made of indices, which now mean others.
    solved_.clear();
}

void LightBodyRuntimeWorld::SyncBodySettings(const BodySource* body) {
    if (ContainsBody(body)) Apply(body->ReadSettings(), states_[At(body->RuntimeBodyIndex())]);
}

bool LightBodyRuntimeWorld::BeginStep(float seconds) {
    ReadTransforms();
    if (bodies_.empty()) return false;
    isSimulating_ = true;
    // A negative time, or one that isn't a number, counts as 0: contacts can still be solved, but
    // nothing moves.
    PrepareBodies(seconds > 0 ? seconds : 0, SleepVelocitySqr);
    return true;
}

// Drops what is gone or switched off, and what a later world has taken over. Whoever moves a transform by
// hand teleports its body, which keeps its speed.
void LightBodyRuntimeWorld::ReadTransforms() {
    // Goes backward because RemoveAt fills the gap with the last body, which has been looked at by
    // then. Going forward would skip it.
    for (std::int32_t index = Count() - 1; index >= 0; --index) {
        BodySource* body = GetBody(index);
        if (!ContainsBody(body) || !body->IsActiveAndEnabled()) {
            RemoveAt(index);
            continue;
        }
        const LightColliderTransformData pose = body->ReadTransform();
        // An unchanged pose leaves the state untouched, so just a transform that something else
        // has moved overrides the world's position.
        if (pose == poses_[At(index)]) continue;
        SetTransformData(index, pose);
        body->SetRuntimePose(pose);
    }
}

void LightBodyRuntimeWorld::PrepareBodies(float seconds, float sleepVelocitySqr) {
    const float step = seconds > 0 ? seconds : 0;
    // Each body touches its own entries alone, so the batches can run in any order.
    engine::ParallelFor(Count(), kBatch, [&](std::int32_t begin, std::int32_t end) {
        for (std::size_t at = At(begin); at < At(end); ++at) {
            IntegrateBody(states_[at], step, sleepVelocitySqr);
            poses_[at].WorldPosition = states_[at].position;
        }
    });
}

bool LightBodyRuntimeWorld::ResolveBodyCollisions(std::span<LightBodyCollisionResult> contacts) {
    // Nothing touched in this step, so impulses from the one before must not reach a later
    // contact.
    if (contacts.empty()) {
        solved_.clear();
        return false;
    }
    // Reads the last step's impulses, so it has to come before RememberImpulses, which replaces
    // them.
    WarmStart(contacts);
    solver_.Solve(contacts, states_, BodyCollisionSolveIterations);
    for (std::size_t at = 0; at < states_.size(); ++at) poses_[at].WorldPosition = states_[at].position;
    RememberImpulses(contacts);
    return true;
}

// With keys 3, 8 and 12 remembered and contacts 8, 12 and 3, the search walks forward to 8 and on
// to 12. For 3 it has gone too far, and a binary search over the part already passed brings it
// back.
void LightBodyRuntimeWorld::WarmStart(std::span<LightBodyCollisionResult> contacts) {
    // Both lists mostly rise by key, so the next one wanted is near the last one found.
    auto next = solved_.begin();
    for (LightBodyCollisionResult& contact : contacts) {
        contact.AccumulatedNormalImpulse = 0;
        if (solved_.empty() || !IsDynamicDynamicCollision(contact)) continue;
        const auto isBefore = [](const SolvedContact& solved, std::uint64_t key) { return solved.key < key; };
        if (next != solved_.begin() && (next - 1)->key >= contact.PairKey)
            next = std::lower_bound(solved_.begin(), next, contact.PairKey, isBefore);
        while (next != solved_.end() && next->key < contact.PairKey) ++next;
        // The same key isn't enough: if the bodies have slid around each other, the old impulse
        // would push in a wrong direction.
        if (next != solved_.end() && next->key == contact.PairKey &&
            Dot(contact.Normal, next->normal) > kSameContactCosine)
            contact.AccumulatedNormalImpulse = next->impulse;
    }
}

void LightBodyRuntimeWorld::RememberImpulses(std::span<const LightBodyCollisionResult> contacts) {
    solved_.clear();
    bool isSorted = true;
    for (const LightBodyCollisionResult& contact : contacts) {
        // One without an impulse begins the next step as a new one would.
        if (!(contact.AccumulatedNormalImpulse > 0) || !IsDynamicDynamicCollision(contact)) continue;
        // Notes whether the keys rise, which WarmStart needs; the sort is then left out when they
        // already do.
        isSorted &= solved_.empty() || solved_.back().key < contact.PairKey;
        solved_.push_back({contact.PairKey, contact.Normal, contact.AccumulatedNormalImpulse});
    }
    if (!isSorted)
        std::sort(solved_.begin(), solved_.end(), [](const auto& a, const auto& b) { return a.key < b.key; });
}

// Needs a BeginStep before it: the flag is cleared here, so a second call writes nothing. Bodies
// that aren't dynamic follow their transforms and are not written.
void LightBodyRuntimeWorld::WriteBackTransforms() {
    if (!isSimulating_) return;
    isSimulating_ = false;
    for (std::int32_t index = 0; index < Count(); ++index) {
        const LightBodyState& state = states_[At(index)];
        BodySource* body = state.type == LightBodyType::Dynamic ? GetBody(index) : nullptr;
        // Asked, not remembered: a transform below another body's has just moved with that.
        if (body && body->ReadTransform().WorldPosition != state.position)
            body->WriteTransformPosition(state.position);
    }
}

void LightBodyRuntimeWorld::ResetForDisable() {
    // Bodies hold a pointer to this world and their index in it, so they are released while the
    // list still names them.
    for (const auto& ref : bodies_) Release(ref.Get());
    *this = {};
}

Vector2 LightBodyRuntimeWorld::GetPosition(std::int32_t index) const {
    return Has(index) ? states_[At(index)].position : Vector2{};
}
// Written to both copies, or the next contact search and the solver would work from different
// places.
void LightBodyRuntimeWorld::SetPosition(std::int32_t index, Vector2 position) {
    if (!Has(index)) return;
    states_[At(index)].position = position;
    poses_[At(index)].WorldPosition = position;
}
Vector2 LightBodyRuntimeWorld::GetLinearVelocity(std::int32_t index) const {
    return Has(index) ? states_[At(index)].linearVelocity : Vector2{};
}
void LightBodyRuntimeWorld::SetLinearVelocity(std::int32_t index, Vector2 velocity) {
    if (Has(index)) states_[At(index)].linearVelocity = velocity;
}
// A missing body counts as immovable, which also covers the −1 that static contacts carry as their
// second index.
float LightBodyRuntimeWorld::GetInverseMass(std::int32_t index) const {
    return Has(index) ? states_[At(index)].inverseMass : 0;
}
float LightBodyRuntimeWorld::GetSkinWidth(std::int32_t index) const {
    return Has(index) ? states_[At(index)].skinWidth : 0;
}
BodySource* LightBodyRuntimeWorld::GetBody(std::int32_t index) const {
    return Has(index) ? bodies_[At(index)].Get() : nullptr;
}
// Sets the pose even when it fails, so the caller doesn't go on with an old one.
bool LightBodyRuntimeWorld::TryGetTransformData(std::int32_t index, LightColliderTransformData& pose) const {
    pose = Has(index) ? poses_[At(index)] : LightColliderTransformData{};
    return Has(index);
}
void LightBodyRuntimeWorld::SetTransformData(std::int32_t index, const LightColliderTransformData& pose) {
    if (!Has(index)) return;
    poses_[At(index)] = pose;
    states_[At(index)].position = pose.WorldPosition;
}
// False for contacts with static colliders, which therefore neither start from an impulse nor
// leave one behind.
bool LightBodyRuntimeWorld::IsDynamicDynamicCollision(const LightBodyCollisionResult& contact) const {
    return GetInverseMass(contact.FirstBodyRuntimeIndex) > 0 &&
           GetInverseMass(contact.SecondBodyRuntimeIndex) > 0;
}

}  // namespace game

/*
 * Moves bodies by their speed and resolves their contacts by changing positions and velocities in
 * place. Solve first applies the impulses remembered in the contacts, then goes over the pairs of
 * bodies several times, and last pushes bodies out of static colliders. A short list is solved on
 * the calling thread. A long one is split into groups that share no movable body, each of which
 * goes through the same passes on its own. Each contact leaves with its total impulse, which the
 * next step can start from.
 */
#include "field/physics2d/world/body_solver.h"

#include "engine/base/exact_math.h"
#include "engine/jobs/parallel_for.h"
#include "field/physics2d/world/growth.h"

#include <algorithm>
#include <numeric>

namespace game {
namespace {

// Fewer contacts than this are solved before other threads have woken up.
constexpr std::size_t kMinSharedContacts = 2048;
constexpr std::int32_t kContactsPerGroup = 128;

// Broken numbers count as 0.
float AtLeastZero(float value) {
    return value > 0 ? value : 0;
}

bool IsValid(std::int32_t index, std::span<const LightBodyState> bodies) {
    return index >= 0 && static_cast<std::size_t>(index) < bodies.size();
}

// Null unless both bodies exist and can move.
struct Movers {
    LightBodyState* first = nullptr;
    LightBodyState* second = nullptr;
    // Both pointers are set or neither is, so one tells for both.
    explicit operator bool() const { return first != nullptr; }
};
Movers FindMovers(const LightBodyCollisionResult& contact, std::span<LightBodyState> bodies) {
    if (!IsValid(contact.FirstBodyRuntimeIndex, bodies) || !IsValid(contact.SecondBodyRuntimeIndex, bodies))
        return {};
    LightBodyState& first = bodies[static_cast<std::size_t>(contact.FirstBodyRuntimeIndex)];
    LightBodyState& second = bodies[static_cast<std::size_t>(contact.SecondBodyRuntimeIndex)];
    // Written as a negation so that an inverse mass that isn't a number is refused too.
    if (!(first.inverseMass > 0) || !(second.inverseMass > 0)) return {};
    return {&first, &second};
}

// A normal that isn't zero is used as it is, without being brought to length 1. Otherwise the
// direction between the centers counts, and for equal centers the x axis.
Vector2 DirectionOr(Vector2 normal, Vector2 between) {
    if (normal.SquaredLength() > 0) return normal;
    const float length = between.Length();
    return length > 0 ? between / length : Vector2{1, 0};
}

// Equal and opposite, so the pair's momentum stays the same. A negative impulse takes back part of
// an earlier one.
void Push(const Movers& pair, Vector2 normal, float impulse) {
    pair.first->linearVelocity -= normal * impulse * pair.first->inverseMass;
    pair.second->linearVelocity += normal * impulse * pair.second->inverseMass;
}

// The amount stays in the contact, so SolvePair counts it as already given and adds just the
// difference. Where a body can't move it is cleared, or it would be remembered without having
// acted.
void ApplyWarmStart(LightBodyCollisionResult& contact, std::span<LightBodyState> bodies) {
    const Movers pair = FindMovers(contact, bodies);
    if (!pair) {
        contact.AccumulatedNormalImpulse = 0;
        return;
    }
    const float impulse = AtLeastZero(contact.AccumulatedNormalImpulse);
    if (impulse > 0) Push(pair, contact.Normal, impulse);
}

void SolvePair(LightBodyCollisionResult& contact, std::span<LightBodyState> bodies) {
    const Movers pair = FindMovers(contact, bodies);
    if (!pair) return;
    LightBodyState &first = *pair.first, &second = *pair.second;
    const Vector2 between = second.position - first.position;
    // Stored in the contact, so that later rounds keep this direction even after the bodies have
    // moved.
    const Vector2 normal = contact.Normal = DirectionOr(contact.Normal, between);
    const float skin = second.skinWidth > first.skinWidth ? second.skinWidth : first.skinWidth;
    // Earlier contacts may have moved the bodies since this one was found, so the depth is worked
    // out again. Found at 0.9 with a penetration of 0.1 and no skin, a pair that is now 0.95 apart
    // still lacks 0.05.
    const float error = contact.ReferenceSeparation + contact.Penetration + skin - Dot(normal, between);
    if (error > LightBodySolver::kMinPenetration) {
        const float correction = error / (first.inverseMass + second.inverseMass);
        first.position -= normal * correction * first.inverseMass;
        second.position += normal * correction * second.inverseMass;
    }
    const float before = AtLeastZero(contact.AccumulatedNormalImpulse);
    const float approach = Dot(normal, second.linearVelocity - first.linearVelocity);
    // Most contacts part already, and then the division would only give 0.
    if (before == 0 && approach >= 0) return;
    // The total is kept from falling below 0, not the change. With inverse masses of 1 and a total
    // of 1, parting at 0.5 lowers it to 0.75, a push of −0.25; parting at 4 would give −1, so it
    // stops at 0 and just the 1 is taken back.
    const float after = AtLeastZero(before - approach / (first.inverseMass + second.inverseMass));
    if (after != before) Push(pair, normal, after - before);
    contact.AccumulatedNormalImpulse = after;
}

// Runs once, after the rounds: the depth isn't measured again here, so a second visit would push
// the body out by the full depth once more.
void SolveStatic(const LightBodyCollisionResult& contact, std::span<LightBodyState> bodies) {
    if (!IsValid(contact.FirstBodyRuntimeIndex, bodies) || contact.SecondBodyRuntimeIndex >= 0) return;
    LightBodyState& body = bodies[static_cast<std::size_t>(contact.FirstBodyRuntimeIndex)];
    if (!(contact.Penetration > LightBodySolver::kMinPenetration) || !(body.inverseMass > 0)) return;
    const Vector2 normal = DirectionOr(contact.Normal, contact.StaticCenter - body.position);
    body.position -= normal * (body.skinWidth + contact.Penetration);
    if (const float into = Dot(normal, body.linearVelocity); into > 0) body.linearVelocity -= normal * into;
}

}  // namespace

void IntegrateBody(LightBodyState& body, float seconds, float sleepVelocitySqr) {
    if (body.type != LightBodyType::Dynamic) {
        body.linearVelocity = {};
        return;
    }
    if (body.linearVelocity == Vector2{}) return;
    body.position += body.linearVelocity * seconds;
    if (!(body.linearDrag > 0)) return;
    // Exponential decay can't turn the speed around, however long the step. At a drag of 60 and
    // 0.02 seconds, 1 − 1.2 would give −0.2 of the speed, while this leaves about 0.3.
    body.linearVelocity += -body.linearVelocity * (1 - engine::exact::Exp(-body.linearDrag * seconds));
    if (body.linearVelocity.SquaredLength() <= sleepVelocitySqr) body.linearVelocity = {};
}

// Shortens the path as it goes by linking each body it stops at to its grandparent. In the chain 3
// → 2 → 1 → 0, asking for 3 links it to 1 and returns 0. Since it writes parents_, it is called
// before the groups are shared out, not by the threads.
std::int32_t LightBodySolver::RootOf(std::int32_t body) {
    for (std::int32_t* parent = &parents_[static_cast<std::size_t>(body)]; *parent != body;
         parent = &parents_[static_cast<std::size_t>(body)]) {
        *parent = parents_[static_cast<std::size_t>(*parent)];
        body = *parent;
    }
    return body;
}

void LightBodySolver::JoinTouchingBodies(std::span<const LightBodyCollisionResult> contacts,
                                         std::size_t bodyCount) {
    parents_.resize(bodyCount);
    std::iota(parents_.begin(), parents_.end(), 0);
    for (const LightBodyCollisionResult& contact : contacts) {
        // A static collider isn't moved, so bodies that touch the same one needn't be solved
        // together.
        if (contact.SecondBodyRuntimeIndex < 0) continue;
        const std::int32_t a = RootOf(contact.FirstBodyRuntimeIndex),
                           b = RootOf(contact.SecondBodyRuntimeIndex);
        // The smaller root wins, so links lead downward and can't form a ring.
        parents_[static_cast<std::size_t>(std::max(a, b))] = std::min(a, b);
    }
}

// Say islands of 100, 50 and 200 contacts come in this order. The first two fill group 0 to 150,
// the third opens group 1, and the sums make the starts {0, 150, 350}. An island is not split,
// however large it is.
void LightBodySolver::GroupContacts(std::span<const LightBodyCollisionResult> contacts) {
    contactsOfRoot_.assign(parents_.size(), 0);
    groupOfRoot_.assign(parents_.size(), -1);
    const auto rootOf = [this](const auto& contact) {
        return static_cast<std::size_t>(RootOf(contact.FirstBodyRuntimeIndex));
    };
    for (const LightBodyCollisionResult& contact : contacts) ++contactsOfRoot_[rootOf(contact)];
    // Islands fill a group until it is worth a thread's while. Starts are counted one place further on, as in
    // any counting sort.
    groupStarts_.assign(2, 0);
    for (const LightBodyCollisionResult& contact : contacts) {
        const std::size_t root = rootOf(contact);
        if (groupOfRoot_[root] >= 0) continue;
        if (groupStarts_.back() >= kContactsPerGroup) groupStarts_.push_back(0);
        groupStarts_.back() += contactsOfRoot_[root];
        // There is one more entry than there are groups, so the last group's number is the size
        // less 2.
        groupOfRoot_[root] = static_cast<std::int32_t>(groupStarts_.size()) - 2;
    }
    std::partial_sum(groupStarts_.begin(), groupStarts_.end(), groupStarts_.begin());
    ReserveByDoubling(order_, contacts.size());
    order_.resize(contacts.size());
    // Going through the contacts in their order keeps that order within each group, on which the
    // result depends.
    for (std::size_t at = 0; at < contacts.size(); ++at) {
        const auto group = static_cast<std::size_t>(groupOfRoot_[rootOf(contacts[at])]);
        order_[static_cast<std::size_t>(groupStarts_[group]++)] = static_cast<std::int32_t>(at);
    }
    // Filling has moved each start to the next one's place.
    std::rotate(groupStarts_.begin(), groupStarts_.end() - 1, groupStarts_.end());
    // In the example, filling leaves {150, 350, 350}, and the rotation makes {350, 150, 350}; with
    // 0 in front the starts are back.
    groupStarts_.front() = 0;
}

void LightBodySolver::Solve(std::span<LightBodyCollisionResult> contacts, std::span<LightBodyState> bodies,
                            int iterations) {
    if (iterations < 1) iterations = kDefaultIterations;
    // Takes the way of visiting as a parameter, so that the whole list and a single group go
    // through the same three passes.
    const auto solve = [&](auto&& forEach) {
        forEach([&](LightBodyCollisionResult& contact) { ApplyWarmStart(contact, bodies); });
        for (int round = 0; round < iterations; ++round)
            forEach([&](LightBodyCollisionResult& contact) { SolvePair(contact, bodies); });
        forEach([&](LightBodyCollisionResult& contact) { SolveStatic(contact, bodies); });
    };
    // Grouping uses the indices unchecked. A list with a bad one is solved in plain order instead,
    // where each pass skips such contacts.
    const bool areValid =
        std::all_of(contacts.begin(), contacts.end(), [&](const LightBodyCollisionResult& contact) {
            return IsValid(contact.FirstBodyRuntimeIndex, bodies) &&
                   (contact.SecondBodyRuntimeIndex < 0 || IsValid(contact.SecondBodyRuntimeIndex, bodies));
        });
    if (contacts.size() < kMinSharedContacts || engine::WorkerCount() < 2 || !areValid) {
        solve([&](auto&& visit) {
            for (LightBodyCollisionResult& contact : contacts) visit(contact);
        });
        return;
    }
    JoinTouchingBodies(contacts, bodies.size());
    GroupContacts(contacts);
    engine::ParallelFor(
        static_cast<std::int64_t>(groupStarts_.size()) - 1, 1, [&](std::int32_t begin, std::int32_t end) {
            for (auto group = static_cast<std::size_t>(begin); group < static_cast<std::size_t>(end); ++group)
                solve([&](auto&& visit) {
                    for (std::int32_t at = groupStarts_[group]; at < groupStarts_[group + 1]; ++at)
                        visit(contacts[static_cast<std::size_t>(order_[static_cast<std::size_t>(at)])]);
                });
        });
}

}  // namespace game

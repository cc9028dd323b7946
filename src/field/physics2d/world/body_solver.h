#pragma once

#include "field/physics2d/world/body_contact.h"

#include <span>
#include <vector>

namespace game {

enum class LightBodyType : std::int32_t { Dynamic = 0, Kinematic = 1, Static = 2 };

// What the solver reads and writes of a body: half a cache line, since contacts visit bodies in no order.
struct LightBodyState {
    Vector2 position;
    Vector2 linearVelocity;
    // 0 = immovable.
    float inverseMass = 1;
    float skinWidth = 0;
    float linearDrag = 0;
    LightBodyType type = LightBodyType::Dynamic;
};

// Moves one body on by a step: position first, then drag. A body whose drag has slowed it below the sleep
// speed stops.
void IntegrateBody(LightBodyState& body, float seconds, float sleepVelocitySqr);

// Pushes touching bodies apart and takes away the speed at which they approach. Nothing bounces, rubs or
// turns.
class LightBodySolver {
public:
    static constexpr float kMinPenetration = 0.0001f;
    static constexpr int kDefaultIterations = 6;

    // The result is that of taking the contacts one after another in their order, also when several threads
    // share them.
    void Solve(std::span<LightBodyCollisionResult> contacts, std::span<LightBodyState> bodies,
               int iterations);

private:
    std::int32_t RootOf(std::int32_t body);
    void JoinTouchingBodies(std::span<const LightBodyCollisionResult> contacts, std::size_t bodyCount);
    void GroupContacts(std::span<const LightBodyCollisionResult> contacts);

    // Bodies that touch, directly or through others, share a root. Contacts are grouped so that no two groups
    // share a root: groups can be solved side by side, and each keeps the order of its contacts.
    std::vector<std::int32_t> parents_, contactsOfRoot_, groupOfRoot_, groupStarts_, order_;
};

}  // namespace game

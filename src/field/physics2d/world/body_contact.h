#pragma once

#include "field/physics2d/world/collider_data.h"
#include "field/physics2d/world/key_index.h"
#include "field/physics2d/world/physics_math.h"

#include <optional>
#include <span>
#include <vector>

namespace game {

// Two bodies that touch, or a body and a static collider.
struct LightBodyCollisionResult {
    // Two bodies: the smaller index in the high half, the larger in the low one. Static: the top bit, the
    // body, the collider's instance id.
    std::uint64_t PairKey = 0;
    std::int32_t FirstBodyRuntimeIndex = -1;
    // −1 = a static collider.
    std::int32_t SecondBodyRuntimeIndex = -1;
    Vector2 StaticCenter;
    // From the first body toward the other.
    Vector2 Normal;
    float Penetration = 0;
    // How far apart the two were along the normal when the contact was found.
    float ReferenceSeparation = 0;
    float AccumulatedNormalImpulse = 0;
};

// What a touching pair means for bodies; nothing for triggers and for colliders that no body holds.
std::optional<LightBodyCollisionResult> MakeBodyContact(const LightColliderSnapshot& first,
                                                        const LightColliderSnapshot& second,
                                                        const LightCollisionJobResult& hit);

// The step's body contacts. A body of several colliders may touch the same partner more than once: its
// deepest contact counts, at the place of the first.
class BodyContactList {
public:
    void Clear();
    void Add(const LightBodyCollisionResult& contact);
    std::span<LightBodyCollisionResult> Contacts() { return contacts_; }

private:
    std::vector<LightBodyCollisionResult> contacts_;
    // Contacts mostly come with rising keys, and then none can be there already. The index is made at the
    // first that doesn't.
    KeyIndex index_;
    bool isIndexed_ = false;
};

}  // namespace game

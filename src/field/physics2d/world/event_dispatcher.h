#pragma once

#include "engine/base/ref.h"
#include "field/physics2d/world/collider_source.h"
#include "field/physics2d/world/collision_pipeline.h"
#include "field/physics2d/world/key_index.h"

namespace game {

// Compares the contacts of a step with those of the step before, and tells both colliders of each pair that
// it began, goes on or has ended.
class EventDispatcher {
public:
    // Pairs told of in one rendered frame.
    struct Counts {
        std::int32_t frame = -1;
        std::int32_t enter = 0, stay = 0, exit = 0;
    };

    // Begun and lasting contacts in their order, then the ended ones in theirs. When a listener throws, the
    // step counts as not told: what began in it is told again by the next one. Takes the list over, since a
    // listener may start another pass, and leaves an empty one.
    void Dispatch(const ColliderRegistry& registry, std::vector<LightCollisionManifold>& manifolds,
                  std::int32_t frame);
    // The contacts of a collider that leaves the world end, even if it is back in the same place by the next
    // step, as a pooled object may be. Such contacts are told as ended before all others, and then as begun.
    void NoteLeft(std::int32_t colliderId) { left_.push_back(colliderId); }
    // Forgets all contacts, and tells nobody.
    void Clear();
    // In the last step.
    bool HadContact(std::int32_t colliderId) const;

private:
    // The contacts of one step, and the colliders at the places that these name. A crowd has thousands of
    // contacts in each step, but its colliders seldom come and go.
    struct Step {
        std::vector<LightCollisionManifold> contacts;
        std::vector<engine::Ref<ColliderSource>> colliders;
        std::int32_t placesRevision = -1;
    };

    void Compare(const Step& current, std::vector<char>& isLasting, std::vector<char>& isNew);
    bool IsInterrupted(std::uint64_t pairKey) const;
    static void Report(LightContactPhase phase, const Step& step, std::size_t at);

    Step previous_, spare_;
    KeyIndex endedKeys_;
    // Colliders that have left since the last step that was told.
    std::vector<std::int32_t> left_;
    KeyIndex leftIds_;
    Counts counts_;
    std::uint32_t clears_ = 0, passes_ = 0;
};

}  // namespace game

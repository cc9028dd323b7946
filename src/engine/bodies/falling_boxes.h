#pragma once

#include "engine/base/event.h"
#include "engine/base/rect.h"
#include "engine/scene/world.h"

#include <set>
#include <vector>

namespace engine {

// Boxes in three dimensions, for a stage with depth: they fall, stop where they land, and are noticed.
// Nothing bounces, slides or topples.

// Its edges run along the axes of the world, around all that a turned one would fill.
class SolidBox : public Component {
public:
    // Notices who comes in, and stops nobody.
    bool isTrigger = false;
    Vector3 center, size{1, 1, 1};

    engine::Bounds Bounds() const;

    // With the other box, after the step. One of the two is a trigger: any overlap counts, also of two that
    // are moved by hand.
    Event<SolidBox&> triggerEntered;
    // A falling body was stopped.
    Event<SolidBox&> collisionEntered;

    void OnLiveChanged(bool isLive) override;
};

// Carries the boxes on its object and below it. Whoever writes the transform puts it there.
class FallingBody : public Component {
public:
    // It hangs where it is, and moves only when told to.
    bool isKinematic = false;
    // The angular velocity is kept for who reads it; nothing turns by it.
    Vector3 velocity, angularVelocity;

    Vector3 Position() const;
    void SetPosition(Vector3 position);
    // In the next step.
    void MoveTo(Vector3 position);
    // All bodies on an object and below it that are active.
    static void SetKinematicBelow(SceneObject& object, bool isKinematic);

    // What its boxes are told, too.
    Event<SolidBox&> triggerEntered, collisionEntered;

    void OnLiveChanged(bool isLive) override;

private:
    friend class FallingBoxes;
    bool isMoving_ = false;
    Vector3 target_;
};

// Moves them, once in each fixed step: world.Module<FallingBoxes>().
class FallingBoxes {
public:
    explicit FallingBoxes(World& world);

private:
    friend class SolidBox;
    friend class FallingBody;
    using Pair = std::pair<SolidBox*, SolidBox*>;

    // A box as it lies at this moment.
    struct Placed {
        SolidBox* box;
        FallingBody* body;
        Bounds bounds;
    };
    void Step();
    void Move(FallingBody& body, float seconds);
    void FindEntered();
    void Tell(Ref<SolidBox> own, const Ref<SolidBox>& other, bool isTrigger);

    World& world_;
    std::vector<SolidBox*> boxes_;
    std::vector<FallingBody*> bodies_;
    std::vector<Placed> placed_;
    // Who touches whom since when: by id, as boxes die.
    std::set<std::pair<std::int32_t, std::int32_t>> touching_;
    std::vector<Pair> stopped_;
};

}  // namespace engine

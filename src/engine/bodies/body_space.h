#pragma once

#include "engine/bodies/body.h"
#include "engine/bodies/body_contact.h"
#include "engine/bodies/collider.h"

#include <memory>
#include <vector>

class b2World;

namespace engine {

// Two colliders that the last step brought together.
struct Meeting {
    Collider* a;
    Collider* b;
    // Then nobody has looked yet whether they really overlap.
    bool isTrigger;
    // They touched within the step, and may have parted since.
    bool isBrief;
    int pointCount;
    // Normals point from a to b.
    ContactPoint points[2];
};

// The only place that speaks to the rigid body library. It calls back while its world is locked, so it is
// told everything beforehand and asked for everything afterwards.
class BodySpace {
public:
    BodySpace();
    ~BodySpace();

    b2Body* AddHost();
    void RemoveHost(b2Body* host);
    void Place(b2Body* host, const Body::Pose& pose);
    static ShapePlace PlacementOf(const b2Body* host);
    // Builds or removes what stands for the collider's shapes on its host.
    void Attach(Collider& collider);
    void Detach(Collider& collider);

    void ApplySimulated(Body& body);
    void ApplyTorqueImpulse(Body& body, float impulse);

    // Hands over what the game wants of a body, before the step.
    void Prepare(Body& body, float seconds);
    void Step(float seconds);
    // Takes back where it went.
    void Read(Body& body);
    const std::vector<Meeting>& Meetings() const { return meetings_; }

    // Colliders whose surroundings touch the box: look closer.
    void CollectNear(const Rect& box, std::vector<Collider*>& found);

private:
    class Listener;
    void ApplySettings(Body& body);

    std::unique_ptr<Listener> listener_;
    std::unique_ptr<b2World> world_;
    std::vector<Meeting> meetings_;
    std::uint32_t query_ = 0;
};

}  // namespace engine

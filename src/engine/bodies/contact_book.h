#pragma once

#include "engine/bodies/body_contact.h"
#include "engine/bodies/body_space.h"

#include <string>
#include <vector>

namespace engine {

class World;

// Who touches whom since the last step, and the notices that follow from it.
class ContactBook {
public:
    explicit ContactBook(World& world) : world_(world) {}

    // Compares with the step before and tells both sides. Handlers may do anything.
    void Update(const std::vector<Meeting>& meetings);
    // Before a collider goes: whoever is told later still wants its object's name and tag.
    void Remember(const Collider& leaving);

private:
    enum class Kind { Entered, Staying, Left };
    struct Side {
        Ref<Collider> collider;
        // Those who are told, also when the collider itself is gone: its object, and that of its body.
        Ref<SceneObject> object, bodyObject;
        std::string name, tag;
        // Who was never told of an entry hears of no leaving.
        bool wasTold = false;
    };
    // The older collider first.
    struct Pair {
        Side sides[2];
        bool isTrigger = false;
        std::size_t firstPoint = 0, pointCount = 0;
        bool Precedes(const Pair& other) const;
    };

    void List(const std::vector<Meeting>& meetings);
    static void Fill(Side& side, Collider& collider);
    void Tell(Pair& pair, Kind kind);
    void TellSide(Pair& pair, int side, Kind kind);
    bool Send(SceneObject& receiver, const BodyContact& contact, Kind kind, bool isTrigger);

    World& world_;
    // In a fixed order, so that notices come in the same order each time.
    std::vector<Pair> pairs_, ended_;
    // Of all pairs; normals point at the younger side.
    std::vector<ContactPoint> points_;
};

}  // namespace engine

#pragma once

#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <span>
#include <string_view>

namespace engine {

class Collider;
class SceneObject;

struct ContactPoint {
    Vector2 position;
    // Points at the receiver: what stands on the ground is told one that points up.
    Vector2 normal;
};

// What the handlers of a contact or a trigger are told.
struct BodyContact {
    Ref<Collider> own;
    // On "left" it may be gone; its object's name and tag are still there.
    Ref<Collider> other;
    std::string_view otherName, otherTag;
    // Only of contacts, and not on "left".
    std::span<const ContactPoint> points;

    // Null when it is gone.
    SceneObject* OtherObject() const;
};

// A component hears of contacts when it also derives from one of these. Notices come after each fixed step,
// to the collider's object and to its body's, on both sides. A pair without a dynamic body gives none, and
// two colliders of one body neither. A disabled component is told too, one on an inactive object is not.
//
// A handler may destroy, switch off or move anything.

class ContactEnteredHandler {
public:
    virtual void OnContactEntered(const BodyContact& contact) = 0;

protected:
    ~ContactEnteredHandler() = default;
};
// Every step while they touch, after the first; also when nothing moves.
class ContactStayingHandler {
public:
    virtual void OnContactStaying(const BodyContact& contact) = 0;

protected:
    ~ContactStayingHandler() = default;
};
class ContactLeftHandler {
public:
    virtual void OnContactLeft(const BodyContact& contact) = 0;

protected:
    ~ContactLeftHandler() = default;
};
// One of the two is a trigger.
class TriggerEnteredHandler {
public:
    virtual void OnTriggerEntered(const BodyContact& contact) = 0;

protected:
    ~TriggerEnteredHandler() = default;
};
class TriggerLeftHandler {
public:
    virtual void OnTriggerLeft(const BodyContact& contact) = 0;

protected:
    ~TriggerLeftHandler() = default;
};

}  // namespace engine

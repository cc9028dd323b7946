#pragma once

#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <vector>

class b2Body;

namespace engine {

class Collider;

enum class BodyKind {
    // Falls, is pushed and bounces.
    Dynamic,
    // Moves by its velocity alone and pushes others.
    Kinematic,
    Static,
};

// Moves its object by the laws of mechanics, once in each fixed step. All live colliders on the object and
// below it are its form, down to those of the next body.
//
// Whoever writes the transform, or a parent's, puts the body there; it keeps its velocity. All fields may be
// changed at any time. Faster than 100 units a second it can't go.
class Body : public Component {
public:
    BodyKind kind = BodyKind::Dynamic;
    float mass = 1;
    float gravityScale = 1;
    // Share of the velocity lost in a second, about.
    float damping = 0, angularDamping = 0.05f;
    bool isRotationFrozen = false;
    // Also fast bodies stop at other moving ones in place of jumping through.
    bool isContinuous = false;
    // The object shows a place between the last two steps, for smooth pictures; Position() is the true one.
    bool isInterpolated = false;
    // Units and degrees a second. A static body loses both.
    Vector2 velocity;
    float angularVelocity = 0;

    // Off: it doesn't move and its colliders are nowhere.
    bool IsSimulated() const { return isSimulated_; }
    void SetSimulated(bool isSimulated);

    Vector2 Position() const;
    void SetPosition(Vector2 position);
    // Degrees; more than one turn counts on.
    float Rotation() const;
    // In the next step, pushing what stands in the way; the velocity afterwards is the one before.
    void MoveTo(Vector2 position);
    void TurnTo(float degrees);

    // At once.
    void AddImpulse(Vector2 impulse);
    void AddTorqueImpulse(float impulse);

    void OnLiveChanged(bool isLive) override;

private:
    friend class Bodies;
    friend class BodySpace;
    friend class Collider;

    void TakeUp() const;

    struct Pose {
        Vector2 position;
        // Radians.
        float angle = 0;
        bool operator==(const Pose&) const = default;
    };

    bool isSimulated_ = true;
    bool isMoving_ = false, isTurning_ = false;
    Pose target_;

    // ---- kept by the world's Bodies; null while it is off
    b2Body* host_ = nullptr;
    std::vector<Collider*> colliders_;
    // The true one, that of the step before, and what the object shows.
    Pose pose_, before_, shown_;
    // What the transform said when it was last looked at, in its own numbers.
    Vector2 seenPosition_;
    float seenDegrees_ = 0;
    std::uint32_t seenMoves_ = 0;
    int depth_ = 0;
    float builtMass_ = 0;
    // As handed to the step, in radians.
    float spin_ = 0;
};

}  // namespace engine

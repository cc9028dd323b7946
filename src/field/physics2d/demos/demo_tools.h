#pragma once

#include "core/prelude.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"

#include <string>

namespace engine {
class Label;
}

namespace game {

class LightPhysicsSystem;

// Against the clock.
Vector2 Rotate(Vector2 v, float degrees);

// Small random numbers that a seed repeats on every machine and in every version.
class XorShift32 {
public:
    explicit XorShift32(std::uint32_t seed) : state_(seed) { Next(); }
    std::uint32_t Next() {
        const std::uint32_t drawn = state_;
        state_ ^= state_ << 13;
        state_ ^= state_ >> 17;
        state_ ^= state_ << 5;
        return drawn;
    }
    // 0 ≤ result < 1.
    float Unit();

private:
    std::uint32_t state_;
};

// A dark box with a benchmark's figures, in pixels from the upper left corner of the screen.
class DemoOverlay {
public:
    void Show(SceneObject& owner, const Rect& place, const std::string& text);

private:
    Ref<engine::Label> label_;
};

// Smoothed frame rate, and the average since a benchmark has warmed up.
class FrameRateMeter {
public:
    void Restart(const Component& owner, float delaySeconds);
    // Once a frame.
    void Count(const Component& owner);
    float FramesPerSecond() const;
    // "61.3", or "Warming up... (3s)".
    std::string AverageText(const Component& owner) const;

private:
    float smoothedSeconds_ = 0;
    float delay_ = 0;
    bool isRecording_ = false;
    double startTime_ = 0;
    std::int32_t startFrame_ = 0;
};

// A child that holds what a benchmark has built. It is made when missing, and emptied.
SceneObject& PrepareRuntimeRoot(SceneObject& owner, const std::string& name);
// The place of an item in a centred grid of rows.
Vector2 GridPlace(int index, int count, int columns, Vector2 spacing);
// Turns back at the edges, keeping its speed.
void Bounce(Vector2& position, Vector2& velocity, Vector2 min, Vector2 max);
// "\nActive Colliders: …" and the further figures of the world; nothing without one.
std::string PhysicsFigures(LightPhysicsSystem* system);

}  // namespace game

#pragma once

#include "seeds/seed_data.h"

#include <optional>

namespace game {

enum class SeedAnimationKind : std::uint8_t { None, Launch, FruitTransform, Disappear, FruitAmplify };

// The one animation that a seed or fruit is playing. Its curves are formulas of the time.
struct SeedAnimationState {
    static constexpr float LaunchDistance = 1.5f, LaunchHeight = 1.2f, LaunchDuration = 0.5f;
    static constexpr float TransformDuration = 0.35f, AmplifyDuration = 0.4f, DisappearDuration = 0.15f;
    static constexpr float BreathScale = 0.1f, BreathDuration = 1.2f;

    SeedAnimationKind Kind = SeedAnimationKind::None;
    double StartTime = 0;
    float Duration = 0;
    Vector2 LaunchOrigin, LaunchTarget;
    float ArcHeight = LaunchHeight;
    Vector2 StartScale, TargetScale;
    float RestingRotation = 0;
    std::optional<double> PunchStartTime;  // Of the bounce that follows a launch or a transformation.

    static SeedAnimationState CreateLaunchAnimation(double now, Vector2 origin, Vector2 target,
                                                    float rotation);
    static SeedAnimationState CreateTransformAnimation(double now, float rotation);
    static SeedAnimationState CreateAmplifyAnimation(double now, Vector2 startScale, Vector2 targetScale);
    static SeedAnimationState CreateDisappearAnimation(double now, Vector2 scale);

    static Vector2 ResolveRandomLaunchTarget(Vector2 origin, float farthest = LaunchDistance);
    // What the landing bounce adds to the scale.
    static Vector2 ResolvePunchScale(float progress);
    // From 1 up by the amplitude in one duration, and back in the next.
    static float ResolveBreathScale(double seconds, float amplitude = BreathScale,
                                    float duration = BreathDuration);

    bool IsInTheAir() const { return Kind == SeedAnimationKind::Launch && !PunchStartTime; }
    // Poses the picture. At its end the kind becomes None.
    void Advance(double now, SeedRenderState& render);
};

}  // namespace game

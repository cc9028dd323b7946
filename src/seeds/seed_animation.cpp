/*
 * Works out how a seed or fruit looks at a given time. The factories record a kind, a start time,
 * a duration and the end points. Advance turns the time passed into a progress from 0 to 1 and
 * writes the pose for it, so skipped frames don't add up to an error. Launches and fruit
 * transforms end with a short punch of the scale, and the kind falls back to None when all is
 * done.
 */
#include "seeds/seed_animation.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/tween/ease.h"

#include <cmath>

namespace game {
namespace {

using Animation = SeedAnimationState;

constexpr float kLandingPunchSeconds = 0.25f, kTransformPunchSeconds = 0.2f;
constexpr int kLandingPunchVibrato = 6;
constexpr float kLandingPunchElasticity = 0.5f, kLandingPunchScale = 0.15f;

float Progress(double elapsed, float duration) {
    // A duration of zero or less counts as finished, which also avoids the division.
    return duration > 0 ? Clamp01(static_cast<float>(elapsed / duration)) : 1;
}

// From one value to another while the progress goes from `begin` to `end`.
template <class T>
T Phase(Ease ease, float progress, float begin, float end, T from, T to) {
    // The range must not be empty, as its length is the divisor. Progress is clamped, but an ease
    // such as OutBack may still run past the target for a while.
    return from + (to - from) * Evaluate(ease, Clamp01((progress - begin) / (end - begin)));
}

Vector2 EvaluateParabola(Vector2 start, Vector2 control, Vector2 end, float t) {
    return LerpUnclamped(LerpUnclamped(start, control, t), LerpUnclamped(control, end, t), t);
}

void UpdateLaunchAnimation(const Animation& launch, float t, SeedRenderState& render) {
    // The curve rises only half as high as its control point: with an ArcHeight of 2, it passes 1
    // above the middle between origin and target at t = 0.5.
    const Vector2 control = (launch.LaunchOrigin + launch.LaunchTarget) * 0.5f + Vector2{0, launch.ArcHeight};
    render.Position = EvaluateParabola(launch.LaunchOrigin, control, launch.LaunchTarget, t);
    render.Scale = Vector2::One() * (t < 0.6f ? Phase(Ease::OutBack, t, 0, 0.6f, 0.0f, 1.3f)
                                              : Phase(Ease::InOutSine, t, 0.6f, 1, 1.3f, 1.0f));
    render.Rotation = launch.RestingRotation;
}

// A quarter turn while it shrinks, another while it pops up, and back while it settles.
void UpdateFruitTransformAnimation(float rotation, float t, SeedRenderState& render) {
    // In each pair x is the start and y the end. A phase starts where the one before it ended, so
    // the pose doesn't jump; at t = 0.475 the second is half done and the turn is 135 degrees.
    const auto pose = [&](Ease ease, float begin, float end, Vector2 scales, Vector2 turns) {
        render.Scale = Vector2::One() * Phase(ease, t, begin, end, scales.x, scales.y);
        render.Rotation = rotation + Phase(Ease::Linear, t, begin, end, turns.x, turns.y);
    };
    if (t < 0.25f)
        pose(Ease::InQuad, 0, 0.25f, {1, 0.3f}, {0, 90});
    else if (t < 0.7f)
        pose(Ease::OutBack, 0.25f, 0.7f, {0.3f, 1.4f}, {90, 180});
    else
        pose(Ease::InOutSine, 0.7f, 1, {1.4f, 1}, {180, 0});
}

void UpdateFruitAmplifyAnimation(const Animation& growth, float t, SeedRenderState& render) {
    // Wider and flatter first, then 12% beyond the target: growing from 1 to 1.5 peaks at 1.68,
    // before the overshoot of the ease.
    const Vector2 squash = growth.StartScale * Vector2{1.1f, 0.88f}, peak = growth.TargetScale * 1.12f;
    if (t < 0.18f)
        render.Scale = Phase(Ease::InOutSine, t, 0, 0.18f, growth.StartScale, squash);
    else if (t < 0.68f)
        render.Scale = Phase(Ease::OutBack, t, 0.18f, 0.68f, squash, peak);
    else
        render.Scale = Phase(Ease::InOutSine, t, 0.68f, 1, peak, growth.TargetScale);
}

void UpdateDisappearAnimation(const Animation& end, float t, SeedRenderState& render) {
    // Both fall with the square of what is left, so halfway through, alpha and scale are at a
    // quarter.
    render.Alpha = (1 - t) * (1 - t);
    render.Scale = end.StartScale * render.Alpha;
}

}  // namespace

Animation Animation::CreateLaunchAnimation(double now, Vector2 origin, Vector2 target, float rotation) {
    return {.Kind = SeedAnimationKind::Launch,
            .StartTime = now,
            .Duration = LaunchDuration,
            .LaunchOrigin = origin,
            .LaunchTarget = target,
            .RestingRotation = rotation};
}

Animation Animation::CreateTransformAnimation(double now, float rotation) {
    return {.Kind = SeedAnimationKind::FruitTransform,
            .StartTime = now,
            .Duration = TransformDuration,
            .RestingRotation = rotation};
}

Animation Animation::CreateAmplifyAnimation(double now, Vector2 startScale, Vector2 targetScale) {
    return {.Kind = SeedAnimationKind::FruitAmplify,
            .StartTime = now,
            .Duration = AmplifyDuration,
            .StartScale = startScale,
            .TargetScale = targetScale};
}

Animation Animation::CreateDisappearAnimation(double now, Vector2 scale) {
    return {.Kind = SeedAnimationKind::Disappear,
            .StartTime = now,
            .Duration = DisappearDuration,
            .StartScale = scale};
}

Vector2 Animation::ResolveRandomLaunchTarget(Vector2 origin, float farthest) {
    const float angle = Random::Shared().Range(0.0f, 360.0f) * kDegreesToRadians;
    // The distance lies between 60% and 100% of the farthest: for 2, between 1.2 and 2.
    return origin +
           Vector2{exact::Cos(angle), exact::Sin(angle)} * Random::Shared().Range(0.6f * farthest, farthest);
}

Vector2 Animation::ResolvePunchScale(float progress) {
    if (progress >= 1) return {};
    // The turning points alternate in sign, the negative ones at half strength, and fade to zero
    // at the sixth: 1, about -0.42, about 0.67, and so on.
    const auto amplitude = [](int swing) {
        return (swing % 2 == 0 ? 1 : -kLandingPunchElasticity) *
               (1 - static_cast<float>(swing) / kLandingPunchVibrato);
    };
    // At progress 0.25 this is 1.5, halfway from the second turning point to the third. Progress 1
    // has already returned, so the swing is at most 5.
    const float swings = Clamp01(progress) * kLandingPunchVibrato;
    const int swing = static_cast<int>(swings);
    const float wider = Phase(Ease::OutQuad, swings - static_cast<float>(swing), 0, 1, amplitude(swing),
                              amplitude(swing + 1));
    // What the width gains the height loses. The punch begins at its widest, 1.15 by 0.85 once
    // added to a scale of one.
    return Vector2{wider, -wider} * kLandingPunchScale;
}

float Animation::ResolveBreathScale(double seconds, float amplitude, float duration) {
    // Rises for one duration and falls for the next, so a full breath takes two. The remainder is
    // taken in double, which keeps it exact enough after a long running time.
    const auto cycle = static_cast<float>(std::fmod(seconds / duration, 2));
    return 1 + amplitude * Evaluate(Ease::InOutSine, 1 - std::abs(cycle - 1));
}

void Animation::Advance(double now, SeedRenderState& render) {
    const float t = Progress(now - StartTime, Duration);
    float punchSeconds = 0;
    switch (Kind) {
        case SeedAnimationKind::None: return;
        case SeedAnimationKind::Launch:
            UpdateLaunchAnimation(*this, t, render);
            punchSeconds = kLandingPunchSeconds;
            break;
        case SeedAnimationKind::FruitTransform:
            UpdateFruitTransformAnimation(RestingRotation, t, render);
            punchSeconds = kTransformPunchSeconds;
            break;
        case SeedAnimationKind::FruitAmplify: UpdateFruitAmplifyAnimation(*this, t, render); break;
        case SeedAnimationKind::Disappear: UpdateDisappearAnimation(*this, t, render); break;
    }
    if (t < 1) return;
    if (punchSeconds > 0) {
        // The punch starts at the first call that finds the movement finished, so a late frame
        // doesn't cut it short.
        if (!PunchStartTime) PunchStartTime = now;
        const float punch = Progress(now - *PunchStartTime, punchSeconds);
        // Replaces the scale that the pose at t = 1 has just written, while the position and
        // rotation from it stay. The last call adds nothing and leaves a scale of exactly one.
        render.Scale = Vector2::One() + ResolvePunchScale(punch);
        if (punch < 1) return;
    }
    Kind = SeedAnimationKind::None;
}

}  // namespace game

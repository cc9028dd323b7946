/*
 * Turns a part of the time into a part of the way. Evaluate finds the family and the form from the
 * number of the Ease, then asks In for the family's curve. The out and in-out forms are that same
 * curve, mirrored or put together from two halves.
 */
#include "engine/tween/ease.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"

namespace engine {
namespace {

float Bounce(float t) {
    constexpr float n = 7.5625f, d = 2.75f;
    if (t < 1 / d) return n * t * t;
    if (t < 2 / d) return t -= 1.5f / d, n * t * t + 0.75f;
    if (t < 2.5f / d) return t -= 2.25f / d, n * t * t + 0.9375f;
    return t -= 2.625f / d, n * t * t + 0.984375f;
}

// Each family by its "in" form; out and in-out are mirrored from it.
enum class Family { Sine, Quad, Cubic, Quart, Quint, Bounce, Back, Elastic };

float In(Family family, float t, float overshoot) {
    switch (family) {
        case Family::Sine: return 1 - exact::Cos(t * kPi / 2);
        case Family::Quad: return t * t;
        case Family::Cubic: return t * t * t;
        case Family::Quart: return t * t * t * t;
        case Family::Quint: return t * t * t * t * t;
        case Family::Bounce: return 1 - Bounce(1 - t);
        case Family::Back: return t * t * ((overshoot + 1) * t - overshoot);
        case Family::Elastic:
            return -exact::Pow(2.0f, 10 * t - 10) * exact::Sin((t * 10 - 10.75f) * 2 * kPi / 3);
    }
    return t;
}

}  // namespace

float Evaluate(Ease ease, float t, float overshoot) {
    // Both ends are set here because a formula can miss them: Elastic alone would give about
    // -0.0005 at 0.
    if (t <= 0) return 0;
    if (t >= 1) return 1;
    if (ease == Ease::Linear) return t;
    // Relies on both enums keeping the same order, with three forms for each family: OutBack is
    // 20, so index 19, family 6 and form 1.
    const int index = static_cast<int>(ease) - 1;
    const auto family = static_cast<Family>(index / 3);
    if (index % 3 == 0) return In(family, t, overshoot);
    if (index % 3 == 1) return 1 - In(family, 1 - t, overshoot);
    // Both halves overshoot within half the time, so they need more of it to look alike.
    if (family == Family::Back) overshoot *= 1.525f;
    // InOutQuad gives 0.125 at 0.25 and 0.875 at 0.75.
    return t < 0.5f ? In(family, 2 * t, overshoot) / 2 : 1 - In(family, 2 - 2 * t, overshoot) / 2;
}

}  // namespace engine

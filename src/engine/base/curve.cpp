/*
 * Evaluates a curve as cubic Hermite pieces between neighbouring keys, found by binary search,
 * which relies on the keys being sorted by time. The factories build curves of one or two keys.
 */
#include "engine/base/curve.h"

#include <algorithm>
#include <cmath>

namespace engine {

float Curve::Evaluate(float time) const {
    if (keys.empty()) return 0;
    // The first key later than `time`. A time right on a key thus has that key on its left, and
    // the span below is never 0.
    const auto right = std::upper_bound(keys.begin(), keys.end(), time,
                                        [](float t, const CurveKey& key) { return t < key.time; });
    if (right == keys.begin()) return keys.front().value;
    if (right == keys.end()) return keys.back().value;
    const CurveKey& a = right[-1];
    const CurveKey& b = *right;
    // An infinite slope would turn the polynomial into infinities or NaN.
    if (std::isinf(a.outSlope) || std::isinf(b.inSlope)) return a.value;
    const float span = b.time - a.time;
    const float t = (time - a.time) / span;
    const float t2 = t * t, t3 = t2 * t;
    // The slopes are per unit of time while t runs from 0 to 1, hence the factor `span`.
    return (2 * t3 - 3 * t2 + 1) * a.value + (t3 - 2 * t2 + t) * span * a.outSlope +
           (3 * t2 - 2 * t3) * b.value + (t3 - t2) * span * b.inSlope;
}

Curve Curve::Constant(float value) {
    return {{{0, value, 0, 0}}};
}

Curve Curve::Linear(float startTime, float startValue, float endTime, float endValue) {
    // Avoids dividing by zero; the end value wins.
    if (startTime == endTime) return Constant(endValue);
    const float slope = (endValue - startValue) / (endTime - startTime);
    return {{{startTime, startValue, slope, slope}, {endTime, endValue, slope, slope}}};
}

Curve Curve::EaseInOut(float startTime, float startValue, float endTime, float endValue) {
    return {{{startTime, startValue, 0, 0}, {endTime, endValue, 0, 0}}};
}

}  // namespace engine

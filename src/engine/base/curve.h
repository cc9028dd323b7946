#pragma once

#include <vector>

namespace engine {

struct CurveKey {
    float time = 0, value = 0;
    // Rise per unit of time, before and after the key. An infinite slope holds the left key's value up to the
    // next.
    float inSlope = 0, outSlope = 0;

    bool operator==(const CurveKey&) const = default;
};

// A value over time through keys in rising order. Before the first and after the last key their values hold.
struct Curve {
    std::vector<CurveKey> keys;

    bool operator==(const Curve&) const = default;
    // 0 without keys.
    float Evaluate(float time) const;
    // The last key's time; 0 without keys.
    float Duration() const { return keys.empty() ? 0 : keys.back().time; }

    static Curve Constant(float value);
    static Curve Linear(float startTime, float startValue, float endTime, float endValue);
    // Starts and ends level.
    static Curve EaseInOut(float startTime, float startValue, float endTime, float endValue);
};

}  // namespace engine

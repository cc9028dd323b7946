#pragma once

#include "engine/base/color.h"

#include <vector>

namespace engine {

struct GradientColorKey {
    Color color;  // its alpha isn't used
    float time = 0;

    bool operator==(const GradientColorKey&) const = default;
};

struct GradientAlphaKey {
    float alpha = 1;
    float time = 0;

    bool operator==(const GradientAlphaKey&) const = default;
};

// A colour over 0 to 1, with keys in rising order of time; white and opaque where there are none.
struct Gradient {
    std::vector<GradientColorKey> colorKeys;
    std::vector<GradientAlphaKey> alphaKeys;

    bool operator==(const Gradient&) const = default;
    Color Evaluate(float time) const;

    static Gradient Between(const Color& start, const Color& end);
};

}  // namespace engine

/*
 * Evaluates a gradient by mixing the two keys around a time, separately for color and alpha.
 */
#include "engine/base/gradient.h"

#include "engine/base/numbers.h"

namespace engine {
namespace {

// The two keys around `time` and how far it is from the first to the second.
template <class Key, class Mix>
auto Between(const std::vector<Key>& keys, float time, Mix mix) {
    // Becomes the first key later than `time`, so the keys must be sorted.
    std::size_t right = 0;
    while (right < keys.size() && keys[right].time <= time) ++right;
    if (right == 0) return mix(keys.front(), keys.front(), 0.0f);
    // Past either end the outermost key is mixed with itself, which holds its value.
    if (right == keys.size()) return mix(keys.back(), keys.back(), 0.0f);
    const Key &a = keys[right - 1], &b = keys[right];
    // b is strictly later than a, so this never divides by zero.
    return mix(a, b, (time - a.time) / (b.time - a.time));
}

}  // namespace

Color Gradient::Evaluate(float time) const {
    Color color = Color::White();
    if (!colorKeys.empty())
        color = engine::Between(colorKeys, time, [](const auto& a, const auto& b, float t) {
            return LerpUnclamped(a.color, b.color, t);
        });
    // Replaces whatever alpha the color keys gave.
    color.a =
        alphaKeys.empty() ? 1 : engine::Between(alphaKeys, time, [](const auto& a, const auto& b, float t) {
            return LerpUnclamped(a.alpha, b.alpha, t);
        });
    return color;
}

Gradient Gradient::Between(const Color& start, const Color& end) {
    return {{{start, 0}, {end, 1}}, {{start.a, 0}, {end.a, 1}}};
}

}  // namespace engine

/*
 * Tests curves and gradients at their keys, between them and outside them, and what they give
 * without keys.
 */
#include "engine/base/curve.h"
#include "engine/base/gradient.h"

#include <gtest/gtest.h>

#include <limits>

namespace engine {
namespace {

TEST(Curve, HoldsItsEndsAndPassesThroughItsKeys) {
    const Curve curve = Curve::EaseInOut(1, 10, 3, 20);
    EXPECT_EQ(curve.Evaluate(0), 10);
    EXPECT_EQ(curve.Evaluate(1), 10);
    EXPECT_EQ(curve.Evaluate(2), 15);
    // Shows the level start: t = 0.05 gives about 10.07, where a straight line would give 10.5.
    EXPECT_LT(curve.Evaluate(1.1f), 10.1f);
    EXPECT_EQ(curve.Evaluate(9), 20);
    EXPECT_FLOAT_EQ(Curve::Linear(0, 0, 4, 8).Evaluate(1), 2);
    EXPECT_EQ(Curve().Evaluate(1), 0);
}

TEST(Curve, InfiniteSlopeHoldsTheLeftValueUpToTheNextKey) {
    constexpr float kStep = std::numeric_limits<float>::infinity();
    const Curve curve{{{0, 1, 0, kStep}, {1, 2, 0, 0}}};
    EXPECT_EQ(curve.Evaluate(0.999f), 1);
    // On the key's own time its value already counts.
    EXPECT_EQ(curve.Evaluate(1), 2);
}

TEST(Gradient, MixesColourAndAlphaByKeysOfTheirOwn) {
    const Gradient gradient{{{{1, 0, 0}, 0.5f}, {{0, 0, 1}, 1}}, {{0, 0}, {1, 0.5f}}};
    // Before the first colour key red holds, while alpha is halfway between its keys at 0 and 0.5.
    EXPECT_EQ(gradient.Evaluate(0.25f), (Color{1, 0, 0, 0.5f}));
    // Now the colour is halfway between its keys, and alpha holds its last value.
    EXPECT_EQ(gradient.Evaluate(0.75f), (Color{0.5f, 0, 0.5f, 1}));
    EXPECT_EQ(Gradient().Evaluate(0.3f), Color::White());
}

}  // namespace
}  // namespace engine

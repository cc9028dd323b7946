/*
 * Checks the number helpers together with big integers, damping, vectors and noise. The arithmetic
 * tests compare exact results at or just past the edge of a range, where a wrong rounding or a
 * silent wrap would show. The damping and noise tests take many steps and check the bounds at
 * every one, handing the state of one step to the next where there is any.
 */
#include "engine/base/numbers.h"
#include "engine/base/big_integer.h"
#include "engine/base/error.h"
#include "engine/base/smoothing.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace engine {
namespace {

TEST(Numbers, RoundAndSaturateByName) {
    // 2.5 and 3.5 both lie halfway, so the even neighbour decides: one goes down to 2, the other
    // up to 4.
    EXPECT_EQ(RoundHalfToEven(2.5f), 2);
    EXPECT_EQ(RoundHalfToEven(3.5f), 4);
    EXPECT_EQ(RoundHalfAwayFromZero(-2.5), -3);
    EXPECT_EQ(ToInt32(3e9f), 2147483647);
    EXPECT_EQ(ToInt32(-3e9f), std::numeric_limits<std::int32_t>::min());
    EXPECT_EQ(ToInt32(std::nanf("")), 0);
    EXPECT_EQ(ToInt64(1e30), std::numeric_limits<std::int64_t>::max());
    // The true product, −4,900,000,000, lies below the lowest int32.
    EXPECT_EQ(MultiplySaturating(70000, -70000), std::numeric_limits<std::int32_t>::min());
}

constexpr auto kMin = std::numeric_limits<std::int64_t>::min();

TEST(Numbers, CheckedArithmeticFailsWithOverflow) {
    // The plus turns each lambda into a plain function pointer, which gives the braced list a
    // single element type. Each action misses its range by exactly one.
    for (const auto& act : {+[] { MultiplyChecked(kMin, -1); }, +[] { ToInt32Checked(2147483648); },
                            +[] { ToInt64Checked(BigInteger(kMin) - 1); }}) {
        try {
            act();
            ADD_FAILURE();
        } catch (const Error& error) {
            EXPECT_EQ(error.Kind(), ErrorKind::Overflow);
        }
    }
    EXPECT_EQ(ToInt64Checked(BigInteger(kMin)), kMin);
}

TEST(BigInteger, KeepsRatiosExact) {
    BigInteger a = 1, b = 1;
    for (int i = 1; i <= 60; ++i) a *= i;
    for (int i = 1; i <= 58; ++i) b *= i;
    // 60! is far too large for 64 bits, yet the quotient is just 59 × 60 = 3540.
    EXPECT_EQ(ToInt64Checked(a / b), 59 * 60);
    EXPECT_EQ(GreatestCommonDivisor(a, b), b);
    // Division drops the fraction towards zero and the remainder takes the sign of the dividend:
    // −3 × 2 − 1 = −7.
    EXPECT_EQ(BigInteger(-7) / 2, -3);
    EXPECT_EQ(BigInteger(-7) % 2, -1);
}

TEST(SmoothDamp, ArrivesWithoutPassingTheTarget) {
    float value = 0, velocity = 0;
    for (int i = 0; i < 200; ++i) {
        const float next = SmoothDamp(value, 10, velocity, 0.3f, 1.0f / 50);
        ASSERT_GE(next, value);
        ASSERT_LE(next, 10);
        value = next;
    }
    EXPECT_NEAR(value, 10, 0.001f);
}

TEST(SmoothDamp, ObeysItsSpeedLimitAndStandsStillWithoutTime) {
    Vector2 velocity;
    // With a time step of 0 the place must come back unchanged.
    EXPECT_EQ(SmoothDamp(Vector2{3, 4}, Vector2{9, 9}, velocity, 0.2f, 0.0f), (Vector2{3, 4}));
    Vector2 place;
    // 50 steps of 0.02 at a speed of at most 5 cover at most 5 units; the 0.001 below leaves room
    // for rounding.
    for (int i = 0; i < 50; ++i) place = SmoothDamp(place, Vector2{1000, 0}, velocity, 0.2f, 0.02f, 5);
    EXPECT_GT(place.x, 3);
    EXPECT_LE(place.x, 5.001f);
}

TEST(SmoothDamp, TurnsTheShortWay) {
    float velocity = 0;
    // From 10 to 350 it is 20 degrees down through 0 but 340 up, so the first step must go below
    // 10.
    EXPECT_LT(SmoothDampAngle(10, 350, velocity, 0.1f, 0.02f), 10);
}

TEST(Vectors, MoveTowardsStopsAtTheTarget) {
    // The way is 5 long, so a step of 2.5 ends at its middle.
    EXPECT_TRUE(Approximately(MoveTowards(Vector2{0, 0}, Vector2{3, 4}, 2.5f), Vector2{1.5f, 2}));
    EXPECT_EQ(MoveTowards(Vector3{0, 0, 0}, Vector3{3, 4, 0}, 5), (Vector3{3, 4, 0}));
    // Start and target coincide, so there is no direction to divide out.
    EXPECT_EQ(MoveTowards(Vector2{1, 1}, Vector2{1, 1}, 0), (Vector2{1, 1}));
}

TEST(PerlinNoise, IsSmoothAndFillsItsRange) {
    float least = 1, most = 0;
    for (int i = 0; i < 20000; ++i) {
        const float x = static_cast<float>(i) * 0.137f - 900, y = static_cast<float>(i % 97) * 0.31f;
        const float value = PerlinNoise(x, y);
        ASSERT_NEAR(PerlinNoise(x + 0.001f, y), value, 0.005f);
        least = std::fmin(least, value);
        most = std::fmax(most, value);
    }
    EXPECT_GE(least, 0);
    EXPECT_LE(most, 1);
    // A constant would pass the two checks above; these make the noise come near both ends.
    EXPECT_LT(least, 0.2f);
    EXPECT_GT(most, 0.8f);
}

}  // namespace
}  // namespace engine

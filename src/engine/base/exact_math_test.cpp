/*
 * Guards the exact functions with two known hard cases and with one checksum per function over
 * 20000 pseudo-random inputs. A change in the functions, the ranges or the order of the random
 * draws changes the sums.
 */
#include "engine/base/exact_math.h"
#include "engine/base/random.h"

#include <gtest/gtest.h>

#include <bit>

namespace engine {
namespace {

// C libraries were seen to differ in these.
TEST(ExactMath, RoundsToTheNearestFloat) {
    EXPECT_EQ(exact::Atan2(-0.96f, 4.25f), -0x1.c6f8bcp-3f);
    EXPECT_EQ(exact::Acos(-0.556f), 0x1.1486bep+1f);
}

// A sum of the bits of many results, so that no machine can differ in any of them.
TEST(ExactMath, GivesTheSameBitsOnEveryMachine) {
    constexpr struct {
        const char* name;
        float (*function)(double, double);
        // Both arguments are drawn from this range. It starts above zero for the logarithms and
        // for pow, which keeps their results finite.
        float least, most;
        std::uint32_t bits;
    } kCases[] = {
        {"sin", [](double a, double) { return exact::Sin(a); }, -10, 10, 4207827305},
        {"cos", [](double a, double) { return exact::Cos(a); }, -10, 10, 2426943445},
        {"tan", [](double a, double) { return exact::Tan(a); }, -10, 10, 4149675583},
        {"asin", [](double a, double) { return exact::Asin(a); }, -1, 1, 2645228571},
        {"acos", [](double a, double) { return exact::Acos(a); }, -1, 1, 1537301950},
        {"atan2", &exact::Atan2, -10, 10, 3866655971},
        {"exp", [](double a, double) { return exact::Exp(a); }, -10, 10, 1479871462},
        {"log", [](double a, double) { return exact::Log(a); }, 0.01f, 100, 2272718484},
        {"log2", [](double a, double) { return exact::Log2(a); }, 0.01f, 100, 3083553542},
        {"pow", &exact::Pow, 0.01f, 10, 1200529109},
    };
    for (const auto& each : kCases) {
        // Each case starts from the same seed, so cases can be added or reordered without changing
        // the other sums.
        Random random(1);
        std::uint32_t bits = 0;
        for (int i = 0; i < 20000; ++i) {
            // b is drawn even for functions that ignore it.
            const float a = random.Range(each.least, each.most), b = random.Range(each.least, each.most);
            // The factor makes the order of the results count; the unsigned sum simply wraps.
            bits = bits * 31 + std::bit_cast<std::uint32_t>(each.function(a, b));
        }
        EXPECT_EQ(bits, each.bits) << each.name;
    }
}

}  // namespace
}  // namespace engine

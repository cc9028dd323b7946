/*
 * Fixes the formatter's results at its edges: rounding, signs, exponents, braces and buffers of
 * just the right size. The examples compare single texts. The random test has no expected texts;
 * it damages good patterns and demands that FormatList, TryFormatList and FormatListInto agree on
 * each, and that a refused pattern gives a format error and no other.
 */
#include "engine/base/format.h"
#include "engine/base/error.h"
#include "engine/base/test_mode.h"

#include <gtest/gtest.h>

#include <limits>

namespace engine {
namespace {

TEST(Format, WritesNumbersByTheirPattern) {
    struct Case {
        // Holding the argument itself lets one table mix integers, floats and doubles, each with
        // its own kind, so 0.35f is still rounded as a float.
        FormatArgument value;
        const char* pattern;
        const char* expected;
    };
    const Case cases[] = {
        {0.35f, "F1", "0.4"},
        {2.5f, "F0", "3"},
        {-0.04f, "F1", "0.0"},
        {-0.05f, "F1", "-0.1"},
        {9.995, "F2", "10.00"},
        {5, "F1", "5.0"},
        {1e10f, "F0", "10000000000"},
        {0.001f, "F4", "0.0010"},
        {7, "D2", "07"},
        {-7, "D2", "-07"},
        {123, "D2", "123"},
        {0, "D1", "0"},
        {5, "000", "005"},
        {1.25f, "0.0", "1.3"},
        {3.0f, "0.#", "3"},
        {0.04f, "0.#", "0"},
        {-0.04f, "0.#", "0"},
        {1.23456789, "0.######", "1.234568"},
        {0.5f, "#.##", ".5"},
        {12.0f, "0.0#", "12.0"},
        {0.5f, "+0.####;-0.####;0", "+0.5"},
        {-0.5f, "+0.####;-0.####;0", "-0.5"},
        {0, "+0.####;-0.####;0", "0"},
        {-0.00001f, "+0.####;-0.####;0", "0"},
        {-3, "0;0", "3"},
        {-3, "0", "-3"},
        {1234567.0f, "0.##E+0", "1.23E+6"},
        {0.00995f, "0.#E+0", "1E-2"},
        {0, "0.##E+0", "0E+0"},
        {9.99f, "0.#E+0", "1E+1"},
        {std::numeric_limits<std::int64_t>::min(), "0", "-9223372036854775808"},
        {std::numeric_limits<std::uint64_t>::max(), "", "18446744073709551615"},
        {std::numeric_limits<float>::infinity(), "F1", "Infinity"},
    };
    for (const Case& c : cases) EXPECT_EQ(FormatNumber(c.value, c.pattern), c.expected) << c.pattern;
}

TEST(Format, ShortestTextOfFloats) {
    EXPECT_EQ(ToText(0.1f), "0.1");
    EXPECT_EQ(ToText(16777216.0f), "16777216");
    EXPECT_EQ(ToText(-120.0f), "-120");
    EXPECT_EQ(ToText(1e10f), "1E+10");
    EXPECT_EQ(ToText(0.00001), "1E-05");
    EXPECT_EQ(ToText(0.0001), "0.0001");
    EXPECT_EQ(ToText(-0.0f), "0");
    EXPECT_EQ(ToText(true), "True");
}

TEST(Format, FillsArgumentsAndDoubledBraces) {
    EXPECT_EQ(Format("{1}/{0:F1} {{x}} {2}", 2.0f, "龙", false), "龙/2.0 {x} False");
    EXPECT_EQ(Format("plain"), "plain");
    EXPECT_EQ(Format("{0:F1}", "text"), "text");
    // Every failing attempt below is given this string, and the check after the loop shows that
    // none of them touched it.
    std::string kept = "kept";
    // With 1.5f as the only argument, "{1}" has none to take, "{0:D2}" asks for a whole number,
    // "{0:F100}" exceeds the 99 places and the last index overflows.
    for (const char* pattern : {"{", "}", "{0", "{}", "{x}", "{1}", "{0:}}", "{0:Q}", "{0:N2}", "{0:D2}",
                                "{0,5}", "{-1}", "{0:F100}", "{0:0;0;0;0}", "{99999999999999999999}"}) {
        const FormatArgument arguments[] = {FormatArgument(1.5f)};
        EXPECT_FALSE(TryFormatList(kept, pattern, arguments)) << pattern;
        try {
            Format(pattern, 1.5f);
            // Unlike FAIL, this lets the loop go on to the remaining patterns.
            ADD_FAILURE() << pattern;
        } catch (const Error& error) {
            EXPECT_EQ(error.Kind(), ErrorKind::Format);
        }
    }
    EXPECT_EQ(kept, "kept");
}

TEST(Format, IntoABufferGivesNothingWhenItIsTooSmall) {
    // "12.34" fills all five bytes, which shows that no room is needed for a terminating zero;
    // "123.40" needs six and gives 0.
    char buffer[5];
    EXPECT_EQ(FormatInto(buffer, "{0:F2}", 12.34f), 5u);
    EXPECT_EQ(std::string_view(buffer, 5), "12.34");
    EXPECT_EQ(FormatInto(buffer, "{0:F2}", 123.4f), 0u);
}

TEST(Format, DamagedPatternsAreFormatErrorsAndNothingElse) {
    constexpr std::string_view kSeeds[] = {"{0:F1} of {1}", "{1:D2}:{2:00}", "{0:+0.####;-0.####;0}",
                                           "{3:0.##E+0}"};
    constexpr std::string_view kSpice[] = {"{",  "}", ":",   "E+0",          "0.#", "F99",
                                           "D9", ";", "{0:", "999999999999", "龙"};
    for (RandomTest test(2'000'000); test.Next();) {
        Random& random = test.Source();
        const std::string pattern = Damage(random.Pick(kSeeds), kSpice, random);
        const float value = random.Range(-2000.0f, 2000.0f);
        // Covers a float, a text, an integer and a double, the last so large that a fixed pattern
        // can write more than thirty digits.
        const FormatArgument arguments[] = {value, "龙", random.Range(-100, 100), value * 1e30};
        std::string text;
        // Either this is true and FormatList returns the same text, or it is false and FormatList
        // throws.
        const bool isGood = TryFormatList(text, pattern, arguments);
        try {
            ASSERT_EQ(FormatList(pattern, arguments), text);
            ASSERT_TRUE(isGood) << pattern;
            char buffer[64];
            // Exactly 64 bytes still fit; anything longer must report 0.
            ASSERT_EQ(FormatListInto(buffer, pattern, arguments), text.size() <= 64 ? text.size() : 0);
        } catch (const Error& error) {
            ASSERT_EQ(error.Kind(), ErrorKind::Format);
            ASSERT_FALSE(isGood) << pattern;
        }
    }
}

}  // namespace
}  // namespace engine

/*
 * Pins down the text functions and the number parsers, first by hand-picked examples, then by
 * random input. Parsers for whole numbers and doubles come in a form that throws and one that
 * returns false, and both must give the same verdict on a text. The random tests need no table of
 * answers: they check one result against another way to reach it, such as a round trip through
 * text.
 */
#include "engine/base/text.h"
#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"
#include "engine/base/test_mode.h"
#include "engine/base/testing/failures.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <optional>

namespace engine {
namespace {

TEST(Text, CountsAndCutsByUtf16UnitsAtCharacterBorders) {
    const std::string text = "a龙🐉b";  // 1 + 1 + 2 + 1 units, 1 + 3 + 4 + 1 bytes
    EXPECT_EQ(Utf16Length(text), 5u);
    // The dragon takes units 2 and 3, so a cut at 3 would halve it and leaves it out whole.
    EXPECT_EQ(CutFront(text, 3), "a龙");
    EXPECT_EQ(CutFront(text, 4), "a龙🐉");
    // Unit 3 is the dragon's second half, so the answer is its first byte, 1 + 3 = 4.
    EXPECT_EQ(ByteOffsetOfUtf16(text, 3), 4u);
    EXPECT_EQ(Utf16IndexOfByte(text, 8), 4u);
}

TEST(Text, DamagedBytesReadAloneAndAreRepaired) {
    // In turn: a three-byte form that lacks its last byte, a two-byte form of a character that
    // fits in one, and half of a surrogate pair.
    EXPECT_FALSE(IsValidUtf8("\xE9\xBE"));
    EXPECT_FALSE(IsValidUtf8("\xC0\xAF"));
    EXPECT_FALSE(IsValidUtf8("\xED\xA0\x80"));
    // U+FFFD may stand in a sound text, so reading that character isn't by itself proof of damage.
    EXPECT_TRUE(IsValidUtf8("\uFFFD龙"));
    EXPECT_EQ(RepairUtf8("a\xFF龙"), "a\uFFFD龙");
}

TEST(Text, BlankAndTrimKnowUnicodeWhiteSpace) {
    EXPECT_TRUE(IsBlank(" \t\u3000\u00A0\n"));
    // U+200B is a format character by its Unicode category, not a space.
    EXPECT_FALSE(IsBlank("\u200B"));
    EXPECT_EQ(Trim("\u3000 龙 塔\u3000"), "龙 塔");
}

TEST(Text, SplitsJoinsAndReplaces) {
    using Parts = std::vector<std::string>;
    // A separator at the end is followed by one more part, an empty one.
    EXPECT_EQ(Split("a;;b;", ";"), (Parts{"a", "", "b", ""}));
    EXPECT_EQ(Split("a;;b;", ";", EmptyParts::Drop), (Parts{"a", "b"}));
    EXPECT_EQ(SplitAny("1,2，3;4", {",", "，", ";"}), (Parts{"1", "2", "3", "4"}));
    EXPECT_EQ(Join(Parts{"a", "b"}, ", "), "a, b");
    // What was put in isn't searched again, or replacing X by XX would never end.
    EXPECT_EQ(ReplaceAll("aXXbX", "X", "XX"), "aXXXXbXX");
}

TEST(Text, ComparisonsHaveTheirOwnOrders) {
    EXPECT_LT(CompareOrdinal("B", "a"), 0);
    EXPECT_LT(CompareOrdinal("a", "ab"), 0);
    // By code units the dragon, a pair, comes before U+FF0C; by bytes it would come after.
    EXPECT_LT(CompareOrdinal("🐉", "，"), 0);
    // The dragon's first unit is 0xD83D, above 0x9F99 for 龙 but below 0xFF0C for the comma.
    EXPECT_GT(CompareOrdinal("🐉", "龙"), 0);
    EXPECT_TRUE(EqualsIgnoringCase("ÄRGER é", "ärger É"));
    EXPECT_LT(CompareForDisplay("apple", "Banana"), 0);
    // Equal but for case, so the second rule decides: lower case first.
    EXPECT_LT(CompareForDisplay("apple", "Apple"), 0);
    EXPECT_TRUE(StartsWithIgnoringCase("T_Pistol", "t_p"));
    EXPECT_TRUE(ContainsIgnoringCase("T_Pistol", "pIS"));
    EXPECT_EQ(ToUpper("straße"), "STRAßE");
}

TEST(Parse, WholeNumbersTellMalformedFromTooLarge) {
    // No failure means that the text must parse to `value`; otherwise `value` isn't looked at.
    struct Case {
        const char* text;
        std::optional<ErrorKind> failure;
        std::int32_t value = 0;
    };
    // Malformed wins over too large: "99999999999x" is out of range before its last character is
    // reached, yet counts as Format.
    const Case cases[] = {
        {" 42\t", {}, 42},
        {"+7", {}, 7},
        {"-2147483648", {}, std::numeric_limits<std::int32_t>::min()},
        {"007", {}, 7},
        {"2147483648", ErrorKind::Overflow},
        {"99999999999999999999999", ErrorKind::Overflow},
        {"", ErrorKind::Format},
        {"+-1", ErrorKind::Format},
        {"1.5", ErrorKind::Format},
        {"1 2", ErrorKind::Format},
        {"99999999999x", ErrorKind::Format},
        {"+", ErrorKind::Format},
    };
    for (const Case& c : cases) {
        // No case expects 99, so a call that reports success without writing its result is caught.
        std::int32_t value = 99;
        EXPECT_EQ(TryParseInt32(c.text, value), !c.failure) << c.text;
        EXPECT_EQ(KindThrownBy([&] { ParseInt32(c.text); }), c.failure) << c.text;
        if (!c.failure) {
            EXPECT_EQ(value, c.value) << c.text;
        }
    }
    // The digits-only form takes neither blanks nor a sign, but leading zeros are fine.
    std::int32_t value;
    EXPECT_FALSE(TryParseDigits(" 1", value));
    EXPECT_FALSE(TryParseDigits("-1", value));
    EXPECT_TRUE(TryParseDigits("0012", value));
}

TEST(Parse, FloatsTakeCommasAndExponentsAndEndAtInfinity) {
    EXPECT_EQ(ParseFloat(" 1,234.5e-1 "), 123.45f);
    EXPECT_EQ(ParseFloat(".5"), 0.5f);
    EXPECT_EQ(ParseFloat("-5."), -5.0f);
    // Too large is no failure for floats, unlike whole numbers: 1e39 is above the greatest float,
    // about 3.4e38.
    EXPECT_EQ(ParseFloat("1e39"), std::numeric_limits<float>::infinity());
    EXPECT_EQ(ParseDouble("-1e999"), -std::numeric_limits<double>::infinity());
    EXPECT_EQ(ParseFloat("1e-60"), 0);
    // The least float above 0 is about 1.4e-45, and 1e-45 lies nearer to it than to 0.
    EXPECT_EQ(ParseFloat("1e-45"), std::numeric_limits<float>::denorm_min());
    for (const char* text : {"", ".", "e5", "1e", "1.2.3", "0x10", "1 2", ",5", "１"})
        EXPECT_EQ(KindThrownBy([&] { ParseFloat(text); }), ErrorKind::Format) << text;
}

TEST(Parse, EveryFloatReadsBackFromItsText) {
    for (RandomTest test(5'000'000, 1, 1); test.Next();) {
        const auto bits = static_cast<std::uint32_t>(test.Source().Next());
        const float value = std::bit_cast<float>(bits);
        // NaN has many bit patterns, which its text can't tell apart.
        if (std::isnan(value)) continue;
        // Bits are compared, as == wouldn't tell the zeros apart. Minus zero is expected to come
        // back as plain zero.
        ASSERT_EQ(std::bit_cast<std::uint32_t>(ParseFloat(ToText(value))), value == 0 ? 0 : bits)
            << ToText(value);
    }
}

TEST(Parse, DamagedNumbersAreRefusedInTheRightWay) {
    constexpr std::string_view kSeeds[] = {"2147483647", "-9223372036854775808", "1,234.5e-12", " +17 ",
                                           "Infinity"};
    constexpr std::string_view kSpice[] = {"e",    "E+",  "-",  ".",     ",", "999999999999",
                                           "0000", "NaN", "１", "\u3000"};
    for (RandomTest test(2'000'000); test.Next();) {
        const std::string text = Damage(test.Source().Pick(kSeeds), kSpice, test.Source());
        std::int64_t whole;
        const auto wholeFailure = KindThrownBy([&] { ParseInt64(text); });
        ASSERT_EQ(TryParseInt64(text, whole), !wholeFailure) << text;
        ASSERT_TRUE(!wholeFailure || *wholeFailure == ErrorKind::Format ||
                    *wholeFailure == ErrorKind::Overflow);
        double number;
        const auto failure = KindThrownBy([&] { ParseDouble(text); });
        ASSERT_EQ(TryParseDouble(text, number), !failure) << text;
        // Overflow would be wrong here, since numbers too large end at infinity.
        ASSERT_TRUE(!failure || *failure == ErrorKind::Format);
        // Whatever reads as a whole number must read as a double too, rounded the way the cast
        // rounds.
        if (!wholeFailure) {
            ASSERT_EQ(number, static_cast<double>(whole)) << text;
        }
    }
}

}  // namespace
}  // namespace engine

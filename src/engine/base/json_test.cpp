/*
 * Checks how JSON is read, changed and written, and which error each kind of bad text gives.
 * Refusal turns a failed parse into an Error value that tests can compare, and Nested builds texts
 * of a chosen depth. The tests begin with fixed texts whose results are known exactly and end with
 * randomly damaged ones, where only a general rule can be checked: a text is either read and
 * survives being written and read again, or is refused with an expected kind of error.
 */
#include "engine/base/json.h"
#include "engine/base/error.h"
#include "engine/base/test_mode.h"

#include <gtest/gtest.h>

#include <bit>

namespace engine {
namespace {

// When the text parses after all, the test is marked as failed here and a Cancelled error comes
// back, so the caller can go on comparing.
Error Refusal(std::string_view text) {
    try {
        ParseJson(text);
    } catch (const Error& error) {
        return error;
    }
    ADD_FAILURE() << "read without complaint: " << text;
    return Error(ErrorKind::Cancelled, "");
}

// Nested(2) gives "[[]]". A negative count would turn into a huge size in the cast.
std::string Nested(int levels) {
    return std::string(static_cast<std::size_t>(levels), '[') +
           std::string(static_cast<std::size_t>(levels), ']');
}

TEST(Json, EachFaultHasItsOwnError) {
    // Column 22 is the second value, the 2; the repeated name itself begins at column 18.
    const Error repeated = Refusal(R"({"a":{"b":{"c":1,"c":2}}})");
    EXPECT_EQ(repeated.Kind(), ErrorKind::Json);
    EXPECT_EQ(repeated.Message(), "The member 'c' is given twice (line 1, column 22).");

    const Error second = Refusal("{} {}");
    EXPECT_EQ(second.Kind(), ErrorKind::InvalidOperation);
    EXPECT_EQ(second.Message(), "JSON 尾部包含多余内容。");

    // 96 levels are the deepest that may be read. A million must end in the same plain error as
    // 97, not in an exhausted stack.
    EXPECT_NO_THROW(ParseJson(Nested(96)));
    EXPECT_EQ(Refusal(Nested(97)).Kind(), ErrorKind::Json);
    EXPECT_EQ(Refusal(Nested(1'000'000)).Kind(), ErrorKind::Json);

    try {
        // Twenty nines are more than the largest 64-bit integer, 9223372036854775807, which has
        // only 19 digits.
        ParseJson("99999999999999999999").AsInt64();
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.Kind(), ErrorKind::Overflow);
        EXPECT_EQ(error.Message(), "整数溢出。");
    }
}

TEST(Json, RepeatedNameIsFoundInLargeObjectsToo) {
    std::string text = "{";
    // The text keeps its trailing comma, so each parse below must add one last member and the
    // closing brace.
    for (int i = 0; i < 100; ++i) text += "\"n" + std::to_string(i) + "\":0,";
    EXPECT_NO_THROW(ParseJson(text + "\"x\":0}"));
    EXPECT_EQ(Refusal(text + "\"n37\":0}").Kind(), ErrorKind::Json);
}

TEST(Json, RefusesWhatTheStandardDoesNotAllow) {
    for (const char* text :
         {"",        "  ",          "{",     "[1,]",      "{\"a\":1,}", "{a:1}",  "'a'", "[01]",
          "1.",      ".5",          "+1",    "-",         "1e",         "tru",    "\"a", "\"\n\"",
          "\"\\x\"", "\"\\u12g4\"", "[1 2]", "{\"a\" 1}", "NaN",        "// a\n1"}) {
        const Error error = Refusal(text);
        EXPECT_EQ(error.Kind(), ErrorKind::Json) << text;
    }
}

TEST(Json, FloatsComeBackBitForBit) {
    for (const float value : {0.1f, 1e-45f, 3.4028235e38f, -0.0f, 5.0f, 16777216.0f}) {
        // Bits are compared because -0.0f == 0.0f would hide a lost sign. 5.0f must also come back
        // as a Float although its value is whole.
        const JsonValue read = ParseJson(WriteJson(JsonValue(value)));
        EXPECT_EQ(std::bit_cast<std::uint32_t>(read.AsFloat()), std::bit_cast<std::uint32_t>(value));
        EXPECT_EQ(read.Kind(), JsonKind::Float);
    }
    EXPECT_THROW(JsonValue{std::numeric_limits<float>::infinity()}, Error);
    EXPECT_THROW(ParseJson("1e39").AsFloat(), Error);
    EXPECT_THROW(ParseJson("1e999").AsDouble(), Error);
}

TEST(Json, TreeIsChangedAndWrittenBackInOrder) {
    // The text starts with a UTF-8 byte order mark, which is skipped. 2.50 and the number beyond
    // the 64-bit signed range must later be written with the same digits.
    JsonValue root =
        ParseJson("\xEF\xBB\xBF { \"z\": [1, 2.50, \"x\"], \"a\": null, \"b\": 12345678901234567890 } ");
    root.Find("z")->Items().erase(root.Find("z")->Items().begin());
    // A member that exists keeps its place when set, so "a" stays before "b"; a new one goes to
    // the end.
    root.Set("a", "龙\"\n\x01");
    root.Set("new", true);
    EXPECT_FALSE(root.Remove("missing"));
    EXPECT_EQ(WriteJson(root),
              "{\"z\":[2.50,\"x\"],\"a\":\"龙\\\"\\n\\u0001\",\"b\":12345678901234567890,\"new\":true}");
    EXPECT_EQ(WriteJson(ParseJson(R"({"a":[1],"b":{},"c":[]})"), 2),
              "{\n  \"a\": [\n    1\n  ],\n  \"b\": {},\n  \"c\": []\n}");
}

TEST(Json, ValuesKnowTheirPlace) {
    const std::string text = "{\n  \"名字\": 7,\n  \"b\": 8\n}";
    const JsonValue root = ParseJson(text);
    const TextPlace place = PlaceInText(text, root.Find("名字")->Offset());
    EXPECT_EQ(place.line, 2);
    // Columns count characters, not bytes: two spaces, four for the quoted name, the colon and a
    // space put the 7 at column 9. In UTF-8 bytes it would be 13.
    EXPECT_EQ(place.column, 9);
}

TEST(Json, EscapesReadAsCharacters) {
    EXPECT_EQ(ParseJson(R"("\u9f99\ud83d\udc09\/\t")").AsText(), "龙🐉/\t");
    // Half of a surrogate pair becomes U+FFFD and the escape after it is still read, giving the A.
    EXPECT_EQ(ParseJson(R"("\ud83d\u0041")").AsText(), "\uFFFDA");
    EXPECT_EQ(ParseJson("\"a\xFF\"").AsText(), "a\uFFFD");
}

TEST(Json, DamagedTextsAreReadOrRefusedNeverWorse) {
    constexpr std::string_view kSeeds[] = {
        R"({"header":{"schemaVersion":3,"profileId":"龙"},"entries":[{"key":"Coin","value":"{\"v\":120}"}]})",
        R"([0.1,-1e-45,true,false,null,"\u9f99\ud83d\udc09",[[[{}]]],{"a":{"a":[1]}}])",
    };
    constexpr std::string_view kSpice[] = {"\"", "\\u", "\\", "{",        "}",        "[", "]",
                                           ",",  ":",   "e",  "[[[[[[[[", "\"a\":1,", "-0"};
    for (RandomTest test(2'000'000); test.Next();) {
        const std::string text = Damage(test.Source().Pick(kSeeds), kSpice, test.Source());
        try {
            const JsonValue value = ParseJson(text);
            ASSERT_EQ(ParseJson(WriteJson(value)), value) << text;
        } catch (const Error& error) {
            // Only text after a complete value may give InvalidOperation, so the message decides
            // which kind is expected. An exception of another type isn't caught and fails the
            // test.
            const bool isTrailing = error.Message() == "JSON 尾部包含多余内容。";
            ASSERT_EQ(error.Kind(), isTrailing ? ErrorKind::InvalidOperation : ErrorKind::Json) << text;
        }
    }
}

}  // namespace
}  // namespace engine

/*
 * Pins down the messages with which the reader refuses values, and how a snapshot splits text and
 * fills descriptions. FailureOf turns a thrown error into its message, so accepted and refused
 * input can be compared in the same way.
 */
#include "combat/content/reader/configuration_snapshot.h"
#include "engine/base/error.h"
#include "engine/base/log.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// What the call refuses with; empty when it doesn't.
template <class Call>
std::string FailureOf(Call&& call) {
    try {
        call();
    } catch (const Error& failure) {
        // Every message that is returned has thus also been checked for its kind. Exceptions of
        // other types aren't caught and fail the test.
        EXPECT_EQ(failure.Kind(), ErrorKind::Argument);
        return failure.Message();
    }
    return {};
}

using Reader = CombatConfigurationReader;

TEST(ConfigurationReader, ChecksTheNumberOfValues) {
    const std::vector<TableValue> two{1.0f, 2.0f};
    EXPECT_EQ(FailureOf([&] { Reader("T_A", two, 3); }), "T_A 需要至少 3 个机制参数。");
    EXPECT_EQ(FailureOf([&] { Reader("T_A", two, 0, 1); }), "T_A 最多允许 1 个机制参数。");
    // Two values meet the minimum exactly, and -1 lifts the maximum.
    EXPECT_EQ(FailureOf([&] { Reader("T_A", two, 2, -1); }), "");
    // A minimum of 0 lets the constructor pass, so this failure comes from the read itself.
    EXPECT_EQ(FailureOf([&] { Reader("T_A", two, 0).Number(5, "radius"); }), "T_A.radius 缺少机制参数 [5]。");
}

TEST(ConfigurationReader, RefusesValuesOfTheWrongKind) {
    // One value, one read and the expected complaint, which is empty where the value is accepted.
    // `read` is a plain function pointer, so the lambdas can't capture anything.
    struct Case {
        TableValue value;
        void (*read)(const Reader& reader);
        std::string complaint;
    };
    const auto number = [](const Reader& r) { r.Number(0, "x"); };
    const auto integer = [](const Reader& r) { r.Integer(0, "x"); };
    const auto count = [](const Reader& r) { r.NonNegativeInteger(0, "x"); };
    const auto positive = [](const Reader& r) { r.PositiveInteger(0, "x"); };
    const auto text = [](const Reader& r) { r.Text(0, "x"); };
    const Case cases[] = {
        {true, number, " 必须是数值。"},
        {"1", number, " 必须是数值。"},
        {TableValue(), number, " 必须是数值。"},
        {1e39, number, " 必须是有限数值。"},
        {2.5f, integer, " 必须是 int 范围内的整数。"},
        {3e9, integer, " 必须是 int 范围内的整数。"},
        {-1, count, " 必须是非负整数。"},
        {-0.0f, count, ""},
        {0, positive, " 必须大于零。"},
        {-1, positive, " 必须是非负整数。"},
        {-1.0f, [](const Reader& r) { r.NonNegativeNumber(0, "x"); }, " 必须是非负数。"},
        {0.0f, [](const Reader& r) { r.PositiveNumber(0, "x"); }, " 必须大于零。"},
        {"   ", text, " 必须是非空字符串。"},
        {7, text, " 必须是非空字符串。"},
    };
    for (const Case& test : cases) {
        // A named vector, because the reader just borrows the values and needs them alive during
        // the read.
        const std::vector<TableValue> values{test.value};
        EXPECT_EQ(FailureOf([&] { test.read(Reader("T_A", values, 1)); }),
                  test.complaint.empty() ? "" : "T_A.x" + test.complaint)
            << test.value.ToText();
    }
}

TEST(ConfigurationSnapshot, KeepsPositionsOfUnknownTypes) {
    LogCapture log;
    // Empty parts take no position, but the unknown type does: it holds position 0 without a
    // number, and the 2 stays at position 1. The full-width comma separates like the plain one.
    const auto snapshot = CombatConfigurationSnapshot::Parse("T_A", ";;nonsense,1;int，2;;");
    ASSERT_EQ(snapshot.Count(), 2u);
    const Reader reader("T_A", snapshot.Values(), 2);
    EXPECT_EQ(reader.Number(1, "x"), 2);
    EXPECT_EQ(FailureOf([&] { reader.Number(0, "x"); }), "T_A.x 必须是数值。");
    EXPECT_EQ(CombatConfigurationSnapshot::Parse("T_A", "  ").Count(), 0u);
}

TEST(ConfigurationSnapshot, PutsValuesIntoDescriptions) {
    const CombatConfigurationSnapshot snapshot("P_A", {12, 1.5f});
    // Braces without digits stay as they are. In "{{0}" the first brace is copied and the place
    // behind it is filled, which gives "{12".
    EXPECT_EQ(snapshot.FormatDescription("{0} {} {a} {1} {{0}"), "12 {} {a} 1.5 {12");
    EXPECT_EQ(snapshot.FormatDescription(""), "");
    EXPECT_EQ(FailureOf([&] { snapshot.FormatDescription("{2}"); }), "P_A.description[2] 缺少机制参数。");
}

}  // namespace
}  // namespace game

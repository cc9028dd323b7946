/*
 * Checks the formula reader from four sides: exact results, exact error texts, the separate limits
 * of counts and percentages, and a long run of randomly damaged formulas. The first three walk
 * through tables of cases, and the last checks only rules that must hold for whatever text comes
 * out. Output variables start with values that no case expects, so a reader that forgets to write
 * them is noticed.
 */
#include "run/difficulty/wave_expression_evaluator.h"

#include "engine/base/error.h"
#include "engine/base/test_mode.h"

#include <gtest/gtest.h>

#include <cmath>

namespace game {
namespace {

using Evaluator = WaveExpressionEvaluator;

TEST(WaveFormula, KnownValues) {
    struct Case {
        std::string_view formula;
        std::int32_t roundIndex;
        double value;
    };
    // The first entry spells out Case, and the type of the whole list is deduced from it; the
    // others can then be plain braces. The second column counts from 0, so x is one more: with
    // index 3, x is 4 and 1+floor((4-1)/3) is 2, while index 2 still gives 1. An index of -9 gives
    // 1.
    for (const Case& c : {Case{"y=x", 0, 1},
                          {"y=x", 4, 5},
                          {"y=x", -9, 1},
                          {"y=x", INT32_MAX, 2147483648.0},
                          {" Y = 2 * x + 1 ", 2, 7},
                          {"y=2*X", 1, 4},
                          {"y=1+floor((x-1)/3)", 2, 1},
                          {"y=1+floor((x-1)/3)", 3, 2},
                          {"y=1+floor((x-1)/3)", 6, 3},
                          {"y=-7%3", 0, -1},
                          {"y=7%-3", 0, 1},
                          {"y=-2^2", 0, -4},
                          {"y=2^3^2", 0, 512},
                          {"y=2^-1", 0, 0.5},
                          {"y=--3", 0, 3},
                          {"y=++-+3", 0, -3},
                          {"y=8/2/2*3", 0, 6},
                          {"y=1-2-3", 0, -4},
                          {"y=clamp(x|1|3)", 4, 3},
                          {"y=clamp ( 0|1|3 )", 4, 1},
                          {"y=ABS(-3)", 0, 3},
                          {"y=round(2.5)", 0, 3},
                          {"y=round(-2.5)", 0, -3},
                          {"y=ceil(.5)", 0, 1},
                          {"y=min(3|2|x)", 0, 1},
                          {"y=max(3|2|x)", 8, 9},
                          {"y=1.", 0, 1},
                          {"y=\xE3\x80\x80"
                           "3",
                           0, 3}}) {
        // Both start out wrong on purpose: a success must overwrite the value and also clear an
        // old message.
        double value = -1;
        std::string error = "old";
        EXPECT_TRUE(Evaluator::TryEvaluateNumber(c.formula, c.roundIndex, value, error))
            << c.formula << error;
        EXPECT_EQ(value, c.value) << c.formula;
        EXPECT_EQ(error, "");
    }
}

TEST(WaveFormula, SaysWhatIsWrong) {
    constexpr std::string_view kForm = "公式必须写成 y=表达式，x 表示从 1 开始的波次。";
    struct Case {
        // Owns its text, unlike in the other tables, because the two longest formulas are put
        // together at run time.
        std::string formula;
        std::string_view error;
    };
    // All cases run with x = 1. The roots of -1 stand in the first and in the last place among the
    // arguments, since a comparison with NaN can keep or drop it depending on its place. The two
    // rows of 100000 characters must end at the nesting limit and not by exhausting the stack.
    const Case cases[] = {{" ", "公式不能为空。"},
                          {" / ", "/ 仅能用于 New_Enemy 的数量上限。"},
                          {"x+1", kForm},
                          {"y=1=2", kForm},
                          {"=1", kForm},
                          {"z=1", kForm},
                          {"y= ", "y= 后缺少数学表达式。"},
                          {"y=5/0", "除数不能为 0。"},
                          {"y=5/(1-1)", "除数不能为 0。"},
                          {"y=5%0", "取模除数不能为 0。"},
                          {"y=2x", "无法识别字符 'x'。"},
                          {"y=2龙", "无法识别字符 '龙'。"},
                          {"y=*2", "无法识别字符 '*'。"},
                          {"y=z", "未知变量 z，仅支持 x。"},
                          {"y=sqrt(4)", "不支持函数 sqrt。"},
                          {"y=x(4)", "不支持函数 x。"},
                          {"y=(1+2", "缺少字符 ')'。"},
                          {"y=min(1|2", "缺少字符 '|'。"},
                          {"y=1+", "公式意外结束。"},
                          {"y=.", "数字 . 无效。"},
                          {"y=Abs()", "abs 需要 1 个参数。"},
                          {"y=min(1)", "min 至少需要 2 个参数。"},
                          {"y=clamp(1|3|2)", "clamp 的最小值不能大于最大值。"},
                          {"y=10^400", "公式结果必须是有限数值。"},
                          {"y=max(1|(-1)^.5)", "公式结果必须是有限数值。"},
                          {"y=min((-1)^.5|1)", "公式结果必须是有限数值。"},
                          {"y=clamp((-1)^.5|1|3)", "公式结果必须是有限数值。"},
                          {"y=" + std::string(100000, '('), "公式嵌套过深。"},
                          {"y=" + std::string(100000, '-') + "1", "公式嵌套过深。"}};
    for (const Case& c : cases) {
        double value = -1;
        std::string error;
        // Only the beginning of the formula is printed, to keep the very long cases out of the
        // log.
        EXPECT_FALSE(Evaluator::TryEvaluateNumber(c.formula, 0, value, error)) << c.formula.substr(0, 20);
        EXPECT_EQ(error, c.error) << c.formula.substr(0, 20);
        EXPECT_EQ(value, 0);
    }
}

// Both readers get the same formula with index 2, so x is 3, and each has its own expected value
// and message.
TEST(WaveFormula, CountsAndPercentagesHaveLimits) {
    struct Case {
        std::string_view formula;
        std::int32_t count;
        std::string_view countError;
        float percent;
        std::string_view percentError;
    };
    constexpr std::string_view kWhole = "公式结果必须是整数，请使用 floor、ceil 或 round 明确取整。",
                               kNegative = "公式结果不能小于 0。";
    // x/2 is 1.5: no count, but a fine percentage. 2.99995 is near enough to 3 for a count, while
    // the percentage keeps it as it is. 10^10 is too large only for the count; 10^39 is also
    // beyond the largest float, about 3.4 * 10^38.
    for (const Case& c : {Case{"y=x/2", 0, kWhole, 1.5f, ""},
                          {"y=2.99995", 3, "", 2.99995f, ""},
                          {"y=-1", 0, kNegative, 0, kNegative},
                          {"y=10^10", 0, "公式结果超过数量上限范围。", 1e10f, ""},
                          {"/", INT32_MAX, "", 0, "/ 仅能用于 New_Enemy 的数量上限。"},
                          {"y=10^39", 0, "公式结果超过数量上限范围。", 0, "公式结果超出属性百分比范围。"},
                          {"", 0, "公式不能为空。", 0, "公式不能为空。"}}) {
        std::int32_t count = -1;
        float percent = -1;
        // Shared by both calls on purpose: after "y=x/2" the integer reader leaves a message that
        // the float reader has to clear.
        std::string error;
        EXPECT_EQ(Evaluator::TryEvaluateInteger(c.formula, 2, count, error), c.countError.empty())
            << c.formula;
        EXPECT_EQ(count, c.count) << c.formula;
        EXPECT_EQ(error, c.countError) << c.formula;
        EXPECT_EQ(Evaluator::TryEvaluateFloat(c.formula, 2, percent, error), c.percentError.empty())
            << c.formula;
        EXPECT_EQ(percent, c.percent) << c.formula;
        EXPECT_EQ(error, c.percentError) << c.formula;
    }
}

TEST(WaveFormula, DamagedTextsEndAsErrors) {
    // Pieces that touch the grammar's edges: brackets without a partner, signs, separators,
    // function names without an end and a second "=".
    constexpr std::string_view kSpice[] = {"(",   ")", "-",  "^", "|", "min(", "clamp(",
                                           "1e5", ".", "/0", "%", "x", "="};
    for (RandomTest test(300'000, 1, 1); test.Next();) {
        // The undamaged formula uses nested calls, a sign before a power, a remainder and a number
        // without a whole part. With x = 3 it is clamp(1|-8|0.5) = 0.5.
        const std::string formula =
            Damage("y=clamp(1+floor((x-1)/3)|-2^x|max(.5|x%3))", kSpice, test.Source());
        double value = 0;
        std::string error;
        // The range includes negative indexes, which count as the first wave. An error of another
        // kind than format would escape from this call and fail the test.
        const bool isRead = Evaluator::TryEvaluateNumber(formula, test.Source().Range(-5, 90), value, error);
        // The answer and the message must agree: true exactly when there is no message.
        ASSERT_EQ(isRead, error.empty()) << formula;
        // Holds for refused formulas too, because they leave 0.
        ASSERT_TRUE(std::isfinite(value)) << formula;
    }
}

}  // namespace
}  // namespace game

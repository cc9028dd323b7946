/*
 * Computes wave formulas by reading and evaluating them in one pass, without building a tree. The
 * public readers trim the text, cut off "y=" and hand the rest to a Parser, whose methods call
 * each other from the loosest binding operator down to numbers, names and brackets. These methods
 * share one position in the text, which moves only forward. Mistakes are thrown as format errors
 * from any depth and turned into a false answer with a message in TryEvaluateNumber. The float and
 * integer readers build on that one and add their own limits.
 */
#include "run/difficulty/wave_expression_evaluator.h"

#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

// Formulas also come from files of others: a long row of "(" or "-" must not use up the stack.
constexpr int kMaxLevels = 64;

// The kind matters: TryEvaluateNumber turns only format errors into messages and lets other kinds
// pass on to its caller.
[[noreturn]] void Fail(std::string message) {
    throw Error(ErrorKind::Format, std::move(message));
}

// Takes a whole character, not a byte, so that one such as '龙' appears unbroken in the message.
[[noreturn]] void FailAt(std::string_view pattern, char32_t character) {
    std::string text;
    AppendCharacter(text, character);
    Fail(Format(pattern, text));
}

using Arguments = std::vector<double>;

// The arguments are value, minimum, maximum: clamp(5|1|3) takes min(5, 3) = 3, then max(1, 3) = 3.
double Clamped(const Arguments& arguments) {
    if (arguments[1] > arguments[2]) Fail("clamp 的最小值不能大于最大值。");
    return std::max(arguments[1], std::min(arguments[0], arguments[2]));
}

struct Function {
    std::string_view name;
    std::size_t count;
    // More arguments than `count` are welcome.
    bool takesMore;
    double (*evaluate)(const Arguments& arguments);
};
// Names must be in lower case here, because CallFunction lowers the written name before it
// searches. The functions index their arguments unchecked and rely on CallFunction to compare the
// number with `count` first.
constexpr Function kFunctions[] = {
    {"abs", 1, false, [](const Arguments& a) { return std::abs(a[0]); }},
    {"round", 1, false, [](const Arguments& a) { return RoundHalfAwayFromZero(a[0]); }},
    {"ceil", 1, false, [](const Arguments& a) { return std::ceil(a[0]); }},
    {"floor", 1, false, [](const Arguments& a) { return std::floor(a[0]); }},
    {"clamp", 3, false, &Clamped},
    {"min", 2, true, [](const Arguments& a) { return *std::ranges::min_element(a); }},
    {"max", 2, true, [](const Arguments& a) { return *std::ranges::max_element(a); }},
};

constexpr std::string_view kNegative = "公式结果不能小于 0。";

bool Refuse(std::string& error, std::string_view reason) {
    error = reason;
    return false;
}

}  // namespace

// ---- readers

std::string_view WaveExpressionEvaluator::GetExpression(std::string_view formula) {
    // Exactly one "=" is allowed, so "y=1=2" is refused. The returned view points into `formula`
    // and is valid only as long as that text.
    const std::size_t equals = formula.find('=');
    const bool isOnlyOne = equals != formula.npos && formula.find('=', equals + 1) == formula.npos;
    if (!isOnlyOne || !EqualsIgnoringCase(Trim(formula.substr(0, equals)), "y"))
        Fail("公式必须写成 y=表达式，x 表示从 1 开始的波次。");
    const std::string_view expression = Trim(formula.substr(equals + 1));
    if (expression.empty()) Fail("y= 后缺少数学表达式。");
    return expression;
}

bool WaveExpressionEvaluator::TryEvaluateNumber(std::string_view rawFormula, std::int32_t roundIndex,
                                                double& value, std::string& error) {
    // Set before the first check, so that each refusal below leaves 0 behind.
    value = 0;
    error.clear();
    const std::string_view formula = Trim(rawFormula);
    if (formula.empty()) return Refuse(error, "公式不能为空。");
    if (formula == UnlimitedFormula) return Refuse(error, "/ 仅能用于 New_Enemy 的数量上限。");
    try {
        // The addition is done in double: the largest index gives 2147483648 where an int32 would
        // overflow. An index below 0 counts as the first wave.
        const double result = Parser(GetExpression(formula), std::max(1.0, roundIndex + 1.0)).Parse();
        // The parser lets infinity and NaN pass, such as from 10^400 or (-1)^.5; they are stopped
        // here.
        if (!std::isfinite(result)) return Refuse(error, "公式结果必须是有限数值。");
        value = result;
        return true;
    } catch (const Error& failure) {
        if (!failure.Is(ErrorKind::Format)) throw;
        return Refuse(error, failure.Message());
    }
}

bool WaveExpressionEvaluator::TryEvaluateFloat(std::string_view rawFormula, std::int32_t roundIndex,
                                               float& value, std::string& error) {
    value = 0;
    double result = 0;
    if (!TryEvaluateNumber(rawFormula, roundIndex, result, error)) return false;
    if (result < 0) return Refuse(error, kNegative);
    // Compared as a double, before the cast: casting a value outside the range of float is
    // undefined.
    if (result > std::numeric_limits<float>::max()) return Refuse(error, "公式结果超出属性百分比范围。");
    value = static_cast<float>(result);
    return true;
}

bool WaveExpressionEvaluator::TryEvaluateInteger(std::string_view rawFormula, std::int32_t roundIndex,
                                                 std::int32_t& limit, std::string& error) {
    limit = 0;
    error.clear();
    // Must come before TryEvaluateNumber, which refuses "/".
    if (Trim(rawFormula) == UnlimitedFormula) {
        limit = std::numeric_limits<std::int32_t>::max();
        return true;
    }
    double result = 0;
    if (!TryEvaluateNumber(rawFormula, roundIndex, result, error)) return false;
    if (result < 0) return Refuse(error, kNegative);
    // Small errors of floating point are forgiven: 2.99995 lies 0.00005 from 3 and becomes 3,
    // while 1.5 lies 0.5 from 2 and is refused.
    const double rounded = RoundHalfAwayFromZero(result);
    if (std::abs(result - rounded) > IntegerTolerance)
        return Refuse(error, "公式结果必须是整数，请使用 floor、ceil 或 round 明确取整。");
    // Only the upper end needs a check before the conversion, since negative results are already
    // gone.
    if (rounded > std::numeric_limits<std::int32_t>::max())
        return Refuse(error, "公式结果超过数量上限范围。");
    limit = ToInt32(rounded);
    return true;
}

// ---- one expression

char32_t WaveExpressionEvaluator::Parser::Peek() {
    // Moves index_ over the white space but not over the character found. After a call, index_ at
    // the end of the text is what tells a real end from a character 0.
    while (index_ < expression_.size()) {
        std::size_t next = index_;
        const char32_t character = NextCharacter(expression_, next);
        if (!IsWhiteSpace(character)) return character;
        index_ = next;
    }
    return 0;
}

bool WaveExpressionEvaluator::Parser::TryTake(char32_t character) {
    if (index_ >= expression_.size() || Peek() != character) return false;
    ++index_;  // All that is asked for is plain ASCII.
    return true;
}

void WaveExpressionEvaluator::Parser::Require(char32_t character) {
    if (!TryTake(character)) FailAt("缺少字符 '{0}'。", character);
}

template <class Accepts>
std::string_view WaveExpressionEvaluator::Parser::TakeWhile(Accepts accepts) {
    // Doesn't skip white space, so a number or a name ends at the first gap.
    const std::size_t begin = index_;
    while (index_ < expression_.size()) {
        std::size_t next = index_;
        if (!accepts(NextCharacter(expression_, next))) break;
        index_ = next;
    }
    return expression_.substr(begin, index_ - begin);
}

double WaveExpressionEvaluator::Parser::Parse() {
    const double value = ParseAdditive();
    // Peek has to run first: it steps over trailing white space, which would otherwise look like
    // unread text. In "y=2x" the 2 is read and 'x' is left over, which is an error.
    const char32_t left = Peek();
    if (index_ < expression_.size()) FailAt("无法识别字符 '{0}'。", left);
    return value;
}

double WaveExpressionEvaluator::Parser::ParseAdditive() {
    // The loop folds from the left: 1-2-3 is (1-2)-3 = -4.
    double value = ParseMultiplicative();
    while (true) {
        if (TryTake('+'))
            value += ParseMultiplicative();
        else if (TryTake('-'))
            value -= ParseMultiplicative();
        else
            return value;
    }
}

double WaveExpressionEvaluator::Parser::ParseMultiplicative() {
    // Reads the right operand and refuses 0 before it is used. The two messages differ so that the
    // user sees which operator failed.
    const auto divisor = [&](const char* failure) {
        const double value = ParseUnary();
        if (value == 0) Fail(failure);
        return value;
    };
    // Also from the left: 8/2/2*3 is 6. The remainder takes the sign of the left side: -7%3 is -1,
    // and 7%-3 is 1.
    double value = ParseUnary();
    while (true) {
        if (TryTake('*'))
            value *= ParseUnary();
        else if (TryTake('/'))
            value /= divisor("除数不能为 0。");
        else if (TryTake('%'))
            value = std::fmod(value, divisor("取模除数不能为 0。"));
        else
            return value;
    }
}

// Each way deeper into an expression leads through here.
double WaveExpressionEvaluator::Parser::ParseUnary() {
    // Counts the levels that are open now, not all operands: a long flat sum returns to its level
    // after each term. A throw leaves level_ raised, which does no harm because the Parser isn't
    // used again.
    if (++level_ > kMaxLevels) Fail("公式嵌套过深。");
    const double value = ParseSigned();
    --level_;
    return value;
}

double WaveExpressionEvaluator::Parser::ParseSigned() {
    // Plus signs are taken in a loop and cost no level; each minus costs one. "++-+3" drops two
    // signs, negates, drops another and gives -3.
    while (TryTake('+')) {
    }
    return TryTake('-') ? -ParseUnary() : ParsePower();
}

// The exponent is read by ParseUnary, which allows a sign, as in 2^-1 = 0.5, and groups from the
// right: 2^3^2 is 2^9 = 512. A minus in front is applied after the power, so -2^2 is -4.
double WaveExpressionEvaluator::Parser::ParsePower() {
    const double base = ParsePrimary();
    // Not rounded to a float as elsewhere: that is done once, to the whole formula's result.
    return TryTake('^') ? std::pow(base, ParseUnary()) : base;
}

double WaveExpressionEvaluator::Parser::ParsePrimary() {
    // This also moves index_ to the first character of the operand, which ParseNumber and
    // ParseName need, as they don't skip white space themselves.
    const char32_t next = Peek();
    if (index_ >= expression_.size()) Fail("公式意外结束。");
    if (TryTake('(')) {
        const double value = ParseAdditive();
        Require(')');
        return value;
    }
    if (IsDigit(next) || next == '.') return ParseNumber();
    if (IsLetter(next)) return ParseName();
    FailAt("无法识别字符 '{0}'。", next);
}

double WaveExpressionEvaluator::Parser::ParseNumber() {
    const std::size_t begin = index_;
    const bool hasWhole = !TakeWhile(IsDigit).empty();
    bool hasPlaces = false;
    // Digits may be missing on one side of the point, as in "1." or ".5", but not on both. There
    // is no exponent form: "1e5" stops behind the 1.
    if (index_ < expression_.size() && expression_[index_] == '.') {
        ++index_;
        hasPlaces = !TakeWhile(IsDigit).empty();
    }
    const std::string_view piece = expression_.substr(begin, index_ - begin);
    double value = 0;
    if ((!hasWhole && !hasPlaces) || !TryParseDouble(piece, value))
        Fail("数字 " + std::string(piece) + " 无效。");
    return value;
}

double WaveExpressionEvaluator::Parser::ParseName() {
    const std::string_view name = TakeWhile(IsLetter);
    // The bracket decides, not the name: "x(4)" is looked up as a function and refused.
    if (TryTake('(')) return CallFunction(name);
    if (!EqualsIgnoringCase(name, "x")) Fail("未知变量 " + std::string(name) + "，仅支持 x。");
    return x_;
}

double WaveExpressionEvaluator::Parser::CallFunction(std::string_view name) {
    Arguments arguments;
    // Empty brackets give no arguments, so "abs()" is told about its count and not about a missing
    // expression.
    if (!TryTake(')')) {
        arguments.push_back(ParseAdditive());
        while (!TryTake(')')) {
            Require('|');
            arguments.push_back(ParseAdditive());
        }
    }
    // The name is checked only after the arguments are read, so a mistake inside the brackets is
    // reported first.
    const std::string lowered = ToLower(name);
    const auto function = std::ranges::find(kFunctions, lowered, &Function::name);
    if (function == std::end(kFunctions)) Fail("不支持函数 " + std::string(name) + "。");
    if (function->takesMore && arguments.size() < function->count)
        Fail(Format("{0} 至少需要 {1} 个参数。", lowered, function->count));
    if (!function->takesMore && arguments.size() != function->count)
        Fail(Format("{0} 需要 {1} 个参数。", lowered, function->count));
    const double value = function->evaluate(arguments);
    // Comparisons would lose what is no number, or keep it, as its place among the arguments has it.
    const auto isNoNumber = [](double argument) { return std::isnan(argument); };
    return std::ranges::any_of(arguments, isNoNumber) ? std::numeric_limits<double>::quiet_NaN() : value;
}

}  // namespace game

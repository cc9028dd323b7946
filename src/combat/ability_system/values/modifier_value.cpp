/*
 * Builds modifier values and reads them back. The factories refuse bad numbers before a value
 * exists, and the kind then decides which fields count: fractions share integer_ with whole
 * numbers. The exact getters fail on another kind instead of converting, and the approximate ones
 * give way only for fractions.
 */
#include "combat/ability_system/values/modifier_value.h"

#include "combat/ability_system/values/handles.h"
#include "engine/base/error.h"

#include <bit>
#include <cmath>

namespace game {
namespace {

constexpr float kTwoTo63 = 9223372036854775808.0f;

// Folds the upper half into the lower, so that high bits count as well: 2^32 gives 1.
std::int32_t HashOf(std::int64_t value) {
    const auto bits = static_cast<std::uint64_t>(value);
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(bits) ^
                                     static_cast<std::uint32_t>(bits >> 32));
}

}  // namespace

GameplayModifierValue GameplayModifierValue::FromFloat(float number) {
    // NaN would differ even from itself and break the comparison of values.
    if (!std::isfinite(number)) engine::ThrowOutOfRange("number");
    GameplayModifierValue value;
    value.kind_ = GameplayModifierValueKind::Float;
    value.number_ = number;
    return value;
}

GameplayModifierValue GameplayModifierValue::FromRatio(std::int64_t numerator, std::int64_t denominator) {
    if (denominator < 1) engine::ThrowOutOfRange("denominator");
    GameplayModifierValue value;
    value.kind_ = GameplayModifierValueKind::Ratio;
    value.integer_ = numerator;
    value.denominator_ = denominator;
    return value;
}

std::int64_t GameplayModifierValue::Numerator() const {
    if (!IsRatio()) engine::ThrowInvalidOperation("来源不是分数。");
    return integer_;
}

std::int64_t GameplayModifierValue::Denominator() const {
    if (!IsRatio()) engine::ThrowInvalidOperation("来源不是分数。");
    return denominator_;
}

std::int64_t GameplayModifierValue::GetInteger() const {
    if (!IsInteger()) engine::ThrowInvalidOperation("该来源输入不是整数。");
    return integer_;
}

float GameplayModifierValue::GetFloat() const {
    switch (kind_) {
        case GameplayModifierValueKind::Integer: {
            // The cast may round, as 16,777,217 becomes 16,777,216, so the way back must give the
            // same integer.
            const auto number = static_cast<float>(integer_);
            // 2^63 − 1 rounds up to a float that no int64 can hold.
            if (number >= kTwoTo63 || static_cast<std::int64_t>(number) != integer_)
                engine::ThrowInvalidOperation("整数来源不能无损转换为float，必须使用整数聚合路径。");
            return number;
        }
        case GameplayModifierValueKind::Float: return number_;
        case GameplayModifierValueKind::Ratio: engine::ThrowInvalidOperation("精确分数不能隐式转换成float。");
        case GameplayModifierValueKind::Undefined: break;
    }
    // Only the undefined kind gets here.
    engine::ThrowInvalidOperation("来源输入未初始化。");
}

float GameplayModifierValue::ToApproximateFloat() const {
    return IsRatio() ? static_cast<float>(ToApproximateDouble()) : GetFloat();
}

double GameplayModifierValue::ToApproximateDouble() const {
    // Whole numbers pass through GetFloat too, so one that a float can't hold fails even here.
    if (!IsRatio()) return static_cast<double>(GetFloat());
    return static_cast<double>(integer_) / static_cast<double>(denominator_);
}

std::int32_t GameplayModifierValue::GetHashCode() const {
    std::int32_t hash = CombineHash(static_cast<std::int32_t>(kind_), HashOf(integer_));
    hash = CombineHash(hash, HashOf(denominator_));
    // -0.0f equals 0.0f but has its sign bit set, so both zeros must count as 0 in the hash.
    return CombineHash(hash, number_ == 0 ? 0 : std::bit_cast<std::int32_t>(number_));
}

}  // namespace game

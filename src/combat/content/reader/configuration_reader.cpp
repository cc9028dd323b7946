/*
 * Gives typed access to mechanism values by position and turns a bad one into an argument error.
 * The constructor checks the length of the list; after that each read passes through Value for the
 * position, then checks the kind, and last the range. The stricter reads build on the looser ones,
 * so which complaint appears depends on that order.
 */
#include "combat/content/reader/configuration_reader.h"

#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/text.h"

#include <cmath>
#include <limits>

namespace game {

CombatConfigurationReader::CombatConfigurationReader(std::string_view contentId, MechanismValues values,
                                                     std::int32_t minimum, std::int32_t maximum)
    : contentId_(contentId), values_(values) {
    // Runs in the body because it needs both members set.
    ValidateCount(minimum, maximum);
}

void CombatConfigurationReader::ValidateCount(std::int32_t minimum, std::int32_t maximum) const {
    const auto count = static_cast<std::int32_t>(values_.size());
    if (count < minimum) ThrowArgument(Format("{0} 需要至少 {1} 个机制参数。", contentId_, minimum));
    // A negative maximum means no upper limit, whereas 0 is a real limit that allows no values.
    if (maximum >= 0 && count > maximum)
        ThrowArgument(Format("{0} 最多允许 {1} 个机制参数。", contentId_, maximum));
}

void CombatConfigurationReader::Refuse(std::string_view field, std::string_view complaint) const {
    // The complaint brings its own leading space, so the parts join to "T_A.x 必须是数值。".
    ThrowArgument(std::string(contentId_) + "." + std::string(field) + std::string(complaint));
}

const TableValue& CombatConfigurationReader::Value(std::int32_t index, std::string_view field) const {
    // Still needed after the count check, because the minimum may be lower than the position: two
    // values with a minimum of 0 pass the constructor, and position 5 fails here.
    if (index < 0 || static_cast<std::size_t>(index) >= values_.size())
        ThrowArgument(Format("{0}.{1} 缺少机制参数 [{2}]。", contentId_, field, index));
    return values_[static_cast<std::size_t>(index)];
}

const std::string& CombatConfigurationReader::Text(std::int32_t index, std::string_view field) const {
    // Numbers aren't turned into text: a 7 is refused just like a string of spaces.
    const auto* text = Value(index, field).TryGet<std::string>();
    if (!text || IsBlank(*text)) Refuse(field, " 必须是非空字符串。");
    return *text;
}

const TableValue& CombatConfigurationReader::NumericValue(std::int32_t index, std::string_view field) const {
    const TableValue& value = Value(index, field);
    if (!value.IsNumber()) Refuse(field, " 必须是数值。");
    return value;
}

float CombatConfigurationReader::Number(std::int32_t index, std::string_view field) const {
    const double value = NumericValue(index, field).Number();
    // Doubles beyond the floats' range count as infinite.
    const auto number = static_cast<float>(value);
    // Checked after narrowing, since 1e39 is finite as a double but not as a float. NaN is refused
    // too.
    if (!std::isfinite(number)) Refuse(field, " 必须是有限数值。");
    return number;
}

float CombatConfigurationReader::NonNegativeNumber(std::int32_t index, std::string_view field) const {
    const float number = Number(index, field);
    if (number < 0) Refuse(field, " 必须是非负数。");
    return number;
}

float CombatConfigurationReader::PositiveNumber(std::int32_t index, std::string_view field) const {
    const float number = Number(index, field);
    if (number <= 0) Refuse(field, " 必须大于零。");
    return number;
}

float CombatConfigurationReader::Clamp(std::int32_t index, std::string_view field, float minimum,
                                       float maximum) const {
    // Only a finite number gets this far, so limits never hide a wrong value. With limits 0 and 1,
    // 1.5 becomes 1. Should the limits cross, the maximum wins.
    return std::min(std::max(Number(index, field), minimum), maximum);
}

std::int32_t CombatConfigurationReader::WholeFrom(double least, std::int32_t index, std::string_view field,
                                                  std::string_view complaint) const {
    const double value = NumericValue(index, field).Number();
    // The range has to be settled before the cast below, which is undefined for a double that
    // doesn't fit. NaN fails the comparisons, 3e9 is above the maximum, and 2.5 differs from its
    // truncated 2.
    const bool isWhole =
        value >= least && value <= std::numeric_limits<std::int32_t>::max() && value == std::trunc(value);
    if (!isWhole) Refuse(field, complaint);
    return static_cast<std::int32_t>(value);
}

std::int32_t CombatConfigurationReader::Integer(std::int32_t index, std::string_view field) const {
    return WholeFrom(std::numeric_limits<std::int32_t>::min(), index, field, " 必须是 int 范围内的整数。");
}

std::int32_t CombatConfigurationReader::NonNegativeInteger(std::int32_t index, std::string_view field) const {
    return WholeFrom(0, index, field, " 必须是非负整数。");
}

std::int32_t CombatConfigurationReader::PositiveInteger(std::int32_t index, std::string_view field) const {
    // Leaves negative numbers and fractions to the other check, so -1 is reported as negative and
    // just 0 gets the complaint below.
    const std::int32_t value = NonNegativeInteger(index, field);
    if (value == 0) Refuse(field, " 必须大于零。");
    return value;
}

}  // namespace game

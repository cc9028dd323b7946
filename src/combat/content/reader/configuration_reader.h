#pragma once

#include "core/tables/table_value.h"

#include <span>
#include <string_view>

namespace game {

// The values of one mechanism text, by position.
using MechanismValues = std::span<const TableValue>;

// Reads mechanism values by position. What is missing or of the wrong kind is an argument error that names
// the content and the field, in the words that content authors know. Lives for one call: it borrows
// everything.
class CombatConfigurationReader {
public:
    static constexpr std::int32_t kNoMaximum = -1;

    // Refuses a list that is too short or too long.
    CombatConfigurationReader(std::string_view contentId, MechanismValues values, std::int32_t minimum,
                              std::int32_t maximum = kNoMaximum);

    const TableValue& Value(std::int32_t index, std::string_view field) const;
    const std::string& Text(std::int32_t index, std::string_view field) const;
    const TableValue& NumericValue(std::int32_t index, std::string_view field) const;

    // Finite.
    float Number(std::int32_t index, std::string_view field) const;
    float NonNegativeNumber(std::int32_t index, std::string_view field) const;
    float PositiveNumber(std::int32_t index, std::string_view field) const;
    float Clamp(std::int32_t index, std::string_view field, float minimum, float maximum) const;

    // Whole, however it is written: "float,3" is a 3.
    std::int32_t Integer(std::int32_t index, std::string_view field) const;
    std::int32_t NonNegativeInteger(std::int32_t index, std::string_view field) const;
    std::int32_t PositiveInteger(std::int32_t index, std::string_view field) const;

private:
    void ValidateCount(std::int32_t minimum, std::int32_t maximum) const;
    std::int32_t WholeFrom(double least, std::int32_t index, std::string_view field,
                           std::string_view complaint) const;
    [[noreturn]] void Refuse(std::string_view field, std::string_view complaint) const;

    std::string_view contentId_;
    MechanismValues values_;
};

}  // namespace game

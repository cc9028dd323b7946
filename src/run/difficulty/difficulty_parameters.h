#pragma once

#include "core/tables/table_value.h"

#include <string>
#include <string_view>
#include <vector>

namespace game {

// A modifier's parameters as text with their types, "int,3;float,12.5;string,x", and back.
class DifficultyParameterUtility {
public:
    // Empty for blank text, and, with a warning, for text that can't be read.
    static std::vector<TableValue> ParseParams(std::string_view text);

    // False, and 0 or "", for a position without such a value.
    static bool TryGetFloatParam(std::string_view text, std::int32_t index, float& value);
    static bool TryGetStringParam(std::string_view text, std::int32_t index, std::string& value);
    static bool TryGetBoolParam(std::string_view text, std::int32_t index, bool& value);
    // Numbers, and texts that hold one.
    static bool TryConvertToFloat(const TableValue& value, float& number);

    // "int;float" and "3, 12.5 ,x" give "int,3;float,12.5;string,x".
    static std::string BuildTypedParamValues(std::string_view paramTypes, std::string_view rawValues);
    // One number of the first type: "int,3", or, raw, "3".
    static std::string BuildSingleParam(std::string_view paramTypes, float value);
    static std::string BuildSingleRawParam(std::string_view paramTypes, float value);
};

}  // namespace game

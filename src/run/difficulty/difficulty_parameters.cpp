/*
 * Turns modifier parameters into typed text and reads single values back out of it. Writing pairs
 * each raw value with the type at its position; reading parses the whole text on each call and
 * then picks one position. The readers report a missing or unfit value by returning false, and
 * text that can't be parsed ends up the same way, as an empty list.
 */
#include "run/difficulty/difficulty_parameters.h"

#include "core/logging/game_log.h"
#include "core/tables/table_row_parser.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"

namespace game {
namespace {

// The pointer leads into the given list, so callers keep that list in a local variable while they
// use it.
const TableValue* At(const std::vector<TableValue>& values, std::int32_t index) {
    return index >= 0 && static_cast<std::size_t>(index) < values.size()
               ? &values[static_cast<std::size_t>(index)]
               : nullptr;
}

bool IsWholeNumberType(std::string_view paramTypes) {
    // Without a ";" the find gives npos and the whole text is taken. "int;float" is a whole number
    // type, "float;int" and blank text are not.
    return EqualsIgnoringCase(Trim(paramTypes.substr(0, paramTypes.find(';'))), "int");
}

}  // namespace

std::vector<TableValue> DifficultyParameterUtility::ParseParams(std::string_view text) {
    if (IsBlank(text)) return {};
    try {
        return TableRowParser::ParseMechData(text);
    } catch (const Error& error) {
        // The text may come from a saved run: it must not end the frame that asks for it.
        GameLog::WarnOnce(Format("[Difficulty] 词条参数无法解析: {0}。{1}", text, error.Message()));
        return {};
    }
}

bool DifficultyParameterUtility::TryGetFloatParam(std::string_view text, std::int32_t index, float& value) {
    value = 0;
    const std::vector<TableValue> values = ParseParams(text);
    const TableValue* found = At(values, index);
    return found && TryConvertToFloat(*found, value);
}

bool DifficultyParameterUtility::TryGetStringParam(std::string_view text, std::int32_t index,
                                                   std::string& value) {
    value.clear();
    const std::vector<TableValue> values = ParseParams(text);
    const TableValue* found = At(values, index);
    if (found) value = Trim(found->ToText());
    // A position that exists but holds empty text also counts as not found.
    return !value.empty();
}

bool DifficultyParameterUtility::TryGetBoolParam(std::string_view text, std::int32_t index, bool& value) {
    value = false;
    const std::vector<TableValue> values = ParseParams(text);
    const TableValue* found = At(values, index);
    // Only a value typed as bool will do; the text "true" isn't converted.
    const bool* flag = found ? found->TryGet<bool>() : nullptr;
    if (flag) value = *flag;
    return flag != nullptr;
}

bool DifficultyParameterUtility::TryConvertToFloat(const TableValue& value, float& number) {
    number = 0;
    // Texts are tried first, so a number stored under the type "string" can still be read.
    if (const std::string* text = value.TryGet<std::string>()) return TryParseFloat(*text, number);
    if (!value.IsNumber()) return false;
    number = static_cast<float>(value.Number());
    return true;
}

std::string DifficultyParameterUtility::BuildTypedParamValues(std::string_view paramTypes,
                                                              std::string_view rawValues) {
    if (IsBlank(rawValues)) return {};
    const std::vector<std::string> types =
        IsBlank(paramTypes) ? std::vector<std::string>() : Split(paramTypes, ";");
    const std::vector<std::string> values = Split(rawValues, ",");
    std::string typed;
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (i > 0) typed += ';';
        // Values beyond the listed types, or with a blank one, become strings. Surplus types are
        // ignored.
        typed += i < types.size() && !IsBlank(types[i]) ? Trim(types[i]) : "string";
        typed += ',';
        typed += Trim(values[i]);
    }
    return typed;
}

// The type written is "int" or "float" and nothing else. For "int" a value of 2.6 is rounded and
// gives "int,3".
std::string DifficultyParameterUtility::BuildSingleParam(std::string_view paramTypes, float value) {
    return (IsWholeNumberType(paramTypes) ? "int," : "float,") + BuildSingleRawParam(paramTypes, value);
}

std::string DifficultyParameterUtility::BuildSingleRawParam(std::string_view paramTypes, float value) {
    return IsWholeNumberType(paramTypes) ? ToText(RoundToInt(value)) : ToText(value);
}

}  // namespace game

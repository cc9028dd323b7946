/*
 * Splits the text of a trait's arguments into plain and strengthened values, and turns one of the
 * two into what players read.
 */
#include "catalog/black_board/enemy_tags.h"

#include "core/language/localization_kit.h"
#include "engine/base/text.h"

namespace game {

std::vector<EnemyTagLocalizationArg> ParseEnemyTagLocalizationParams(std::string_view text) {
    std::vector<EnemyTagLocalizationArg> arguments;
    for (const std::string& piece : Split(text, ";")) {
        if (IsBlank(piece)) continue;
        const std::vector<std::string> values = Split(piece, ",");
        EnemyTagLocalizationArg argument{std::string(Trim(values[0])), {}};
        if (values.size() > 1) argument.BuffValue = Trim(values[1]);
        // "20,30;fast" gives {20, 30} and {fast, fast}: without a second value the plain one
        // serves for both.
        if (argument.BuffValue.empty()) argument.BuffValue = argument.BaseValue;
        arguments.push_back(std::move(argument));
    }
    return arguments;
}

std::string ResolveEnemyTagArgument(const EnemyTagLocalizationArg& argument, bool useBuffedValues) {
    const std::string& wanted = useBuffedValues ? argument.BuffValue : argument.BaseValue;
    // A piece such as ",30" has no plain value, so the strengthened one stands in. Only if both
    // are empty is the result empty.
    const std::string& value = !wanted.empty()   ? wanted
                               : useBuffedValues ? argument.BaseValue
                                                 : argument.BuffValue;
    return IsBlank(value) ? std::string() : LocalizationKit::GetLocalizedTextOrOriginal("EnemyTag", value);
}

}  // namespace game

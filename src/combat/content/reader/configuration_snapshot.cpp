/*
 * Splits mechanism text into values that the snapshot owns, and writes those values into
 * description patterns. FormatDescription consumes the pattern from the front, and each pass
 * either copies text or fills one place.
 */
#include "combat/content/reader/configuration_snapshot.h"

#include "core/tables/table_row_parser.h"
#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"

namespace game {

CombatConfigurationSnapshot CombatConfigurationSnapshot::Parse(std::string contentId,
                                                               std::string_view rawText) {
    std::vector<TableValue> values;
    // Blank text never reaches the parser and leaves the list empty.
    if (!IsBlank(rawText)) values = TableRowParser::ParseMechData(rawText);
    return {std::move(contentId), std::move(values)};
}

std::string CombatConfigurationSnapshot::FormatDescription(std::string_view pattern) const {
    constexpr std::string_view kDigits = "0123456789";
    std::string text;
    while (!pattern.empty()) {
        const std::size_t open = pattern.find('{');
        text += pattern.substr(0, open);
        if (open == pattern.npos) break;
        pattern.remove_prefix(open);
        const std::size_t close = pattern.find_first_not_of(kDigits, 1);
        // Needs at least one digit and a closing brace right behind the digits, so "{}", "{a}" and
        // an unclosed "{12" are plain text.
        const bool isPlace = close != pattern.npos && close > 1 && pattern[close] == '}';
        if (!isPlace) {
            text += '{';
            // Drops just the brace, so that a place starting right behind it is still found.
            pattern.remove_prefix(1);
            continue;
        }
        const std::int32_t index = ParseDigits(pattern.substr(1, close - 1));
        // A position that exists but holds no value is refused as well.
        if (static_cast<std::size_t>(index) >= values_.size() ||
            !values_[static_cast<std::size_t>(index)].HasValue())
            ThrowArgument(Format("{0}.description[{1}] 缺少机制参数。", contentId_, index));
        text += values_[static_cast<std::size_t>(index)].ToText();
        pattern.remove_prefix(close + 1);
    }
    return text;
}

}  // namespace game

/*
 * Builds text keys from a content id and asks the localization for them. A name needs the id
 * alone; a description also takes values from the registry, so content must be loaded before its
 * placeholders can be filled.
 */
#include "catalog/black_board/unit_texts.h"

#include "catalog/black_board/game_black_board.h"
#include "core/language/localization_kit.h"
#include "core/tables/table_row_parser.h"

namespace game::UnitTexts {

namespace {

// Whatever doesn't start with P, an empty id included, goes to the tower table.
std::string_view TableOf(const std::string& id) {
    return id.starts_with('P') ? "Prop" : "Tower";
}

std::string MechParamsOf(const std::string& id) {
    if (const auto* gene = GameBlackBoard::GenesSO.Find(id); gene && *gene) return (*gene)->MechParams;
    if (const auto* tower = GameBlackBoard::TowersSO.Find(id); tower && *tower) return (*tower)->MechParams;
    return {};
}

}  // namespace

std::string Name(const std::string& id) {
    return LocalizationKit::GetLocalizedText(TableOf(id), id + "_Name");
}

std::string Description(const std::string& id) {
    TextArguments values;
    // Numbers are passed as floats and the rest as text, in the order of the record.
    for (const TableValue& value : TableRowParser::ParseMechData(MechParamsOf(id)))
        values.push_back(value.IsNumber() ? TextArgument(static_cast<float>(value.Number()))
                                          : TextArgument(value.ToText()));
    return LocalizationKit::GetLocalizedText(TableOf(id), id + "_Desc", values);
}

}  // namespace game::UnitTexts

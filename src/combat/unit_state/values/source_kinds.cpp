/*
 * Turns contexts, scopes and save policies into text, from a table for the enums with one value
 * and bit by bit for the scope flags.
 */
#include "combat/unit_state/values/source_kinds.h"

#include "combat/ability_system/enum_names.h"

namespace game {

std::string_view NameOf(UnitContext context) {
    // The enum starts at 1, so "None" holds place 0.
    static constexpr std::array<std::string_view, 3> kNames = {"None", "Stored", "Field"};
    return NameIn(kNames, context);
}

std::string NameOf(AttributeSourceScope scope) {
    static constexpr std::pair<AttributeSourceScope, std::string_view> kNames[] = {
        {AttributeSourceScope::Stored, "Stored"},
        {AttributeSourceScope::Field, "Field"},
        {AttributeSourceScope::Combat, "Combat"}};
    // Follows the table's order: Field with Combat gives "Field, Combat", and no bits give an
    // empty text.
    std::string text;
    for (const auto& [bit, name] : kNames) {
        if (!HasAny(scope, bit)) continue;
        if (!text.empty()) text += ", ";
        text += name;
    }
    return text;
}

std::string_view NameOf(AttributeSourceSavePolicy policy) {
    static constexpr std::array<std::string_view, 4> kNames = {"None", "Unit", "Run", "Definition"};
    return NameIn(kNames, policy);
}

}  // namespace game

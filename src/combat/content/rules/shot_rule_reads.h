/*
 * Short forms for readers of a field inside either rule of a LinkedProjectileRuleSet. The helper
 * fixes the outer member, first or second, so a table row names just the inner field and the
 * position of its value.
 */
#pragma once

#include "combat/content/reader/mechanism_row.h"
#include "combat/content/rules/linked_rules.h"

namespace game::reads {

// Fields of the first and of the second rule.
template <auto Field>
constexpr auto First(int position) {
    return Value<&LinkedProjectileRuleSet::first, Field>(position);
}
template <auto Field>
constexpr auto FirstWhole(int position) {
    return WholeValue<&LinkedProjectileRuleSet::first, Field>(position);
}
template <auto Field>
constexpr auto Second(int position) {
    return Value<&LinkedProjectileRuleSet::second, Field>(position);
}
template <auto Field>
constexpr auto SecondWhole(int position) {
    return WholeValue<&LinkedProjectileRuleSet::second, Field>(position);
}

}  // namespace game::reads

/*
 * Gives the first or second rule of a set by index, through one template for both set types.
 */
#include "combat/content/rules/linked_rules.h"

#include "engine/base/error.h"

namespace game {
namespace {

template <class Set>
const auto& RuleAt(const Set& set, std::int32_t index) {
    // The set's count isn't asked: index 1 of a set with one rule gives the default second rule.
    if (index != 0 && index != 1) ThrowOutOfRange("index");
    return index == 0 ? set.first : set.second;
}

}  // namespace

const LinkedProjectileRule& LinkedProjectileRuleSet::Get(std::int32_t index) const {
    return RuleAt(*this, index);
}

const LinkedCombatRule& LinkedCombatRuleSet::Get(std::int32_t index) const {
    return RuleAt(*this, index);
}

}  // namespace game

#pragma once

#include "combat/content/reader/mechanism_table.h"
#include "combat/content/rules/linked_rules.h"

namespace game {

// By gene: what it adds to the shots of linked towers.
const MechanismTable<LinkedProjectileRuleSet>& LinkedProjectileRules();
// By tower: what its own shots do.
const MechanismTable<LinkedProjectileRuleSet>& DirectTowerProjectileRules();
// By gene: what it gives to linked towers in combat.
const MechanismTable<LinkedCombatRuleSet>& LinkedCombatRules();
const MechanismTable<LinkedSpikeProvider>& LinkedSpikeProviders();

// What a value of a shot's rule is: "lava pool: chance in percent".
std::string DescribeRule(const LinkedProjectileRuleSet& rules, const MechanismRead& read);

}  // namespace game

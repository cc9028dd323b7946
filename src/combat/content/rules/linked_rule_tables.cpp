/*
 * Holds the tables that tell, by gene id, what a gene gives to linked towers: effects triggered in
 * combat, and spikes. Each row joins fixed fields, such as the kind, with the numbers that are
 * read from the gene's content into named fields. Both tables are function-local statics, built at
 * the first call and then handed out by reference, so callers share one unchanging copy.
 */
#include "combat/content/rules/linked_rule_tables.h"

namespace game {

using namespace reads;

namespace {

// Handed to the table below as its describer. The trigger of the first rule chooses the wording,
// as no row here fills a second rule.
std::string DescribeCombatRule(const LinkedCombatRuleSet& rules, const MechanismRead& read) {
    struct Trigger {
        LinkedCombatTrigger kind;
        const char* value;
        const char* auxiliaryValue;
    };
    // The last text stays empty where no row reads an auxiliary value; ManaOnOwnerKill alone has
    // one.
    static constexpr Trigger kTriggers[] = {
        {LinkedCombatTrigger::ArmorOnCombatStart, "armor for linked towers when combat starts", ""},
        {LinkedCombatTrigger::LanolinArmorOnCombatStart, "armor for linked towers when combat starts", ""},
        {LinkedCombatTrigger::ManaOnCombatInterval, "mana for linked towers each time", ""},
        {LinkedCombatTrigger::ManaOnOwnerKill, "mana for linked towers each time", "kills needed"},
        {LinkedCombatTrigger::ManaOnEnemyFrozen, "mana for linked towers with each frozen enemy", ""}};
    // Must come before the loop, which takes every field other than "value" for the auxiliary one
    // and would return an empty text for the interval.
    if (read.field == "interval") return "seconds between";
    // For P_ManaOrb, "value" gives "mana for linked towers each time" and "auxiliaryValue" gives
    // "kills needed".
    for (const Trigger& trigger : kTriggers)
        if (trigger.kind == rules.first.kind)
            return read.field == "value" ? trigger.value : trigger.auxiliaryValue;
    // Reached only by a trigger without an entry above; each of the present five has one.
    return WordsOf(read.field);
}

}  // namespace

const MechanismTable<LinkedCombatRuleSet>& LinkedCombatRules() {
    using S = LinkedCombatRuleSet;
    using R = LinkedCombatRule;
    using K = LinkedCombatTrigger;
    // A new trigger needs a text in kTriggers as well as a row here. AtLeast gives lower bounds:
    // the interval of P_ManaCoil starts at 0.01 seconds, so it can't be zero, and P_ManaOrb needs
    // at least one kill.
    static const MechanismTable<S> table(
        {.title = "combat"},
        {
            {{"P_GlassBottle", "P_BottledPoison"},
             0,
             {WholeValue<&S::first, &R::value>(0)},
             {.first = {.kind = K::ArmorOnCombatStart}, .count = 1}},
            {"P_SpikeCore",
             0,
             {WholeValue<&S::first, &R::value>(1)},
             {.first = {.kind = K::ArmorOnCombatStart}, .count = 1}},
            {"P_IceCream",
             0,
             {WholeValue<&S::first, &R::value>(0)},
             {.first = {.kind = K::ArmorOnCombatStart, .usesIceCreamMultiplier = true}, .count = 1}},
            {"P_LanolinVial",
             0,
             {WholeValue<&S::first, &R::value>(0)},
             {.first = {.kind = K::LanolinArmorOnCombatStart}, .count = 1}},
            {"P_ManaCoil",
             0,
             {WholeValue<&S::first, &R::value>(1).AtLeast(0),
              Value<&S::first, &R::interval>(0).AtLeast(0.01)},
             {.first = {.kind = K::ManaOnCombatInterval}, .count = 1}},
            {"P_ManaOrb",
             0,
             {WholeValue<&S::first, &R::value>(1).AtLeast(0),
              WholeValue<&S::first, &R::auxiliaryValue>(0).AtLeast(1)},
             {.first = {.kind = K::ManaOnOwnerKill}, .count = 1}},
            {"P_VeskManaOrb",
             0,
             {WholeValue<&S::first, &R::value>(0).AtLeast(0)},
             {.first = {.kind = K::ManaOnEnemyFrozen}, .count = 1}},
        },
        nullptr, DescribeCombatRule);
    return table;
}

const MechanismTable<LinkedSpikeProvider>& LinkedSpikeProviders() {
    using P = LinkedSpikeProvider;
    using K = LinkedSpikeProviderKind;
    // P_SpikeCore also has a row among the combat rules, which reads number 1; this one reads 0,
    // 2, 3 and 4, so a change to the order of its numbers touches both tables. The source object
    // isn't set here, since a table knows only the gene's id.
    static const MechanismTable<P> table(
        {.title = "spikes"},
        {
            {{"P_IronThorn", "P_ThornNest"}, 0, {WholeValue<&P::baseStack>(0)}, {.kind = K::FlatStack}},
            {"P_SpearHead",
             0,
             {WholeValue<&P::baseDamage>(0), WholeValue<&P::armorStep>(1),
              WholeValue<&P::valuePerArmorStep>(2)},
             {.kind = K::DamageByArmor}},
            {"P_SpikeCore",
             0,
             {WholeValue<&P::baseStack>(0), WholeValue<&P::armorStep>(2),
              WholeValue<&P::valuePerArmorStep>(3), WholeValue<&P::maxArmorStack>(4)},
             {.kind = K::StackByArmor}},
        });
    return table;
}

}  // namespace game

/*
 * Checks the rules by which effects from several sources combine and by which links find their
 * targets. The cases build small records, specs and providers by hand and compare exact results,
 * so each expected number follows from the inputs beside it. The last case differs: it walks the
 * real projectile tables and makes sure that each number they read has a description.
 */
#include "combat/content/rules/linked_rules.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/content/rules/linked_rule_tables.h"
#include "combat/content/rules/projectile_status_specs.h"
#include "combat/content/rules/sheep_projectile_rules.h"
#include "combat/content/rules/spike_contributions.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using Specs = ProjectileStatusSpecRules;
using Flags = GameplayEffectSpecFlags;

// Owns the writer that the merge functions rent through the pointer, and gives it back at the end
// of the test even if an expectation fails. The pointer stays null until the first spec is added.
struct Shot {
    ~Shot() {
        if (writer) writer->ReleaseCaptureOwnership();
    }
    // Reading the single spec also checks that merging hasn't left a second one.
    const GameplayEffectSpec& Only() const {
        EXPECT_EQ(writer->Count(), 1);
        return writer->Specs()[0];
    }
    ProjectileEffectSpecWriter* writer = nullptr;
};

TEST(ProjectileStatusSpecs, SourcesOfOneStatusAddUp) {
    Shot frozen;
    Specs::AppendOrMergeFrozen(frozen.writer, {.duration = 2, .period = 3});
    Specs::AppendOrMergeFrozen(frozen.writer, {.duration = 3, .flags = Flags::FromProjectile});
    // Frozen durations add up, 2 + 3. The merge drops the period of 3 and doesn't take over the
    // flag of the second spec.
    EXPECT_EQ(frozen.Only().duration, 5);
    EXPECT_EQ(frozen.Only().period, -1);
    EXPECT_EQ(frozen.Only().flags, Flags::None);
    // A negative duration means endless, and it wins over the 5 seconds gathered so far.
    Specs::AppendOrMergeFrozen(frozen.writer, {.duration = -1});
    EXPECT_EQ(frozen.Only().duration, -1);
    EXPECT_EQ(frozen.Only().flags, Flags::InfiniteDuration);

    Shot slow;
    Specs::AppendOrMergeSlowDown(slow.writer, {.stackDelta = 2147483647, .duration = 2});
    // The stacks are already at the largest 32-bit value, so adding 5 must stay there and not wrap
    // round. Duration and level take the greater of both.
    Specs::AppendOrMergeSlowDown(slow.writer, {.stackDelta = 5, .duration = 4, .level = 2});
    EXPECT_EQ(slow.Only().stackDelta, 2147483647);
    EXPECT_EQ(slow.Only().duration, 4);
    EXPECT_EQ(slow.Only().level, 2);

    Shot wound;
    Specs::AppendOrMergeWound(wound.writer, {.stackDelta = 1, .duration = 2});
    Specs::AppendOrMergeWound(wound.writer, {.stackDelta = 1, .duration = 9});
    // Unlike slowing, a wound keeps the duration of its first source: 2, not 9.
    EXPECT_EQ(wound.Only().duration, 2);
    GameplayEffectSpec fromAnother{.stackDelta = 1};
    // A different runtime id makes it another effect, so it is appended and not merged.
    fromAnother.effectRuntimeId = EffectRuntimeId(7);
    Specs::AppendOrMergeWound(wound.writer, fromAnother);
    EXPECT_EQ(wound.writer->Count(), 2);
}

// The rule type is declared here, which shows that AppendOrMerge works with any type that has
// these members.
TEST(SheepProjectileRules, OneRuleOfEachKindIsLeft) {
    enum class Kind { LifeSteal, SheepTransform, DamageOnSheep };
    struct Rule {
        Kind Type;
        float Chance = 0, Factor = 0;
        int SourceTower = 0;
        int value = 0;
    };
    std::vector<Rule> rules;
    const auto add = [&](Rule rule) { SheepProjectileRules::AppendOrMerge(rules, rule); };
    add({Kind::DamageOnSheep, 0, 1.5f, 0, 9});
    add({Kind::SheepTransform, 60, 0, 4});
    add({Kind::DamageOnSheep, 0, 1.2f, 3});
    add({Kind::SheepTransform, 70, 0, 5});
    add({Kind::LifeSteal, 1});
    add({Kind::LifeSteal, 2});
    ASSERT_EQ(rules.size(), 3u);
    // Only the parts above 1 add up: 1.5 and 1.2 give 1 + 0.5 + 0.2. The first source tower that
    // isn't 0 is kept, here 3, and the merge resets value from 9 to 0.
    EXPECT_FLOAT_EQ(rules[0].Factor, 1.7f);
    EXPECT_EQ(rules[0].SourceTower, 3);
    EXPECT_EQ(rules[0].value, 0);
    // 60 + 70 is cut to 100, and the tower of the first rule stays because it is already set.
    EXPECT_EQ(rules[1].Chance, 100);
    EXPECT_EQ(rules[1].SourceTower, 4);
    // The second LifeSteal is dropped and not added. The rules stay in the order in which their
    // kinds first came.
    EXPECT_EQ(rules[2].Chance, 1);
}

TEST(SpikeContributions, FollowTheArmor) {
    using K = LinkedSpikeProviderKind;
    const std::vector<LinkedSpikeProvider> stacks{{.kind = K::StackByArmor,
                                                   .baseStack = 2,
                                                   .armorStep = 10,
                                                   .valuePerArmorStep = 3,
                                                   .maxArmorStack = 5},
                                                  {.kind = K::FlatStack, .baseStack = 4}};
    // Armor 25 holds two full steps of 10, worth 6 stacks but capped at 5. With the base of 2 and
    // the flat 4 that makes 11.
    EXPECT_EQ(SpikeContributionRules::CalculateLinkedSpikeContribution(stacks, 25).stack, 11);
    // The first step counts for both.
    const std::vector<LinkedSpikeProvider> damage{
        {.kind = K::DamageByArmor, .baseDamage = 1, .armorStep = 5, .valuePerArmorStep = 2},
        {.kind = K::DamageByArmor, .baseDamage = 1, .armorStep = 10, .valuePerArmorStep = 1}};
    // With the step of 5, armor 12 gives two steps to each provider: 2 × 2 + 2 × 1 = 6, and the
    // two bases raise it to 8. The fixed part is those bases alone.
    const LinkedSpikeContribution both = SpikeContributionRules::CalculateLinkedSpikeContribution(damage, 12);
    EXPECT_EQ(both.damageBonus, 8);
    EXPECT_EQ(both.fixedDamageBonus, 2);
    EXPECT_EQ(SpikeContributionRules::CalculateSelfSpikeStack(3, 0, 5, 100), 3);
    EXPECT_EQ(SpikeContributionRules::CalculateSelfSpikeStack(3, 10, 2, 25), 7);
}

TEST(LinkEffectTargets, MasksDecide) {
    TowerDataSO gun, wall;
    wall.IsWall = 1;
    GeneDataSO gene, connector;
    gene.ID = "P_Scope";
    // Genes hold the mask as an enumeration and towers as a plain number, so both ways through
    // GetSourceMask are tried.
    gene.LinkEffectTargetMask = LinkEffectTargetMask::WeaponTower;
    connector.ID = "P_Connector7";
    gun.LinkEffectTargetMask = 8;
    EXPECT_TRUE(LinkEffectTargetRules::CanApply(&gene, &gun));
    EXPECT_FALSE(LinkEffectTargetRules::CanApply(&gene, &wall));
    EXPECT_TRUE(LinkEffectTargetRules::CanApply(&gun, &connector));
    EXPECT_FALSE(LinkEffectTargetRules::CanApply(&gun, &gene));
    EXPECT_FALSE(LinkEffectTargetRules::CanApply(nullptr, &gun));
    EXPECT_FALSE(LinkEffectTargetRules::IsConnectorGene("p_connector1"));
}

TEST(LinkEffectTargets, MayBeSomeGunsOrGenesAlone) {
    using Mask = LinkEffectTargetMask;
    // Mine and spikes are both traps, but only the mine has a range. That tells RangedTower apart
    // from ShootingTower.
    TowerDataSO gun, mine, spikes, guard, wall;
    gun.AttackRange = mine.AttackRange = guard.AttackRange = 3;
    mine.MechanismExplanationTypes = spikes.MechanismExplanationTypes = {MechanismExplanationType::Trap};
    guard.MechanismExplanationTypes = {MechanismExplanationType::Guard};
    spikes.AttackRange = 0;
    guard.RankLevel = EItemRarity::Rank3;
    wall.IsWall = 1;
    GeneDataSO safe, crown;
    // Recognized by its id in the economy table, so this case depends on that configuration.
    safe.ID = "P_Safe";
    crown.RankLevel = 2;
    // Each list keeps the order of the records in the loop below, since the vectors are compared
    // element by element.
    const std::pair<Mask, std::vector<const EntityDataSO*>> kReached[] = {
        {Mask::WeaponTower, {&gun, &mine, &spikes, &guard}},
        {Mask::ShootingTower, {&gun, &guard}},
        {Mask::RangedTower, {&gun, &mine, &guard}},
        {Mask::GuardTower, {&guard}},
        {Mask::RareItem, {&guard, &crown}},
        {Mask::Safe, {&safe}},
        {Mask::None, {}},
    };
    for (const auto& [mask, reached] : kReached) {
        GeneDataSO gene;
        gene.LinkEffectTargetMask = mask;
        std::vector<const EntityDataSO*> found;
        for (const EntityDataSO* record :
             std::initializer_list<const EntityDataSO*>{&gun, &mine, &spikes, &guard, &wall, &safe, &crown})
            if (LinkEffectTargetRules::CanApply(&gene, record)) found.push_back(record);
        // The mask is printed because one failing entry would otherwise look like any other.
        EXPECT_EQ(found, reached) << static_cast<int>(mask);
    }
}

TEST(LinkedRuleSets, GiveTwoRulesAndNoMore) {
    const LinkedProjectileRuleSet one{.first = {.kind = LinkedProjectileRuleKind::Wound}, .count = 1};
    EXPECT_EQ(one.Get(0).kind, LinkedProjectileRuleKind::Wound);
    // Index 1 is allowed though only one rule is set; its kind is the first enumerator, Poison, by
    // default.
    EXPECT_EQ(one.Get(1).kind, LinkedProjectileRuleKind::Poison);
    EXPECT_THROW(one.Get(2), Error);
}

TEST(RuleMeanings, TellOfEveryNumberThatARowReads) {
    for (const auto* table : {&LinkedProjectileRules(), &DirectTowerProjectileRules()})
        for (const MechanismRow* row : table->Rows())
            for (const MechanismRead& read : row->reads) {
                const std::string told = table->Describe(*row, read);
                // The fallback of DescribeRule contains this file name, so finding it means that a
                // field has no text.
                EXPECT_EQ(told.find("rule_meanings.cpp"), told.npos) << *row->ids.begin() << ", " << told;
            }
}

}  // namespace
}  // namespace game

/*
 * Turns the live state of a unit into the badges of its tooltip. BuildForTower and BuildForGene
 * both go through BuildInternal, which empties the caller's list, reads one snapshot of the unit's
 * shots and lets small helpers append in a fixed order, each leaving out what has nothing to
 * report. Two filters then take away what the owned tokens or a wall tower rule out, so they must
 * run after the last append. A gene comes with a null tower, and the parts that concern towers
 * alone skip themselves.
 */
#include "ui/tooltips/tooltip_buff_badges.h"

#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "economy/virtual_coin_manager.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/fixed_asset_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "run/modes/difficulty_manager.h"
#include "skills/skill_utils.h"
#include "ui/tooltips/tooltip_special_buff_rules.h"

namespace game {
namespace {

using Utility = TooltipBuffBadgeUtility;

// In percent. It limits the sum of both chances, not each of them.
constexpr float kMostImmunePercent = 50;
// The Weight badge keeps only a span of this array, so it needs static storage: a local array
// would be gone before the filter reads it.
constexpr EItemTag kWeightTokenTags[] = {EItemTag::Heavy};
// A wall shoots nothing.
constexpr std::string_view HiddenBadgeKeysForWallTower[] = {"ExtraBullet", "TargetCount", "Rage",
                                                            "GreaterRage", "Lifesteal",   "Poison",
                                                            "Wound",       "Bounce",      "Knockback"};

// Count prints the bare number, Stacks passes it as the argument of a localized text.
enum class Figure { Count, Stacks };

void AddNewGameplayNumericBadge(TooltipBuffBadges& badges, const char* key, std::int32_t value,
                                Figure figure = Figure::Count) {
    // Zero and negative figures make no badge, so callers can hand over what they read unchecked.
    if (value < 1) return;
    if (figure == Figure::Count) return badges.push_back({.Key = key, .Value = ToText(value)});
    badges.push_back({.Key = key,
                      .ValueLocalizationKey = Utility::StackValueLocalizationKey,
                      .ValueLocalizationArgument = value});
}

void AddSpikeBadges(TooltipBuffBadges& badges, const SceneObject& owner, const TowerBase* tower) {
    std::int32_t stacks = 0, damage = 0;
    if (!SpikeHostQuery::TryGetState(&owner, stacks, damage)) return;
    AddNewGameplayNumericBadge(badges, "SpikeStack", stacks, Figure::Stacks);
    // The figure shown is the resolved damage, not the stored one. The tower is null when the
    // owner is a gene.
    if (damage > 0)
        AddNewGameplayNumericBadge(badges, "SpikeDamage",
                                   SpikeDamageRuntimeUtility::ResolveClownSpikesDamage(damage, tower));
}

void AddVirtualCoinBadge(TooltipBuffBadges& badges, const FieldItem& unit) {
    AddNewGameplayNumericBadge(badges, "VirtualCoin", Utility::ResolveOwnedVirtualCoinValue(unit));
}

void AddWeightBadge(TooltipBuffBadges& badges, SceneObject& owner) {
    if (const float weight = WeightManager::GetWeight(&owner); weight > 0)
        badges.push_back(
            {.Key = "Weight", .Value = Utility::FormatNumber(weight), .RequiredTokenTags = kWeightTokenTags});
}

// A gene gives a null tower here and gets neither badge.
void AddRageBadges(TooltipBuffBadges& badges, const TowerBase* tower) {
    TowerMechanicRuntimeService* mechanics = tower ? tower->TowerMechanics() : nullptr;
    if (!mechanics) return;
    std::int32_t rage = 0, greaterRage = 0;
    mechanics->Modifiers()->GetTemporaryRageStacks(tower, rage, greaterRage);
    AddNewGameplayNumericBadge(badges, "Rage", rage, Figure::Stacks);
    AddNewGameplayNumericBadge(badges, "GreaterRage", greaterRage, Figure::Stacks);
}

void ApplyTokenFilter(TooltipBuffBadges& badges, Utility::TokenTags ownedTokenTags) {
    std::erase_if(badges, [&](const TooltipBuffBadgeData& badge) {
        return !Utility::IsBadgeAvailableByOwnedTokenTags(badge, ownedTokenTags);
    });
}

void FilterWallTowerBadges(TooltipBuffBadges& badges, TowerBase* tower) {
    if (!tower || !SkillUtils::IsWallTower(tower)) return;
    std::erase_if(badges, [](const TooltipBuffBadgeData& badge) {
        // Matches by the text of the key. If a key changes where its badge is added, it must
        // change in the list above too, or walls will show that badge again.
        return std::ranges::count(HiddenBadgeKeysForWallTower, badge.Key) > 0;
    });
}

void AddDamageImmuneBadge(TooltipBuffBadges& badges, const SceneObject& owner) {
    const float negated = DamageNegationRules::GetDamageNegateChance(&owner);
    // The sandbag chance is a fraction and the other one a percentage, so only the sandbag's is
    // scaled. A negation of 20 and a sandbag chance of 0.4 add up to 60, and the cap makes the
    // badge read "50%".
    const float buffered = 100 * DamageNegationRules::GetSandbagChance(&owner);
    if (negated > 0 || buffered > 0)
        badges.push_back(
            {.Key = "DamageImmune",
             .Value =
                 Utility::FormatNumber(Utility::CalculateCappedDamageImmuneChance(negated, buffered)) + "%"});
}

// What the difficulty does to it in this round.
void AddDifficultyBadges(TooltipBuffBadges& badges, const FieldItem& unit, const TowerBase* tower) {
    const auto* difficulty = DifficultyManager::TryGetExisting();
    if (!difficulty) return;
    // The projection unwraps each reference, so units are compared by address and not by content.
    if (std::ranges::count(difficulty->FragileItems(), &unit, &Ref<FieldItem>::Get) > 0)
        badges.push_back({.Key = "DamageTaken", .Value = "×2"});
    if (tower && std::ranges::count(difficulty->WeakenedTowers(), tower, &Ref<TowerBase>::Get) > 0)
        badges.push_back(
            {.Key = "Weakened",
             .Value = "−" + Utility::FormatNumber(DifficultyManager::ShopWeaponDebuffPercent) + "%"});
}

void BuildInternal(FieldItem* unit, const TooltipSpecialBuffContext& context,
                   Utility::TokenTags ownedTokenTags, TooltipBuffBadges& badges) {
    // Comes before the early return, so a null or dead unit leaves an empty list and not the
    // badges of the last call.
    badges.clear();
    if (!unit || unit->IsDead()) return;
    SceneObject& owner = unit->Object();
    const GameplayTooltipSnapshot shots =
        unit->Tooltip() ? unit->Tooltip()->ReadGameplayTooltip(&owner) : GameplayTooltipSnapshot();

    AddSpikeBadges(badges, owner, context.Tower);
    AddNewGameplayNumericBadge(badges, "ExtraBullet", shots.ExtraBullet);
    // One target is no effect worth a badge, so this one starts at two and not at one like the
    // others.
    if (shots.TargetCount >= 2) AddNewGameplayNumericBadge(badges, "TargetCount", shots.TargetCount);
    AddVirtualCoinBadge(badges, *unit);
    AddWeightBadge(badges, owner);
    AddRageBadges(badges, context.Tower);
    AddNewGameplayNumericBadge(badges, "Lifesteal", shots.Lifesteal);
    AddNewGameplayNumericBadge(badges, "Poison", shots.Poison, Figure::Stacks);
    AddNewGameplayNumericBadge(badges, "Wound", shots.Wound, Figure::Stacks);
    AddDamageImmuneBadge(badges, owner);
    AddDifficultyBadges(badges, *unit, context.Tower);
    AddNewGameplayNumericBadge(badges, "Bounce", shots.Bounce);
    if (shots.Impulse > 0)
        badges.push_back({.Key = "Knockback", .Value = Utility::FormatNumber(shots.Impulse)});
    TooltipSpecialBuffItemRules::Append(badges, context);

    // Both filters follow the special rules, whose badges have to pass them as well.
    ApplyTokenFilter(badges, ownedTokenTags);
    FilterWallTowerBadges(badges, context.Tower);
}

}  // namespace

void Utility::BuildForTower(TowerBase* tower, TokenTags ownedTokenTags, TooltipBuffBadges& badges) {
    BuildInternal(tower, {.Tower = tower}, ownedTokenTags, badges);
}

void Utility::BuildForGene(GeneBase* gene, TokenTags ownedTokenTags, TooltipBuffBadges& badges) {
    BuildInternal(gene, {.Gene = gene}, ownedTokenTags, badges);
}

std::string Utility::FormatNumber(float value) {
    // Rounds to tenths first and then asks whether the result is whole, so 2.96 becomes 30 tenths
    // and prints as "3", while 2.34 becomes 23 tenths and prints as "2.3".
    const double tenths = std::nearbyint(value * 10);
    return engine::FormatNumber(tenths / 10, std::fmod(tenths, 10) == 0 ? "F0" : "F1");
}

bool Utility::IsBadgeAvailableByOwnedTokenTags(const TooltipBuffBadgeData& badge, TokenTags ownedTokenTags) {
    // Every required tag must be owned, and None counts as owned. A badge without tags passes even
    // when the list is null; one with a real tag fails then.
    return std::ranges::all_of(badge.RequiredTokenTags, [&](EItemTag tag) {
        return tag == EItemTag::None || (ownedTokenTags && std::ranges::count(*ownedTokenTags, tag) > 0);
    });
}

std::int32_t Utility::ResolveOwnedVirtualCoinValue(const FieldItem& unit) {
    std::int32_t coins = 0;
    // A positive fixed asset wins. A missing service, a failed lookup or an amount of zero or less
    // falls through to the coins kept by owner id.
    if (unit.FixedAssets() && unit.FixedAssets()->TryGet(&unit.Object(), true, coins) && coins > 0)
        return coins;
    return VirtualCoinManager::GetVirtualCoinByOwner(unit.Object().InstanceId());
}

float Utility::CalculateCappedDamageImmuneChance(float baseImmuneChance, float bufferChance) {
    return Clamp(baseImmuneChance + bufferChance, 0.0f, kMostImmunePercent);
}

}  // namespace game

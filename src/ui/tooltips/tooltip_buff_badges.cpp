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
#include "skills/skill_utils.h"
#include "ui/tooltips/tooltip_special_buff_rules.h"

namespace game {
namespace {

using Utility = TooltipBuffBadgeUtility;

constexpr float kMostImmunePercent = 50;
constexpr EItemTag kWeightTokenTags[] = {EItemTag::Heavy};
// A wall shoots nothing.
constexpr std::string_view kHiddenBadgeKeysForWallTower[] = {"ExtraBullet", "TargetCount", "Rage",
                                                             "GreaterRage", "Lifesteal",   "Poison",
                                                             "Wound",       "Bounce",      "Knockback"};

void AddCount(TooltipBuffBadges& badges, const char* key, std::int32_t count) {
    if (count >= 1) badges.push_back({.Key = key, .Value = ToText(count)});
}

void AddStacks(TooltipBuffBadges& badges, const char* key, std::int32_t stacks) {
    if (stacks >= 1)
        badges.push_back({.Key = key,
                          .ValueLocalizationKey = Utility::StackValueLocalizationKey,
                          .ValueLocalizationArgument = stacks});
}

void AddSpikeBadges(TooltipBuffBadges& badges, const SceneObject& owner, const TowerBase* tower) {
    std::int32_t stacks = 0, damage = 0;
    if (!SpikeHostQuery::TryGetState(&owner, stacks, damage)) return;
    AddStacks(badges, "SpikeStack", stacks);
    if (damage > 0)
        AddCount(badges, "SpikeDamage", SpikeDamageRuntimeUtility::ResolveClownSpikesDamage(damage, tower));
}

void AddRageBadges(TooltipBuffBadges& badges, const TowerBase* tower) {
    TowerMechanicRuntimeService* mechanics = tower ? tower->TowerMechanics() : nullptr;
    if (!mechanics) return;
    std::int32_t rage = 0, greaterRage = 0;
    mechanics->Modifiers()->GetTemporaryRageStacks(tower, rage, greaterRage);
    AddStacks(badges, "Rage", rage);
    AddStacks(badges, "GreaterRage", greaterRage);
}

void AddDamageImmuneBadge(TooltipBuffBadges& badges, const SceneObject& owner) {
    const float negated = DamageNegationRules::GetDamageNegateChance(&owner);
    const float buffered = 100 * DamageNegationRules::GetSandbagChance(&owner);
    if (negated > 0 || buffered > 0)
        badges.push_back(
            {.Key = "DamageImmune",
             .Value =
                 Utility::FormatNumber(Utility::CalculateCappedDamageImmuneChance(negated, buffered)) + "%"});
}

void BuildInternal(FieldItem* unit, const TooltipSpecialBuffContext& context,
                   Utility::TokenTags ownedTokenTags, TooltipBuffBadges& badges) {
    badges.clear();
    if (!unit || unit->IsDead()) return;
    SceneObject& owner = unit->Object();
    const GameplayTooltipSnapshot shots =
        unit->Tooltip() ? unit->Tooltip()->ReadGameplayTooltip(&owner) : GameplayTooltipSnapshot();

    AddSpikeBadges(badges, owner, context.Tower);
    AddCount(badges, "ExtraBullet", shots.ExtraBullet);
    if (shots.TargetCount >= 2) AddCount(badges, "TargetCount", shots.TargetCount);
    AddCount(badges, "VirtualCoin", Utility::ResolveOwnedVirtualCoinValue(*unit));
    if (const float weight = WeightManager::GetWeight(&owner); weight > 0)
        badges.push_back(
            {.Key = "Weight", .Value = Utility::FormatNumber(weight), .RequiredTokenTags = kWeightTokenTags});
    AddRageBadges(badges, context.Tower);
    AddCount(badges, "Lifesteal", shots.Lifesteal);
    AddStacks(badges, "Poison", shots.Poison);
    AddStacks(badges, "Wound", shots.Wound);
    AddDamageImmuneBadge(badges, owner);
    AddCount(badges, "Bounce", shots.Bounce);
    if (shots.Impulse > 0)
        badges.push_back({.Key = "Knockback", .Value = Utility::FormatNumber(shots.Impulse)});
    TooltipSpecialBuffItemRules::Append(badges, context);

    const bool isWall = context.Tower && SkillUtils::IsWallTower(context.Tower);
    std::erase_if(badges, [&](const TooltipBuffBadgeData& badge) {
        return !Utility::IsBadgeAvailableByOwnedTokenTags(badge, ownedTokenTags) ||
               (isWall && std::ranges::count(kHiddenBadgeKeysForWallTower, badge.Key) > 0);
    });
}

}  // namespace

void Utility::BuildForTower(TowerBase* tower, TokenTags ownedTokenTags, TooltipBuffBadges& badges) {
    BuildInternal(tower, {.Tower = tower}, ownedTokenTags, badges);
}

void Utility::BuildForGene(GeneBase* gene, TokenTags ownedTokenTags, TooltipBuffBadges& badges) {
    BuildInternal(gene, {.Gene = gene}, ownedTokenTags, badges);
}

std::string Utility::FormatNumber(float value) {
    const double tenths = std::nearbyint(value * 10);
    return engine::FormatNumber(tenths / 10, std::fmod(tenths, 10) == 0 ? "F0" : "F1");
}

bool Utility::IsBadgeAvailableByOwnedTokenTags(const TooltipBuffBadgeData& badge, TokenTags ownedTokenTags) {
    return std::ranges::all_of(badge.RequiredTokenTags, [&](EItemTag tag) {
        return tag == EItemTag::None || (ownedTokenTags && std::ranges::count(*ownedTokenTags, tag) > 0);
    });
}

std::int32_t Utility::ResolveOwnedVirtualCoinValue(const FieldItem& unit) {
    std::int32_t coins = 0;
    if (unit.FixedAssets() && unit.FixedAssets()->TryGet(&unit.Object(), true, coins) && coins > 0)
        return coins;
    return VirtualCoinManager::GetVirtualCoinByOwner(unit.Object().InstanceId());
}

float Utility::CalculateCappedDamageImmuneChance(float baseImmuneChance, float bufferChance) {
    return Clamp(baseImmuneChance + bufferChance, 0.0f, kMostImmunePercent);
}

}  // namespace game

/*
 * Works out the attribute bonuses a tower draws from its armor, its weight, its coins and the
 * towers linked to it. A refresh computes its amount afresh from the current state and hands it to
 * SetDerivedSource, which registers it with its rule, its attribute and the inputs that explain
 * it. Because nothing is added to an earlier result, a refresh may be repeated freely. The handles
 * in sources_ are shared by registering, reading and removing. Weight gained from armor takes
 * another path and goes to WeightManager under the binding's own key.
 */
#include <cmath>

#include "combat/unit_state/state/unit_state.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/cleanup_batch.h"
#include "mechanics/towers/tower_mechanic_runtime_binding.h"
#include "mechanics/weight/weight_manager.h"

namespace game {
namespace {

using namespace mechanic_math;
using Binding = TowerMechanicRuntimeBinding;

// Several sources feed Atk, so it is the rule id that tells them apart. Rows are found by the
// number of the Source, and a new one needs its row at the same position.
struct SourceRule {
    std::string_view ruleId;
    EUnitProperty property;
};

// In the order of Binding::Source.
constexpr SourceRule kSourceRules[] = {
    {"Tower.Mechanic.ArmorAttack", EUnitProperty::Atk},
    {"Tower.Mechanic.WeightAttack", EUnitProperty::Atk},
    {"Tower.Mechanic.NeighborSellAttack", EUnitProperty::Atk},
    {"Tower.Mechanic.CoinAttack", EUnitProperty::Atk},
    {"Tower.Mechanic.CoinBullet", EUnitProperty::BulletNum},
    {"Tower.Mechanic.WeightImpulse", EUnitProperty::BulletImpulseStrenth},
    {"Tower.Mechanic.BulletPenetration", EUnitProperty::BulletPenetrationNum},
    {"Tower.Mechanic.WeightRange", EUnitProperty::AttackRange}};

// Counts only full units, and a negative amount counts as 0: 7.5 with a unit of 2 gives 3. The
// unit must be above 0, which the callers check before they get here.
double WholeUnits(float amount, float unit) {
    return std::floor(static_cast<double>(std::max(0.f, amount)) / static_cast<double>(unit));
}

float WeightOf(const FieldItem& item) {
    return WeightManager::GetWeight(&item.Object());
}

// Asks for the base value alone. The coin bonus is itself registered as an added value on Atk, and
// must not grow from its own earlier result.
float BaseAttackOf(const TowerBase& tower) {
    return tower.ReadAttributeInput(EUnitProperty::Atk, EPropertyBonusType::BaseValue);
}

}  // namespace

// A negative contribution is reported as 0 here, though it stays registered as it is.
float Binding::BonusOf(Source source) const {
    return std::max(
        0.f, Services().AttributeContributions()->GetSourceValue(sources_[static_cast<std::size_t>(source)]));
}

// A value of 0 is still passed on, only without inputs, so that a bonus that has fallen away
// doesn't keep its last amount. Nothing happens while the binding isn't active or the tower has no
// unit state.
void Binding::SetDerivedSource(Source source, float value) {
    if (!IsDispatchActive() || !Tower->UnitState()) return;
    const SourceRule& rule = kSourceRules[static_cast<std::size_t>(source)];
    const auto inputs = value != 0 ? CollectInputs(source) : std::vector<AttributeDependencyInput>();
    Services().AttributeContributions()->SetSource(sources_[static_cast<std::size_t>(source)],
                                                   OwnerObject.Get(), Entity, rule.ruleId, rule.property,
                                                   EPropertyBonusType::AddValue, value, {}, inputs);
}

// What a bonus was worked out from, so that it can be explained.
std::vector<AttributeDependencyInput> Binding::CollectInputs(Source source) const {
    std::vector<AttributeDependencyInput> inputs;
    // The version of the unit's state is stored with the value, to show which state it was read
    // from. A unit without a state is left out of the list.
    const auto addOf = [&](const FieldItem& unit, std::string_view key, GameplayModifierValue value) {
        if (const UnitState* state = unit.UnitState())
            inputs.emplace_back(state->Id(), InternedText(key), state->Version(), value);
    };
    const auto add = [&](std::string_view key, auto value) { addOf(*Tower, key, static_cast<float>(value)); };
    add("Tower.TagMagnitude", tagMagnitude_);
    // The cases must name the same inputs that the matching refresh uses. The three coin sources
    // share the default case, so each of them also lists the settings of the other two.
    switch (source) {
        case Source::ArmorAttack:
            addOf(*Tower, "Combat.Armor", Tower->Armor());
            add("Formula.AttackPerArmor", Config.attackPerArmor);
            break;
        case Source::WeightAttack:
        case Source::WeightImpulse:
            add("Weight.Self", Config.includeSelfWeight ? WeightOf(*Tower) : 0);
            add("Formula.WeightUnit.FloorWholeSum", Config.weightUnit);
            add("Formula.AttackPerUnit", Config.attackPerWeightUnit);
            add("Formula.ImpulsePerUnit", Config.impulsePerWeightUnit);
            add("Formula.MaximumImpulse", Config.maximumImpulseBonus);
            ForEachLinked([&](FieldItem& item) {
                addOf(item,
                      Tower->IsAdjacentLinkForGameplayRuntime(&item) ? "Weight.Adjacent" : "Weight.Forwarded",
                      WeightOf(item));
            });
            break;
        case Source::WeightRange:
            add("Weight.Self", WeightOf(*Tower));
            add("Formula.WeightUnit.Floor", Config.weightUnit);
            add("Formula.RangePerUnit", Config.rangePerWeightUnit);
            add("Formula.MaximumRange", Config.maximumRangeBonus);
            break;
        case Source::NeighborSellAttack:
            ForEachLinked([&](FieldItem& item) { addOf(item, "Economy.SellReward", item.Reward()); });
            break;
        default:
            // Coins belong to no unit's state, so they are entered under the tower's id with
            // version 0.
            inputs.emplace_back(UnitId(), InternedText("Run.EffectiveCoin"), 0,
                                VirtualCoinManager::EffectiveCoin());
            add("Formula.CoinUnit", Config.coinUnit);
            add("Formula.BaseAttack", BaseAttackOf(*Tower));
            add("Formula.AttackPercentPerCoinUnit", Config.attackPercentPerCoinUnit);
            add("Formula.BulletPerCoinUnit", Config.bulletPerCoinUnit);
            add("Formula.MaximumBulletBonus", Config.maximumBulletBonus);
            add("Formula.CoinUnitForPenetration", Config.coinUnitForPenetration);
            add("Formula.PenetrationPerCoinUnit", Config.penetrationPerCoinUnit);
            add("Formula.BulletPenetrationBonus", Config.bulletPenetrationBonus);
    }
    return inputs;
}

// Each slot is emptied before its removal runs, so a handle isn't used twice even if the removal
// throws. Failures are raised only after the loop, when every source has had its turn.
void Binding::RemoveDerivedSources() {
    CombatCleanupBatch batch;
    for (AttributeContributionHandle& source : sources_)
        batch.Run([&] { Services().AttributeContributions()->Remove(std::exchange(source, {})); });
    batch.ThrowIfFailed();
}

// Each refresh does nothing for a kind that it doesn't serve.
void Binding::RefreshScalingBonuses() {
    // The weight that comes from armor isn't refreshed here; OnArmorChanged takes care of it.
    RefreshArmorAttackBonus();
    RefreshWeightDependentBonus();
    RefreshNeighborSellAttackBonus();
    RefreshCoinAttackBonus();
    RefreshCoinBulletBonus();
    RefreshBulletPenetrationBonus();
}

void Binding::RefreshWeightDependentBonus() {
    // A changed contribution can set off code that lets go of this binding; the extra reference
    // keeps it alive until both refreshes are through.
    const auto self = shared_from_this();
    RefreshWeightAttackBonus();
    RefreshWeightRangeBonus();
}

void Binding::RefreshCoinDependentBonus() {
    const auto self = shared_from_this();
    RefreshCoinAttackBonus();
    RefreshCoinBulletBonus();
    // Coins reach penetration only through this unit. Without it a change of coins can't alter the
    // result.
    if (Config.coinUnitForPenetration > 0) RefreshBulletPenetrationBonus();
}

// The old and new amounts are ignored, since each refresh reads the armor itself. The three serve
// different kinds of tower.
void Binding::OnArmorChanged(std::int32_t, std::int32_t) {
    RefreshArmorAttackBonus();
    RefreshGoldenWallVirtualCoin();
    RefreshArmorWeightBonus();
}

// The tag raises the rate, not the result: 30 armor at 0.5 each with a tag of 0.1 gives 30 * 0.6 =
// 18 attack.
void Binding::RefreshArmorAttackBonus() {
    if (Is(Kind::AttackByArmor))
        SetDerivedSource(Source::ArmorAttack, CappedProduct(Armor(), Config.attackPerArmor + tagMagnitude_));
}

// The weights are summed first and cut to whole units once. With a unit of 10, weights of 6, 7 and
// 8 make 21 and so 2 units, where each alone would give none.
void Binding::RefreshWeightAttackBonus() {
    if (!Is(Kind::AttackByWeight) || !Tower || Config.weightUnit <= 0) return;
    float total = Config.includeSelfWeight ? WeightOf(*Tower) : 0;
    float adjacent = 0;
    ForEachLinked([&](FieldItem& item) {
        total = CappedSum(total, WeightOf(item));
        if (Tower->IsAdjacentLinkForGameplayRuntime(&item)) adjacent = CappedSum(adjacent, WeightOf(item));
    });
    SetDerivedSource(Source::WeightAttack, CappedProduct(WholeUnits(total, Config.weightUnit),
                                                         Config.attackPerWeightUnit + tagMagnitude_));
    // Impulse counts only the adjacent links, never the tower's own weight or a forwarded one. Its
    // limit applies after the tag, so a tag can't lift it past the maximum.
    const float impulse =
        CappedProduct(WholeUnits(adjacent, Config.weightUnit), Config.impulsePerWeightUnit + tagMagnitude_);
    SetDerivedSource(Source::WeightImpulse, std::min(impulse, Config.maximumImpulseBonus));
}

// Uses the tower's own weight alone, and no tag. A weight of 25 with a unit of 10 and 0.5 range
// per unit gives 2 * 0.5 = 1, before the limit.
void Binding::RefreshWeightRangeBonus() {
    if (!Config.SendsWaves() || !Tower || Config.weightUnit <= 0) return;
    const float range =
        CappedProduct(WholeUnits(WeightOf(*Tower), Config.weightUnit), Config.rangePerWeightUnit);
    SetDerivedSource(Source::WeightRange, std::min(range, Config.maximumRangeBonus));
}

// The rewards are added as they are, with no rate or tag. Without links the sum is 0, which
// replaces an earlier bonus.
void Binding::RefreshNeighborSellAttackBonus() {
    if (!Is(Kind::AttackByNeighborSellValue, Kind::AttackByCoinAndNeighborSellValue)) return;
    float rewards = 0;
    ForEachLinked([&](FieldItem& item) { rewards = CappedSum(rewards, item.Reward()); });
    SetDerivedSource(Source::NeighborSellAttack, rewards);
}

// The result is in percent, so users divide it by 100. A unit below 1 gives 0 and is never divided
// by.
float Binding::ResolveCoinAttackPercent() const {
    return Config.coinUnit < 1 ? 0
                               : CappedProduct(VirtualCoinManager::EffectiveCoin() / Config.coinUnit,
                                               Config.attackPercentPerCoinUnit);
}

// At 12 percent and a base attack of 50 the bonus is 6.
void Binding::RefreshCoinAttackBonus() {
    if (!Is(Kind::AttackByCoin, Kind::AttackByCoinAndNeighborSellValue, Kind::CoinRicochet) || !Tower ||
        !Tower->UnitState())
        return;
    SetDerivedSource(Source::CoinAttack, CappedProduct(static_cast<double>(ResolveCoinAttackPercent()) / 100,
                                                       BaseAttackOf(*Tower)));
}

// The tag raises the limit, not the number earned: with a limit of 3 and a tag of 2, coins worth 8
// bullets give 5.
void Binding::RefreshCoinBulletBonus() {
    if (!Is(Kind::ExtraBulletByCoin)) return;
    const std::int32_t bullets =
        PerStep(VirtualCoinManager::EffectiveCoin(), Config.coinUnit, Config.bulletPerCoinUnit);
    SetDerivedSource(Source::CoinBullet,
                     static_cast<float>(
                         std::min(bullets, SaturatingAddPositive(Config.maximumBulletBonus, RoundedTag()))));
}

// No kind is asked for; the settings alone decide. The parts are added in 64 bits, so the sum
// can't overflow before it is clamped.
void Binding::RefreshBulletPenetrationBonus() {
    const std::int64_t penetration = std::int64_t{Config.bulletPenetrationBonus} +
                                     (Config.tagAddsBulletPenetration ? RoundedTag() : 0) +
                                     PerStep(VirtualCoinManager::EffectiveCoin(),
                                             Config.coinUnitForPenetration, Config.penetrationPerCoinUnit);
    SetDerivedSource(Source::BulletPenetration, static_cast<float>(ClampToInt32(penetration)));
}

float Binding::CalculateArmorWeightBonus(std::int32_t armor, std::int32_t armorStep, float weightPerStep,
                                         std::int32_t tagArmorStep, float tagWeightPerStep) {
    const auto weightBy = [&](std::int32_t step, float weight) {
        return step > 0 && weight > 0 ? CappedProduct(std::max(0, armor) / step, weight) : 0;
    };
    return CappedSum(weightBy(armorStep, weightPerStep), weightBy(tagArmorStep, tagWeightPerStep));
}

// The check of disposed_ keeps a late change of armor from putting back a weight that was already
// removed. An armorPerWeightStep below 1 turns off the tag's part too.
void Binding::RefreshArmorWeightBonus() {
    if (!Is(Kind::HeavyAegisGun) || disposed_ || Config.armorPerWeightStep < 1) return;
    WeightManager::SetBonusWeightContribution(
        OwnerObject.Get(), state_.weightSourceKey,
        CalculateArmorWeightBonus(Armor(), Config.armorPerWeightStep, Config.weightPerArmorStep,
                                  Config.tagArmorPerWeightStep, tagMagnitude_));
}

// Doesn't ask for disposed_, so it still works while the binding is being taken down. The key must
// be the one used when the weight was set.
void Binding::RemoveArmorWeightBonus() {
    if (Is(Kind::HeavyAegisGun))
        WeightManager::RemoveBonusWeightContribution(OwnerObject.Get(), state_.weightSourceKey);
}

}  // namespace game

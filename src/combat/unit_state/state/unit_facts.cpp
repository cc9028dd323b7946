/*
 * Reads the numbers remembered for a unit out of its persistence metadata, and defines the keys
 * they are stored under. Two families are read: progress records, looked up by kind, and mechanism
 * values, looked up by the text of a key. The 64-bit getters fetch the value and settle what a
 * missing one means; Count and Number narrow their results to 32 bits for the named accessors of
 * the class. Nothing is cached, so a read goes back to Metadata().
 */
#include "combat/unit_state/state/unit_facts.h"

#include "combat/ability_system/values/growth_precision.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

namespace game {

const GrowthKey UnitFacts::PersistentBonusWeightKey("Weight.PersonalPermanentBonus");
const GrowthKey UnitFacts::MetaUniversalTagKey("MetaProgress.UniversalTag");
const GrowthKey UnitFacts::LanolinVialBonusArmorKey("Gene.LanolinVial.BonusArmor");
const GrowthKey UnitFacts::ManablightBonusPoisonStackKey("Gene.Manablight.BonusPoisonStack");
const GrowthKey UnitFacts::ManafireTNTBonusDamageKey("Gene.ManafireTNT.BonusDamage");
const GrowthKey UnitFacts::IcePiercerFrozenDamageBonusPercentKey("Gene.IcePiercer.FrozenDamageBonusPercent");
const GrowthKey UnitFacts::ShadowBellDurationGrowthBonusKey("Gene.ShadowBell.DurationGrowthBonus");
const GrowthKey UnitFacts::PhantomRecyclerAttackGrowthBonusKey("Gene.PhantomRecycler.AttackGrowthBonus");
const NoteKey UnitFacts::MetaCriticalShieldDurationKey("MetaProgress.CriticalShieldDuration");
const NoteKey UnitFacts::BouquetSeedRemainderKey("Gene.BouquetVase.SeedRemainder");
const NoteKey UnitFacts::kNightMarketInterval("Gene.NightMarket.NightMarketGrowthRoundInterval");
const NoteKey UnitFacts::kNightMarketGrowth("Gene.NightMarket.NightMarketGrowthPerInterval");
const NoteKey UnitFacts::kNightMarketPending("Gene.NightMarket.NightMarketPendingRoundCount");
const NoteKey UnitFacts::kNightMarketLastRound("Gene.NightMarket.NightMarketLastObservedRound");
// A state that passes like any rage, though slowly.
const NoteKey UnitFacts::kRetainedRage("Tower.Rage.RetainedRageStacks");
const NoteKey UnitFacts::kRetainedGreaterRage("Tower.Rage.RetainedGreaterRageStacks");
const CoatingNoteKey UnitFacts::DiamondCoatingHealthInputKey("Coating.Diamond.MaximumHealthInput",
                                                             "P_DiamondCoating");

// The second argument is the result for a missing record. With −1 a seed that was never placed
// differs from one placed at round count 0; with 0 a missing flag reads as false and a missing
// counter as empty.
std::int64_t UnitFacts::GetProgress(UnitProgressKind kind) const {
    return Metadata().GetProgress(kind, kind == UnitProgressKind::MechanicalSeedPlacedRoundCount ? -1 : 0);
}

std::int64_t UnitFacts::GetPersistentMechanismInteger(std::string_view key) const {
    const GameplayModifierValue* value = Metadata().TryGetMechanismValue(key);
    return value ? value->GetInteger() : 0;
}

float UnitFacts::GetPersistentMechanismFloat(std::string_view key) const {
    const GameplayModifierValue* value = Metadata().TryGetMechanismValue(key);
    return value ? value->ToApproximateFloat() : 0;
}

// A stored 2147483648 throws here instead of wrapping to a negative count.
std::int32_t UnitFacts::Count(UnitProgressKind kind) const {
    return ToInt32Checked(GetProgress(kind));
}

std::int32_t UnitFacts::Number(std::string_view key) const {
    return ToInt32Checked(GetPersistentMechanismInteger(key));
}

// Doesn't go through Number, which gives 0 for a missing value: that would look the same as round
// 0 having been observed.
std::int32_t UnitFacts::NightMarketLastObservedRound() const {
    const GameplayModifierValue* value = Metadata().TryGetMechanismValue(kNightMarketLastRound);
    return value ? ToInt32Checked(value->GetInteger()) : -1;
}

std::int64_t UnitFacts::DiamondCoatingHealthInput() const {
    const GameplayModifierValue* value = Metadata().TryGetMechanismValue(DiamondCoatingHealthInputKey);
    // Presence is tested, not the number, so a stored 0 is returned like any other input.
    if (!value) ThrowInvalidOperation("钻石涂层缺少首次施加的上限输入。");
    return value->GetInteger();
}

void UnitFacts::SetDiamondCoatingHealthInput(std::int64_t value) {
    if (value < 0) ThrowOutOfRange("value");
    SetMechanismValue(DiamondCoatingHealthInputKey, value);
}

// One key can occur several times, once for each source, so the whole list is walked instead of
// looking up a single value. The sum is kept in whole units and turned into a float once at the
// end; adding floats would let rounding depend on the order. With no matching entry the result is
// 0.
float UnitFacts::PersistentBonusWeight() const {
    std::int64_t units = 0;
    for (const UnitMechanismValue& value : Metadata().MechanismValues())
        if (value.key.Text() == PersistentBonusWeightKey.Text())
            units = AddChecked(units, GameplayGrowthPrecision::ReadUnits(value.value));
    return GameplayGrowthPrecision::ToFloat(units);
}

}  // namespace game

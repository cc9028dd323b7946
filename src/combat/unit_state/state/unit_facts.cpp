#include "combat/unit_state/state/unit_facts.h"

#include "combat/ability_system/values/growth_precision.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

namespace game {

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

std::int32_t UnitFacts::Count(UnitProgressKind kind) const {
    return ToInt32Checked(GetProgress(kind));
}

std::int32_t UnitFacts::Number(std::string_view key) const {
    return ToInt32Checked(GetPersistentMechanismInteger(key));
}

std::int32_t UnitFacts::NightMarketLastObservedRound() const {
    const GameplayModifierValue* value = Metadata().TryGetMechanismValue(kNightMarketLastRound);
    return value ? ToInt32Checked(value->GetInteger()) : -1;
}

std::int64_t UnitFacts::DiamondCoatingHealthInput() const {
    const GameplayModifierValue* value = Metadata().TryGetMechanismValue(DiamondCoatingHealthInputKey);
    if (!value) ThrowInvalidOperation("钻石涂层缺少首次施加的上限输入。");
    return value->GetInteger();
}

void UnitFacts::SetDiamondCoatingHealthInput(std::int64_t value) {
    if (value < 0) ThrowOutOfRange("value");
    SetMechanismValue(DiamondCoatingHealthInputKey, value);
}

float UnitFacts::PersistentBonusWeight() const {
    std::int64_t units = 0;
    for (const UnitMechanismValue& value : Metadata().MechanismValues())
        if (value.key.Text() == PersistentBonusWeightKey)
            units = AddChecked(units, GameplayGrowthPrecision::ReadUnits(value.value));
    return GameplayGrowthPrecision::ToFloat(units);
}

}  // namespace game

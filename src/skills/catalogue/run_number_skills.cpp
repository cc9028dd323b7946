// Skills that only set one of the run's numbers, and put it back to nothing when they go.

#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/missing_skill_runtime.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/skill_registry.h"

namespace game {
namespace {

using Meta = NewMetaSkillRuntime;
using Shots = MissingSkillRuntime;

// What an item in the vault counts, as a share of its worth.
constexpr float kStorageRatio = 0.3f;

// One row describes a whole skill. The writer is a plain function pointer, so a lambda used here
// cannot capture anything.
struct RunNumber {
    std::string_view className;
    // For a record without values.
    float fallback;
    // Takes the record's first value, which is never negative; 0 switches the effect off.
    void (*write)(float value);
};

// The rows serve both the registration below and the lookup in the constructor, so a new row is
// enough to add a skill. Each writer must turn 0 into its neutral value, which for a multiplier is
// 1, as in the Skill_FrostYoYo row. The empty writer of Skill_VValle registers the name without
// setting any number.
constexpr RunNumber kRunNumbers[] = {
    {"Skill_Amber", 1, [](float armor) { Meta::SetAmberExtraArmor(RoundToInt(armor)); }},
    {"Skill_CalciumTablets", 0,
     [](float weight) { skill_kit::SetWeightOfAllUnits("Skill_CalciumTablets", weight); }},
    {"Skill_PuppetStrings", 2, &Meta::SetGuardPhantomBonusDuration},
    {"Skill_TumblerToy", 1, [](float isOn) { Meta::SetAllowGuardPlacementRotation(isOn > 0); }},
    {"Skill_RedApple", 0.5f, &Meta::SetRedAppleFruitDamageBonus},
    {"Skill_OffshoreVault", 0,
     [](float count) {
         // At a count of 0 the ratio is set to 0 as well, so both halves of the rule go off
         // together.
         VirtualCoinManager::SetStorageAssetRule(count > 0 ? kStorageRatio : 0, RoundToInt(count));
     }},
    {"Skill_DoubleYolk", 0.25f, [](float chance) { Meta::SetDoubleYolkExtraPhantomChance(Clamp01(chance)); }},
    {"Skill_FrostMirror", 0.5f, &Meta::SetFrostMirrorArmorDamageRatio},
    {"Skill_FrostYoYo", 1, [](float isOn) { Meta::SetFrostYoYoKnockbackMultiplier(isOn > 0 ? 1.75f : 1); }},
    {"Skill_Garlic", 1, &Meta::SetGarlicReverseDuration},
    {"Skill_GlacierShard", 0.2f, [](float chance) { Meta::SetGlacierShardFreezeChance(Clamp01(chance)); }},
    {"Skill_GoldenIdol", 10, [](float coins) { Meta::SetGoldenIdolBossSkipCost(RoundToInt(coins)); }},
    {"Skill_JuicyBerry", 0.2f, [](float chance) { Meta::SetJuicyBerryHealChance(Clamp01(chance)); }},
    {"Skill_Kaleidoscope", 0.25f,
     [](float chance) { Meta::SetKaleidoscopePreserveBounceChancePercent(Clamp01(chance) * 100); }},
    {"Skill_LaserScalpel", 0.5f, &Meta::SetLaserScalpelDamageBonus},
    {"Skill_Magnifier", 0.05f, &Meta::SetMagnifierLaserDamagePerPenetration},
    {"Skill_VValle", 0, [](float) {}},
    {"Skill_CobraEye", 0.25f, [](float share) { Meta::SetCobraEyeAcidIntervalReduction(Clamp01(share)); }},
    {"Skill_CommandWhistle", 0.25f, &Meta::SetCommandWhistleExtraDamageFraction},
    {"Skill_StingingCactus", 1, [](float stacks) { Meta::SetStingingCactusWoundStacks(RoundToInt(stacks)); }},
    {"Skill_Skillet", 1, [](float bounces) { Meta::SetSkilletBonusBounceCount(RoundToInt(bounces)); }},
    {"Skill_VenetianBlinds", 1,
     [](float beams) { Meta::SetVenetianBlindsExtraSplitCount(RoundToInt(beams)); }},
    {"Skill_ScorcheArmor", 2, &Meta::SetScorchedArmorLavaDurationBonus},
    {"Skill_Boomerang", 0.2f, [](float share) { Shots::BoomerangDamageBonus = share; }},
    {"Skill_LongshotGloves", 0.2f, [](float share) { Shots::LongshotDamageBonus = share; }},
    {"Skill_ArmorSpike", 0.15f, [](float chance) { Shots::ArmorSpikeChance = Clamp01(chance); }},
    {"Skill_BerserkPotion", 30, [](float stacks) { Shots::BerserkRetentionCap = RoundToInt(stacks); }},
    {"Skill_RemoteControl", 1, [](float isOn) { Shots::RemoteControlEnabled = isOn > 0; }},
};

class RunNumberSkill : public StandingSkill {
public:
    // The result of the search is used without a check, so the record's class name must be in the
    // table. Registration below uses just those names. The reference stays valid because the table
    // lasts as long as the program.
    explicit RunNumberSkill(SkillDataSO& data)
        : StandingSkill(data),
          number_(*std::ranges::find(kRunNumbers, data.SkillClassName, &RunNumber::className)) {}
    // The fallback is for a record without a value. A negative value becomes 0 and so switches the
    // effect off: -0.5 is written as 0.
    void UpdateValues() override { number_.write(std::max(0.0f, Value(0, number_.fallback))); }
    // The number goes to its off state, not back to what it was before the skill came.
    void Cleanup() override { number_.write(0); }

private:
    const RunNumber& number_;
};

// The variable exists for its initializer, which registers the rows before they are first needed.
// all_of stops at the first false, so the rows after a failed Add would not be registered.
[[maybe_unused]] const bool registered = std::ranges::all_of(kRunNumbers, [](const RunNumber& number) {
    return SkillRegistry::Add<RunNumberSkill>(number.className);
});

}  // namespace
}  // namespace game

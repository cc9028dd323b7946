#pragma once

#include "skills/skill_event_manager.h"

#include <string>
#include <string_view>

namespace game {

class EnemyBase;
class GeneBase;
class TowerBase;
struct DamageInfo;

// The numbers by which skills change the rules of other systems. One skill writes each of them, and puts its
// default back when it goes.
struct NewMetaSkillState {
    float FullmoonFlaskSheepMaxHealthDamageFraction = 0;
    float CommandWhistleExtraDamageFraction = 0;
    std::int32_t VenetianBlindsExtraSplitCount = 0;
    float GuardMoveSpeedMultiplier = 1;
    float PlayerMoveSpeedMultiplier = 1;
    std::int32_t SkilletBonusBounceCount = 0;
    float KaleidoscopePreserveBounceChancePercent = 0;
    bool InfinityMirrorBouncePreserveActive = false;
    float GuardPhantomBonusDuration = 0;
    float DoubleYolkExtraPhantomChance = 0;
    bool AllowGuardPlacementRotation = false;
    float MagnifierLaserDamagePerPenetration = 0;
    float LaserScalpelDamageBonus = 0;
    float RedAppleFruitDamageBonus = 0;
    float JuicyBerryHealChance = 0;
    std::int32_t StingingCactusWoundStacks = 0;
    float GarlicReverseDuration = 0;
    float CobraEyeAcidIntervalReduction = 0;
    float ScorchedArmorLavaDurationBonus = 0;
    float FrostMirrorArmorDamageRatio = 0;
    float FrostYoYoKnockbackMultiplier = 1;
    float GlacierShardFreezeChance = 0;
    std::int32_t AmberExtraArmor = 0;
    std::int32_t GoldenIdolBossSkipCost = 0;
    bool GoldenIdolSkipConsumedThisCombat = false;
};

// Holds the run's modifiers and the rules that combine them. Read a number where it is used; never keep it.
class NewMetaSkillRuntime {
public:
    static constexpr float ScorchedArmorLavaMaxScaleMultiplier = 2;
    static constexpr float GarlicReverseSpeedMultiplier = 0.75f;
    static constexpr float GarlicReverseMaxSpeed = 2.2f;

    // Each field of the state is read by its name and written by Set and its name.
#define GAME_RUN_MODIFIER(Name)                                      \
    static decltype(NewMetaSkillState::Name) Name() {                \
        return state.Name;                                           \
    }                                                                \
    static void Set##Name(decltype(NewMetaSkillState::Name) value) { \
        state.Name = value;                                          \
    }
    GAME_RUN_MODIFIER(FullmoonFlaskSheepMaxHealthDamageFraction)
    GAME_RUN_MODIFIER(CommandWhistleExtraDamageFraction)
    GAME_RUN_MODIFIER(VenetianBlindsExtraSplitCount)
    GAME_RUN_MODIFIER(GuardMoveSpeedMultiplier)
    GAME_RUN_MODIFIER(PlayerMoveSpeedMultiplier)
    GAME_RUN_MODIFIER(SkilletBonusBounceCount)
    GAME_RUN_MODIFIER(KaleidoscopePreserveBounceChancePercent)
    GAME_RUN_MODIFIER(InfinityMirrorBouncePreserveActive)
    GAME_RUN_MODIFIER(GuardPhantomBonusDuration)
    GAME_RUN_MODIFIER(DoubleYolkExtraPhantomChance)
    GAME_RUN_MODIFIER(AllowGuardPlacementRotation)
    GAME_RUN_MODIFIER(MagnifierLaserDamagePerPenetration)
    GAME_RUN_MODIFIER(LaserScalpelDamageBonus)
    GAME_RUN_MODIFIER(RedAppleFruitDamageBonus)
    GAME_RUN_MODIFIER(JuicyBerryHealChance)
    GAME_RUN_MODIFIER(StingingCactusWoundStacks)
    GAME_RUN_MODIFIER(GarlicReverseDuration)
    GAME_RUN_MODIFIER(CobraEyeAcidIntervalReduction)
    GAME_RUN_MODIFIER(ScorchedArmorLavaDurationBonus)
    GAME_RUN_MODIFIER(FrostMirrorArmorDamageRatio)
    GAME_RUN_MODIFIER(FrostYoYoKnockbackMultiplier)
    GAME_RUN_MODIFIER(GlacierShardFreezeChance)
    GAME_RUN_MODIFIER(AmberExtraArmor)
    GAME_RUN_MODIFIER(GoldenIdolBossSkipCost)
    GAME_RUN_MODIFIER(GoldenIdolSkipConsumedThisCombat)
#undef GAME_RUN_MODIFIER
    static bool CommandWhistleEnabled() {
        return state.CommandWhistleExtraDamageFraction > 0;
    }

    static void ResetGlobalState();
    static void ResetCombatState();

    // Every value trigger passes through here after the skills have seen it.
    static SkillValue ModifySkillEventValue(ESkillTriggerType trigger, const SkillValue& value);

    // ---- hits
    static void ModifyEnemyIncomingDamage(EnemyBase* enemy, DamageInfo& damageInfo);
    static void ModifyItemIncomingDamage(TowerBase* tower, DamageInfo& damageInfo);
    static void ModifyItemIncomingDamage(GeneBase* gene, DamageInfo& damageInfo);
    static void OnFruitDamagedEnemy(EnemyBase* enemy, const DamageInfo* damageInfo, bool enhancedFruit,
                                    std::int32_t appliedDamage);
    static float ModifyKnockbackStrength(EnemyBase* enemy, float strength);
    static bool CanKnockbackFrozenEnemy(EnemyBase* enemy);

    // ---- armor and health
    static std::int32_t ModifyArmorGain(TowerBase* tower, std::int32_t delta);
    static std::int32_t ModifyArmorGain(GeneBase* gene, std::int32_t delta);
    // The dragon is left out.
    static void HealAllFieldItems(std::int32_t amount);

    // ---- pools on the ground
    static float ModifyLavaDuration(float duration);
    static float ModifyLavaScale(float scale);
    static bool TryGetLavaScaleGrowth(float duration, float& growthDuration, float& maxMultiplier);
    static float ModifyAcidDamageInterval(float interval);

    // While the mirror is active, lasers spend no bounce. A second activation lengthens the first.
    static void ActivateInfinityMirror(float duration);
    static void ClearInfinityMirror();
    // True when coins were paid so that this boss stays away; once in a combat.
    static bool TryConsumeGoldenIdolBossSkip(std::string_view enemyId);
    static bool ShouldSpawnExtraGuardPhantom();
    // 0.25 gives "25%".
    static std::string FormatPercent(float chance);

private:
    static NewMetaSkillState state;
};

}  // namespace game

#pragma once

#include "skills/skill.h"

namespace game {

// All their numbers go back to neutral when a run begins.

// The next five leave their number in force until the run ends, also when they are taken away.

class Skill_CursedDoll : public GlobalBonusSkill {
public:
    // The share of their health that enemies lack when they appear.
    static inline float GlobalEnemyHpReduction = 0;
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
};

class Skill_Firework : public GlobalBonusSkill {
public:
    // The share by which explosions grow. It is the sum of the firework's own bonus and the temporary one.
    static inline float GlobalExplosionRadiusBonus = 0;
    // For skills that widen explosions for a while; a negative amount takes their share back.
    static void AddTemporaryRadiusBonus(float amount);
    static void ResetGlobalState();
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
};

class Skill_SpongePad : public GlobalBonusSkill {
public:
    // The share by which pools of acid grow.
    static inline float GlobalAcidAreaBonus = 0;
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
};

class Skill_ClingFilm : public GlobalBonusSkill {
public:
    // Seconds that poison lasts longer.
    static inline float GlobalPoisonDurationBonus = 0;
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
};

class Skill_MoldyBread : public GlobalBonusSkill {
public:
    // The share of its speed that an enemy loses for each stack of poison.
    static inline float GlobalPoisonSlowPerStack = 0;
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
};

// Shifts the shop towards rarer items, by shares of the wave's total weight.
class Skill_LoyaltyCard : public GlobalBonusSkill {
public:
    static inline float GlobalCommonWeightBonus = 0, GlobalExcellentWeightBonus = 0,
                        GlobalRareWeightBonus = 0, GlobalEpicWeightBonus = 0, GlobalLegendaryWeightBonus = 0;
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
};

// Makes the shots of towers faster, and the faster ones harder.
class Skill_AirPump : public GlobalBonusSkill {
public:
    static inline float GlobalBulletSpeedBonus = 0, GlobalDamageBonusPerBulletSpeed = 0;
    static void ResetGlobalState();
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
    void Cleanup() override { ResetGlobalState(); }
};

// Lets poison hit critically.
class Skill_VileSpore : public GlobalBonusSkill {
public:
    static inline float GlobalPoisonCritChance = 0, GlobalPoisonCritMultiplier = 2;
    static void ResetGlobalState();
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
    void Cleanup() override { ResetGlobalState(); }
};

class Skill_BioSample : public GlobalBonusSkill {
public:
    // The chance, 0 to 1, that poison comes with one more stack.
    static inline float GlobalExtraPoisonStackChance = 0;
    static void ResetGlobalState() { GlobalExtraPoisonStackChance = 0; }
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
    void Cleanup() override { ResetGlobalState(); }
};

class Skill_BulletproofChip : public GlobalBonusSkill {
public:
    // The share by which armor made from weight grows.
    static inline float GlobalTemperedGlassArmorBonus = 0;
    static void ResetGlobalState() { GlobalTemperedGlassArmorBonus = 0; }
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
    void Cleanup() override { ResetGlobalState(); }
};

class Skill_GoldenArmor : public GlobalBonusSkill {
public:
    // The share by which armor from coin amulets grows.
    static inline float GlobalCoinAmuletArmorBonus = 0;
    static void ResetGlobalState() { GlobalCoinAmuletArmorBonus = 0; }
    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override;
    void Cleanup() override { ResetGlobalState(); }
};

// Shortens the cooldowns of active skills and gives the counted ones more uses.
class Skill_Stopwatch : public PassiveSkill {
public:
    // A skill without uses gains none.
    static std::int32_t ResolveActiveSkillUseTimes(float baseUseTimes);
    static void ResetGlobalState() { globalExtraUseTimes = 0; }

    using PassiveSkill::PassiveSkill;
    void UpdateValues() override;
    using PassiveSkill::Execute;
    SkillValue Execute(const SkillValue& value) override;
    void Cleanup() override;

private:
    static inline std::int32_t globalExtraUseTimes = 0;
    float cooldownBonus = 0;
};

}  // namespace game

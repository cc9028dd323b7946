#include "skills/catalogue/global_bonus_skills.h"

#include "engine/base/numbers.h"
#include "skills/skill_manager.h"
#include "skills/skill_registry.h"

#include <cmath>

namespace game {

REGISTER_SKILL(Skill_CursedDoll);
REGISTER_SKILL(Skill_Firework);
REGISTER_SKILL(Skill_SpongePad);
REGISTER_SKILL(Skill_ClingFilm);
REGISTER_SKILL(Skill_MoldyBread);
REGISTER_SKILL(Skill_LoyaltyCard);
REGISTER_SKILL(Skill_AirPump);
REGISTER_SKILL(Skill_VileSpore);
REGISTER_SKILL(Skill_BioSample);
REGISTER_SKILL(Skill_BulletproofChip);
REGISTER_SKILL(Skill_GoldenArmor);
REGISTER_SKILL(Skill_Stopwatch);

namespace {

float fireworkRadiusBonus = 0, temporaryRadiusBonus = 0;

const GlobalSkillEffect reset([] {
    Skill_CursedDoll::GlobalEnemyHpReduction = 0;
    Skill_SpongePad::GlobalAcidAreaBonus = 0;
    Skill_ClingFilm::GlobalPoisonDurationBonus = 0;
    Skill_MoldyBread::GlobalPoisonSlowPerStack = 0;
    Skill_LoyaltyCard::GlobalCommonWeightBonus = Skill_LoyaltyCard::GlobalExcellentWeightBonus =
        Skill_LoyaltyCard::GlobalRareWeightBonus = Skill_LoyaltyCard::GlobalEpicWeightBonus =
            Skill_LoyaltyCard::GlobalLegendaryWeightBonus = 0;
    Skill_Firework::ResetGlobalState();
    Skill_AirPump::ResetGlobalState();
    Skill_VileSpore::ResetGlobalState();
    Skill_BioSample::ResetGlobalState();
    Skill_BulletproofChip::ResetGlobalState();
    Skill_GoldenArmor::ResetGlobalState();
    Skill_Stopwatch::ResetGlobalState();
});

void RefillCountedSkills() {
    if (SkillManager* skills = SkillManager::TryGetExisting()) skills->RefreshUseTimesSkillResources();
}

}  // namespace

void Skill_CursedDoll::ApplyGlobalEffect() {
    GlobalEnemyHpReduction = Value(0, 0.05f);
    GameLog::LogFormat("[Skill_CursedDoll] GlobalEnemyHpReduction set to {0}", GlobalEnemyHpReduction);
}

void Skill_Firework::ApplyGlobalEffect() {
    fireworkRadiusBonus = Value(0, 0.2f);
    GlobalExplosionRadiusBonus = fireworkRadiusBonus + temporaryRadiusBonus;
    GameLog::LogFormat("[Skill_Firework] GlobalExplosionRadiusBonus set to {0}", GlobalExplosionRadiusBonus);
}

void Skill_Firework::AddTemporaryRadiusBonus(float amount) {
    temporaryRadiusBonus = std::max(0.0f, temporaryRadiusBonus + amount);
    GlobalExplosionRadiusBonus = fireworkRadiusBonus + temporaryRadiusBonus;
}

void Skill_Firework::ResetGlobalState() {
    GlobalExplosionRadiusBonus = fireworkRadiusBonus = temporaryRadiusBonus = 0;
}

void Skill_SpongePad::ApplyGlobalEffect() {
    GlobalAcidAreaBonus = Value(0, 0.2f);
    GameLog::LogFormat("[Skill_SpongePad] GlobalAcidAreaBonus set to {0}", GlobalAcidAreaBonus);
}

void Skill_ClingFilm::ApplyGlobalEffect() {
    GlobalPoisonDurationBonus = Value(0, 0.4f);
    GameLog::LogFormat("[Skill_ClingFilm] GlobalPoisonDurationBonus set to {0}", GlobalPoisonDurationBonus);
}

void Skill_MoldyBread::ApplyGlobalEffect() {
    GlobalPoisonSlowPerStack = Value(0, 0.02f);
    GameLog::LogFormat("[Skill_MoldyBread] GlobalPoisonSlowPerStack set to {0}", GlobalPoisonSlowPerStack);
}

// The level plays no part.
void Skill_LoyaltyCard::ApplyGlobalEffect() {
    constexpr float COMMON_BONUS = -0.15f, EXCELLENT_BONUS = 0.08f, RARE_BONUS = 0.04f, EPIC_BONUS = 0.02f,
                    LEGENDARY_BONUS = 0.01f;
    GlobalCommonWeightBonus = COMMON_BONUS;
    GlobalExcellentWeightBonus = EXCELLENT_BONUS;
    GlobalRareWeightBonus = RARE_BONUS;
    GlobalEpicWeightBonus = EPIC_BONUS;
    GlobalLegendaryWeightBonus = LEGENDARY_BONUS;
}

void Skill_AirPump::ApplyGlobalEffect() {
    GlobalBulletSpeedBonus = Value(0, 2);
    GlobalDamageBonusPerBulletSpeed = Value(1, 0.01f);
    GameLog::LogFormat("[Skill_AirPump] GlobalBulletSpeedBonus set to {0}", GlobalBulletSpeedBonus);
}

void Skill_AirPump::ResetGlobalState() {
    GlobalBulletSpeedBonus = GlobalDamageBonusPerBulletSpeed = 0;
}

void Skill_VileSpore::ApplyGlobalEffect() {
    GlobalPoisonCritChance = Value(0);
}

void Skill_VileSpore::ResetGlobalState() {
    GlobalPoisonCritChance = 0;
    GlobalPoisonCritMultiplier = 2;
}

void Skill_BioSample::ApplyGlobalEffect() {
    GlobalExtraPoisonStackChance = Value(0);
}

void Skill_BulletproofChip::ApplyGlobalEffect() {
    GlobalTemperedGlassArmorBonus = Value(0);
}

void Skill_GoldenArmor::ApplyGlobalEffect() {
    GlobalCoinAmuletArmorBonus = Value(0);
}

std::int32_t Skill_Stopwatch::ResolveActiveSkillUseTimes(float baseUseTimes) {
    const std::int32_t uses = std::isfinite(baseUseTimes) ? RoundToInt(baseUseTimes) : 0;
    return uses < 1 ? 0 : AddSaturating(uses, globalExtraUseTimes);
}

void Skill_Stopwatch::UpdateValues() {
    cooldownBonus = Value(0);
    globalExtraUseTimes = std::max(0, RoundToInt(Value(1)));
    RefillCountedSkills();
}

SkillValue Skill_Stopwatch::Execute(const SkillValue& value) {
    if (!CheckCanExecute()) return value;
    ConsumeResources();
    GameLog::LogFormat("[Skill_Stopwatch] Execute, cooldownBonus: {0}, extraUseTimes: {1}", cooldownBonus,
                       globalExtraUseTimes);
    const float* cooldown = std::get_if<float>(&value);
    return cooldown ? SkillValue(*cooldown * (1 - cooldownBonus)) : value;
}

void Skill_Stopwatch::Cleanup() {
    ResetGlobalState();
    RefillCountedSkills();
}

}  // namespace game

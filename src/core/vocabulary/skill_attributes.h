#pragma once

#include "core/vocabulary/skill_kinds.h"

namespace game {

// A number of a skill that grows with its level.
struct ESkillAttributeConfig {
    float BaseValue = 0;
    float BonusValue = 0;
    ESkillAttributeCalcFunc CalcFunc = ESkillAttributeCalcFunc::Add;
    bool operator==(const ESkillAttributeConfig&) const = default;
};

// The same for the skills of one weapon.
struct WeaponSkillAttributeConfig {
    float BaseValue = 0;
    float BonusValue = 0;
    EWeaponSkillAttributeCalcFunc CalcFunc = EWeaponSkillAttributeCalcFunc::Add;
    bool operator==(const WeaponSkillAttributeConfig&) const = default;
};

}  // namespace game

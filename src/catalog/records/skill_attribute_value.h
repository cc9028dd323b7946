#pragma once

#include "catalog/records/skill_data.h"

namespace game {

// One number of a skill at a level. Levels count from 1, and nothing grows after the thousandth.
float SkillAttributeValueAt(const ESkillAttributeConfig& config, std::int32_t stack);

}  // namespace game

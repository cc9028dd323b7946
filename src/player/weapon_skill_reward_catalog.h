#pragma once

#include "catalog/records/skill_data.h"

namespace game {

// The skills of weapons that chests may offer as skills of the run.
class WeaponSkillRewardCatalog {
public:
    static bool IsReward(const SkillDataSO* data) {
        return data && data->SkillClassName == "Skill_WeaponReward";
    }
    // UNBUILT: the reward that is made from this skill of a weapon.
    static SkillDataSO* Get(std::string_view /*id*/) { return nullptr; }
    // UNBUILT: the rewards of all weapons that share their skill.
    static std::vector<Ref<SkillDataSO>> GetAll() { return {}; }
    // UNBUILT: whether the skill is at its highest level and belongs to another weapon than the one carried.
    static bool CanOffer(std::string_view /*id*/) { return false; }
};

}  // namespace game

#pragma once

#include "catalog/records/skill_data.h"

namespace game {

class WeaponSkillDataSO;

// The skills of weapons that chests may offer as skills of the run.
class WeaponSkillRewardCatalog {
public:
    static constexpr std::string_view RewardClassName = "Skill_WeaponReward";
    static constexpr std::int32_t LegendaryRarity = 3;

    static bool IsReward(const SkillDataSO* data) { return data && data->SkillClassName == RewardClassName; }
    static bool SupportsSharedReward(const WeaponSkillDataSO* data);
    // The skill is at its highest level and belongs to another weapon than the one carried.
    static bool CanOffer(std::string_view id);
    // The record is made on first use and stays the same from then on.
    static SkillDataSO* Get(std::string_view id);
    static std::vector<Ref<SkillDataSO>> GetAll();
};

}  // namespace game

#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/skill_attributes.h"

#include <vector>

namespace game {

// The skill that a weapon brings with it. The player buys its levels in the camp: at 0 it is locked, 1 has
// the base numbers, 2 adds their bonus, and 3 lets chests offer it beside other weapons.
class WeaponSkillDataSO : public EntityDataSO {
public:
    static constexpr std::string_view LocalizationTable = "WeaponSkill";
    static constexpr std::int32_t MaxLevel = 3, MaxEffectLevel = 2;

    Ref<Sprite> Icon;
    std::string AssetPath;
    std::string RuntimeClassName;
    std::string WeaponID;
    std::vector<WeaponSkillAttributeConfig> AttributeConfigs;
    std::string DesignNote;
    // The prices of the three levels, such as "100;150;200".
    std::string LevelCosts;

    std::string GetLocalizedName() const;
    std::vector<float> GetAttributeValues(std::int32_t level) const;
    std::string GetDescription(std::int32_t level, bool highlightValues) const;
    // What buying the next level changes.
    std::string GetUpgradeDescription(std::int32_t currentLevel, std::int32_t nextLevel) const;
    // Tells whose skill it is.
    std::string GetWeaponExclusiveDescription(bool sharedUnlocked) const;
    std::string GetSharedUnlockDescription() const { return GetWeaponExclusiveDescription(true); }
    // The skill's icon, or else its weapon's.
    Ref<Sprite> GetDisplayIcon() const;
    // The format is "percent", "int" or "number".
    static std::string FormatAttributeValue(float value, std::string_view format);
};

}  // namespace game

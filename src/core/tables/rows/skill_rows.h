/*
 * Declares rows about skills, skill bonds and weapon skills as plain data. SkillData is made from
 * content records, while SkillBondData and WeaponSkillData are read from JSON files named after
 * them.
 */
#pragma once

#include "core/tables/table_data.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/skill_attributes.h"
#include "core/vocabulary/skill_kinds.h"

#include <string_view>
#include <vector>

namespace game {

// Rows about skills and what belongs to them.

struct SkillData : TableDataBase {
    static constexpr RecordSource kRecords{"SO/Skill", "SkillDataSO"};

    std::string Name, Description, AssetPath;
    std::int32_t Rarity = 0, MaxStack = 0;
    EItemTag ItemTag{};
    ESkillType SkillType{};
    ESkillCastLimit SkillCastLimit{};
    float SkillCastLimitValue = 0;
    ESkillTriggerType SkillTriggerType{};
    // Filled apart from the single SkillTriggerType above: each is matched by its own name, and
    // nothing here keeps the two in agreement.
    std::vector<ESkillTriggerType> SkillTriggerTypes;
    std::vector<ESkillAttributeConfig> SkillAttributeConfigs;
    std::string SkillClassName;
};

struct SkillBondData : TableDataBase {
    std::string Name, Description, AssetPath;
    // Ids as text: reading the table doesn't check that such skills exist.
    std::vector<std::string> SkillIDs;
    std::string MechParams;
    std::vector<EItemTag> RequiredTokenTags;
    std::int32_t UnlockCost = 0;
    std::string RuntimeClassName;
    ESkillBondPowerRating PowerRating{};
    bool RequiresNewMechanicOrEffect = false;
    std::string DesignNote;
};

struct WeaponSkillData : TableDataBase {
    std::string Name, Description, AssetPath, RuntimeClassName, WeaponID;
    std::vector<WeaponSkillAttributeConfig> AttributeConfigs;
    std::string DesignNote, LevelCosts;
};

}  // namespace game

#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/skill_attributes.h"

namespace game {

// One skill or token of a run, in "SO/Skill".
class SkillDataSO : public EntityDataSO {
public:
    Ref<engine::Sprite> Icon;  // Left open it is "Sprites/Skills/ID".
    Ref<engine::Sprite> CharacterSkin;
    std::int32_t Rarity = 0;
    std::int32_t MaxStack = 0;
    bool DebugOnly = false;
    // Also the token tags that it needs before it is offered.
    std::vector<EItemTag> ItemTags;
    // Where one of these can't be had it does nothing, and isn't offered.
    std::vector<ESkillNeed> Needs;
    std::string NeededItem;
    // What it does for the needs of others.
    std::vector<ESkillNeed> Brings;
    ESkillType SkillType = ESkillType::Active;
    ESkillCastLimit SkillCastLimit = ESkillCastLimit::Cooldown;
    float SkillCastLimitValue = 0;  // Seconds, or uses in a combat; 0 is no limit.
    ESkillTriggerType SkillTriggerType = ESkillTriggerType::OnManual;
    std::vector<ESkillTriggerType> SkillTriggerTypes;
    std::vector<ESkillAttributeConfig> SkillAttributeConfigs;
    std::string SkillClassName;

    // The numbers at a level, in the order of their entries. Levels below 1 count as 1, those above 1000 as
    // 1000.
    std::vector<float> GetSkillAttributeValues(std::int32_t stack) const;
    // The description with each "<SkillAttributeValue:percent>" (or number, or int) filled in for the level.
    std::string GetSkillDescription(std::int32_t stack) const;
    // "percent": 25 %; "int": the nearest whole number; all else: two decimals unless it is whole.
    static std::string FormatValue(float value, std::string_view format);

    void OnAssetEnabled() override;
};

}  // namespace game

#pragma once

#include "core/content/entity_data.h"

namespace game {

// One permanent upgrade that the camp sells, in "SO/MetaProgress".
class MetaProgressDataSO : public DataAsset {
public:
    std::string ID;
    std::string Name;
    std::int32_t TabIdx = 0;  // The page, counted from 1.
    std::string Description;
    std::string Caption;
    std::int32_t UnlockCost = 0;  // Of each level without a price in LevelCosts.
    std::string DiscountCondition;
    // Of each level without an entry in LevelMechParams.
    std::string MechParams;
    std::string MechParamDescription;
    float DiscountPercent = 0;  // 20 and 0.2 both take off a fifth.
    std::int32_t MaxLevel = 1;
    std::string LevelCosts;  // "10|20|30": what each next level costs.
    // Mechanism texts, "|" or a new line between two levels.
    std::string LevelMechParams;
    Ref<engine::Sprite> Icon;  // Left open it is "Sprites/Meta/ID".

    std::int32_t GetMaxLevel() const;
    // Before any discount; 0 when there is no next level.
    std::int32_t GetBaseCostForNextLevel(std::int32_t currentLevel) const;
    // The mechanism text of a level; level 0 reads the first one's.
    std::string GetMechParamsForLevel(std::int32_t level) const;

    // The description with the level's values in place of "<SkillAttributeValue:percent>" (or number, int, or
    // none) and
    // "{0}".
    std::string GetDescriptionForLevel(std::int32_t level) const {
        return GetDescriptionForLevel(level, Description);
    }
    std::string GetDescriptionForLevel(std::int32_t level, std::string_view text) const;
    // The same with "old → new" where the two levels differ.
    std::string GetUpgradeDescriptionForLevels(std::int32_t currentLevel, std::int32_t nextLevel,
                                               std::string_view text) const;

    // One trimmed entry of LevelCosts or of LevelMechParams; empty when there is none.
    static std::string GetCostLevelValue(std::string_view costs, std::int32_t index);
    static std::string GetLevelValue(std::string_view params, std::int32_t index);
    static std::string FormatAttributePlaceholders(std::string_view text, std::string_view params);
    static std::string FormatUpgradeAttributePlaceholders(std::string_view text,
                                                          std::string_view currentParams,
                                                          std::string_view nextParams);
    // The numbers of a mechanism text; what is none is left out, and a damaged text has none.
    static std::vector<float> ParseAttributeValues(std::string_view params);
    static std::string FormatAttributeValue(float value, std::string_view format);
    static std::string FormatColoredAttributeValue(float value, std::string_view format);
    static std::string FormatUpgradeAttributeValue(float current, float next, std::string_view format);

    void OnAssetEnabled() override;
};

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"

#include <span>
#include <string>
#include <vector>

namespace game {

class EnemyDataSO;
class EnemyTagSO;
class EntityDataSO;
class ObstacleDataSO;
class SkillDataSO;

// What the handbook says of its entries, in the player's language. Where a table has nothing, the record's
// own words stand in.
struct HandbookTexts {
    using Formats = std::vector<std::string>;

    // From the table "UI_Handbook".
    static std::string Word(std::string_view key, const std::vector<std::string>& arguments = {});
    // Chinese has punctuation of its own.
    static bool UsesChineseEnemyLabels();
    static std::string GetTagSpriteName(EItemTag tag);
    static std::string BuildTagSpriteText(std::span<const EItemTag> tags);

    static std::string GetItemDisplayName(const EntityDataSO& item);
    static std::string GetEnemyDisplayName(const EnemyDataSO& enemy);
    static std::string GetEnemyDescription(const EnemyDataSO& enemy);
    static std::string GetEnemyTagDisplayName(const EnemyTagSO& tag);
    static std::string GetEnemyTagDescription(const EnemyTagSO& tag);
    static std::string GetObstacleDisplayName(const ObstacleDataSO& obstacle);
    static std::string GetObstacleDescription(const ObstacleDataSO& obstacle);

    // One for each level, or one alone when the levels don't differ.
    static std::vector<std::string> GetSkillDescriptions(const SkillDataSO& skill);
    static std::string GetLocalizedSkillDescription(const std::string& skillKey,
                                                    std::span<const float> values,
                                                    const Formats& formatTypes);
    // Each "<SkillAttributeValue>" or "<SkillAttributeValue:percent>" takes the next value, in reading order.
    static std::string FormatSkillDescription(std::string_view text, std::span<const float> values);
    // Each "{0}" takes the value of its number.
    static std::string FormatLocalizedDescription(std::string text, std::span<const float> values,
                                                  const Formats& formatTypes);
    // The format is "percent", "int" or "number".
    static std::string FormatAttributeValue(float value, std::string_view format);
};

}  // namespace game

/*
 * Registers the skill record and turns its attribute entries into numbers and text for a level.
 * SkillAttributeValueAt works out one entry, GetSkillAttributeValues does so for the whole list,
 * and GetSkillDescription writes the results into the placeholders of Description by way of
 * FormatValue. The order of SkillAttributeConfigs therefore decides which number lands in which
 * placeholder.
 */
#include "catalog/records/skill_data.h"

#include "catalog/records/skill_attribute_value.h"
#include "core/content/pictures.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(SkillDataSO)
    .Base<EntityDataSO>()
    .Field("Icon", &SkillDataSO::Icon)
    .Field("CharacterSkin", &SkillDataSO::CharacterSkin)
    .Field("Rarity", &SkillDataSO::Rarity)
    .Field("MaxStack", &SkillDataSO::MaxStack)
    .Field("DebugOnly", &SkillDataSO::DebugOnly)
    .Field("ItemTags", &SkillDataSO::ItemTags)
    .Field("Needs", &SkillDataSO::Needs)
    .Field("NeededItem", &SkillDataSO::NeededItem)
    .Field("Brings", &SkillDataSO::Brings)
    .Field("SkillType", &SkillDataSO::SkillType)
    .Field("SkillCastLimit", &SkillDataSO::SkillCastLimit)
    .Field("SkillCastLimitValue", &SkillDataSO::SkillCastLimitValue)
    .Field("SkillTriggerType", &SkillDataSO::SkillTriggerType)
    .Field("SkillTriggerTypes", &SkillDataSO::SkillTriggerTypes)
    .Field("SkillAttributeConfigs", &SkillDataSO::SkillAttributeConfigs)
    .Field("SkillClassName", &SkillDataSO::SkillClassName);

void SkillDataSO::OnAssetEnabled() {
    FillPicture(Icon, "Sprites/Skills/" + ID);
}

float SkillAttributeValueAt(const ESkillAttributeConfig& config, std::int32_t stack) {
    constexpr std::int32_t kMostSteps = 999;
    // The first level adds no step, and the clamp comes before the subtraction so that even the
    // smallest integer can't overflow.
    const auto steps = static_cast<float>(std::clamp(stack, 1, kMostSteps + 1) - 1);
    switch (config.CalcFunc) {
        case ESkillAttributeCalcFunc::Add: return config.BaseValue + config.BonusValue * steps;
        // The bonus grows in a straight line and doesn't compound: base 10 with bonus 0.5 gives 20
        // at level 3, not 22.5.
        case ESkillAttributeCalcFunc::Multiply: return config.BaseValue * (1 + config.BonusValue * steps);
    }
    // Reached only when CalcFunc holds a number that is neither of the two cases.
    return 0;
}

std::vector<float> SkillDataSO::GetSkillAttributeValues(std::int32_t stack) const {
    std::vector<float> values;
    for (const ESkillAttributeConfig& config : SkillAttributeConfigs)
        values.push_back(SkillAttributeValueAt(config, stack));
    return values;
}

std::string SkillDataSO::GetSkillDescription(std::int32_t stack) const {
    constexpr std::string_view kPlain = "<SkillAttributeValue>", kStart = "<SkillAttributeValue:";
    constexpr std::string_view kFormats[] = {"number", "percent", "int"};
    const std::vector<float> values = GetSkillAttributeValues(stack);
    std::string text = Description;
    std::size_t next = 0;
    // One value fills all places that are written alike.
    for (std::size_t at = text.find(kStart); at != text.npos; at = text.find(kStart, at)) {
        const std::size_t end = text.find('>', at);
        const std::string_view format =
            std::string_view(text).substr(at + kStart.size(), end - at - kStart.size());
        // An unclosed or unknown placeholder stays in the text and uses up no value; stepping past
        // its start keeps the loop from finding it again.
        if (end == text.npos || std::ranges::find(kFormats, format) == std::end(kFormats)) {
            at += kStart.size();
            continue;
        }
        // The format is a view into text, so it has to be used before text is replaced below. Once
        // the values run out the placeholder becomes 0.
        const std::string value = next < values.size() ? FormatValue(values[next++], format) : "0";
        text = ReplaceAll(text, text.substr(at, end + 1 - at), value);
    }
    // Plain placeholders come last, wherever they stand in the text, and all share the first value
    // left over; with none left they stay as written.
    while (next < values.size() && text.find(kPlain) != text.npos)
        text = ReplaceAll(text, kPlain, FormatValue(values[next++], "number"));
    return text;
}

std::string SkillDataSO::FormatValue(float value, std::string_view format) {
    if (format == "percent") return Format("{0:F0}%", value * 100);
    // A half goes to the even neighbour, so 2.5 as "int" reads 2 and 3.5 reads 4.
    const float whole = RoundHalfToEven(value);
    if (format == "int" || Approximately(value, whole)) return Format("{0:F0}", whole);
    return Format("{0:F2}", value);
}

}  // namespace game

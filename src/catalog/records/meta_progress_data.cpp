#include "catalog/records/meta_progress_data.h"

#include "core/content/pictures.h"
#include "core/tables/table_row_parser.h"
#include "engine/base/format.h"
#include "engine/base/function_ref.h"
#include "engine/base/numbers.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(MetaProgressDataSO)
    .Field("ID", &MetaProgressDataSO::ID)
    .Field("Name", &MetaProgressDataSO::Name)
    .Field("TabIdx", &MetaProgressDataSO::TabIdx)
    .Field("Description", &MetaProgressDataSO::Description)
    .Field("Caption", &MetaProgressDataSO::Caption)
    .Field("UnlockCost", &MetaProgressDataSO::UnlockCost)
    .Field("DiscountCondition", &MetaProgressDataSO::DiscountCondition)
    .Field("MechParams", &MetaProgressDataSO::MechParams)
    .Field("MechParamDescription", &MetaProgressDataSO::MechParamDescription)
    .Field("DiscountPercent", &MetaProgressDataSO::DiscountPercent)
    .Field("MaxLevel", &MetaProgressDataSO::MaxLevel)
    .Field("LevelCosts", &MetaProgressDataSO::LevelCosts)
    .Field("LevelMechParams", &MetaProgressDataSO::LevelMechParams)
    .Field("Icon", &MetaProgressDataSO::Icon);

void MetaProgressDataSO::OnAssetEnabled() {
    FillPicture(Icon, "Sprites/Meta/" + ID);
}

namespace {

// Empty entries count, so that positions never shift.
std::string EntryAt(const std::vector<std::string>& entries, std::int32_t index) {
    const auto place = static_cast<std::size_t>(index);
    return index >= 0 && place < entries.size() ? std::string(Trim(entries[place])) : std::string();
}

// Writes a value, given by its index, in place of each "<SkillAttributeValue…>" and "{index}".
std::string FillPlaceholders(std::string_view text, std::size_t valueCount,
                             FunctionRef<std::string(std::size_t index, std::string_view format)> write) {
    constexpr std::string_view kTag = "<SkillAttributeValue";
    constexpr std::string_view kTags[][2] = {
        {">", "number"}, {":number>", "number"}, {":percent>", "percent"}, {":int>", "int"}};
    if (valueCount == 0) return std::string(text);
    std::string filled;
    for (std::size_t next = 0; next < valueCount;) {
        const std::size_t at = text.find(kTag);
        if (at == text.npos) break;
        filled += text.substr(0, at);
        text.remove_prefix(at);
        const std::string_view rest = text.substr(kTag.size());
        const auto tag =
            std::ranges::find_if(kTags, [&](const auto& known) { return rest.starts_with(known[0]); });
        if (tag == std::end(kTags)) {
            filled += kTag;
            text = rest;
            continue;
        }
        filled += write(next++, (*tag)[1]);
        text = rest.substr((*tag)[0].size());
    }
    filled += text;
    for (std::size_t i = 0; i < valueCount; ++i)
        filled = ReplaceAll(filled, "{" + std::to_string(i) + "}", write(i, "number"));
    return filled;
}

}  // namespace

std::int32_t MetaProgressDataSO::GetMaxLevel() const {
    return std::max(1, MaxLevel);
}

std::int32_t MetaProgressDataSO::GetBaseCostForNextLevel(std::int32_t currentLevel) const {
    const std::int32_t most = GetMaxLevel();
    if (currentLevel >= most) return 0;
    std::int32_t cost = 0;
    if (!TryParseInt32(GetCostLevelValue(LevelCosts, std::max(currentLevel, 0)), cost)) cost = UnlockCost;
    return std::max(0, cost);
}

std::string MetaProgressDataSO::GetMechParamsForLevel(std::int32_t level) const {
    const std::string own = GetLevelValue(LevelMechParams, std::clamp(level, 1, GetMaxLevel()) - 1);
    return own.empty() ? MechParams : own;
}

std::string MetaProgressDataSO::GetDescriptionForLevel(std::int32_t level, std::string_view text) const {
    return FormatAttributePlaceholders(text, GetMechParamsForLevel(level));
}

std::string MetaProgressDataSO::GetUpgradeDescriptionForLevels(std::int32_t currentLevel,
                                                               std::int32_t nextLevel,
                                                               std::string_view text) const {
    return FormatUpgradeAttributePlaceholders(text, GetMechParamsForLevel(currentLevel),
                                              GetMechParamsForLevel(nextLevel));
}

std::string MetaProgressDataSO::GetCostLevelValue(std::string_view costs, std::int32_t index) {
    return EntryAt(SplitAny(costs, {"|", ";", ",", "\r\n", "\n"}), index);
}

std::string MetaProgressDataSO::GetLevelValue(std::string_view params, std::int32_t index) {
    return EntryAt(SplitAny(params, {"|", "\r\n", "\n"}), index);
}

std::string MetaProgressDataSO::FormatAttributePlaceholders(std::string_view text, std::string_view params) {
    const std::vector<float> values = ParseAttributeValues(params);
    return FillPlaceholders(text, values.size(), [&](std::size_t index, std::string_view format) {
        return FormatColoredAttributeValue(values[index], format);
    });
}

std::string MetaProgressDataSO::FormatUpgradeAttributePlaceholders(std::string_view text,
                                                                   std::string_view currentParams,
                                                                   std::string_view nextParams) {
    const std::vector<float> current = ParseAttributeValues(currentParams),
                             next = ParseAttributeValues(nextParams);
    return FillPlaceholders(text, next.size(), [&](std::size_t index, std::string_view format) {
        return index < current.size() ? FormatUpgradeAttributeValue(current[index], next[index], format)
                                      : FormatColoredAttributeValue(next[index], format);
    });
}

std::vector<float> MetaProgressDataSO::ParseAttributeValues(std::string_view params) {
    std::vector<float> values;
    try {
        for (const TableValue& value : TableRowParser::ParseMechData(params))
            if (float number = 0; value.TryToFloat(number)) values.push_back(number);
    } catch (const Error&) {
        values.clear();
    }
    return values;
}

std::string MetaProgressDataSO::FormatAttributeValue(float value, std::string_view format) {
    if (format == "percent") return Format("{0:0.#}%", value * 100);
    const float whole = RoundHalfToEven(value);
    return format == "int" || Approximately(value, whole) ? Format("{0:F0}", whole)
                                                          : Format("{0:0.#}", value);
}

std::string MetaProgressDataSO::FormatColoredAttributeValue(float value, std::string_view format) {
    return "<color=#E30000>" + FormatAttributeValue(value, format) + "</color>";
}

std::string MetaProgressDataSO::FormatUpgradeAttributeValue(float current, float next,
                                                            std::string_view format) {
    const std::string coloured = FormatColoredAttributeValue(next, format);
    return Approximately(current, next) ? coloured
                                        : FormatColoredAttributeValue(current, format) + " → " + coloured;
}

}  // namespace game

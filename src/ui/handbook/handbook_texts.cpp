/*
 * Builds the display strings for handbook entries: names and descriptions of items, enemies, enemy
 * tags, obstacles and skills, plus sprite markup for item tags. Names and descriptions other than
 * those of weapon skill rewards are looked up by a key built from the record, with the record's
 * own text as the usual fallback. Skill text takes a longer path: values are gathered for each
 * level, put into the localized template, and coloured by one shared helper. The functions keep no
 * state here, but results depend on the language selected at the time of the call, so stored
 * strings go stale when it changes.
 */
#include "ui/handbook/handbook_texts.h"

#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "core/language/localization_kit.h"
#include "engine/base/text.h"
#include "engine/language/language.h"
#include "engine/registry/type_info.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "player/weapon_skill_reward_catalog.h"
#include "run/hud/enemy_enhance_manager.h"
#include "skills/skill_texts.h"

namespace game {
namespace {

using Texts = HandbookTexts;

// Left without a closing bracket so that it matches a tag whatever attributes follow the name.
constexpr std::string_view kPlaceholderStart = "<SkillAttributeValue";

std::string Own(std::string_view table, const std::string& key, std::string_view fallback) {
    return LocalizationKit::GetLocalizedTextOrFallback(table, key, fallback);
}

std::string Marked(float value, std::string_view format) {
    return "<color=#E30000>" + Texts::FormatAttributeValue(value, format) + "</color>";
}

}  // namespace

std::string Texts::Word(std::string_view key, const std::vector<std::string>& arguments) {
    return LocalizationKit::GetLocalizedText("UI_Handbook", key,
                                             TextArguments(arguments.begin(), arguments.end()));
}

// With no locale selected this is false, so callers get the non-Chinese layout. Only the prefix
// counts, in either case, so both "zh-Hans" and "ZH-TW" match.
bool Texts::UsesChineseEnemyLabels() {
    const Locale* locale = Language::Shared().Selected();
    return locale && StartsWithIgnoringCase(locale->code, "zh");
}

std::string Texts::GetTagSpriteName(EItemTag tag) {
    // The plain names are the coin and the drop that are gained in a fight.
    if (tag == EItemTag::Wealth || tag == EItemTag::Mana) return EnumName(tag) + "Token";
    // The result goes into a sprite tag, so these spellings have to match the names of the
    // sprites.
    return tag == EItemTag::Coating ? "Paint" : tag == EItemTag::None ? "Normal" : EnumName(tag);
}

std::string Texts::BuildTagSpriteText(std::span<const EItemTag> tags) {
    std::vector<std::string> pictures;
    for (const EItemTag tag : tags) pictures.push_back("<sprite name=\"" + GetTagSpriteName(tag) + "\">");
    return Join(pictures, " ");
}

// ---- names and descriptions

std::string Texts::GetItemDisplayName(const EntityDataSO& item) {
    // The ID prefix selects the table but stays in the key: "T_Example" is looked up as
    // "T_Example_Name" in "Tower".
    return Own(item.ID.starts_with("T_") ? "Tower" : "Prop", item.ID + "_Name", item.Name);
}

std::string Texts::GetEnemyDisplayName(const EnemyDataSO& enemy) {
    // Readable last resort for a record with a blank name: "B_Stone_Golem" becomes "Stone Golem".
    // The lookup key still uses the full ID.
    const std::string plain = ReplaceAll(enemy.ID.substr(enemy.ID.starts_with("B_") ? 2 : 0), "_", " ");
    return Own("Enemy", enemy.ID + "_Name", IsBlank(enemy.DisplayName) ? plain : enemy.DisplayName);
}

std::string Texts::GetEnemyDescription(const EnemyDataSO& enemy) {
    return Own("Enemy", enemy.ID + "_Desc", enemy.Description);
}

std::string Texts::GetEnemyTagDisplayName(const EnemyTagSO& tag) {
    return Own(EnemyTagTexts::kTable, EnemyTagTexts(tag).nameKey, tag.Name);
}

std::string Texts::GetEnemyTagDescription(const EnemyTagSO& tag) {
    const EnemyTagTexts keys(tag);
    // Arguments are filled in after the lookup, so the record's fallback text gets them too.
    return Language::Fill(Own(EnemyTagTexts::kTable, keys.descriptionKey, tag.Description),
                          keys.descriptionArguments);
}

std::string Texts::GetObstacleDisplayName(const ObstacleDataSO& obstacle) {
    return Own("Obstacle", obstacle.ID + "_Name", obstacle.Name);
}

std::string Texts::GetObstacleDescription(const ObstacleDataSO& obstacle) {
    return Own("Obstacle", obstacle.ID + "_Desc", obstacle.Description);
}

// ---- skills

std::vector<std::string> Texts::GetSkillDescriptions(const SkillDataSO& skill) {
    std::vector<std::string> levels;
    // A reward without weapon data leaves the pointer null and falls through to the ordinary skill
    // path.
    if (const WeaponSkillDataSO* weapon = WeaponSkillRewardCatalog::IsReward(&skill)
                                              ? WeaponSkillDataCatalog::GetSkillData(skill.ID)
                                              : nullptr) {
        // One entry per level is kept here, even if texts repeat. The exclusive description
        // receives true at the top level only.
        for (std::int32_t level = 1; level <= WeaponSkillDataSO::MaxLevel; ++level)
            levels.push_back(weapon->GetDescription(level, true) + (UsesChineseEnemyLabels() ? "" : " ") +
                             weapon->GetWeaponExclusiveDescription(level == WeaponSkillDataSO::MaxLevel));
        return levels;
    }
    // Formats come from the record's own description because numbered placeholders such as {0}
    // carry none. They pair with the values by index.
    const Formats formatTypes = SkillTexts::ExtractFormatsFromDescription(skill.Description, true);
    // At least one level is built even when MaxStack is 0 or less, which keeps levels.front()
    // below valid.
    for (std::int32_t level = 1; level <= std::max(skill.MaxStack, 1); ++level)
        levels.push_back(GetLocalizedSkillDescription(SkillTexts::Key(skill.ID),
                                                      skill.GetSkillAttributeValues(level), formatTypes));
    // Nobody wants to read the same words for each of 99 levels.
    if (std::ranges::all_of(levels, [&](const std::string& text) { return text == levels.front(); }))
        levels.resize(1);
    return levels;
}

std::string Texts::GetLocalizedSkillDescription(const std::string& skillKey, std::span<const float> values,
                                                const Formats& formatTypes) {
    try {
        const std::string text =
            Own(WeaponSkillDataCatalog::IsWeaponSkillId(skillKey) ? "WeaponSkill" : "Skill",
                skillKey + "_Desc", "");
        // Templates come in two styles: tags that carry their own format, filled in order of
        // appearance, and numbered placeholders that need formatTypes.
        return text.find(kPlaceholderStart) != text.npos
                   ? FormatSkillDescription(text, values)
                   : FormatLocalizedDescription(text, values, formatTypes);
    } catch (const Error& failure) {
        GameLog::LogWarning("[HandbookScript] 获取技能描述失败: " + skillKey +
                            ", 错误: " + failure.Message());
        return "[描述加载失败: " + skillKey + "]";
    }
}

std::string Texts::FormatSkillDescription(std::string_view text, std::span<const float> values) {
    std::string result;
    // The counter advances only when a value is written. A tag without a readable format is copied
    // unchanged and leaves its value for the next tag. The loop stops when values or complete tags
    // run out, and the remaining text is appended as it stands.
    for (std::size_t used = 0; used < values.size();) {
        // If no tag is left, start is npos, the second search also gives npos, and the loop ends
        // before substr could throw.
        const std::size_t start = text.find(kPlaceholderStart), end = text.find('>', start);
        if (end == text.npos) break;
        const std::string_view placeholder = text.substr(start, end + 1 - start);
        const Formats format = SkillTexts::ExtractFormatsFromDescription(placeholder, true);
        result += text.substr(0, start);
        result += format.empty() ? std::string(placeholder) : Marked(values[used++], format.front());
        text.remove_prefix(end + 1);
    }
    return result.append(text);
}

std::string Texts::FormatLocalizedDescription(std::string text, std::span<const float> values,
                                              const Formats& formatTypes) {
    // Forms are chosen from the raw numbers, before the placeholders are replaced by coloured
    // markup.
    text = Language::ChooseForms(text, TextArguments(values.begin(), values.end()));
    // Every occurrence of an index is replaced. A value beyond the end of formatTypes is shown as
    // "number".
    for (std::size_t i = 0; i < values.size(); ++i)
        text = ReplaceAll(text, "{" + std::to_string(i) + "}",
                          Marked(values[i], i < formatTypes.size() ? formatTypes[i] : "number"));
    return text;
}

std::string Texts::FormatAttributeValue(float value, std::string_view format) {
    // A tenth is enough, unless the page would then give another number than the skill's card.
    const std::string onCard = SkillDataSO::FormatValue(value, format);
    // A card text of "2.50" is shortened to "2.5", while "0.25" stays because one decimal would
    // change the number. Text ending in another character, such as a percent sign, is also kept.
    return onCard.find('.') != onCard.npos && onCard.ends_with('0') ? Format("{0:F1}", value) : onCard;
}

}  // namespace game

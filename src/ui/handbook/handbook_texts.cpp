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
#include "ui/handbook/enemy_handbook_progress.h"

namespace game {
namespace {

using Texts = HandbookTexts;

constexpr std::string_view kThreatKeys[] = {"Minor",     "Common",     "LightThreat",
                                            "Dangerous", "HighThreat", "Severe"};
constexpr std::int32_t kHighestBadge = 5;

bool UsesChineseLabels() {
    const Locale* locale = Language::Shared().Selected();
    return locale && locale->code.starts_with("zh");
}

std::string Own(std::string_view table, const std::string& key, std::string_view fallback) {
    return LocalizationKit::GetLocalizedTextOrFallback(table, key, fallback);
}

std::string GetTagSpriteName(EItemTag tag) {
    // "Wealth" itself is the coin.
    if (tag == EItemTag::Wealth) return "WealthToken";
    return tag == EItemTag::Coating ? "Paint" : tag == EItemTag::None ? "Normal" : EnumName(tag);
}

void SetRarity(Texts& texts, std::int32_t rank) {
    rank = Clamp(rank, 0, kHighestBadge);
    texts.badge = static_cast<std::size_t>(rank);
    texts.rarity = Texts::Word("Rarity_Title") + Texts::Word(EnumName(static_cast<EItemRarity>(rank)));
}

void DescribeItem(Texts& texts, const HandbookItem& item) {
    const std::string& id = item.record->ID;
    texts.name = Own(id.starts_with('T') ? "Tower" : "Prop", id + "_Name", item.record->Name);
    texts.cost = Format("{0}{1} <sprite name=\"Wealth\">", Texts::Word("Cost_Title"), item.buyCost);
    SetRarity(texts, static_cast<std::int32_t>(item.rarity));
}

void DescribeSkill(Texts& texts, const SkillDataSO& skill) {
    texts.name = SkillTexts::Name(skill);
    SetRarity(texts, skill.Rarity + 1);
    if (skill.MaxStack > 0) texts.maxLevel = Format("{0}{1}", Texts::Word("MaxLevel_Title"), skill.MaxStack);
    const WeaponSkillDataSO* weapon =
        WeaponSkillRewardCatalog::IsReward(&skill) ? WeaponSkillDataCatalog::GetSkillData(skill.ID) : nullptr;
    const std::int32_t levels = weapon ? WeaponSkillDataSO::MaxLevel : skill.MaxStack;
    if (levels < 1) texts.description = SkillTexts::Description(skill, 1);
    for (std::int32_t level = 1; level <= levels; ++level) {
        const std::string text = weapon ? weapon->GetDescription(level, true) +
                                              (UsesChineseLabels() ? "" : " ") +
                                              weapon->GetWeaponExclusiveDescription(level == levels)
                                        : SkillTexts::Description(skill, level);
        texts.description += Format("{0}<b>{1} {2}</b>\n{3}", level > 1 ? "\n\n" : "",
                                    Texts::Word("Level_Title"), level, text);
    }
}

void DescribeEnemy(Texts& texts, const EnemyDataSO& enemy) {
    const std::string plain = ReplaceAll(enemy.ID.substr(enemy.ID.starts_with("B_") ? 2 : 0), "_", " ");
    texts.name = Own("Enemy", enemy.ID + "_Name", enemy.DisplayName.empty() ? plain : enemy.DisplayName);
    texts.badge = static_cast<std::size_t>(Clamp(enemy.Rank - 1, 0, kHighestBadge));
    texts.rarity = Texts::Word("ThreatLevel_Title") + Texts::Word(kThreatKeys[*texts.badge]);
    texts.description = Own("Enemy", enemy.ID + "_Desc", enemy.Description);
}

void DescribeTrait(Texts& texts, const EnemyTagSO& tag) {
    const EnemyTagTexts keys(tag);
    texts.name = Own(EnemyTagTexts::kTable, keys.nameKey, tag.Name);
    texts.description = Language::Fill(Own(EnemyTagTexts::kTable, keys.descriptionKey, tag.Description),
                                       keys.descriptionArguments);
}

void DescribeObstacle(Texts& texts, const ObstacleDataSO& obstacle) {
    texts.name = Own("Obstacle", obstacle.ID + "_Name", obstacle.Name);
    texts.rarity = Format("{0}{1}{2:0.##}", LocalizationKit::GetLocalizedText("Tooltip", "Durability"),
                          UsesChineseLabels() ? "：" : ": ", obstacle.Hp);
    texts.description = Own("Obstacle", obstacle.ID + "_Desc", obstacle.Description);
}

}  // namespace

std::string Texts::Word(std::string_view key, const std::vector<std::string>& arguments) {
    return LocalizationKit::GetLocalizedText("UI_Handbook", key,
                                             TextArguments(arguments.begin(), arguments.end()));
}

std::string Texts::BuildTagSpriteText(std::span<const EItemTag> tags) {
    std::vector<std::string> pictures;
    for (const EItemTag tag : tags) pictures.push_back("<sprite name=\"" + GetTagSpriteName(tag) + "\">");
    return Join(pictures, " ");
}

Texts Texts::Of(const CanvasGridUnitData& entry) {
    Texts texts;
    EntityDataSO* record = entry.DataSO.Get();
    if (const auto* obstacle = dynamic_cast<ObstacleDataSO*>(record)) {
        DescribeObstacle(texts, *obstacle);
        return texts;
    }
    if (const std::optional<HandbookItem> item = HandbookItem::Of(record)) DescribeItem(texts, *item);
    if (const auto* skill = dynamic_cast<SkillDataSO*>(record)) DescribeSkill(texts, *skill);
    if (const auto* enemy = dynamic_cast<EnemyDataSO*>(record)) DescribeEnemy(texts, *enemy);
    if (entry.EnemyTagDataSO) DescribeTrait(texts, *entry.EnemyTagDataSO);
    if (!entry.Tags.empty()) texts.tags = Word("Tag_Title") + " " + BuildTagSpriteText(entry.Tags);
    return texts;
}

std::string Texts::LockTip(const CanvasGridUnitData& entry) {
    using Progress = EnemyHandbookProgress;
    const auto withProgress = [](std::string_view key, std::int32_t count, std::int32_t required) {
        const std::string progress = Word(key, {std::to_string(count), std::to_string(required)});
        return Word("LockTip_Title") + (UsesChineseLabels() ? "（" + progress + "）" : " (" + progress + ")");
    };
    if (const auto* enemy = dynamic_cast<EnemyDataSO*>(entry.DataSO.Get()))
        return withProgress("EnemyUnlockProgress", Progress::GetKillCount(enemy),
                            Progress::GetRequiredKillCount(enemy));
    if (const auto* obstacle = dynamic_cast<ObstacleDataSO*>(entry.DataSO.Get()))
        return withProgress("ObstacleUnlockProgress", Progress::GetObstacleDestroyCount(obstacle),
                            Progress::ObstacleDestroyRequirement);
    return Word("LockTip_Title");
}

}  // namespace game

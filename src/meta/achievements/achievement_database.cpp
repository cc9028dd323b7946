/*
 * Loads the table of achievements and picks the words shown for a record. OnCreate keeps the rows
 * by id and lists pointers to them, which FindByKey searches. The texts don't use that copy: they
 * fetch their row through LoadData and fall back from the localized text to the row and then to
 * the record.
 */
#include "meta/achievements/achievement_database.h"

#include "catalog/records/achievement_data.h"
#include "core/language/localization_kit.h"
#include "core/tables/data_table_utils.h"
#include "engine/base/text.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(AchievementData)
    .Base<TableDataBase>()
    .Field("CnName", &AchievementData::CnName)
    .Field("EnName", &AchievementData::EnName)
    .Field("Key", &AchievementData::Key)
    .Field("Name", &AchievementData::Name)
    .Field("Description", &AchievementData::Description)
    .Field("Type", &AchievementData::Type)
    .Field("TargetValue", &AchievementData::TargetValue)
    .Field("IconPath", &AchievementData::IconPath);
REGISTER_TYPE(AchievementDatabase);

namespace {

bool IsChinese() {
    // Matches any code that begins with zh, such as zh-CN; with no locale selected the answer is
    // false and names come from EnName.
    const Locale* locale = Language::Shared().Selected();
    return locale && locale->code.starts_with("zh");
}

std::string Localized(const std::string& key) {
    std::string text = LocalizationKit::GetLocalizedTextOrOriginal("Achievement", key);
    // A missing text comes back as its own key; turning that into an empty string lets FirstOf
    // move on.
    return text == key ? "" : text;
}

// The views may point at temporaries of the caller's expression, so the chosen text is returned as
// a copy.
std::string FirstOf(std::initializer_list<std::string_view> texts) {
    for (const std::string_view text : texts)
        if (!IsBlank(text)) return std::string(text);
    return {};
}

}  // namespace

void AchievementDatabase::OnCreate() {
    dontDestroyOnLoad = true;
    Singleton::OnCreate();
    auto rows = DataTableUtils::DeserializeJsonData<AchievementData>();
    // After a failed load map and list stay empty, and FindByKey returns null for every key.
    if (!rows) return GameLog::LogError("[AchievementDatabase] 无法加载成就数据表。");
    achievementDict_ = std::move(*rows);
    // The pointers lead into the member map, so they are taken after the move; removing or
    // replacing rows later would leave them dangling.
    for (const auto& [id, row] : achievementDict_) achievementList_.push_back(&row);
    GameLog::LogInfo(Format("[AchievementDatabase] 成功加载 {0} 条成就数据。", achievementList_.size()));
}

const AchievementData* AchievementDatabase::LoadData(std::string_view id) {
    return DataTableUtils::LoadDataTable<AchievementData>(id);
}

const AchievementData* AchievementDatabase::FindByKey(AchievementKey key) const {
    // Compares the enum's name with the Key text of each row; the first match wins.
    const auto found = std::ranges::find(achievementList_, EnumName(key), &AchievementData::Key);
    return found == achievementList_.end() ? nullptr : *found;
}

std::string AchievementTexts::Name(const AchievementDataSO& record) {
    const AchievementData* row = AchievementDatabase::LoadData(record.ID);
    const std::string rowName = !row ? "" : IsChinese() ? row->CnName : row->EnName;
    // The key comes last, so a record with a key still shows something when no name exists.
    return FirstOf({Localized(record.Key + "_Name"), rowName, record.Name, record.Key});
}

std::string AchievementTexts::Description(const AchievementDataSO& record) {
    const AchievementData* row = AchievementDatabase::LoadData(record.ID);
    return FirstOf({Localized(record.Key + "_Desc"), row ? row->Description : "", record.Description});
}

}  // namespace game

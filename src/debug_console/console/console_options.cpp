#include "debug_console/console/console_options.h"

#include "camp/camp_rescued_npc_placeholder_spawner.h"
#include "camp/food/camp_food_run_state.h"
#include "camp/npcs/in_run_event_npc_visual_catalog.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/achievement_data.h"
#include "catalog/records/achievement_key.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_lookups.h"
#include "engine/base/text.h"
#include "field/entities/obstacle_base.h"
#include "field/obstacles/obstacle_spawner.h"
#include "meta/achievements/achievement_database.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "run/difficulty/difficulty_profile.h"
#include "save/save_manager.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/skill_data_manager.h"

namespace game::console {
namespace {

constexpr double kRetrySeconds = 0.5, ObstacleListRefreshInterval = 0.25;

double Now() {
    return World::Current().Clock().UnscaledTime();
}

std::string LabelOf(const std::string& name, const std::string& id) {
    return IsBlank(name) || name == id ? id : name + " - " + id;
}

template <class Record>
std::string LabelOf(const Record& record) {
    return LabelOf(record.Name, record.ID);
}

// The dragons, the princess and her weapon have tower records too, but can't be given.
bool CanBeGiven(std::string_view id) {
    return (SaveManager::IsTowerUnitId(id) || SaveManager::IsGeneUnitId(id)) &&
           id != GameBlackBoard::BASEMENT_TOWER_ID && id != GameBlackBoard::PLAYER_ID && id != "T_MiniDragon";
}

template <class Record>
void FillWithUnits(const ConsoleOptions& options, FilteredList& list,
                   const GameBlackBoard::Records<Record>& records) {
    list.Clear();
    for (const auto& [id, record] : records)
        if (CanBeGiven(id) && options.MatchesTagFilter(record->Tags, list.tagIndex) &&
            MatchesSearch(id, record->Name, list.search))
            list.Add(id, LabelOf(*record));
    list.Clamp();
}

void FillWithSkills(FilteredList& list, const OrderedMap<std::string, Ref<SkillDataSO>>& records,
                    std::optional<EItemTag> tag) {
    SkillDataList shown;
    for (const auto& [id, record] : records)
        if (record && (!tag || SkillTokenRequirementHelper::RequiresTag(record.Get(), *tag)) &&
            MatchesSearch(id, record->Name, list.search))
            shown.push_back(record);
    std::ranges::sort(shown,
                      [](const auto& a, const auto& b) { return CompareForDisplay(a->ID, b->ID) < 0; });
    for (const auto& record : shown) list.Add(record->ID, LabelOf(*record));
}

}  // namespace

std::string GetCampFoodDisplayName(CampFoodType food) {
    constexpr const char* kNames[] = {"葡萄酒",   "奶油蘑菇汤", "豪爽烤串", "生鱼片",
                                      "压缩饼干", "蜂蜜松饼",   "提神冷萃", "麻辣小龙虾",
                                      "蔬菜沙拉", "跳跳糖",     "老火靓汤", "坚果能量棒"};
    const int position = static_cast<int>(food) - 1;
    return position >= 0 && position < std::ssize(kNames) ? kNames[position] : EnumName(food);
}

ConsoleOptions::ConsoleOptions() {
    for (const auto& mode : EnumOf<EGameMode>().SortedMembers()) gameModes.Add(mode.name, mode.name);
    RefreshItemTagOptions();
}

void ConsoleOptions::RefreshItemTagOptions() {
    itemTags.Add("", "全部");
    for (const auto& tag : EnumOf<EItemTag>().SortedMembers()) {
        itemTags.Add(tag.name, tag.name);
        itemTagValues_.push_back(static_cast<EItemTag>(tag.value));
    }
}

void ConsoleOptions::EnsureDataInitialized() {
    if (dataInitialized_ || Now() < nextDataInitializationAttempt_) return;
    nextDataInitializationAttempt_ = Now() + kRetrySeconds;
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (!board) return;
    RefreshEnemyOptions();
    RefreshObstacleOptions();
    RefreshFilteredTowerOptions();
    RefreshFilteredPlayerTowerWeaponOptions();
    RefreshFilteredGeneOptions();
    RefreshSkillOptions();
    RefreshInRunEventOptions();
    RefreshCampNpcOptions();
    RefreshCampFoodOptions();
    RefreshAchievementOptions();
    LoadEnemyTagOptions();
    const std::size_t towerCount = board->GetAllTowersID().size(), geneCount = board->GetAllGenesID().size();
    dataInitialized_ = towerCount > 0 && geneCount > 0 && !enemies.IsEmpty();
    if (dataInitialized_)
        GameLog::LogFormat("[DbgHelperVesk] 数据初始化完成: Tower={0}, Enemy={1}, Gene={2}", towerCount,
                           enemies.ids.size(), geneCount);
}

void ConsoleOptions::RefreshAllData() {
    dataInitialized_ = skillOptionsInitialized_ = tokenOptionsInitialized_ = weaponSkillSourceReady_ = false;
    nextDataInitializationAttempt_ = nextWeaponSkillRefresh_ = 0;
    EnsureDataInitialized();
}

void ConsoleOptions::RefreshEnemyOptions() {
    const OptionList before = std::exchange(enemies, {});
    for (const std::string& id : GameBlackBoard::Instance()->GetAllEnemysID())
        enemies.Add(id, GetDummyEnemyDisplayId(id));
    for (int& type : dummyEnemyTypeIndices) {
        const int kept = enemies.PositionOf(before.IdAt(type));
        type = kept >= 0 ? kept : std::max(0, enemies.PositionOf("Common"));
    }
}

void ConsoleOptions::RefreshTowers(FilteredList& list) const {
    FillWithUnits(*this, list, GameBlackBoard::TowersSO);
}

void ConsoleOptions::RefreshFilteredGeneOptions() {
    FillWithUnits(*this, genes, GameBlackBoard::GenesSO);
}

void ConsoleOptions::RefreshObstacleOptions() {
    std::multimap<std::string, std::string, OrdinalLess> byLabel;
    for (const auto& [id, record] : GameBlackBoard::ObstaclesSO) byLabel.emplace(LabelOf(*record), id);
    obstacles.Clear();
    for (const auto& [label, id] : byLabel) obstacles.Add(id, label);
    obstacles.Clamp();
}

void ConsoleOptions::RefreshSkillOptions() {
    const auto* data = SkillDataManager::TryGetExisting();
    skills.Clear();
    skillOptionsInitialized_ = data && !data->SkillDataDict().empty();
    if (data) FillWithSkills(skills, data->SkillDataDict(), TryGetSelectedFilterTag(skills.tagIndex));
    skills.Clamp();
    if (!skillOptionsInitialized_) return;
    for (int& index : chestSkillIndices) index = ClampIndex(index, skills.ids.size());
}

void ConsoleOptions::RefreshTokenOptions() {
    const auto* data = SkillDataManager::TryGetExisting();
    tokens.Clear();
    tokenOptionsInitialized_ = data && !data->TokenDataDict().empty();
    if (data) FillWithSkills(tokens, data->TokenDataDict(), {});
    tokens.Clamp();
}

bool ConsoleOptions::EnsureSkillOptions() {
    if (!skillOptionsInitialized_) RefreshSkillOptions();
    return skillOptionsInitialized_;
}

bool ConsoleOptions::EnsureTokenOptions() {
    if (!tokenOptionsInitialized_) RefreshTokenOptions();
    return tokenOptionsInitialized_;
}

void ConsoleOptions::RefreshInRunEventOptions() {
    inRunEvents.Clear();
    for (const InRunEventDefinition& event : InRunEventCatalog::All())
        inRunEvents.Add(event.EventId, GetInRunEventDisplayName(event.EventId));
    inRunEvents.Clamp();
}

void ConsoleOptions::RefreshCampNpcOptions() {
    campNpcs.Clear();
    if (const auto* catalog = InRunEventNpcVisualCatalog::Instance()) {
        for (const NpcPresentationEntry& npc : catalog->Entries)
            if (!IsBlank(npc.NpcId)) campNpcs.Add(npc.NpcId, LabelOf(npc.DisplayName, npc.NpcId));
        campNpcs.Add(CampNpcSpawnMarker::AssistantRobotBoxId, "机器人箱子 - AssistantRobotBox");
    }
    campNpcs.Clamp();
}

void ConsoleOptions::RefreshCampFoodOptions() {
    campFoods.Clear();
    for (const auto& member : EnumOf<CampFoodType>().SortedMembers()) {
        const auto food = static_cast<CampFoodType>(member.value);
        if (food != CampFoodType::None && InRunEventNpcVisualCatalog::GetFoodSprite(food))
            campFoods.Add(member.name, GetCampFoodDisplayName(food) + " - " + member.name);
    }
    campFoods.Clamp();
}

void ConsoleOptions::RefreshAchievementOptions() {
    std::multimap<AchievementKey, std::string> names;
    for (const auto& [id, record] : GameBlackBoard::AchievementsSO)
        if (AchievementKey key{}; TryParseEnum(record->Key, key) && key != AchievementKey::None) {
            const AchievementData* row = AchievementDatabase::LoadData(id);
            names.emplace(key, row && !IsBlank(row->CnName) ? row->CnName : record->Name);
        }
    const std::string selected = achievements.SelectedId();
    achievements.Clear();
    for (const auto& [key, name] : names) achievements.Add(EnumName(key), LabelOf(name, EnumName(key)));
    const int kept = achievements.PositionOf(selected);
    achievements.Select(kept >= 0 ? kept : achievements.index);
}

void ConsoleOptions::LoadEnemyTagOptions() {
    const OptionList before = std::exchange(enemyTags, {});
    for (const auto& tag : LoadAll<EnemyTagSO>("SO/Enemys/EnemyTags")) enemyTags.Add(tag->ID, LabelOf(*tag));
    enemyTags.Select(enemyTags.PositionOf(before.SelectedId()));
    commandEnemyTagIndex = std::max(0, enemyTags.PositionOf(before.IdAt(commandEnemyTagIndex)));
}

void ConsoleOptions::RefreshWeaponSkillSpawnOptions() {
    auto records = WeaponSkillDataCatalog::GetAllSkillData();
    weaponSkillSourceReady_ = !records.empty();
    nextWeaponSkillRefresh_ = Now() + kRetrySeconds;
    std::ranges::sort(records, {}, [](const auto& skill) { return std::tie(skill->WeaponID, skill->ID); });
    weaponSkills.Clear();
    for (const auto& skill : records)
        if (MatchesSearch(skill->ID, skill->Name + " " + skill->WeaponID, weaponSkills.search))
            weaponSkills.Add(skill->ID, LabelOf(*skill) + " [" + skill->WeaponID + "]");
    weaponSkills.Clamp();
}

void ConsoleOptions::EnsureWeaponSkillSpawnOptions() {
    if (!weaponSkillSourceReady_ && Now() >= nextWeaponSkillRefresh_) RefreshWeaponSkillSpawnOptions();
}

void ConsoleOptions::EnsureDragonSkillDebugOptions() {
    if (!dragonSkills.IsEmpty()) return;
    // A copy: the game goes by the catalogue's own order.
    DragonSkillDataCatalog::Records records = DragonSkillDataCatalog::GetAll();
    std::ranges::sort(records, {}, [](const auto& skill) { return skill->id; });
    for (const auto& skill : records)
        dragonSkills.Add(skill->id, Format("[{0}] {1} - {2}", skill->IsPassive() ? "被动" : "主动",
                                           skill->displayName, skill->id));
}

void ConsoleOptions::SyncGameModeSelection() {
    const EGameMode mode = ResolveCurrentGameMode();
    if (std::exchange(observedGameMode, mode) != mode) gameModes.Select(static_cast<int>(mode));
}

void ConsoleOptions::SyncDifficultySelection() {
    RefreshDifficultyOptions();
    const int tier = ResolveCurrentDifficultyIndex();
    difficulties.Select(std::exchange(observedDifficultyIndex, tier) == tier ? difficulties.index : tier);
}

void ConsoleOptions::RefreshDifficultyOptions() {
    const auto profile = ResolveDifficultyProfile();
    const int count = profile ? profile->GetMaxLinearTierIndex() + 1 : 1;
    if (count == std::ssize(difficulties.ids)) return;
    difficulties.Clear();
    for (int tier = 0; tier < count; ++tier)
        difficulties.Add(ToText(tier), BuildDifficultyOptionLabel(profile.get(), tier));
    difficulties.Clamp();
    observedDifficultyIndex = ClampIndex(observedDifficultyIndex, difficulties.ids.size());
}

void ConsoleOptions::RefreshSaveOptions() {
    checkpoints.Clear();
    if (const auto* saves = SaveManager::TryGetExisting())
        for (const RunCheckpointData& checkpoint : saves->CheckpointHistory())
            checkpoints.Add(ToText(checkpoints.ids.size()),
                            Format("Round {0} | {1}", checkpoint.Round(), checkpoint.CurrentLevelState()));
    checkpoints.Clamp();
}

void ConsoleOptions::RefreshSpawnedObstacleOptionsIfNeeded(const ObstacleSpawner& spawner) {
    if (Now() < nextObstacleListRefreshTime_) return;
    nextObstacleListRefreshTime_ = Now() + ObstacleListRefreshInterval;
    RefreshSpawnedObstacleOptions(spawner);
}

void ConsoleOptions::RefreshSpawnedObstacleOptions(const ObstacleSpawner& spawner) {
    spawnedObstacles.Clear();
    spawnedObstacles_.clear();
    for (ObstacleBase* obstacle : spawner.GetSpawnedObstacleEntities()) {
        spawnedObstacles_.emplace_back(obstacle);
        const ObstacleDataSO* record = obstacle->Data();
        const std::string id = record ? record->ID : "Unknown";
        const Vector3 place = obstacle->Transform().Position();
        spawnedObstacles.Add(id,
                             Format("{0}. {1} ({2:F1}, {3:F1})", spawnedObstacles_.size(),
                                    LabelOf(record ? record->Name : obstacle->Name(), id), place.x, place.y));
    }
    spawnedObstacles.Clamp();
}

ObstacleBase* ConsoleOptions::SelectedSpawnedObstacle() const {
    if (!spawnedObstacles.Holds(spawnedObstacles.index)) return nullptr;
    return spawnedObstacles_[static_cast<std::size_t>(spawnedObstacles.index)].Get();
}

std::optional<EItemTag> ConsoleOptions::TryGetSelectedFilterTag(int filterIndex) const {
    if (filterIndex < 1 || filterIndex > std::ssize(itemTagValues_)) return {};
    return itemTagValues_[static_cast<std::size_t>(filterIndex - 1)];
}

bool ConsoleOptions::MatchesTagFilter(const std::vector<EItemTag>& tags, int filterIndex) const {
    const auto tag = TryGetSelectedFilterTag(filterIndex);
    return !tag || std::ranges::find(tags, *tag) != tags.end();
}

}  // namespace game::console

// Fills the registry from the content's folders and tables.

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/skill_data.h"
#include "core/tables/data_table_utils.h"
#include "core/tables/rows/enemy_rows.h"
#include "core/tables/table_row_parser.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"

namespace game {
namespace {

using Board = GameBlackBoard;

// The first record with an id wins.
template <class T>
void AddAll(Board::Records<T>& records, std::string_view folder) {
    for (const Ref<T>& record : LoadAll<T>(folder)) records.TryAdd(record->ID, record);
}

// Puts the separator before an id only once the text has something in it, so the list doesn't
// start or end with a comma.
std::string JoinIds(const auto& records) {
    std::string ids;
    for (const auto& [id, record] : records) ids += (ids.empty() ? "" : ", ") + id;
    return ids;
}

// ComboData must exist by now; LoadResources makes a new one before the first loader that calls
// this.
void AddRecipe(std::vector<std::string> sources, const std::string& target) {
    Board::ComboData->Add({std::move(sources), target});
}

// Loads the tower records and turns each formula into recipes that end in that tower. The formula
// is one flat list read two ids at a time, so a tower can have several recipes.
void LoadTowers() {
    for (const Ref<TowerDataSO>& tower : LoadAll<TowerDataSO>("SO/Towers")) {
        Board::TowersSO.TryAdd(tower->ID, tower);
        const std::vector<std::string>& formula = tower->CombFormula;
        // A formula A, B, C, D, E gives the recipes A+B, C+D and E alone: at i = 4 there is no
        // partner left, and reading formula[5] would run past the end.
        for (std::size_t i = 0; i < formula.size(); i += 2)
            AddRecipe(
                i + 1 < formula.size() ? std::vector{formula[i], formula[i + 1]} : std::vector{formula[i]},
                tower->ID);
    }
    GameLog::LogInfo("TowersSO:" + JoinIds(Board::TowersSO));
}

void LoadGenes() {
    for (const Ref<GeneDataSO>& gene : LoadAll<GeneDataSO>("SO/Genes")) {
        // The renamed item's old record stays out of the registry, and so does its recipe.
        if (gene->ID == Board::LegacyIronPaddleGeneId) continue;
        Board::GenesSO.TryAdd(gene->ID, gene);
        // Unlike a tower's formula, a gene's is a single recipe with all its ids as sources: A, B,
        // C needs the three together. An empty formula adds none.
        if (!gene->CombFormula.empty()) AddRecipe(gene->CombFormula, gene->ID);
    }
}

// An enemy without its own prefab gets one by its name: "Slime" would be looked up as
// "Prefabs/Enemys/E_Slime". If there is no such template, a warning is logged and the enemy is
// still registered, without a prefab.
void LoadEnemies() {
    for (const Ref<EnemyDataSO>& enemy : LoadAll<EnemyDataSO>("SO/Enemys")) {
        if (!enemy->EnemyPrefab && !enemy->Name.empty())
            enemy->EnemyPrefab = Board::GetOrLoadTemplateByPath("Enemys/E_" + enemy->Name);
        Board::EnemysSO.TryAdd(enemy->ID, enemy);
    }
}

// Throws when the table is missing or damaged: nothing that follows is loaded then, and no save will be read.
void LoadEnemyTags() {
    const JsonValue rows = ReadTableText("EnemyTag");
    for (const JsonValue& json : rows.Items()) {
        if (json.IsNull()) continue;
        EnemyTag row;
        ReadRecord(row, json, ReadStyle::TableRows);
        // The texts are parsed once here. Plain and strengthened values are kept side by side, so
        // the choice between them can follow the run's difficulty without another read of the
        // table.
        EnemyTagRuntimeData tag{.BaseParams = TableRowParser::ParseMechData(row.Params),
                                .BuffParams = TableRowParser::ParseMechData(row.BuffParams),
                                .LocalizationParams = ParseEnemyTagLocalizationParams(row.LocalizationParams),
                                .RequiredTokenTags = row.RequiredTokenTags};
        // A repeated id keeps the row that came first and only logs a warning.
        if (!Board::EnemyTagData.TryAdd(row.ID, std::move(tag))) GameLog::Warn("重复加载了敌人标签" + row.ID);
    }
}

void LoadBossImmuneEffects() {
    const JsonValue rows = ReadTableText("BossImmuneGE");
    for (const JsonValue& json : rows.Items()) {
        BossImmuneGE row;
        ReadRecord(row, json, ReadStyle::TableRows);
        // A blank id is passed over, so the set never holds one that an empty effect id could
        // match.
        if (!IsBlank(row.GEID)) Board::BossImmuneEffectIds.Add(row.GEID);
    }
}

// Drops the recipes that touch a disabled item, while the item's own record stays in the registry.
// Towers and genes must both be loaded first, because a recipe can name either kind as source or
// target.
void RemoveHiddenRecipes() {
    OrderedSet<std::string> hidden;
    for (const auto& [id, tower] : Board::TowersSO)
        if (tower->ItemType == static_cast<std::int32_t>(EItemType::DIABLE)) hidden.Add(id);
    for (const auto& [id, gene] : Board::GenesSO)
        if (gene->ItemType == EItemType::DIABLE) hidden.Add(id);
    // One hidden id is enough: with B hidden, A+B for C goes, though A and C are visible.
    std::erase_if(Board::ComboData->data, [&](const CombinableData& recipe) {
        return hidden.Contains(recipe.targetID) ||
               std::ranges::any_of(recipe.sourceIDs,
                                   [&](const std::string& id) { return hidden.Contains(id); });
    });
}

// Registers the achievements and gathers their lines into one text, so that the log gets a single
// message instead of one for each record.
void LoadAchievements() {
    std::string lines;
    for (const Ref<AchievementDataSO>& record : LoadAll<AchievementDataSO>("SO/Achievements")) {
        Board::AchievementsSO.TryAdd(record->ID, record);
        lines +=
            (lines.empty() ? "" : "\n") +
            Format("ID:{0}, Name:{1}, Key:{2}, Type:{3}, TargetValue:{4}, RewardType:{5}, RewardAmount:{6}",
                   record->ID, record->Name, record->Key, record->Type, record->TargetValue,
                   record->RewardType, record->RewardAmount);
    }
    GameLog::LogFormat("[GameBlackBoard] 加载了 {0} 条成就数据:\n{1}", Board::AchievementsSO.size(), lines);
}

}  // namespace

// The ready flag is set only after LoadResources returns. If a table throws on the way, the flag
// stays false and the summary isn't logged.
void GameBlackBoard::OnCreate() {
    dontDestroyOnLoad = true;
    Singleton::OnCreate();
    LoadResources();
    IsPersistenceContentReady = true;
    GameLog::LogInfo(DescribeContent());
}

// The registry is static and outlives the object, so it is emptied before it is filled: TryAdd
// would otherwise keep the records of an earlier load. Order matters for the recipes: ComboData
// comes before towers and genes, which add to it, and RemoveHiddenRecipes comes after both.
void GameBlackBoard::LoadResources() {
    IsPersistenceContentReady = false;
    TowersSO.clear();
    GenesSO.clear();
    EnemysSO.clear();
    WeaponsSO.clear();
    ObstaclesSO.clear();
    AchievementsSO.clear();
    EnemyTagData.clear();
    BossImmuneEffectIds.clear();
    ComboData = std::make_unique<CombinableDataBase>();

    LoadTowers();
    LoadEnemies();
    LoadEnemyTags();
    LoadBossImmuneEffects();
    LoadGenes();
    RemoveHiddenRecipes();
    AddAll(WeaponsSO, "SO/Weapons");
    AddAll(ObstaclesSO, "SO/Obstacles");
    LoadAchievements();
    MetaProgressSO.clear();
    // Upgrades without an id are left out, as nothing could look them up.
    for (const Ref<MetaProgressDataSO>& record : LoadAll<MetaProgressDataSO>("SO/MetaProgress"))
        if (!record->ID.empty()) MetaProgressSO.TryAdd(record->ID, record);
}

Ref<SceneObject> GameBlackBoard::GetOrLoadTemplateByPath(const std::string& path) {
    const Ref<SceneObject> loaded = Load<SceneObject>("Prefabs/" + path);
    if (!loaded) GameLog::Warn("尝试根据" + path + "加载预制体失败!请检查路径是否正确");
    return loaded;
}

// Counts what the registry holds at the moment of the call. Before the first load ComboData is
// null and counts as 0 recipes. Skills have no map in the registry, so their folder is loaded to
// count them.
std::string DescribeContent() {
    const std::pair<const char*, std::size_t> kinds[] = {
        {"towers", Board::TowersSO.size()},
        {"genes", Board::GenesSO.size()},
        {"enemies", Board::EnemysSO.size()},
        {"enemy traits", Board::EnemyTagData.size()},
        {"weapons", Board::WeaponsSO.size()},
        {"obstacles", Board::ObstaclesSO.size()},
        {"recipes", Board::ComboData ? Board::ComboData->data.size() : 0},
        {"skills", LoadAll<SkillDataSO>("SO/Skill").size()},
        {"achievements", Board::AchievementsSO.size()},
        {"upgrades", Board::MetaProgressSO.size()}};
    std::string text = "Content:";
    // Only the first entry finds the text ending in a colon and gets no comma: "Content:" becomes
    // "Content: towers 16" and then "Content: towers 16, genes 17".
    for (const auto& [kind, count] : kinds)
        text += Format("{0} {1} {2}", text.ends_with(':') ? "" : ",", kind, count);
    return text;
}

}  // namespace game

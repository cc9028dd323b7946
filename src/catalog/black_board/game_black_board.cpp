/*
 * Answers lookups of records by id, and of enemy traits with their plain or strengthened values.
 * The record tables are static, so all objects share them, and lookups find nothing until they are
 * filled. Some ids pass through alias lists first, so that old or alternative names lead to a
 * current record. What depends on a run is asked through the hooks in RunRules, which may be
 * unset. The chosen difficulty and the items of pure mode belong to the single object.
 */
#include "catalog/black_board/game_black_board.h"

#include "catalog/records/enemy_tag.h"
#include "core/hooks/run_rules.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"

#include <algorithm>

namespace game {

GameBlackBoard::Records<TowerDataSO> GameBlackBoard::TowersSO;
GameBlackBoard::Records<EnemyDataSO> GameBlackBoard::EnemysSO;
GameBlackBoard::Records<GeneDataSO> GameBlackBoard::GenesSO;
GameBlackBoard::Records<WeaponDataSO> GameBlackBoard::WeaponsSO;
GameBlackBoard::Records<ObstacleDataSO> GameBlackBoard::ObstaclesSO;
GameBlackBoard::Records<AchievementDataSO> GameBlackBoard::AchievementsSO;
GameBlackBoard::Records<MetaProgressDataSO> GameBlackBoard::MetaProgressSO;
std::unique_ptr<CombinableDataBase> GameBlackBoard::ComboData;
OrderedMap<std::string, EnemyTagRuntimeData> GameBlackBoard::EnemyTagData;

OrderedSet<std::string> GameBlackBoard::BossImmuneEffectIds;

namespace {

constexpr std::string_view kBuffedTagsModifier = "Enemy_Tag_Buff";

struct Alias {
    std::string_view id, meant;
};
// For statistics and display only: GetTowerData doesn't go through these.
constexpr Alias kStatsAliases[] = {
    {GameBlackBoard::SCENE_BASEMENT_TOWER_ID, GameBlackBoard::BASEMENT_TOWER_ID},
    {GameBlackBoard::WING_CYCLONE_DAMAGE_ID, GameBlackBoard::BASEMENT_TOWER_ID},
    {"GameplayPlayer", "Gun"},
    {"GameplayPlayer(Clone)", "Gun"},
    {"Princess", "Gun"}};
constexpr Alias kGeneAliases[] = {
    {GameBlackBoard::LegacyToxicCoatingGeneId, GameBlackBoard::PoisonPowderGeneId},
    {GameBlackBoard::LegacyIronPaddleGeneId, GameBlackBoard::IronRulerGeneId}};
constexpr Alias kWeaponDisplayIdAliases[] = {
    {"T_MagicWand", "MagicWand"}, {"T_SwordAndShield", "SwordAndShield"},
    {"T_Shovel", "Shovel"},       {"T_LaserGlove", "Laser"},
    {"LaserGlove", "Laser"},      {"T_Bow", "Bow"}};

// Replaces an exact match once and doesn't follow chains. Without a match it returns the view it
// was given, so the result may live no longer than the caller's id.
std::string_view Resolve(std::span<const Alias> aliases, std::string_view id) {
    const auto alias = std::ranges::find(aliases, id, &Alias::id);
    return alias == aliases.end() ? id : alias->meant;
}

// An empty id gives null without a search, as does an unknown one.
template <class T>
Ref<T> Find(const GameBlackBoard::Records<T>& records, std::string_view id) {
    const Ref<T>* record = id.empty() ? nullptr : records.Find(id);
    return record ? *record : nullptr;
}
template <class Map>
std::vector<std::string> Ids(const Map& records) {
    std::vector<std::string> ids;
    for (const auto& [id, record] : records) ids.push_back(id);
    return ids;
}
// Reads the tags through each record, so the tables must not hold null records.
template <class Map>
std::vector<std::string> IdsWithTag(const Map& records, EItemTag tag) {
    std::vector<std::string> ids;
    for (const auto& [id, record] : records)
        if (std::ranges::find(record->Tags, tag) != record->Tags.end()) ids.push_back(id);
    return ids;
}
template <class T>
std::vector<Ref<T>> Values(const GameBlackBoard::Records<T>& records) {
    std::vector<Ref<T>> values;
    for (const auto& [id, record] : records) values.push_back(record);
    return values;
}

// Without the hook, as outside a run that sets it, the plain values hold.
bool ShouldUseBuffedEnemyTagData() {
    return RunRules::hasDifficultyModifier && RunRules::hasDifficultyModifier(kBuffedTagsModifier);
}

// Keeps the order and gives one text for each argument, even an empty one, so that the positions
// still fit the placeholders of the description.
std::vector<std::string> ResolveArguments(std::span<const EnemyTagLocalizationArg> arguments,
                                          bool useBuffedValues) {
    std::vector<std::string> texts;
    for (const EnemyTagLocalizationArg& argument : arguments)
        texts.push_back(ResolveEnemyTagArgument(argument, useBuffedValues));
    return texts;
}

}  // namespace

REGISTER_TYPE(GameBlackBoard);

// ---- records

Ref<TowerDataSO> GameBlackBoard::GetTowerData(std::string_view id) const {
    return Find(TowersSO, id);
}
Ref<EnemyDataSO> GameBlackBoard::GetEnemyData(std::string_view id) const {
    return Find(EnemysSO, id);
}
Ref<ObstacleDataSO> GameBlackBoard::GetObstacleData(std::string_view id) const {
    return Find(ObstaclesSO, id);
}
Ref<MetaProgressDataSO> GameBlackBoard::GetMetaProgressData(std::string_view id) const {
    return Find(MetaProgressSO, id);
}
Ref<AchievementDataSO> GameBlackBoard::GetAchievementData(std::string_view id) const {
    return Find(AchievementsSO, id);
}
// The one record lookup that resolves aliases for all callers, so retired gene ids still find
// their successors, also by way of GetEntityData.
Ref<GeneDataSO> GameBlackBoard::GetGeneData(std::string_view id) const {
    return Find(GenesSO, Resolve(kGeneAliases, id));
}
Ref<WeaponDataSO> GameBlackBoard::GetWeaponData(std::string_view id) const {
    return Find(WeaponsSO, id);
}

// The first character picks the table: T or 1 for towers, E or 2 for enemies, P or 3 for genes.
// Other ids, and the empty one, give null, even if some table has a record for them.
Ref<EntityDataSO> GameBlackBoard::GetEntityData(std::string_view id) const {
    switch (id.empty() ? '\0' : id[0]) {
        case 'T':
        case '1': return GetTowerData(id);
        case 'E':
        case '2': return GetEnemyData(id);
        case 'P':
        case '3': return GetGeneData(id);
        default: return nullptr;
    }
}

std::string_view GameBlackBoard::NormalizeTowerStatsId(std::string_view id) {
    return Resolve(kStatsAliases, id);
}

// The record that an alias means comes first: "Princess" shows "Gun". If that has no record, the
// id itself is tried.
Ref<TowerDataSO> GameBlackBoard::GetTowerDataForDisplay(std::string_view id) const {
    const Ref<TowerDataSO> meant = GetTowerData(NormalizeTowerStatsId(id));
    return meant ? meant : GetTowerData(id);
}

// Goes from the exact id to the alias to the id without "T_". The alias has to come before the
// cut: "T_LaserGlove" means "Laser", but cutting would leave "LaserGlove", which isn't resolved
// again.
Ref<WeaponDataSO> GameBlackBoard::GetWeaponDataForDisplay(std::string_view id) const {
    constexpr std::string_view kTower = "T_";
    if (const auto weapon = GetWeaponData(id)) return weapon;
    if (const auto weapon = GetWeaponData(Resolve(kWeaponDisplayIdAliases, id))) return weapon;
    return id.starts_with(kTower) ? GetWeaponData(id.substr(kTower.size())) : nullptr;
}

// Records are kept by id and not by key, so this searches them all and takes the first whose Key
// is the name of the enum value.
Ref<AchievementDataSO> GameBlackBoard::GetAchievementDataByKey(AchievementKey key) const {
    const std::string name = EnumName(key);
    for (const auto& [id, record] : AchievementsSO)
        if (record->Key == name) return record;
    return nullptr;
}

std::vector<std::string> GameBlackBoard::GetAllTowersID() const {
    return Ids(TowersSO);
}
std::vector<std::string> GameBlackBoard::GetAllGenesID() const {
    return Ids(GenesSO);
}
std::vector<std::string> GameBlackBoard::GetAllEnemysID() const {
    return Ids(EnemysSO);
}
std::vector<std::string> GameBlackBoard::GetAllObstaclesID() const {
    return Ids(ObstaclesSO);
}
std::vector<std::string> GameBlackBoard::GetTowersByTag(EItemTag tag) const {
    return IdsWithTag(TowersSO, tag);
}
std::vector<std::string> GameBlackBoard::GetGenesByTag(EItemTag tag) const {
    return IdsWithTag(GenesSO, tag);
}
std::vector<Ref<AchievementDataSO>> GameBlackBoard::GetAllAchievements() const {
    return Values(AchievementsSO);
}
std::vector<Ref<MetaProgressDataSO>> GameBlackBoard::GetAllMetaProgress() const {
    return Values(MetaProgressSO);
}

// ---- traits of enemies

const std::vector<TableValue>* GameBlackBoard::GetEnemyTagData(std::string_view tagId) const {
    // Null means an unknown trait, an empty list one without values. The pointer leads into the
    // shared table and holds only while that entry stays. A trait without strengthened values
    // keeps its plain ones even when the modifier is on.
    const EnemyTagRuntimeData* tag = EnemyTagData.Find(tagId);
    if (!tag) return nullptr;
    return !tag->BuffParams.empty() && ShouldUseBuffedEnemyTagData() ? &tag->BuffParams : &tag->BaseParams;
}

std::vector<std::string> GameBlackBoard::GetEnemyTagLocalizationArguments(std::string_view tagId) const {
    const EnemyTagRuntimeData* tag = EnemyTagData.Find(tagId);
    return tag ? ResolveArguments(tag->LocalizationParams, ShouldUseBuffedEnemyTagData())
               : std::vector<std::string>();
}

// For a raw text instead of the id of a trait; here the caller chooses between plain and
// strengthened values.
std::vector<std::string> GameBlackBoard::GetEnemyTagLocalizationArguments(std::string_view text,
                                                                          bool useBuffedValues) {
    return ResolveArguments(ParseEnemyTagLocalizationParams(text), useBuffedValues);
}

// The debt is the first argument that the description shows, so "20,30" gives 20, or 30 while
// traits are strengthened. It is set to 0 at the start, so it has a value even if the trait is
// unknown or has no arguments.
bool GameBlackBoard::TryGetEnemyTagPlunderDebt(std::string_view tagId, std::int32_t& debt) const {
    debt = 0;
    const std::vector<std::string> arguments = GetEnemyTagLocalizationArguments(tagId);
    return !arguments.empty() && TryParseInt32(arguments[0], debt);
}

std::vector<EItemTag> GameBlackBoard::GetEnemyTagRequiredTokenTags(std::string_view tagId) const {
    const EnemyTagRuntimeData* tag = EnemyTagData.Find(tagId);
    return tag ? tag->RequiredTokenTags : std::vector<EItemTag>();
}

// An unknown trait is never available. Whether "owned" is absent or an empty list is passed on as
// it is, for the helper to judge.
bool GameBlackBoard::IsEnemyTagAvailableByOwnedTokenTags(
    std::string_view tagId, const std::optional<std::vector<EItemTag>>& owned) const {
    const EnemyTagRuntimeData* tag = EnemyTagData.Find(tagId);
    return tag && EnemyTagTokenRequirementHelper::IsAvailableByOwnedTokenTags(tag->RequiredTokenTags, owned);
}

bool GameBlackBoard::IsEnemyTagAvailableByCurrentTokenRules(std::string_view tagId) const {
    return IsEnemyTagAvailableByOwnedTokenTags(tagId, ResolveOwnedEnemyTagTokenTags());
}

// nullopt tells that no hook gives the owned tags, which isn't the same as owning none.
std::optional<std::vector<EItemTag>> GameBlackBoard::ResolveOwnedEnemyTagTokenTags() {
    return RunRules::ownedTokenTags ? RunRules::ownedTokenTags() : std::nullopt;
}

// ---- the coming run

void GameBlackBoard::SetDifficultySelectionState(const DifficultySelectionState* selection) {
    difficultySelectionState_ = selection ? *selection : DifficultySelectionState{};
    if (difficultySelectionState_.Mode == DifficultyMode::Linear)
        difficulty_ = std::max(0, difficultySelectionState_.SelectedLinearTierIndex);
}

// Sets tier and selection together, so that the two can't disagree.
void GameBlackBoard::SetDifficulty(std::int32_t tier) {
    difficulty_ = tier;
    difficultySelectionState_ = {.Mode = DifficultyMode::Linear, .SelectedLinearTierIndex = tier};
}

void GameBlackBoard::SetPureModeSelectedItemIds(std::span<const std::string> ids) {
    // A copy: the caller may hand back what it was given.
    const std::vector<std::string> wanted(ids.begin(), ids.end());
    pureModeSelectedItemIds_.clear();
    // Keeps the order of first appearance and drops empty ids and repeats: "a", "", "b", "a"
    // becomes "a", "b".
    for (const std::string& id : wanted)
        if (!id.empty() && std::ranges::find(pureModeSelectedItemIds_, id) == pureModeSelectedItemIds_.end())
            pureModeSelectedItemIds_.push_back(id);
}

}  // namespace game

/*
 * Gathers everything the page displays into one JSON object. BuildWebState first brings the option
 * lists up to date, then builds the sections, and finally appends the members of three Describe
 * functions, which take the state as const. All members lie side by side in the same object, so a
 * name must not be used in two of these functions. Where a manager, server or tower doesn't exist,
 * a neutral value such as 0, null or "Unavailable" takes its place, so the page finds the same
 * members with or without a running game.
 */
#include "combat/unit_state/inspection/unit_attribute_inspection.h"
#include "core/hooks/console_switches.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "debug_console/web/dbg_helper_web_server.h"
#include "debug_console/web/web_api.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "engine/registry/records.h"
#include "field/entities/tower_base.h"
#include "field/obstacles/obstacle_spawner.h"
#include "run/loop/level_manager.h"

namespace game::console {
namespace {

using Members = JsonValue::Object;

// Converts through std::invoke, so besides functions and lambdas a pointer to a member works:
// &DummySlot::isLocked turns the slots into an array of their flags. Without a converter the items
// go in as they are, and no items give an empty array.
template <class Items, class Convert = std::identity>
JsonValue ArrayOf(const Items& items, Convert convert = {}) {
    JsonValue::Array array;
    for (const auto& item : items) array.emplace_back(std::invoke(convert, item));
    return array;
}

// Decides what an option's id is for the page: the id stored in the list, or its position as text,
// so that the third entry gets "2". Positions suit lists that are chosen by index.
enum class Ids { OfContent, ByPosition };

JsonValue BuildWebOptions(const OptionList& list, Ids ids = Ids::OfContent) {
    std::vector<DbgHelperWebOption> options;
    // The loop is bounded by the ids alone, so the list must keep at least as many labels as ids,
    // in the same order, even when the ids sent are positions.
    for (std::size_t i = 0; i < list.ids.size(); ++i)
        options.push_back({ids == Ids::OfContent ? list.ids[i] : ToText(i), list.labels[i]});
    return WriteRecord(options);
}

// Every kind of control is written with the same members, so those a kind doesn't use carry their
// defaults. The action stays behind; the command is what the page sends back to reach it.
JsonValue ControlToJson(const DbgHelperWebControl& control) {
    return Members{{"kind", control.kind},
                   {"label", control.label},
                   {"command", control.command},
                   {"text", control.text},
                   {"options", ArrayOf(control.options)},
                   {"index", control.index},
                   {"enabled", control.enabled},
                   {"confirm", control.confirm}};
}

JsonValue SectionToJson(const DbgHelperWebSection& section) {
    return Members{{"tab", section.tab},
                   {"title", section.title},
                   {"description", section.description},
                   {"controls", ArrayOf(section.controls, ControlToJson)}};
}

// No tower gives a JSON null, which the page can tell apart from a tower whose values are zero.
JsonValue BuildWebTowerState(const TowerBase* tower) {
    // In the order of kInspectedProperties.
    constexpr const char* kNames[] = {"攻击力", "攻击速度", "攻击范围", "暴击率", "暴击伤害", "护甲"};
    if (!tower) return nullptr;
    const UnitAttributeInspection inspection = tower->UnitState()->CaptureInspection();
    DbgHelperWebTowerState state{tower->UnitState()->Id().ToString(), tower->ContentId()};
    for (const EUnitProperty property : kInspectedProperties) {
        const UnitAttributeView* view = inspection.Scalars().Find(property);
        // Armor is read from the tower itself and the other properties through ReadPropertyValue,
        // so this choice has to stay ahead of the base and bonus derived from it.
        const float real = property == EUnitProperty::Armor ? static_cast<float>(tower->Armor())
                                                            : tower->ReadPropertyValue(property);
        // A property missing from the inspection has no breakdown, so its real value doubles as
        // the base and the bonus comes out as 0. Otherwise a base of 10 and a real value of 12.5
        // give a bonus of 2.5.
        const float base = view ? view->breakdown.baseValue : real;
        // The number of properties added so far picks the name, so the first gets kNames[0]. A
        // property added to kInspectedProperties needs a name at the same place, or the index runs
        // past the array. The whole difference goes into addBonus, and percentBonus keeps its
        // default of 0.
        state.properties.push_back(
            {kNames[state.properties.size()], inspection.Format(property, true), real, base, real - base});
    }
    return WriteRecord(state);
}

// The server may be null; the page is then told that it isn't running, with port 0 and an empty
// list of addresses.
Members DescribeRun(const ConsoleState& state, const DbgHelperWebServer* server) {
    const ConsoleOptions& options = state.options;
    const auto level = LevelManager::CurrentState();
    // The managers are only looked up, and a missing one is reported as 0. A coin count of 0 can
    // therefore mean either that there are no coins or that there is no manager.
    const auto* coins = CoinManager::TryGetExisting();
    const auto* crystals = CurrencyManager::TryGetExisting();
    return {
        {"serverRunning", server && server->IsRunning()},
        {"serverPort", server ? server->Port() : 0},
        {"serverUrls", server ? ArrayOf(server->GetAccessUrls()) : JsonValue::NewArray()},
        {"gameState", level ? EnumName(*level) : "Unavailable"},
        {"gameMode", EnumName(options.observedGameMode)},
        {"gameModes", ArrayOf(options.gameModes.labels)},
        {"gameModeIndex", options.gameModes.index},
        {"difficultyIndex", options.difficulties.index},
        {"difficultyOptions", ArrayOf(options.difficulties.labels)},
        {"cameraScale", state.camScale},
        {"timeScale", state.timeScale},
        {"showPerfOverlay", state.showPerfOverlay},
        {"hideAllGameUi", state.hideAllGameUi},
        {"nextLevelState", state.nextLevelStateText},
        {"coin", coins ? coins->Coin() : 0},
        {"currency", crystals ? crystals->Currency() : 0},
        {"saveOptions", ArrayOf(options.checkpoints.labels)},
        {"saveIndex", options.checkpoints.index},
        {"buildCode", state.buildCode},
        {"itemTags", BuildWebOptions(options.itemTags, Ids::ByPosition)},
        {"duplicateItemEnabled", state.duplicateItemEnabled},
    };
}

// The dummies are described by parallel arrays in which the same position means the same slot, so
// their order must agree. Whether one is alive is asked for slots 0, 1 and 2, while the lock flags
// come from the slots in the state.
Members DescribeUnits(const ConsoleState& state) {
    const ConsoleOptions& options = state.options;
    return {
        {"basementInvincible", state.basementInvincible},
        {"towerAndGeneInvincible", state.towerAndGeneInvincible},
        {"currentPlayerTowerWeapon", state.currentPlayerTowerWeaponId},
        {"playerTowerTagIndex", options.playerTowerWeapons.tagIndex},
        {"playerTowerIndex", options.playerTowerWeapons.index},
        {"playerTowerOptions", BuildWebOptions(options.playerTowerWeapons)},
        {"fixDummyPosition", state.fixDummyPosition},
        {"lockCombatPhaseEnd", ConsoleSwitches::IsCombatPhaseEndLocked()},
        {"enemyInvincible", state.enemyInvincible},
        {"enemyMaxIntHp", state.enemyMaxIntHp},
        {"enemyOneHp", state.enemy1Hp},
        {"dummyAlive", ArrayOf(std::array{0, 1, 2}, [&](int slot) { return IsDummyAlive(state, slot); })},
        {"dummyLockStates", ArrayOf(state.dummies, &DummySlot::isLocked)},
        {"dummyTypeIndices", ArrayOf(options.dummyEnemyTypeIndices)},
        {"enemyOptions", BuildWebOptions(options.enemies)},
        {"enemyTagIndex", options.enemyTags.index},
        {"enemyTagOptions", BuildWebOptions(options.enemyTags, Ids::ByPosition)},
        {"showEnemyHp", state.labels.enemyHp},
        {"showEnemyAtk", state.labels.enemyAtk},
        {"showEnemyMoveSpeed", state.labels.enemyMoveSpeed},
        {"showEnemyAtkRange", state.labels.enemyAtkRange},
        {"showTowerDmg", state.labels.towerDmg},
        {"showTowerRoundDmg", state.labels.towerRoundDmg},
        {"showTowerRoundAndTotalDmg", state.labels.towerRoundAndTotalDmg},
        {"towerInspector", state.itemInspector},
    };
}

Members DescribeSpawner(const ConsoleState& state) {
    const ConsoleOptions& options = state.options;
    // The spawner is looked up in the scene and may be absent; its three counts are then 0, while
    // the obstacle options still come from the console's own lists.
    const ObstacleSpawner* obstacles = InScene<ObstacleSpawner>();
    return {
        {"towerTagIndex", options.towers.tagIndex},
        {"towerOptions", BuildWebOptions(options.towers)},
        {"towerIndex", options.towers.index},
        {"geneTagIndex", options.genes.tagIndex},
        {"geneOptions", BuildWebOptions(options.genes)},
        {"geneIndex", options.genes.index},
        {"skillTagIndex", options.skills.tagIndex},
        {"skillOptions", BuildWebOptions(options.skills)},
        {"skillIndex", options.skills.index},
        {"tokenOptions", BuildWebOptions(options.tokens)},
        {"tokenIndex", options.tokens.index},
        {"chestSkillIndex0", options.chestSkillIndices[0]},
        {"chestSkillIndex1", options.chestSkillIndices[1]},
        {"chestSkillIndex2", options.chestSkillIndices[2]},
        {"obstacleCount", obstacles ? obstacles->GetAllObstacles().size() : 0},
        {"obstacleRuleEmptyCount", obstacles ? obstacles->nullSpawnCount : 0},
        {"obstacleRuleUnlockCount", obstacles ? obstacles->unlockChunkSpawnCount : 0},
        {"obstacleOptions", BuildWebOptions(options.obstacles)},
        {"obstacleIndex", options.obstacles.index},
        {"obstacleSpawnCount", state.obstacleSpawnCountStr},
        {"commandEnemyTagIndex", options.commandEnemyTagIndex},
        {"selectedTower", BuildWebTowerState(GetInspectedTower(state))},
        {"towerInspectorPropertyIndex", state.towerInspectorPropertyComboIndex},
        {"towerInspectorBonusIndex", state.towerInspectorBonusComboIndex},
        {"towerInspectorBonusValue", state.towerBonusValueStr},
    };
}

}  // namespace

DbgHelperWebState BuildWebState(ConsoleState& state, const DbgHelperWebServer* server) {
    ConsoleOptions& options = state.options;
    // The data has to be loaded before the selections are synchronized, since these work on the
    // lists it fills. ExecuteWebCommand repeats part of this preparation, because it can run
    // before any state was requested.
    options.EnsureDataInitialized();
    options.SyncGameModeSelection();
    options.SyncDifficultySelection();
    options.EnsureSkillOptions();
    options.EnsureTokenOptions();
    options.RefreshSaveOptions();

    Members all;
    // The sections come first because building them can still change the state, for instance by
    // refreshing lists. The members appended afterwards then describe what the state has become.
    all.push_back({"sections", ArrayOf(BuildWebSections(state), SectionToJson)});
    // Each part is taken by value and its members moved to the end. Nothing looks for names that
    // are already there, so a repeated one would be appended a second time.
    const auto append = [&](Members part) { std::ranges::move(part, std::back_inserter(all)); };
    append(DescribeRun(state, server));
    append(DescribeUnits(state));
    append(DescribeSpawner(state));
    return all;
}

}  // namespace game::console

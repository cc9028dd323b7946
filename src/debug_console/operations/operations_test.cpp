// Every operation of the console in the real game, once as a web command and once by a click on its button.

#include "debug_console/operations/operations.h"
#include "camp/altars/weapon_stand.h"
#include "camp/camp_food_run_effect_controller.h"
#include "camp/food/camp_food_pickup.h"
#include "camp/in_run_event_manager.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/obstacle_data.h"
#include "combat/content/genes/item_configurations.h"
#include "debug_console/console/console_cheats.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/console_fixture.h"
#include "debug_console/operations/debug_full_progress_save_data.h"
#include "debug_console/operations/operation_table.h"
#include "debug_console/web/web_api.h"
#include "diagnostics/build_transfer/build_transfer_service.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "engine/storage/persistent_directory.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/meta_progress_runtime.h"
#include "meta/skin_selection_catalog.h"
#include "meta/skin_selection_save_service.h"
#include "meta/token_unlock_state.h"
#include "player/tower_weapon.h"
#include "player/weapon_manager.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "run/setup/teleport_panel.h"
#include "run/waves/wave_manager.h"
#include "save/achievement_save_manager.h"
#include "save/format/save_file_policy.h"
#include "save/save_manager.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/skill_manager.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "tutorials/camp_dialogue_trigger.h"
#include "tutorials/dialogue/dialogue_manager.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using namespace console;
using ::testing::HasSubstr;

// The same tables of rows run once per value, and Play reads this value to choose between posting
// a row's command and pressing its button. A row that has just one of the two goes that way in
// both runs, so later rows find the same game either way. The tables are played from top to bottom
// in one continuing game: a row may rely on the selection, coins, units or saves that earlier rows
// left, and moving a row can break those after it. The tests at the end cover what the tables
// can't: refusals, a failing disk, the title screen and a restart.
enum class Way { Web, Buttons };

// What is on the disk, not in memory.
MainProgressData Stored() {
    // Reads the save again at each call and dereferences the result unchecked, so a readable main
    // save has to be on the disk before a row asks.
    return *SaveManager::Instance()->TryReadMainSaveSnapshot();
}

// Bonds are kept in the same list as items, so this answers for both.
bool IsStored(std::string_view item) {
    return ListHolds(Stored().Inputs.UnlockedItems(), item);
}

// Talents and weapon skills are both looked up in this one list by their ID. A missing list and a
// missing ID both give 0, which is what the rows that lock something expect. The snapshot is held
// in a named local because the pointer to the levels would otherwise outlive the temporary it came
// from.
int StoredLevel(std::string_view id) {
    const MainProgressData stored = Stored();
    if (const auto* levels = stored.Inputs.MetaProgressLevels())
        for (const auto& entry : *levels)
            if (entry.ID == id) return entry.Level;
    return 0;
}

int Coins() {
    return CoinManager::Instance()->Coin();
}

int Crystals() {
    return CurrencyManager::Instance()->Currency();
}

LevelManager& Level() {
    return *LevelManager::Instance();
}

bool HasSkill(std::string_view id) {
    return SkillManager::Instance()->HasSkillById(id);
}

// Rounds count from zero, so the first shop is round 0 and skipping to wave "5" ends in round 4.
// The state and round can already be right while a loaded run is still being restored; the last
// condition makes a waiting caller go on until that is over.
bool IsInShopOfRound(int round) {
    return LevelManager::CurrentState() == LevelState::Shop && Level().Round() == round &&
           !SaveManager::Instance()->IsGameplayRestoreBlocked();
}

// The row builders below return descriptions and touch no game while they build: what a row needs
// from the state is read inside its lambdas, when Play calls them. AllHaveARow depends on this,
// since it builds the tables before a scene has started.
class ConsoleOperations : public ConsoleFixture, public ::testing::WithParamInterface<Way> {
protected:
    // `holds` must be false before the operation, and come true after it.
    struct Row {
        // Empty for what only a button does.
        std::string id;
        // Read only when the button is pressed. A posted command works whatever tab is open, so
        // for rows without a button the value has no effect.
        Tab tab;
        // Empty for what only the page does.
        std::string button;
        // Asked once before the operation and then by RunUntil until it is true, so it must look
        // at the live state. A few of these let time pass or move an enemy when asked, and have to
        // bear being asked repeatedly.
        std::function<bool()> holds;
        // Arguments for the web way; Play adds the confirmation. A pressed button doesn't see
        // them, so a row with a button has to put the same input into the console's state in
        // arrange. "game.setCoins" sends " 7" as text, for example, and also writes "7" to
        // customCoinStr.
        DbgHelperWebCommand command = {};
        // Runs in both ways, before holds is asked for the first time. The empty default lets Play
        // call it without a check.
        std::function<void()> arrange = [] {};
    };
    using Rows = std::vector<Row>;

    // Runs the rows in order. The checks are EXPECTs, so a failing row doesn't stop the table, but
    // rows that build on it will probably fail too; the first failure in the trace is the one to
    // look at.
    void Play(const Rows& rows) {
        for (const Row& row : rows) {
            SCOPED_TRACE(row.id + " " + row.button);
            // The option lists have to be filled before arrange, because arrange picks positions
            // in them or clears them on purpose. It is repeated per row since a row may have
            // changed the scene.
            State().options.EnsureDataInitialized();
            row.arrange();
            // Without this a row whose condition was already met would pass although its operation
            // did nothing.
            EXPECT_FALSE(row.holds());
            // A row without an id is pressed even in the web run, and a row without a button is
            // posted even in the button run. Only rows that have both follow the parameter.
            if (row.id.empty() || (GetParam() == Way::Buttons && !row.button.empty())) {
                OpenTab(row.tab);
                Press(row.button);
            } else {
                // The row is const, so the command is copied before it is changed.
                DbgHelperWebCommand command = row.command;
                // Commands such as "progress.items.lock" are refused with a request to confirm
                // when this is false; RefusalsAreAnsweredWithTheirReasons covers that case.
                command.confirmed = true;
                Post(row.id, command);
            }
            // Loads, scene changes and spawns need time, so the condition is waited for with a
            // limit of 8 rather than checked at once.
            EXPECT_TRUE(RunUntil(row.holds, 8));
        }
    }

    ConsoleOptions& Options() const { return State().options; }
    // Takes a pointer to the member rather than a value, so the flag is read at the moment of
    // asking and not when the table is built.
    std::function<bool()> Is(bool ConsoleState::*flag) const {
        return [this, flag] { return State().*flag; };
    }
    // The list and the index are captured by copy, because the returned function is called long
    // after this one has returned.
    std::function<bool()> Has(OptionList ConsoleOptions::*list, int index) const {
        return [=, this] { return (Options().*list).index == index; };
    }
    std::function<bool()> Has(FilteredList ConsoleOptions::*list, int index) const {
        return [=, this] { return (Options().*list).index == index; };
    }
    // Looks at the first entry alone: a search or refresh passes if the wanted id has come to the
    // top, whatever follows it.
    std::function<bool()> Shows(FilteredList ConsoleOptions::*list, std::string id) const {
        return [=, this] { return (Options().*list).IdAt(0) == id; };
    }
    // Compares the beginning of a line, so "Atk: " accepts whatever number follows, while "HP:
    // 77/77" also fixes the values. Enemy and tower labels are both searched, and one matching
    // line is enough.
    std::function<bool()> IsLabelled(std::string start) const {
        return [this, start] {
            for (const auto collect : {CollectEnemyLabels, CollectTowerLabels})
                for (const UnitLabels& unit : collect(State().labels))
                    for (const std::string& line : unit.lines)
                        if (line.starts_with(start)) return true;
            return false;
        };
    }
    // Null while no dummy is in the slot. The activation rows check for that and HasTag accepts
    // it, but isHeld in EnemyRows doesn't, so its rows must come after the activation.
    EnemyBase* Dummy(std::size_t slot) const { return State().dummies[slot].enemy.Get(); }
    // The tag is given as a position in the enemyTags list and translated to its id here. A null
    // enemy counts as having no tag.
    bool HasTag(const EnemyBase* enemy, int tag) const {
        return enemy && enemy->EnemyTraits()->HasTrait(enemy, Options().enemyTags.IdAt(tag));
    }
    std::size_t Obstacles() const { return Find<ObstacleSpawner>().GetSpawnedObstacleEntities().size(); }
    // Dereferences unchecked: the rows that use it need the "tower.inspector" row before them,
    // which picks the tower.
    TowerBase& Inspected() const { return *GetInspectedTower(State()); }
    Window& Desktop() const { return World().Module<Screen>().Window(); }

    // Each filter is set to a tag that narrows its list, and back.
    void AddFilter(Rows& rows, const std::string& id, FilteredList ConsoleOptions::*list) {
        // The position comes from a fresh ConsoleOptions instead of the console's own, so the row
        // can be built when no game is running yet.
        const int laser = ConsoleOptions().itemTags.PositionOf("Laser");
        // An empty list would also be shorter than before, but it would mean that the filter had
        // thrown out everything. With a full list of 40, for example, 6 entries count as narrow,
        // while 0 and 40 don't.
        const auto isNarrow = [this, list] {
            return !(Options().*list).IsEmpty() && (Options().*list).ids.size() < count_;
        };
        // The length is taken in arrange, after the lists are complete and before the condition is
        // first asked. It overwrites the length that the filter before left in count_.
        rows.push_back({id, Spawner, "", isNarrow, {.index = laser}, [this, list] {
                            Options().EnsureSkillOptions();
                            count_ = (Options().*list).ids.size();
                        }});
        // Posts the default command to lift the filter and compares with the same count_, so it
        // has to follow its partner directly.
        rows.push_back({id, Spawner, "", std::not_fn(isNarrow)});
    }

    // Several rows form chains. Crystals go from 0 to 100 and then to 1100, and "game.setCoins"
    // leaves the 7 coins that the save rows look for. "game.load" first sets the purse to 50, so
    // that only the loaded run can bring back the 7. The later rows leave the run: after the
    // victory a new one is started for the difficulty window, and that window starts the one that
    // is lost.
    Rows GameRows() {
        const auto map = [](std::string id) {
            return [id] { return GameplayMapThemeController::Instance()->CurrentMapId() == id; };
        };
        const auto coins = [](int value) { return [value] { return Coins() == value; }; };
        const auto crystals = [](int value) { return [value] { return Crystals() == value; }; };
        // Gives the coin rows a known start that doesn't depend on the rows before. From 50,
        // taking 100 or 1000 stops at 0, and adding 2.5 gives 52 because the fraction is dropped.
        const auto fifty = [] { CoinManager::Instance()->SetCoin(50); };
        // From 50, adding 100 gives 150, or the upper end of the coin range where that is lower:
        // with a range up to 120 the result is 120. A purse filled up to the range's end is
        // accepted as well.
        const auto isFull = [] {
            return Coins() == std::min(150, CoinManager::Instance()->coinRange.y) ||
                   Coins() == CoinManager::Instance()->coinRange.y;
        };
        // One canvas may stay enabled. The negated form serves the second "game.hideUi" row, which
        // in the button run presses the same button again to bring the interface back.
        const auto isHidden = [this] {
            return std::ranges::count_if(World().FindAll<Canvas>(), &Canvas::IsEnabled) <= 1;
        };
        // Looks for the event at position 1, the one the "events.select" row has chosen. The
        // schedule may hold other events, so one entry with the right event and wave is enough.
        const auto scheduled = [this](int wave) {
            return [this, wave] {
                return std::ranges::any_of(
                    InRunEventManager::Instance()->RunState()->ScheduledEvents, [&](const auto& event) {
                        return event.EventId == Options().inRunEvents.IdAt(1) && event.TriggerWave == wave;
                    });
            };
        };
        // A pressed control gets no number from the row, so the camera's 1.75 and the clock's 1.5
        // are compared within 0.02, while the posted values after them are compared exactly. The
        // camera's "0.1" lies below its range and must end at 0.5. The time scale is set to 0 and
        // then back to 1, since the following rows need a running clock.
        return {
            {"map.Desert", Game, "切换Desert（含海市蜃楼地块）", map("Desert")},
            {"map.Snow", Game, "切换Snow Fields（含效果翻倍地块）", map("Snow")},
            {"map.Crystal", Game, "切换Crystal Caves（含传导地块）", map("Crystal")},
            {"map.original", Game, "恢复森林美术", map("Forest")},
            {"game.showPerf",
             Game,
             "性能监控 (右上角)",
             [this] { return Console().Performance().Fps() > 59; },
             {.enabled = true}},
            {"game.cameraScale",
             Game,
             "摄像机缩放",
             [] { return std::abs(CameraController::Instance()->DebugZoomScale() - 1.75f) < 0.02f; },
             {.text = "1.75"}},
            {"game.cameraScale",
             Game,
             "",
             [] { return CameraController::Instance()->DebugZoomScale() == 0.5f; },
             {.text = "0.1"}},
            {"game.timeScale",
             Game,
             "时间缩放",
             [this] { return std::abs(World().Clock().TimeScale() - 1.5f) < 0.02f; },
             {.value = 1.5f}},
            {"game.timeScale", Game, "", [this] { return World().Clock().TimeScale() == 0; }, {.text = "0"}},
            {"game.timeScale", Game, "", [this] { return World().Clock().TimeScale() == 1; }, {.value = 1}},
            {"game.hideUi", Game, "隐藏所有UI(录制)", isHidden, {.enabled = true}},
            {"game.hideUi", Game, "隐藏所有UI(录制)", std::not_fn(isHidden)},
            {"game.coins", Game, "金币+100", isFull, {.value = 100}, fifty},
            {"game.coins", Game, "金币+1000", [] { return Coins() > 50; }, {.value = 1000}, fifty},
            {"game.coins", Game, "金币-100", coins(0), {.value = -100}, fifty},
            {"game.coins", Game, "金币-1000", coins(0), {.value = -1000}, fifty},
            {"game.coins", Game, "", coins(52), {.value = 2.5f}, fifty},
            {"game.setCoins",
             Game,
             "确认金币",
             coins(7),
             {.text = " 7"},
             [this] { State().customCoinStr = "7"; }},
            {"game.currency", Game, "能源水晶+100", crystals(100), {.value = 100}},
            {"game.currency", Game, "能源水晶+1000", crystals(1100), {.value = 1000}},
            {"game.setCurrency",
             Game,
             "确认能源水晶",
             crystals(5),
             {.text = "5"},
             [this] { State().customCurrencyStr = "5"; }},
            {"game.difficulty",
             Game,
             "切换到难度3",
             [] { return ResolveCurrentDifficultyIndex() == 3; },
             {.index = 3},
             [this] {
                 // The selection is synchronized first, because doing so afterwards could replace
                 // the 3 that is set here.
                 Options().SyncDifficultySelection();
                 Options().difficulties.index = 3;
             }},
            {"game.mode",
             Game,
             "切换游戏模式",
             [] { return ResolveCurrentGameMode() == EGameMode::NoConnector; },
             {.index = 1},
             [this] { Options().gameModes.index = 1; }},
            {"game.openChunks", Game, "打开所有地块",
             [this] { return Find<UnlockChunkManager>().GetAllUnopenedChunk().empty(); }},
            {"events.select", Game, "", Has(&ConsoleOptions::inRunEvents, 1), {.index = 1}},
            {"events.wave", Game, "", [this] { return State().inRunEventWaveStr == "11"; }, {.text = "+11"}},
            {"events.next", Game, "安排到下一事件节点", scheduled(2)},
            {"events.schedule",
             Game,
             "强制安排排期",
             scheduled(11),
             {},
             [this] { State().inRunEventWaveStr = "11"; }},
            {"game.save", Game, "保存关卡", [] { return SaveManager::ActiveRunCheckpoint()->Coin() == 7; }},
            {"game.exportSave", Game, "存档输出文件",
             [] { return SaveManager::Instance()->TryReadRunCheckpoint()->Coin() == 7; }},
            {"game.load", Game, "加载关卡", [] { return IsInShopOfRound(0) && Coins() == 7; }, {}, fifty},
            {"game.skipWave",
             Game,
             "跳过",
             [] { return IsInShopOfRound(4); },
             {.text = "5"},
             [this] {
                 // The row before has just loaded a run; the skip is tried once its shop is ready.
                 WaitForShop(*this);
                 // Input for the button; the web command carries its own "5".
                 State().skipWaveInputStr = "5";
             }},
            {"game.nextState", Game, "跳过关卡", [this] { return State().nextLevelStateText == "Loot"; }},
            {"game.saveIndex", Game, "", Has(&ConsoleOptions::checkpoints, 1), {.index = 1}},
            {"game.loadHistory", Game, "加载自动存档", [] { return IsInShopOfRound(0); }, {.index = 1}},
            {"game.victory",
             Game,
             "一键胜利",
             [] { return Level().IsVictorySettlementPhase(); },
             {},
             [this] { WaitForShop(*this); }},
            {"game.openDifficulty",
             Game,
             "切换难度",
             [] { return TeleportPanel::Instance() && TeleportPanel::Instance()->IsOpen(); },
             {},
             [this] { StartAtFirstShop(*this); }},
            {"game.defeat",
             Game,
             "一键失败",
             [] { return Level().IsInSettlementPhase() && !Level().IsVictorySettlementPhase(); },
             {},
             [this] {
                 // The teleporter's window begins a new run.
                 const Ref<LevelManager> old = Level();
                 // The window is still open from the "game.openDifficulty" row, and gets some time
                 // before it is confirmed.
                 Run(0.5);
                 TeleportPanel::Instance()->OnConfirmClicked();
                 // The old run may itself stand in the shop of round 0, which would end the wait
                 // at once. The reference to the old manager turns false when that manager is
                 // destroyed, so both together prove that the new run is there.
                 EXPECT_TRUE(RunUntil([&] { return !old && IsInShopOfRound(0); }));
                 WaitForShop(*this);
             }},
        };
    }

    // The rows move from filters to searches to the giving of units, food, weapon skills, tokens
    // and skills. A row that gives something takes the entry selected by the search or index row
    // before it, as "spawner.tower" gives the T_Pistol that "search.tower" brought to the top.
    Rows SpawnerRows() {
        using O = ConsoleOptions;
        const auto holds = [](std::string id) { return [id] { return Held() == id; }; };
        // The recommendation may choose any gene, so the prefix of the held id is compared instead
        // of a whole id.
        const auto holdsGene = [] { return Held().starts_with("P_"); };
        // Changes the search text without rebuilding the list. The list still shows its old
        // content, so the refresh operation that follows has something to do and its condition
        // starts out false.
        const auto stale = [this](FilteredList O::*list, std::string search) {
            return [=, this] { (Options().*list).search = search; };
        };
        const auto weaponSkill = [] { return std::string(WeaponManager::Instance()->ActiveWeaponSkillId()); };
        // Brings hand and storage box back to empty, which the recommendation and safe rows need
        // for their conditions to be false at first. The menu is closed as well; in the button run
        // OpenTab brings it up again.
        const auto forget = [this] {
            State().showMenu = false;
            GridUnitPlaceHolder::Instance()->ResetDragState();
            for (StorageBoxItem* item : StorageBoxController::Instance()->Items())
                World().Destroy(item->Object());
            // Lets the destruction of the items take effect before the row's condition looks at
            // the hand or the box.
            Step(2);
        };
        Rows rows;
        // The filters go first, while no search text has shortened the lists, as count_ would
        // otherwise be taken from a partial list.
        AddFilter(rows, "spawner.towerTag", &O::towers);
        AddFilter(rows, "spawner.geneTag", &O::genes);
        AddFilter(rows, "spawner.skillTag", &O::skills);
        AddFilter(rows, "player.towerTag", &O::playerTowerWeapons);
        // Some rows send input at the edge: index 99999 must end at the last tower, and " t_pistol
        // " must be found in spite of its spaces and small letters. The three chest rows choose
        // the same position 4, which the arrange of "spawner.allPassive" relies on.
        const Rows more{
            {"spawner.towerIndex",
             Spawner,
             "",
             [this] { return Options().towers.SelectedId() == Options().towers.ids.back(); },
             {.index = 99999}},
            {"spawner.geneIndex", Spawner, "", Has(&O::genes, 2), {.index = 2}},
            {"spawner.skillIndex", Spawner, "", Has(&O::skills, 2), {.index = 2}},
            {"spawner.tokenIndex", Spawner, "", Has(&O::tokens, 2), {.index = 2}},
            {"search.tower", Spawner, "", Shows(&O::towers, "T_Pistol"), {.text = " t_pistol "}},
            {"spawner.tower", Spawner, "获得 Tower", holds("T_Pistol")},
            {"search.gene",
             Spawner,
             "",
             Shows(&O::genes, "P_ClassifiedSafe"),
             {.text = "ClassifiedSafe"},
             [this] {
                 // The pistol from the row before is still in the hand. It goes onto the board so
                 // that the hand is free for the gene.
                 SetDownAt({1, 1});
                 EXPECT_TRUE(UnitOnCell({1, 1}));
             }},
            {"spawner.gene", Spawner, "获得 Gene", holds("P_ClassifiedSafe")},
            {"spawner.openSafes",
             Spawner,
             "开启场上保险箱",
             [] { return !StorageBoxController::Instance()->Items().empty(); },
             {},
             [=, this] {
                 // The condition is a storage box that isn't empty, so whatever earlier rows left
                 // in it has to go.
                 forget();
                 // The id of this very unit goes into the roll below, so the safe must be on the
                 // board before a seed is looked for.
                 const auto unit = static_cast<std::uint32_t>(
                     PutGene(*this, "P_ClassifiedSafe", {1, 4}).Persistence()->EntityID());
                 // Four in ten are empty.
                 std::uint32_t run = 1;
                 // Tries the seeds 1, 2, 3 and so on with the unit and the round counted from one.
                 // A roll of 0.47 moves on to the next seed and 0.62 ends the search; 0.5 keeps
                 // clear of the empty four tenths. The arguments have to match those the game
                 // rolls with, or the chosen seed says nothing about this safe.
                 while (SafeRandomRules::Roll(run, unit, static_cast<std::uint32_t>(Level().Round() + 1)) <
                        0.5f)
                     ++run;
                 // Makes the run use the seed just found, so opening the safe is sure to give
                 // something.
                 SaveManager::Instance()->SetSingleRunRandomSeed(static_cast<std::int32_t>(run));
             }},
            {"spawner.recommendOffline", Spawner, "推荐道具(离线Build码)", holdsGene, {}, forget},
            {"spawner.recommendOnline", Spawner, "推荐道具(在线场面)", holdsGene, {}, forget},
            {"spawner.refreshAll",
             Spawner,
             "",
             Shows(&O::genes, "P_GoldRing"),
             {},
             [=] {
                 // Drops the gene that the recommendation left in the hand.
                 forget();
                 // The second pair of parentheses runs the prepared action right away. The gene
                 // list still begins with P_ClassifiedSafe from the earlier search until the
                 // operation rebuilds it.
                 stale(&O::genes, "P_GoldRing")();
             }},
            {"camp.food.select", Spawner, "", Has(&O::campFoods, 1), {.index = 1}},
            {"camp.food.acquire", Spawner, "获得食物",
             [this] {
                 // The row above selected position 1 of the foods, and that is this soup.
                 return Find<CampFoodRunEffectController>().Dish().Food == CampFoodType::MushroomSoup;
             }},

            {"weaponSkill.search", Spawner, "", Shows(&O::weaponSkills, "WS_Copier"), {.text = "copier"}},
            {"weaponSkill.refresh",
             Spawner,
             "刷新专属技能列表",
             [this] { return Options().weaponSkills.ids.size() > 1; },
             {},
             stale(&O::weaponSkills, "")},
            {"weaponSkill.select", Spawner, "", Has(&O::weaponSkills, 2), {.index = 2}},
            {"weaponSkill.level",
             Spawner,
             "",
             [this] { return State().weaponSkillLevelIndex == 2; },
             {.index = 2}},
            {"weaponSkill.equip", Spawner, "生成武器专属技能",
             [=, this] {
                 // Position 2 was selected two rows earlier. The level index is 2 as well and
                 // counts from zero, so the message has to end in "Lv.3".
                 return weaponSkill() == Options().weaponSkills.IdAt(2) &&
                        State().weaponSkillSpawnMessage.ends_with("Lv.3");
             }},
            {"weaponSkill.restore", Spawner, "恢复当前武器专属技能",
             [=, this] { return weaponSkill() != Options().weaponSkills.IdAt(2); }},

            {"search.token", Spawner, "", [this] { return Options().tokens.IsEmpty(); }, {.text = "nothing"}},
            {"", Spawner, "清除搜索", [this] { return !Options().tokens.IsEmpty(); }},
            {"spawner.refreshTokens",
             Spawner,
             "刷新列表#2",
             Shows(&O::tokens, "S_LaserToken"),
             {},
             stale(&O::tokens, "LaserToken")},
            {"spawner.token", Spawner, "获得信物", [] { return HasSkill("S_LaserToken"); }},
            {"spawner.clearTokens", Spawner, "清除所有信物", [] { return !HasSkill("S_LaserToken"); }},
            {"search.skill",
             Spawner,
             "",
             [this] { return Options().skills.IsEmpty(); },
             {.text = "no such skill"}},
            {"spawner.refreshSkills",
             Spawner,
             "刷新技能列表",
             Shows(&O::skills, "S_OffshoreVault"),
             {},
             stale(&O::skills, "S_OffshoreVault")},
            {"spawner.skill", Spawner, "获得技能", [] { return HasSkill("S_OffshoreVault"); }},
            {"spawner.refreshSkills",
             Spawner,
             "刷新列表",
             [this] { return Options().skills.ids.size() > 9; },
             {},
             stale(&O::skills, "")},
            {"spawner.chest0",
             Spawner,
             "",
             [this] { return Options().chestSkillIndices[0] == 4; },
             {.index = 4}},
            {"spawner.chest1",
             Spawner,
             "",
             [this] { return Options().chestSkillIndices[1] == 4; },
             {.index = 4}},
            {"spawner.chest2",
             Spawner,
             "",
             [this] { return Options().chestSkillIndices[2] == 4; },
             {.index = 4}},
            {"spawner.chest", Spawner, "生成自定义技能宝箱",
             [this] { return OfferedCards(*this).size() == 3; }},
            {"spawner.allPassive",
             Spawner,
             "获得全部被动技能",
             [] { return SkillManager::Instance()->GetSkillCount(ESkillType::Passive) > 40; },
             {},
             [this] {
                 // The cards of the chest are still on offer and are taken here; the menu must not
                 // lie over them.
                 State().showMenu = false;
                 Run(2);
                 TakeCard(*this);
                 // The three slots hold the same skill, so it doesn't matter which card was taken.
                 EXPECT_TRUE(HasSkill(Options().skills.IdAt(4)));
                 // Taking the card must hand the run back to the shop, where the next operation is
                 // tried.
                 EXPECT_EQ(LevelManager::CurrentState(), LevelState::Shop);
             }},
        };
        rows.insert(rows.end(), more.begin(), more.end());
        return rows;
    }

    // Three parts follow each other: obstacles, build codes, and the tower inspector. The last
    // part works on the pistol at {4, 1} that the "build.importClipboard" row puts there, and the
    // obstacle picked up at the end of the first part is set down and removed at the start of the
    // second.
    Rows BoardRows() {
        // Compares the exact number, which ties the rows together: two are spawned, removing the
        // selected one leaves one, and clearing leaves none.
        const auto obstacles = [this](std::size_t count) {
            return [this, count] { return Obstacles() == count; };
        };
        // Asks for a unit of whatever kind on this cell. The pistol is the one put there before
        // the export, and the board is emptied before each import that this checks.
        const auto hasPistol = [] { return UnitOnCell({1, 1}) != nullptr; };
        // Imports the code of the empty board, so that the pistol is gone before the next import.
        // The code is read from emptyCode_ when the row runs, because "build.export" fills it only
        // then. The text in the console and the clipboard stays as it was, and that is what the
        // rows go on to import.
        const auto empty = [this] {
            EXPECT_TRUE(BuildTransferService::ImportBuildFromCode(emptyCode_, true));
            Step(2);
        };
        const auto isCode = [](const std::string& text) { return text.starts_with("C1:"); };
        // The clipboard rows depend on each other: the first copy puts the code there, the next
        // row blanks the clipboard and must fill it again, and the import from the clipboard then
        // uses that text. In the tower part, bonus type 9 lies beyond the list and has to end at
        // 2, and an item set to 1 health must have 2 after being given 1.
        return {
            {"obstacle.random",
             Obstacle,
             "按规则随机生成",
             obstacles(2),
             {.text = "2"},
             [this] { State().obstacleSpawnCountStr = "2"; }},
            {"", Obstacle, "清除选中障碍物", obstacles(1)},
            {"obstacle.clear", Obstacle, "清除所有障碍物", obstacles(0)},
            {"obstacle.refresh",
             Obstacle,
             "刷新障碍物列表",
             [this] { return !Options().obstacles.IsEmpty(); },
             {},
             [this] {
                 // The tab is opened before the list is cleared, so that opening it can't be what
                 // fills the list and meets the condition.
                 OpenTab(Obstacle);
                 Options().obstacles.Clear();
             }},
            {"obstacle.index", Obstacle, "", Has(&ConsoleOptions::obstacles, 1), {.index = 1}},
            {"obstacle.pick",
             Obstacle,
             "拿出障碍物",
             [] { return GridUnitPlaceHolder::Instance()->IsHoldingUnit(); },
             {.index = 1}},

            {"build.export",
             Build,
             "导出Build",
             [=, this] { return isCode(State().buildCode); },
             {},
             [this] {
                 // Puts down the obstacle that the "obstacle.pick" row left in the hand, so that
                 // there is one on the board to remove.
                 SetDownAt({1, 4});
                 EXPECT_TRUE(UnitOnCell({1, 4}) && UnitOnCell({1, 4})->TryGet<ObstacleBase>());
                 // The command's id contains the instance id of the obstacle, which is known only
                 // at run time. It therefore can't have a row of its own and is tried here;
                 // AllHaveARow lets this prefix pass.
                 Post(Format(
                     "obstacle.remove.{0}",
                     Find<ObstacleSpawner>().GetSpawnedObstacleEntities().at(0)->Object().InstanceId()));
                 // The removal gets a frame before the obstacles are counted.
                 Step();
                 EXPECT_EQ(Obstacles(), 0u);
                 // Must come after the removal and before the pistol and the skill, or the code
                 // would not stand for an empty board.
                 emptyCode_ = BuildTransferService::ExportCurrentBuildToCode();
                 // The pistol and the skill are the two things that tell the imports apart:
                 // "build.import" must bring both, "build.importNoSkills" just the pistol.
                 PutUnit(*this, "T_Pistol", {1, 1});
                 GrantSkill(*this, "S_OffshoreVault");
             }},
            {"", Build, "导出并复制Build码", [=, this] { return isCode(Desktop().ClipboardText()); }},
            {"",
             Build,
             "复制Build码",
             [this] { return Desktop().ClipboardText() == State().buildCode; },
             {},
             [this] { Desktop().SetClipboardText(""); }},
            {"build.importNoSkills",
             Build,
             "导入Build(无技能)",
             [=] { return hasPistol() && !HasSkill("S_OffshoreVault"); },
             {},
             empty},
            {"build.import",
             Build,
             "导入Build",
             [=] { return hasPistol() && HasSkill("S_OffshoreVault"); },
             {},
             empty},
            {"", Build, "通过剪切板导入Build码", hasPistol, {}, empty},
            {"build.importClipboard",
             Build,
             "",
             [] {
                 // The row sends JSON instead of a "C1:" code, with a pistol at x 4 and y 1. No
                 // earlier row puts a unit on this cell, so it can only come from the text.
                 return UnitOnCell({4, 1}) != nullptr;
             },
             {.text = R"({"towers":[{"id":"T_Pistol","gridPos":{"x":4,"y":1}}]})"}},
            {"build.clear", Build, "清除", [this] { return State().buildCode.empty(); }},
            {"build.set", Build, "", [this] { return State().buildCode == "C1:x"; }, {.text = "C1:x"}},
            {"build.duplicate", Build, "复制手持物品(~键)",
             std::not_fn(Is(&ConsoleState::duplicateItemEnabled))},

            {"tower.espTotal", Tower, "显示总伤害", IsLabelled("Dmg:0"), {.enabled = true}},
            {"tower.espRound", Tower, "显示本回合伤害", IsLabelled("RoundDmg:0"), {.enabled = true}},
            {"tower.espBoth", Tower, "显示本回合与总伤害", IsLabelled("Round/Total:0/0"), {.enabled = true}},
            {"tower.inspector",
             Tower,
             "显示道具面板",
             Is(&ConsoleState::itemInspector),
             {.enabled = true},
             [this] {
                 // The tower is picked by a touch on the board, which an open menu would cover.
                 State().showMenu = false;
                 // A drag that ends on the cell where it began acts as a tap on the tower.
                 Drag(AimAtCell({4, 1}), AimAtCell({4, 1}));
                 // If the tap left the tower in the hand, it goes back to its cell, because the
                 // item rows need it on the board.
                 if (!Held().empty()) SetDownAt({4, 1});
                 ASSERT_TRUE(GetInspectedTower(State()));
             }},
            {"tower.property",
             Tower,
             "",
             [this] { return State().towerInspectorPropertyComboIndex == 2; },
             {.index = 2}},
            {"tower.bonusType",
             Tower,
             "",
             [this] { return State().towerInspectorBonusComboIndex == 2; },
             {.index = 9}},
            {"tower.modify",
             Tower,
             "修改",
             [this] { return Inspected().ReadPropertyValue(EUnitProperty::AttackRange) == 25; },
             {.text = "25", .index = 2, .index2 = -1},
             [this] {
                 // The button takes its value from the text field and its bonus type from the
                 // combo box, which the row before left at 2. The web command brings its own
                 // values instead. Position 2 of the properties, chosen earlier, is the attack
                 // range that is then read.
                 State().towerBonusValueStr = "25";
                 State().towerInspectorBonusComboIndex = 0;
             }},
            {"item.armor", Tower, "增加护甲", [this] { return Inspected().Armor() == 1; }, {.text = "1"}},
            {"item.mana", Tower, "给予魔力", [this] { return GetItemMana(Inspected()) == 1; }, {.text = "1"}},
            {"item.weight",
             Tower,
             "给予质量",
             [this] { return WeightManager::GetRuntimeBonusWeight(&Inspected().Object()) == 1; },
             {.text = "1"}},
            {"item.health",
             Tower,
             "给予耐久度",
             [this] { return Inspected().Hp() == 2; },
             {.text = "1"},
             [this] { Inspected().SetHp(1); }},
            {"player.towerGeneInvincible",
             Player,
             "Tower/Gene无敌",
             [this] {
                 // The second half proves that this switch leaves the dragon alone: its health
                 // stays at the 1 set in arrange while the tower is filled up. The next row starts
                 // from that 1 and must raise the dragon to 999.
                 return Inspected().Hp() == Inspected().MaxHp() && DragonUnit().Get<TowerBase>().Hp() == 1;
             },
             {.enabled = true},
             [] { DragonUnit().Get<TowerBase>().SetHp(1); }},
            {"player.basementInvincible",
             Player,
             "龙龙无敌",
             [] { return DragonUnit().Get<TowerBase>().Hp() == 999; },
             {.enabled = true}},
        };
    }

    // Played after BoardRows in the same game. The weapon is taken away, given back, replaced and
    // removed, so the princess has to be armed at the start. The dragon rows then share the skill
    // at position 1, which the first of them selects.
    Rows PlayerRows() {
        const auto isArmed = [this] { return World().FindFirst<WeaponBase>() != nullptr; };
        const auto skill = [] {
            const auto* active = DragonSkillRuntime::Current()->CurrentSkill();
            return active ? active->id : "";
        };
        return {
            {"player.disableWeapons", Player, "禁用公主武器", std::not_fn(isArmed)},
            {"player.enableWeapons", Player, "启用公主武器", isArmed},
            {"player.towerIndex", Player, "", Has(&ConsoleOptions::playerTowerWeapons, 3), {.index = 3}},
            {"player.equipWeapon",
             Player,
             "替换手上 TowerWeapon",
             [this] {
                 // Exactly one weapon may be in the world: the new one has to replace the old and
                 // not join it. The id kept by the console must also be the one that was selected.
                 return World().FindAll<WeaponBase>().size() == 1 && World().FindFirst<TowerWeapon>() &&
                        State().currentPlayerTowerWeaponId == Options().playerTowerWeapons.IdAt(3);
             },
             {.index = 3}},
            {"player.removeWeapon", Player, "移除手上武器", std::not_fn(isArmed)},
            {"dragon.select", Player, "", Has(&ConsoleOptions::dragonSkills, 1), {.index = 1}},
            {"dragon.equip", Player, "切换龙形态并装配技能",
             [=, this] { return skill() == Options().dragonSkills.IdAt(1); }},
            {"dragon.reset",
             Player,
             "重置龙技能次数",
             [] { return !DragonSkillRuntime::Current()->ExportState().GamblePending; },
             {},
             [] {
                 // Restores a run state in which a gamble is pending and the rest has its
                 // defaults, since the reset can be seen only if there is something to clear.
                 DragonSkillRunState spent;
                 spent.GamblePending = true;
                 DragonSkillRuntime::RestoreWhenAvailable(spent);
             }},
            {"dragon.sync",
             Player,
             "重新同步当前龙形态",
             [=, this] { return skill() == Options().dragonSkills.IdAt(1); },
             {},
             [] {
                 // Equips the default skin on the runtime directly, which takes away the skill at
                 // position 1. The synchronization must bring back the form that was chosen
                 // before.
                 DragonSkillRuntime::Current()->EquipSkin(
                     SkinSelectionCatalog::Load()->GetDefaultSkin(SkinSelectionOwner::Dragon)->id);
             }},
        };
    }

    // The combat is frozen first: no enemies spawn and the phase can't end. Three dummies are then
    // activated and placed, a fourth enemy joins them, and tags, health and labels are tried on
    // these four. They are killed one at a time, a circle of enemies is spawned and killed, and
    // the last row ends the combat that was locked until then.
    Rows EnemyRows() {
        // An empty field would satisfy this at once. Play's first check catches that, as it
        // expects the condition to be false before the operation.
        const auto allHave = [](std::int64_t health) {
            return [health] {
                return std::ranges::all_of(EnemiesOnField(), [&](const EnemyBase* enemy) {
                    return enemy->MaximumHealth() == health;
                });
            };
        };
        const auto isEmpty = [] { return EnemiesOnField().empty(); };
        // It is pushed, and a frame later it is back.
        const auto isHeld = [this](std::size_t slot) {
            // Asking moves the dummy. While it isn't locked, it stays 0.5 further along x and the
            // answer is false; the next call starts from that new place, so the drift does no
            // harm. The positions are compared exactly.
            return [this, slot] {
                const Vector3 before = Dummy(slot)->Transform().Position();
                Dummy(slot)->Transform().SetPosition(before + Vector3{0.5f, 0, 0});
                Step();
                return Dummy(slot)->Transform().Position() == before;
            };
        };
        Rows rows{
            {"enemy.tag", Enemy, "", Has(&ConsoleOptions::enemyTags, 1), {.index = 1}},
            {"enemy.nextTag", Enemy, "修改下一波EnemyGE",
             [this] {
                 // Stops at the first round from 1 on that has tags and judges that one alone, by
                 // its first tag. Later waves keep their own tags and aren't looked at.
                 for (int round = 1; round < Level().MaxRound(); ++round)
                     if (const auto tags = Level().GetWaveTagData(round); !tags.empty())
                         return tags[0].ForceApplyByDebug && tags[0].TagID == Options().enemyTags.IdAt(1);
                 // No wave had tags, so nothing can have been changed.
                 return false;
             }},
            {"enemy.refresh",
             Enemy,
             "刷新敌人数据",
             [this] { return !Options().enemies.IsEmpty(); },
             {},
             [this] {
                 // Opened before clearing for the same reason as the obstacle tab: the refresh has
                 // to be what fills the list.
                 OpenTab(Enemy);
                 Options().enemies.Clear();
             }},
            {"enemy.spawnEnabled", Enemy, "战斗阶段生成敌人",
             [] { return !ConsoleSwitches::IsCombatEnemySpawnEnabled(); }},
            {"enemy.lockCombat",
             Enemy,
             "锁定战斗阶段不结束",
             [] { return ConsoleSwitches::IsCombatPhaseEndLocked(); },
             {.enabled = true}},
            {"enemy.dummyType",
             Enemy,
             "",
             [this] { return Options().dummyEnemyTypeIndices[1] == 1; },
             {.index = 1, .index2 = 1},
             [this] {
                 // The fight starts here because the two rows before have turned off spawning and
                 // locked the phase.
                 State().showMenu = false;
                 StartFight(*this);
                 CeaseFire(*this);
                 Run(4);
                 // Proves the spawn switch in a real fight: after this time the field is still
                 // empty. The later counts of enemies rely on that too.
                 EXPECT_TRUE(EnemiesOnField().empty());
             }},
        };
        // Adds an activation and a tag row per slot. The buttons are labelled from 1 and the
        // commands count from 0, so slot 0 belongs to "Dummy 1".
        for (int slot = 0; slot < DummyCount; ++slot) {
            const auto at = static_cast<std::size_t>(slot);
            rows.push_back({"enemy.activateDummy",
                            Enemy,
                            Format("Dummy {0}", slot + 1),
                            [=, this] {
                                // The "enemy.dummyType" row changed slot 1 alone to the enemy at
                                // position 1; the other two still have to be "Common".
                                return Dummy(at) && Dummy(at)->Health() == 9999 &&
                                       Dummy(at)->Data()->ID ==
                                           (slot == 1 ? Options().enemies.IdAt(1) : "Common");
                            },
                            {.index = slot}});
            rows.push_back({"enemy.applyTagDummy",
                            Enemy,
                            Format("给Dummy{0}添加标签", slot + 1),
                            [=, this] { return HasTag(Dummy(at), 1); },
                            {.index = slot},
                            [=, this] {
                                // The activated dummy waits to be placed and goes to {0, 0}, {0,
                                // 2} or {0, 4}, so the three don't share a cell. An active index
                                // of -1 shows that none is waiting any more, which the next
                                // activation needs.
                                SetDownAt({0, slot * 2});
                                EXPECT_EQ(State().activeDummyIndex, -1);
                            }});
        }
        // The health rows replace one another: 77, 1, 9999, then 200,000,000. The label "HP:
        // 77/77" must therefore be checked right after the 77 is set. The kill rows count down
        // from four enemies to none, and the collider query comes while the spawned circle is
        // still standing.
        const Rows more{
            {"enemy.dummyLock", Enemy, "", isHeld(0), {.enabled = true}},
            {"enemy.fixDummy", Enemy, "固定Dummy位置", isHeld(1), {.enabled = true}},
            {"enemy.applyTagAll",
             Enemy,
             "给所有敌人添加标签",
             [this] { return HasTag(EnemiesOnField().back(), 2) && HasTag(Dummy(0), 1); },
             {},
             [this] {
                 // Tag 2 is now given to enemies of which the first dummy already has tag 1. The
                 // condition asks for both, so an operation that replaced the old tag would fail.
                 Options().enemyTags.index = 2;
                 // A fourth enemy that is in none of the console's dummy slots, to show that the
                 // operation reaches beyond them.
                 PutDummy(*this, {4, 2});
             }},
            {"enemy.setHp",
             Enemy,
             "设置血量",
             allHave(77),
             {.text = "77"},
             [this] { State().customEnemyHpStr = "77"; }},
            {"enemy.espHp", Enemy, "显示敌人血量", IsLabelled("HP: 77/77"), {.enabled = true}},
            {"enemy.espAtk", Enemy, "显示敌人攻击力", IsLabelled("Atk: "), {.enabled = true}},
            {"enemy.espSpeed", Enemy, "显示敌人移速", IsLabelled("MoveSpeed: "), {.enabled = true}},
            {"enemy.espRange", Enemy, "显示敌人攻击范围", IsLabelled("AttackRange: "), {.enabled = true}},
            {"enemy.oneHp", Enemy, "敌人1血", allHave(1), {.enabled = true}},
            {"enemy.invincible", Enemy, "敌人锁9999血", allHave(9999), {.enabled = true}},
            {"enemy.maxHp", Enemy, "敌人锁2亿血", allHave(200'000'000), {.enabled = true}},
            {"enemy.killDummy", Enemy, "Kill 1", [] { return EnemiesOnField().size() == 3; }},
            {"enemy.killDummy", Enemy, "Kill 2", [] { return EnemiesOnField().size() == 2; }, {.index = 1}},
            {"enemy.killDummy", Enemy, "Kill 3", [] { return EnemiesOnField().size() == 1; }, {.index = 2}},
            {"enemy.killAll", Enemy, "-KillAll", isEmpty},
            {"command.tag",
             Command,
             "",
             [this] { return Options().commandEnemyTagIndex == 1; },
             {.index = 1}},
            {"command.spawn", Command, "生成敌人",
             [this] {
                 // Time passes before the places are read, so the enemies have to stay on their
                 // circle and not just start there.
                 Run(0.3);
                 const auto& circle = State().commandFixedEnemies;
                 // The size is checked first, which keeps the access to the first entry from
                 // reading an empty list before the spawn.
                 return circle.size() > 10 && circle[0].Enemy.Get()->Data()->ID == "Common" &&
                        std::ranges::all_of(circle, [this](const FixedEnemyPosition& fixed) {
                            const Vector3 place = fixed.Enemy.Get()->Transform().Position();
                            // The distance from the origin must be 5, as for a place at x 3 and y
                            // 4. The tag is the one that the "command.tag" row chose, and bosses
                            // have to be left out.
                            return HasTag(fixed.Enemy.Get(), 1) && !fixed.Enemy.Get()->Data()->IsBoss &&
                                   std::abs(std::hypot(place.x, place.y) - 5) < 0.001f;
                        });
             }},
            {"command.counts", Command, "查询数量",
             [this] {
                 // Asks for a collider count that doesn't begin with 0; the spawned enemies are
                 // still there and have to be counted.
                 return State().runtimeCountQueryResult.starts_with("LightPhysics碰撞体: ") &&
                        !State().runtimeCountQueryResult.starts_with("LightPhysics碰撞体: 0");
             }},
            {"enemy.killAll", Command, "-KillAll", [this] { return State().commandFixedEnemies.empty(); }},
            {"enemy.forceEnd",
             Enemy,
             "强制结束战斗阶段",
             [] { return Level().State() != LevelState::Combat; },
             {},
             [this] { Run(1); }},
        };
        rows.insert(rows.end(), more.begin(), more.end());
        return rows;
    }

    // The rows work in the camp and mostly check the save on the disk, so a change made in memory
    // alone doesn't pass. First come pairs that unlock and lock, then the levels, the difficulty,
    // the characters with their dialogues and the tutorials. The reset has to be last, since it
    // leaves the camp for the menu.
    Rows CampRows() {
        Rows rows;
        // One operation makes it true, the other false again.
        const auto both = [&](std::string on, std::string onButton, std::string off, std::string offButton,
                              std::function<bool()> holds) {
            // The same condition is used straight and then negated, so the pair needs a save in
            // which the thing is still locked and leaves it locked again.
            rows.push_back({on, Game, onButton, holds});
            rows.push_back({off, Game, offButton, std::not_fn(holds)});
        };
        // Forms both ids from one word: "items" becomes "progress.items.unlock" and
        // "progress.items.lock".
        const auto pair = [&](const std::string& what, std::string unlock, std::string lock,
                              std::function<bool()> holds) {
            both("progress." + what + ".unlock", unlock, "progress." + what + ".lock", lock, holds);
        };
        // The first and the last item stand for the whole list, which shows an unlocking that
        // stops halfway.
        const auto hasItems = [] {
            return IsStored(Unlockables::Items().front()) && IsStored(Unlockables::Items().back());
        };
        pair("items", "解锁所有物品", "锁定所有物品", hasItems);
        // Items are unlocked a second time because the pair above has just locked them and
        // "game.clearUnlockedItems" needs something to clear. Without button labels both rows are
        // posted in either run.
        both("progress.items.unlock", "", "game.clearUnlockedItems", "", hasItems);
        pair("bonds", "获取全部羁绊", "删除全部羁绊", [] { return IsStored(Unlockables::Bonds().back()); });
        pair("tokens", "解锁所有信物", "锁定所有信物",
             [] { return ListHolds(Stored().Inputs.UnlockedTokens(), "S_LaserToken"); });
        pair("weapons", "解锁所有武器", "锁定所有武器",
             [] { return ListHolds(Stored().Inputs.UnlockedWeapons(), "Laser"); });
        // The operation covers enemies and their tags, so one of each is asked for.
        pair("enemies", "解锁所有敌人与敌人Tag", "锁定所有敌人与敌人Tag", [] {
            return EnemyHandbookProgress::IsUnlocked(
                       GameBlackBoard::Instance()->GetEnemyData("Common").Get()) &&
                   EnemyHandbookProgress::IsEnemyTagUnlocked("GE_ET_Fly");
        });
        pair("obstacles", "解锁所有障碍物", "锁定所有障碍物", [] {
            return EnemyHandbookProgress::IsObstacleUnlocked(
                GameBlackBoard::Instance()->GetObstacleData("O_Stone").Get());
        });
        pair("modes", "解锁所有游戏模式", "锁定所有游戏模式",
             [] { return GameModeUnlockProgress::Load().IsUnlocked(EGameMode::Pure); });
        pair("scenes", "解锁所有场景", "锁定所有场景",
             [] { return SceneUnlockProgress::Load().IsUnlocked("Crystal"); });
        // Unlocking must give every skin of the catalog. Deleting keeps the default ones, so for
        // the negated condition one skin that is no longer owned is enough.
        pair("skins", "获取所有皮肤", "删除所有皮肤（保留默认及已获赠皮肤）", [] {
            return std::ranges::all_of(SkinSelectionCatalog::Load()->definitions, [](const auto& skin) {
                return SkinSelectionSaveService::IsOwned(&skin);
            });
        });
        // The second id ends in "restore" and not in "lock", which is why this doesn't go through
        // pair. The stands in the world are examined here instead of the save.
        both("progress.altars.unlock", "解锁所有祭坛", "progress.altars.restore", "还原已解锁祭坛", [this] {
            return std::ranges::none_of(World().FindAll<WeaponStand>(true), &WeaponStand::IsBroken);
        });
        // The position is turned into an id when the condition is asked, because the list of
        // achievements may not be filled when the table is built.
        const auto isAchieved = [this](int index) {
            return [this, index] {
                return AchievementSaveManager::IsAchievementCompleted(Options().achievements.IdAt(index));
            };
        };
        rows.push_back({"achievement.select", Game, "", Has(&ConsoleOptions::achievements, 1), {.index = 1}});
        both("achievement.grant", "获得选中成就", "achievement.clear", "清除选中成就", isAchieved(1));
        both("achievement.all", "获得所有成就", "achievement.clearAll", "清除所有成就", isAchieved(999));

        // Talents and weapon skills share their lists, and neither may lose the other's levels.
        const auto levels = [](int talent, int skill) {
            // Compares one talent and one weapon skill together. The rows below go through 0/1,
            // 1/1, 1/3, 0/3, 3/3, 3/0 and 0/0, so one number changes per step and a command that
            // also touched the other would be noticed.
            return [=] { return StoredLevel("ThickSkin") == talent && StoredLevel("WS_Copier") == skill; };
        };
        // Both halves are needed: the rescue has to be recorded, and the character has to stand in
        // the camp.
        const auto hasCook = [] {
            return InRunEventPersistence::IsNpcRescued("Cook") && CampNpcController::Find("Cook");
        };
        // The tab is opened first so that the list is there, and the position is looked up by id
        // because the row before selected position 1 whoever that is.
        const auto selectCook = [this] {
            OpenTab(Game);
            Options().campNpcs.index = Options().campNpcs.PositionOf("Cook");
        };
        // Keeps the bare pointer, which is fine for the string literals passed here since they
        // live as long as the program.
        const auto isHeard = [](const char* area) {
            return [area] { return CampDialogueTrigger::HasTriggeredArea(area); };
        };
        // The difficulty rows show what the action changes: unlocking with tier 4 makes 4 the
        // highest tier, and locking the same tier leaves 3. Cook is rescued before the dialogues
        // are refreshed, because the condition looks for his group, and is rescued again before
        // each of the two rows that remove him in another way.
        const Rows more{
            {"progress.weaponSkills.unlock", Game, "解锁所有武器专属技能（Lv.1）", levels(0, 1)},
            {"progress.meta.unlock", Game, "解锁所有天赋（Lv.1）", levels(1, 1)},
            {"progress.weaponSkills.max", Game, "获取所有武器专属技能（Max）", levels(1, 3)},
            {"progress.meta.lock", Game, "锁定所有天赋", levels(0, 3)},
            {"progress.meta.max", Game, "所有天赋升满级（Max）", levels(3, 3)},
            {"progress.weaponSkills.lock", Game, "锁定所有武器专属技能", levels(3, 0)},
            {"game.clearMetaProgress", Game, "", levels(0, 0)},
            {"progress.difficulty.tier",
             Game,
             "",
             [this] { return State().difficultyUnlockTierInput == "4"; },
             {.text = "4"}},
            {"progress.difficulty.apply", Game, "确认难度解锁",
             [] { return GameBlackBoard::Instance()->GetMaxUnlockedLinearTierIndex() == 4; }},
            {"progress.difficulty.action",
             Game,
             "",
             [this] { return State().difficultyUnlockAction == 1; },
             {.index = 1}},
            {"progress.difficulty.apply", Game, "确认难度解锁",
             [] { return Stored().DifficultyProgress()->MaxUnlockedLinearTierIndex == 3; }},

            {"camp.npc.select", Game, "", Has(&ConsoleOptions::campNpcs, 1), {.index = 1}},
            {"camp.npc.rescue", Game, "解救并在 Camp 生成指定 NPC / 物品", hasCook, {}, selectCook},
            {"camp.food.spawn", Game, "在 Camp 生成指定食物",
             [this] { return World().FindFirst<CampFoodPickup>() && !State().campFoodDebugMessage.empty(); }},
            {"dialogue.refresh",
             Command,
             "刷新已有对话",
             [this] { return State().dialogues.groups.PositionOf("NPC · Cook") > 0; },
             {},
             [this] {
                 // The tab is opened and given time before the groups are cleared, so that the
                 // refresh and not the opening brings them back.
                 OpenTab(Command);
                 Run(0.6);
                 State().dialogues.groups.Clear();
             }},
            {"dialogue.group",
             Command,
             "",
             [this] { return State().dialogues.presets.SelectedLabel().starts_with("Camp NPC"); },
             {.index = 1}},
            {"dialogue.select",
             Command,
             "",
             [this] { return State().dialogues.presets.index == 1; },
             {.index = 1}},
            {"dialogue.play", Command, "播放所选对话",
             [this] {
                 // The history must hold exactly one entry, as this is the first dialogue that the
                 // console plays.
                 return DialogueManager::Instance()->IsDialoguePlaying() &&
                        State().dialogues.History().size() == 1;
             }},
            {"camp.npc.delete", Game, "删除指定 NPC",
             [] { return !InRunEventPersistence::IsNpcRescued("Cook") && !CampNpcController::Find("Cook"); }},
            {"camp.npc.deleteAll",
             Game,
             "删除全部 NPC",
             std::not_fn(hasCook),
             {},
             [this] { Post("camp.npc.rescue"); }},
            {"events.reset",
             Game,
             "清空NPC解救进程",
             [] { return !InRunEventPersistence::IsNpcRescued("Cook"); },
             {},
             [this] { Post("camp.npc.rescue"); }},

            {"tutorial.select",
             Command,
             "",
             [this] { return State().campTutorialResetIndex == 2; },
             {.index = 2},
             [this] {
                 // The "tutorial.play" row counts a playing dialogue as its success, so the one
                 // from the "dialogue.play" row has to be over by then. It is given a longer limit
                 // of 30.
                 EXPECT_TRUE(RunUntil([] { return !DialogueManager::Instance()->IsDialoguePlaying(); }, 30));
             }},
            {"tutorial.reset", Command, "重置所选教学",
             [=] { return !isHeard("teleport")() && isHeard("item")(); }},
            {"tutorial.resetAll", Command, "重置全部三处教学", std::not_fn(isHeard("item"))},
            {"tutorial.play", Command, "重置并立即演出（含运镜）",
             [this] { return !State().showMenu && DialogueManager::Instance()->IsDialoguePlaying(); }},
            {"command.fullSave", Command, "", [] { return Stored().CurrencyBalance() == 2800; }},
            {"game.reset", Game, "清除并重置存档",
             [] {
                 // The scene must have changed and the stored crystals must be gone. The full save
                 // in the row before left 2800, so a zero here can only come from the reset.
                 return TransitionManager::Instance()->CurSceneIndex() ==
                            TransitionManager::Instance()->menuIndex &&
                        Stored().CurrencyBalance() == 0;
             }},
        };
        rows.insert(rows.end(), more.begin(), more.end());
        return rows;
    }

private:
    // Length of the list before it was filtered. It is a member because the arrange of one row
    // writes it and the conditions of two rows read it, after AddFilter has returned.
    std::size_t count_ = 0;
    // Written by the arrange of "build.export" and read by the import rows after it; until then it
    // is empty.
    std::string emptyCode_;
};

// The lambda gives the runs readable names, so a failure shows as ChangeTheRun/Web or
// ChangeTheRun/Buttons instead of a number.
INSTANTIATE_TEST_SUITE_P(By, ConsoleOperations, ::testing::Values(Way::Web, Way::Buttons),
                         [](const auto& way) { return way.param == Way::Web ? "Web" : "Buttons"; });

TEST_P(ConsoleOperations, ChangeTheRun) {
    StartAtFirstShop(*this);
    Play(GameRows());
}

TEST_P(ConsoleOperations, GiveUnitsAndSkills) {
    StartOnOpenBoard(*this);
    Play(SpawnerRows());
}

// Both tables share one game, so PlayerRows begins with the board, the invincibility switches and
// the open inspector that BoardRows left.
TEST_P(ConsoleOperations, ChangeTheBoardAndThePrincess) {
    StartOnOpenBoard(*this);
    Play(BoardRows());
    Play(PlayerRows());
}

TEST_P(ConsoleOperations, CommandTheEnemies) {
    StartOnOpenBoard(*this);
    Play(EnemyRows());
    // The rows have left spawning off and the combat lock on. These switches are static and would
    // outlive the game, so the test shows that a reset after quitting brings back their defaults.
    Quit();
    ResetStatics();
    EXPECT_TRUE(ConsoleSwitches::IsCombatEnemySpawnEnabled() && !ConsoleSwitches::IsCombatPhaseEndLocked());
}

TEST_P(ConsoleOperations, ChangeTheCampAndTheSave) {
    StartInCamp(*this);
    Play(CampRows());
}

// A new button or command needs a row above.
TEST_P(ConsoleOperations, AllHaveARow) {
    // The entries that need no row: the empty string for controls without a command or label, the
    // tab names, and the difficulty button as it reads when 0 is selected, since its row knows it
    // with a 3.
    std::set<std::string> known{"",        "Game",     "Player", "Enemy",   "Tower",
                                "Spawner", "Obstacle", "Build",  "Command", "切换到难度0"};
    // Takes just the ids or labels; none of the functions in the rows is called, as no game is
    // running yet.
    for (const Rows& rows : {GameRows(), SpawnerRows(), BoardRows(), PlayerRows(), EnemyRows(), CampRows()})
        for (const Row& row : rows) known.insert(GetParam() == Way::Web ? row.id : row.button);
    // Called in the camp and in a run, because which controls are shown depends on the scene.
    const auto checkScene = [&] {
        if (GetParam() == Way::Web) {
            // The table of operations and the sections of the page are both checked, so a command
            // can't be missed because the page doesn't show it, nor a control because it isn't in
            // the table.
            for (const ConsoleOperation& operation : AllOperations())
                EXPECT_TRUE(known.contains(operation.id)) << operation.id;
            for (const DbgHelperWebSection& section : BuildWebSections(State()))
                for (const DbgHelperWebControl& control : section.controls)
                    EXPECT_TRUE(known.contains(control.command) ||
                                control.command.starts_with("obstacle.remove."))
                        << control.command;
            return;
        }
        for (int tab = 0; tab < kTabCount; ++tab) {
            // Controls() reports what is on the screen, so each tab has to be opened before its
            // labels are read.
            OpenTab(tab);
            for (const Control& control : Controls())
                EXPECT_TRUE(known.contains(control.label)) << control.label;
        }
    };
    StartInCamp(*this);
    checkScene();
    StartAtFirstShop(*this);
    checkScene();
}

// For tests that don't depend on the way an operation is called, so they run once and without the
// parameter.
class ConsoleProgress : public ConsoleFixture {};

TEST_F(ConsoleProgress, NoCommandHarmsTheTitleWhereNoManagerIs) {
    StartAtTitle(*this);
    const LogCapture log;
    for (const ConsoleOperation& operation : AllOperations()) {
        // Left out because it loads the menu scene, as its row in CampRows shows.
        if (operation.id == "game.reset") continue;
        // Text, index and confirmation are filled in so that an operation isn't turned away for
        // missing input before it reaches the managers that don't exist here. Success isn't asked
        // for, just an answer.
        const auto reply = Console().ExecuteWebCommand(
            {.command = operation.id, .text = "1", .index = 1, .confirmed = true});
        EXPECT_FALSE(reply.message.empty()) << operation.id;
        EXPECT_EQ(Console().GetWebState().Find("gameState")->AsText(), "Unavailable") << operation.id;
        // Lets delayed effects of the command appear while its turn is still on.
        Step();
    }
}

TEST_F(ConsoleProgress, RefusalsAreAnsweredWithTheirReasons) {
    StartInCamp(*this);
    const LogCapture log;
    // None of these is confirmed, and the camp has no run, board or selected tower, which is what
    // most of the reasons speak of. "Game.save" shows that ids are compared with their case, index
    // 3 is one past the three tutorials, and "3x" shows that a number followed by other text isn't
    // taken as 3.
    const std::pair<DbgHelperWebCommand, const char*> cases[] = {
        {{}, "缺少调试命令"},
        {{.command = "Game.save"}, "命令已失效或当前构建不支持，请刷新页面"},
        {{.command = "progress.items.lock"}, "请先确认此操作"},
        {{.command = "tutorial.select", .index = 3}, "选项已变化，请刷新后重试"},
        {{.command = "events.wave", .text = "3x"}, "请输入整数"},
        {{.command = "events.next"}, "请先进入一局游戏"},
        {{.command = "weaponSkill.restore"}, "请先进入 Gameplay 场景"},
        {{.command = "tower.modify", .text = "1"}, "未选中 Tower，请先在手机场景中拿起目标 Tower"},
        {{.command = "item.armor", .text = "1"}, "请选择场上的枪械或 Gene，储物箱内仅支持查看"},
        {{.command = "build.import"}, "Build码为空"},
        {{.command = "build.importClipboard", .text = "C1:AAAAA"}, "Build码长度不合法，无法还原为Base64"},
        {{.command = "build.export"}, "导出失败，请检查游戏日志"},
    };
    for (const auto& [command, reason] : cases) {
        const DbgHelperWebResponse reply = Console().ExecuteWebCommand(command);
        EXPECT_FALSE(reply.ok) << command.command;
        EXPECT_EQ(reply.message, reason);
    }
}

TEST_F(ConsoleProgress, AWriteThatFailsIsNoSuccess) {
    StartInCamp(*this);
    Post("spawner.refreshAll");
    // The folder is asked of the save policy, so the test hits the place where the game really
    // writes.
    const FilePath saves = SaveFilePolicy::GetPath("mainsave").parent_path();
    std::filesystem::remove_all(saves);
    // With a file in the folder's place, neither the folder nor a save inside it can be created.
    // This makes the write fail without depending on access rights.
    WriteFile(saves, "a file where the folder should be");
    for (const char* id : {"progress.items.unlock", "progress.weaponSkills.max", "progress.weaponSkills.lock",
                           "progress.meta.max", "progress.bonds.unlock"}) {
        // A new capture per command, so the last entry can't be a warning left by the one before.
        const LogCapture log;
        Post(id);
        // The change may have worked in memory, but the last word has to be a warning that the
        // save failed.
        EXPECT_THAT(log.Entries().back().message, HasSubstr("但保存 mainsave 失败")) << id;
        EXPECT_EQ(log.Entries().back().type, LogType::Warning) << id;
    }
    // The file is removed so that the folder can be created again afterwards.
    DeleteFile(saves);
}

TEST_F(ConsoleProgress, TheFullSaveIsThereAfterARestart) {
    StartInCamp(*this);
    Post("command.fullSave");
    EXPECT_THAT(State().fullProgressSaveReplaceResult, HasSubstr("成功"));
    // Leaving and coming back must not write the old progress over it.
    ChangeScene(*this, TransitionManager::Instance()->menuIndex);
    StartInCamp(*this);
    // Gives a delayed save the time to do its harm before the progress is read.
    Run(1);
    const MainProgressData& progress = *SaveManager::ActiveMainProgress();
    EXPECT_EQ(progress.CurrencyBalance(), 2800);
    // Items and bonds share this list, so its length has to be the sum of both, with nothing
    // missing or doubled.
    EXPECT_EQ(progress.Inputs.UnlockedItems()->size(),
              Unlockables::Items().size() + Unlockables::Bonds().size());
    // One talent and one weapon skill at their highest level of 3 each, read from the disk.
    EXPECT_EQ(StoredLevel("ThickSkin") + StoredLevel("WS_Jack"), 6);
    EXPECT_TRUE(TokenUnlockState::IsTokenAvailable("S_LaserToken") &&
                CharacterWeaponUnlockState::IsWeaponUnlocked("Orb"));
    EXPECT_TRUE(GameModeUnlockProgress::Load().IsUnlocked(EGameMode::Pure) &&
                SceneUnlockProgress::Load().IsUnlocked("Snow"));
    EXPECT_TRUE(GameBlackBoard::Instance()->GetCustomModeUnlocked());
    EXPECT_TRUE(std::ranges::none_of(World().FindAll<WeaponStand>(true), &WeaponStand::IsBroken));
    for (const char* npc : {"BlackSmith", "Cook", "Illusionist"})
        EXPECT_TRUE(CampNpcController::Find(npc) && InRunEventPersistence::IsNpcFunctionUnlocked(npc)) << npc;
    EXPECT_TRUE(CampNpcController::Find("AssistantRobot"));
    OpenTab(Command);
    // The opened tab needs frames to be drawn before the picture is taken.
    Step(2);
    SavePicture("console_camp_command");
}

}  // namespace
}  // namespace game

/*
 * Tests the developer console from its text helpers up to whole sessions in the running game. The
 * first three tests call functions directly; the rest use a fixture that starts a scene, works the
 * console through keys, clicks, button labels or posted commands, and lets game time pass before
 * it looks at the result. Results are read from the console's shared state as well as from the
 * game itself, because many cases are about the two staying in agreement. Developer tools are
 * asked for before the start helper runs, where a test needs other ones than the fixture's.
 */
#include "catalog/records/enemy_data.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/console_fixture.h"
#include "debug_console/operations/operations.h"
#include "debug_console/window/dbg_helper_window.h"
#include "debug_console/window/debug_box.h"
#include "debug_console/window/event_system_raycast_debugger.h"
#include "economy/coin_manager.h"
#include "engine/base/test_mode.h"
#include "engine/input/input.h"
#include "engine/render/virtual_camera.h"
#include "engine/storage/persistent_directory.h"
#include "engine/ui/canvas/canvas.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/skill_manager.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using namespace console;
using namespace ::testing;

TEST(ConsoleLookups, ReadNamesAndNumbers) {
    // The order is the number between the first two underscores, and it counts only if it is plain
    // digits, above zero and followed by another part. Here 0 stands for a name without an order.
    for (const auto& [name, order] : {std::pair{"E_12_Armor", 12},
                                      {"E_90_X", 0},
                                      {"E_0_X", 0},
                                      {"E_12", 0},
                                      {"E__X", 0},
                                      {"E_+1_X", 0},
                                      {"E", 0}})
        EXPECT_EQ(TryGetCommandEnemyOrder(name).value_or(0), order) << name;
    // The repeated ending is dropped from an id of three parts, though its case differs. An id
    // that consists only of the repeated pair stays whole.
    EXPECT_EQ(GetDummyEnemyDisplayId("a-Wolf-wolf"), "a-Wolf");
    EXPECT_EQ(GetDummyEnemyDisplayId("Wolf-wolf"), "Wolf-wolf");
    // A value that has no text of its own is shown as its number.
    EXPECT_EQ(GetInRunEventLifecycleText(9), "9");
    // "NaN" has to fall back to the given default. If it came through as a number, the comparison
    // would fail, since NaN equals nothing.
    EXPECT_EQ(console::ParseFloat("NaN", 2), 2);
    EXPECT_EQ(BuildDifficultyOptionLabel(nullptr, 2), "难度2 - 难度规则待接入");
}

TEST(ConsoleThermometer, TakesTheLikeliestZoneInAnyUnit) {
    const FilePath zones = PersistentDirectory() / "thermal";
    const auto write = [&](int zone, const char* file, std::string_view text) {
        CreateFolder(zones / Format("thermal_zone{0}", zone));
        WriteFile(zones / Format("thermal_zone{0}", zone) / file, text);
    };
    // Zone 0 is excluded by "skin", zone 1 matches "soc", zone 2 beats it with the better keyword
    // "cpu", and zone 3 only ties with zone 2 and so loses. The capitals and line breaks check
    // that the type is cleaned up before matching.
    for (const auto& [zone, type] : {std::pair{0, "cpu-skin\n"}, {1, "soc"}, {2, "CPU0\n"}, {3, "cpu1"}}) {
        write(zone, "type", type);
        // The other zones stay at 99, so a reading from the wrong one is noticed.
        write(zone, "temp", "99");
    }
    CpuThermometer thermometer(zones);
    // One thermometer serves all rows, so later ones go through the remembered path. 201 is the
    // smallest whole number taken as tenths. "0" comes last: it makes the thermometer search
    // again, find zone 2 once more and still answer -1.
    for (const auto& [text, degrees] :
         {std::pair{"45000\n", 45.0f}, {"450", 45.0f}, {"45", 45.0f}, {"201", 20.1f}, {"0", -1.0f}}) {
        write(2, "temp", text);
        EXPECT_FLOAT_EQ(thermometer.ReadCpuTemperature(), degrees) << text;
    }
}

TEST(DeveloperOptions, AreTakenOutOfTheProgramsWords) {
    std::vector<std::string> words{"--web", "local", "--headless", "--web-port", "2000", "--journal", "on"};
    const DeveloperTools tools = DeveloperTools::TakeOptions(words);
    // The known options go together with their values; a word that belongs to somebody else stays
    // in the list.
    EXPECT_THAT(words, ElementsAre("--headless"));
    EXPECT_TRUE(tools.web->isLoopbackOnly && tools.web->port == 2000 && tools.keepsJournal == true);
    // Nobody else gets in unasked.
    std::vector<std::string> none, network{"--web", "lan"};
    // With no options the web settings are still there and limited to the own machine. Only the
    // explicit "lan" opens them to the network.
    EXPECT_TRUE(DeveloperTools::TakeOptions(none).web->isLoopbackOnly);
    EXPECT_FALSE(DeveloperTools::TakeOptions(network).web->isLoopbackOnly);
    // A missing value, an unknown one and a port that is no number each have to throw instead of
    // falling back to a default.
    for (std::vector<std::string> bad :
         {std::vector<std::string>{"--web"}, {"--web", "all"}, {"--web-port", "x"}})
        EXPECT_THROW(DeveloperTools::TakeOptions(bad), Error);
}

class ConsoleWindow : public ConsoleFixture {
protected:
    // Takes points counted from the top left, as the console's rectangles are, and turns them over
    // for the aim, which counts y from the bottom.
    static Aim At(float x, float y) { return Aim::OnScreen({x, VeskContext::Current().ScreenSize.y - y}); }
    static WindowState& WindowOf(std::string_view title) {
        return VeskContext::Current().GetWindowState(VeskContext::WindowId(title));
    }
};

TEST_F(ConsoleWindow, ExistsOnlyWhenAskedFor) {
    // The empty request has to be in place before Start, as the tools are set up along with the
    // world.
    DeveloperTools::Ask({});
    Start();
    EXPECT_FALSE(World().FindFirst<VeskController>(true));
}

TEST_F(ConsoleWindow, OpensOnItsKeysAndStaysThroughTheScenes) {
    StartInCamp(*this);
    EXPECT_THAT(Controls(), IsEmpty());
    PressKey(key::kInsert);
    Press("Enemy");
    EXPECT_EQ(State().mainTabIndex, Enemy);
    const Rect window = WindowOf(kMainWindowTitle).Rect;
    EXPECT_LE(window.YMax(), VeskContext::Current().ScreenSize.y);
    // The closing button sits in the top right corner, 13 pixels in from both edges. No controls
    // afterwards means that the window is shut.
    Click(At(window.XMax() - 13, window.y + 13));
    EXPECT_THAT(Controls(), IsEmpty());
    Post("game.timeScale", {.value = 3});

    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    // Compared with the clock and not with a number: the console must show the time scale that is
    // in force after the change of scene, whatever it is.
    EXPECT_EQ(State().timeScale, World().Clock().TimeScale());
    PressKey(key::kMouse3);
    // This control is on the enemy tab, which nobody has chosen again, so the selection has
    // outlived the scene.
    EXPECT_THAT(Controls(), Contains(Field(&Control::label, "敌人1血")));
    // The new scene must not bring a second console along.
    EXPECT_EQ(World().FindAll<DbgHelperVesk>().size(), 1u);
}

TEST_F(ConsoleWindow, ItsSwitchesEndWithTheSceneAndItsTimeScaleWithAPause) {
    StartAtFirstShop(*this);
    Post("game.timeScale", {.value = 3});
    // The first press pauses and the second resumes, with half a second for each to take effect.
    for (int presses = 0; presses < 2; ++presses) {
        PressKey(key::kEscape);
        Run(0.5);
    }
    EXPECT_EQ(State().timeScale, World().Clock().TimeScale());

    Post("enemy.lockCombat", {.enabled = true});
    Post("enemy.spawnEnabled", {.enabled = false});
    // Makes sure that both switches had been changed; without it the checks after the scene change
    // could pass for nothing.
    ASSERT_TRUE(ConsoleSwitches::IsCombatPhaseEndLocked() && !ConsoleSwitches::IsCombatEnemySpawnEnabled());
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    EXPECT_FALSE(ConsoleSwitches::IsCombatPhaseEndLocked());
    WaitForState(*this, LevelState::Shop);
    StartFight(*this);
    // Spawning is checked by its effect: if the switch had stayed off, no enemy would turn up
    // within the 20 seconds.
    EXPECT_TRUE(RunUntil([] { return !EnemiesOnField().empty(); }, 20));
}

TEST_F(ConsoleWindow, LookingAtItChangesNothing) {
    StartInCamp(*this);
    const auto zooms = [&] {
        std::vector<float> sizes;
        for (VirtualCamera* camera : World().FindAll<VirtualCamera>()) sizes.push_back(camera->halfHeight);
        return sizes;
    };
    // Sets a zoom that the console knows nothing of. A tab that applied its own camera scale
    // merely by being drawn would overwrite the 3.
    for (VirtualCamera* camera : World().FindAll<VirtualCamera>()) camera->halfHeight = 3;
    const auto before = zooms();
    const DragonSkillDataCatalog::Records catalogue = DragonSkillDataCatalog::GetAll();
    for (int tab = 0; tab < kTabCount; ++tab) {
        OpenTab(tab);
        Step(2);
    }
    // The list must not be empty, or two empty lists would count as unchanged zooms.
    EXPECT_THAT(zooms(), AllOf(Not(IsEmpty()), Eq(before)));
    EXPECT_EQ(DragonSkillDataCatalog::GetAll(), catalogue);
    // The console shows the dragon skills sorted by id while the catalogue above keeps its order,
    // so the sorting has to happen in the console's own list.
    EXPECT_TRUE(std::ranges::is_sorted(State().options.dragonSkills.ids));
}

TEST_F(ConsoleWindow, TypingAndChoosingFindATowerWhichTheKeyCopies) {
    StartOnOpenBoard(*this);
    OpenTab(Spawner);
    // The search field and the list stand three rows and one row above the button.
    const auto controls = Controls();
    const Rect button = std::ranges::find(controls, "获得 Tower", &Control::label)->rect;
    // The click gives the search field the focus; without it the typed text would go nowhere.
    Click(At(button.x + 100, button.y - 82));
    Input::Shared().Push(TextInput{"pistol"});
    Step(2);
    const FilteredList& towers = State().options.towers;
    // The text is in small letters and the ids have a capital, so the search must ignore case.
    // More than one hit is needed because the second entry is chosen next.
    ASSERT_THAT(towers.ids, AllOf(SizeIs(Gt(1u)), Each(HasSubstr("Pistol"))));
    // The first click opens the list and the next one takes its second entry, which is index 1.
    Click(At(button.x + 100, button.y - 18));
    Click(At(button.x + 100, button.y + 37));
    ASSERT_EQ(towers.index, 1);
    Press("获得 Tower");
    ASSERT_TRUE(RunUntil([&] { return Held() == towers.ids[1]; }, 1));

    const auto stored = [] { return StorageBoxController::Instance()->Items().size(); };
    const std::size_t before = stored();
    // The character is sent along with the key, as a real keyboard does.
    Input::Shared().Push(TextInput{"~"});
    PressKey(key::kBackQuote);
    EXPECT_EQ(stored(), before + 1);
    Press("获得 Tower");
    Step(3);
    SetDownAt({1, 1});
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(ConsoleWindow, WhateverItListsCanBeGivenAndSaved) {
    StartOnOpenBoard(*this);
    State().options.EnsureDataInitialized();
    // The braces copy both lists, so a refresh during the steps cannot take the ids away from
    // under the loop. A normal run tries every 25th entry, a long one each of them.
    for (const OptionList& list : {State().options.towers, State().options.genes})
        for (std::size_t i = 0; i < list.ids.size(); i += LongTests() ? 1 : 25) {
            SCOPED_TRACE(list.ids[i]);
            TrySpawnItemForPickup(list.ids[i], "Unit");
            const auto items = StorageBoxController::Instance()->Items();
            // Exactly one item is expected, which relies on the previous one having been destroyed
            // at the end of its pass.
            ASSERT_THAT(items, ElementsAre(Property(&StorageBoxItem::ID, list.ids[i])));
            ASSERT_TRUE(SaveManager::Instance()->SaveLevel());
            World().Destroy(items[0]->Object());
            // Lets the destruction take effect before the next item is asked for.
            Step();
        }
}

TEST_F(ConsoleWindow, ADummyFollowsThePointerAndItsPlaceIsNotInherited) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    CeaseFire(*this);
    Post("spawner.refreshAll");
    // index2 picks the third dummy slot, the one that is locked from the start. The list of
    // enemies must be filled before the position is looked up.
    Post("enemy.dummyType", {.index = State().options.enemies.PositionOf("BombSheep"), .index2 = 2});
    PressKey(key::kMouse4);
    const Vector3 place{-4, 2, 0};
    Click(Aim::InWorld(place));
    // The pointer moves away after the click. A dummy that had not been let go would follow it to
    // x = 3 instead of staying at -4.
    MoveTo(Aim::InWorld({3, 0, 0}));
    Run(1);
    EnemyBase* sheep = State().dummies[2].enemy.Get();
    ASSERT_TRUE(sheep);
    EXPECT_LT(Distance(sheep->Transform().Position().XY(), place.XY()), 0.05f);
    EXPECT_TRUE(sheep->SheepRuntime()->BombSheepRegistry()->IsArmed(sheep->Object().InstanceId(),
                                                                    sheep->CombatEntity()));

    // The pool hands the same object to the next of its kind.
    sheep->Dead();
    Run(2);
    // The rest only means something if the pool really returns the same object, hence the
    // comparison of addresses.
    ASSERT_EQ(&PutEnemy(*this, "BombSheep", {5, 0}), sheep);
    Step(2);
    // The new enemy was put at x = 5. If the slot still took it for its dummy, it would be drawn
    // back to -4.
    EXPECT_GT(sheep->Transform().Position().x, 4);
    EXPECT_FALSE(IsDummyAlive(State(), 2));
}

TEST_F(ConsoleWindow, HiddenCanvasesComeBackAsTheyWere) {
    StartAtFirstShop(*this);
    Canvas& off = World().Create("Off").Add<Canvas>();
    // Switched off before the console hides anything, so it has to stay off when the others
    // return.
    off.SetEnabled(false);
    Post("game.hideUi", {.enabled = true});
    Canvas& late = World().Create("Late").Add<Canvas>();
    // The second canvas came after the hiding, so time must pass until the console looks for
    // canvases again.
    Run(0.3);
    EXPECT_FALSE(late.IsEnabled());
    // Disabling the console has to undo the hiding, since nobody could do it by hand afterwards.
    Console().SetEnabled(false);
    EXPECT_TRUE(late.IsEnabled() && !off.IsEnabled());
}

TEST_F(ConsoleWindow, EveryTabIsDrawn) {
    StartAtFirstShop(*this);
    // Gives the inspector a unit to show; it is switched on below for the tower tab alone.
    State().highlightedItem = PutTower(*this, "T_Pistol", {7, 4}).Object();
    Post("game.showPerf", {.enabled = true});
    for (int tab = 0; tab < kTabCount; ++tab) {
        OpenTab(tab);
        State().itemInspector = tab == Tower;
        Step(2);
        WindowState& window = WindowOf(kMainWindowTitle);
        for (int page = 0;; ++page) {
            // Pages are 580 pixels apart and the last one is cut to the end: with a maximum of
            // 1000 the offsets are 0, 580 and 1000, and then the loop stops.
            window.ScrollOffset.y = std::min(static_cast<float>(page) * 580, window.MaxScrollY());
            Step();
            EXPECT_GT(VeskContext::Current().TextRenderer.TextMesh().size(), 400u);
            if (page == 0 || LongTests()) SavePicture(Format("console_tab{0}_{1}", tab, page));
            if (window.ScrollOffset.y >= window.MaxScrollY()) break;
        }
        // The tabs share one window, so the next one would otherwise begin scrolled down.
        window.ScrollOffset.y = 0;
    }
    State().showMenu = false;
    StartFight(*this);
    for (const char* label : {"enemy.espHp", "enemy.espAtk", "enemy.espSpeed", "enemy.espRange",
                              "tower.espBoth", "enemy.invincible"})
        Post(label, {.enabled = true});
    // Gives enemies time to arrive, so that there are units to label; invincibility keeps them on
    // the field for the picture.
    Run(9);
    SavePicture("console_labels");
}

// ---- the older tools

TEST_F(ConsoleWindow, TheOlderOneOpensAtThePointerAndWorks) {
    DeveloperTools::Ask(DeveloperTools{.usesOlderWindow = true, .web = {}, .keepsJournal = {}});
    StartOnOpenBoard(*this);
    EXPECT_FALSE(World().FindFirst<DbgHelperVesk>());
    ConsoleState& state = Find<DbgHelperWindow>().State();
    MoveTo(At(30, 20));
    PressKey(key::kMouse4);
    // The window's top left corner is where the pointer was.
    EXPECT_EQ(WindowOf(DbgHelperWindow::kTitle).Rect, Rect(30, 20, 560, 680));
    const int coins = CoinManager::Instance()->Coin();
    Press("金币+100");
    EXPECT_GT(CoinManager::Instance()->Coin(), coins);
    SavePicture("older_window_game");

    Press("Enemy");
    Press("Dummy Enemy");
    Press("给Dummy添加标签");
    Press("设置血量");
    // The 100 is the text that stands in the health field from the start. The single element also
    // shows that the buttons made just one dummy.
    EXPECT_THAT(EnemiesOnField(), ElementsAre(Property(&EnemyBase::MaximumHealth, 100)));
    Press("Kill Dummy");
    EXPECT_THAT(EnemiesOnField(), IsEmpty());

    Press("Spawner");
    Press("获得信物");
    EXPECT_TRUE(SkillManager::Instance()->HasSkillById(state.options.tokens.SelectedId()));
    state.options.towers.index = state.options.towers.PositionOf("T_Pistol");
    Press("获得Tower");
    ASSERT_TRUE(RunUntil([] { return Held() == "T_Pistol"; }, 1));
    // The clicks go to one cell with a pause before each, so that the tower leaves the hand and
    // gets picked out for the inspector.
    for (int click = 0; click < 3; ++click) {
        MoveTo(AimAtCell({9, 1}));
        Run(0.5);
        Click(AimAtCell({9, 1}));
    }
    TowerBase* tower = GetInspectedTower(state);
    ASSERT_TRUE(tower);
    Press("Tower");
    Press("显示枪械面板");
    Press("范围");
    Press("修改");
    // The value field still holds "0" and the kind of bonus is still the first, the base value, so
    // the change writes 0 to the base range.
    EXPECT_EQ(tower->ReadAttributeInput(EUnitProperty::AttackRange, EPropertyBonusType::BaseValue), 0);
    Press("Spawner");
    SavePicture("older_window_spawner");

    state.timeScale = 3;
    ChangeScene(*this, TransitionManager::Instance()->campIndex);
    EXPECT_EQ(state.timeScale, World().Clock().TimeScale());
}

TEST_F(ConsoleWindow, HitsAreLoggedAndCollidersOutlined) {
    DeveloperTools::Ask(
        DeveloperTools{.logsRaycasts = true, .outlinesColliders = true, .web = {}, .keepsJournal = {}});
    StartInCamp(*this);
    EXPECT_GT(Find<DebugBox>().CollectOutlines().size(), 5u);
    EXPECT_GT(VeskContext::Current().DrawListBackground.Mesh().size(), 80u);
    SavePicture("console_colliders");

    StartAtFirstShop(*this);
    // Returns the first message of the debugger logged while the trigger runs, or an empty text,
    // which fails the matchers below.
    const auto dumpOf = [&](FunctionRef<void()> trigger) {
        const LogCapture log;
        trigger();
        for (const LogEntry& entry : log.Entries())
            if (entry.message.starts_with("[EventSystemRaycastDebugger]")) return entry.message;
        return std::string();
    };
    // Index 0 is the first hit in the list, so the button has to come before whatever lies behind
    // it.
    EXPECT_THAT(dumpOf([&] { Click(Find("Reroll")); }),
                AllOf(HasSubstr("Trigger: MouseDown"), ContainsRegex("\\[0\\] .*Reroll"),
                      HasSubstr("sortingOrder=")));
    // With a limit of zero the report is still written, but it holds only the note on omitted hits
    // and no entries.
    Find<EventSystemRaycastDebugger>().maxResultCount = 0;
    EXPECT_THAT(dumpOf([&] { PressKey(key::kF1 + 8); }),
                AllOf(HasSubstr("Trigger: Manual"), HasSubstr("条已省略"), Not(HasSubstr("[0]"))));
}

}  // namespace
}  // namespace game

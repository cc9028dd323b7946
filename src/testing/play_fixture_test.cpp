/*
 * Checks the test harness itself more than the game: pointer input, the ending of fights,
 * pictures, unlocks, seeded ids and the search for leaks. Some cases stand on the fixture, while
 * those about seeds build drivers of their own, so that several games can begin and end within one
 * test. The last one expects the fixture to fail, and passes only when it does.
 */
#include "testing/play_fixture.h"

#include "combat/unit_state/state/unit_state.h"
#include "combat/unit_state/values/unit_id.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "save/save_manager.h"
#include "skills/loot/skill_spawn_kit.h"
#include "skills/skill_event_manager.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"

#include <gtest/gtest-spi.h>

#include <set>

namespace game {
namespace {

class PlayedGame : public PlayFixture {};

TEST_F(PlayedGame, ClickAndTapReachAButtonThroughThePointer) {
    Start({.scene = "Gallery"});
    Run(0.5);
    Button& button = *World().FindFirst<Button>();
    int clicks = 0;
    button.clicked.listeners.Add(&button, [&] { ++clicks; });
    Click(button);
    EXPECT_EQ(clicks, 1);
    Tap(button);
    EXPECT_EQ(clicks, 2);
}

// Even right after its beginning. Else what acts at a wave's end would never act in a test.
TEST_F(PlayedGame, AWonFightEndsItsWave) {
    // Each way of winning gets a run of its own and a count from zero, so a wave end that one of
    // them misses can't be made up for by the other.
    for (const auto win : {&WinFight, &SkipToLoot}) {
        StartAtFirstShop(*this);
        int ends = 0;
        const Subscription counting = SkillEventManager::OnSkillTriggered.Subscribe(
            [&](ESkillTriggerType trigger) { ends += trigger == ESkillTriggerType::OnWaveEnd; });
        StartFight(*this);
        win(*this);
        EXPECT_EQ(ends, 1);
        EXPECT_TRUE(EnemiesOnField().empty());
    }
}

TEST_F(PlayedGame, PictureHasTheAskedSizeAndShowsSomething) {
    Start({.scene = "Gallery", .width = 1024, .height = 768});
    const Bitmap picture = Picture();
    ASSERT_EQ(picture.width, 1024);
    ASSERT_EQ(picture.height, 768);
    int changes = 0;
    // Walks along the row at half the height, 384 of 768, and counts neighbours that differ. A
    // picture of one colour gives 0.
    for (int x = 1; x < picture.width; ++x) changes += picture.At(x, 384) != picture.At(x - 1, 384);
    EXPECT_GT(changes, 10);
}

// One that holds fewer leaves the second chest empty.
TEST_F(PlayedGame, AFamilysFirstTokenChestHoldsTwoWithoutConnectors) {
    const RunChoice choice{.mode = EGameMode::NoConnector};
    StartInCamp(*this, {}, [&] {
        // The order matters: UnlockForChoice replaces the unlocked tokens, so called second it
        // would throw away those that UnlockFamily adds.
        UnlockForChoice(choice, false);
        UnlockFamily(EItemTag::Connect, choice);
    });
    SetOut(*this, choice);
    EXPECT_EQ(SkillSpawnKit::GenerateDeterministicToken(2, nullptr).size(), 2u);
}

TEST(GameDriver, UnitIdsFollowTheSeed) {
    // The driver is gone when the lambda returns, so each id is the first of a fresh game and not
    // the next of a running sequence.
    const auto firstId = [](std::uint32_t seed) {
        GameDriver driver;
        driver.Start({.scene = "Gallery", .seed = seed});
        return UnitId::Create();
    };
    EXPECT_EQ(firstId(7), firstId(7));
    EXPECT_NE(firstId(7), firstId(8));
}

// Each time in a new process, as far as the driver knows.
TEST(GameDriver, ARunContinuedWithItsOwnSeedGetsNoIdThatItsSaveHolds) {
    // Gathers the ids of all three passes, and insert tells of a repeat. Row 0 begins the run;
    // rows 1 and 2 continue its save with the same seed, where a sequence that merely began again
    // would give the first ids once more.
    std::set<std::string> saved;
    for (int row = 0; row < 3; ++row) {
        GameDriver driver;
        if (row == 0) {
            StartOnOpenBoard(driver, {.seed = 7});
        } else {
            driver.Start({.scene = "MainMenu", .seed = 7});
            SaveManager::Instance()->ContinueGame();
            WaitForOpenShop(driver);
        }
        for (int column = 0; column < 4; ++column) {
            // Columns 0 to 3 become cells 0, 2, 4 and 6, so that no two pistols want the same
            // tile.
            const GridUnit& unit = PutUnit(driver, "T_Pistol", {column * 2, row});
            EXPECT_TRUE(saved.insert(unit.Get<TowerBase>().BoundUnitState()->Id().ToString()).second);
        }
        driver.Run(0.5);
        EXPECT_TRUE(SaveManager::Instance()->SaveLevel() && SaveManager::Instance()->SaveAutoSave());
    }
}

TEST(GameDriver, FixtureFindsAListenerThatOutlivesTheGame) {
    struct Leaking : PlayFixture {
        void TestBody() override {}
    };
    // Static, so that it is still there when the fixture in the block below is destroyed.
    static Event<> outlives;
    EXPECT_NONFATAL_FAILURE(
        {
            const Leaking fixture;
            outlives.Add(+[] {});
        },
        "Still alive");
    // A static lasts as long as the process, so the listener would otherwise stay for the tests
    // that follow.
    outlives.Clear();
}

}  // namespace
}  // namespace game

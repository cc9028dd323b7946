// Runs that are quit and continued in a new start of the game.

#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "engine/base/log.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"
#include "save/saved_units.h"
#include "skills/skill_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"

#include <regex>

namespace game {
namespace {

class Checkpoint : public PlayFixture {
protected:
    static SaveManager& Saves() { return *Ref(SaveManager::TryGetExisting()); }
    static LevelManager& Level() { return *Ref(LevelManager::TryGetExisting()); }

    // A turned gun beside a gene, a hurt wall, a gun in the tray, and a skill.
    void Build() {
        StartOnOpenBoard(*this);
        PutUnit(*this, "T_AK47", {1, 1}, 1);
        PutUnit(*this, "P_Spring", {0, 1});
        DamageInfo hit;
        hit.damage = 3;
        PutUnit(*this, "T_SapphireWall", {9, 5}).Get<TowerBase>().TakeDamage(hit);
        StorageBoxController::Instance()->StoreNew("T_Pistol");
        GrantSkill(*this, "S_Dumbbell");
        CoinManager::Instance()->SetCoin(37);
        Run(1);
    }

    // What a fresh capture would write, entry by entry, without those that count captures and seconds.
    static std::map<std::string, std::string> Capture() {
        EXPECT_TRUE(Saves().SaveLevel());
        const SaveFileWrapper file =
            SaveFormat::ParseFileEnvelope(SaveFormat::SerializeFileFields(Saves().CurrentRun()->ToFields()));
        std::map<std::string, std::string> entries;
        // A unit counts its restoring as a change, and a chest slides anew.
        const std::regex moving(R"("Revision":\d+|"Position":\{[^}]*\})");
        for (const auto& entry : *file.entries)
            entries[entry->key] = std::regex_replace(entry->value.value_or(""), moving, "");
        entries.erase("CheckpointRevision");
        entries.erase("GameTime");
        return entries;
    }

    void QuitAndContinue() {
        // Another seed, so that nothing comes back by luck.
        Start({.scene = "MainMenu", .seed = 99});
        ASSERT_TRUE(Saves().CheckCanContinue());
        Saves().ContinueGame();
        ASSERT_TRUE(RunUntil([] { return !Saves().IsReloadingScene(); }));
        Run(3);
    }

    void ExpectTheSameAfterContinuing() {
        const LevelState state = Level().State();
        const auto before = Capture();
        ASSERT_TRUE(Saves().SaveAutoSave());
        ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
        ASSERT_EQ(Level().State(), state);
        auto after = Capture();
        for (const auto& [key, value] : before) EXPECT_EQ(after[key], value) << key;
        EXPECT_EQ(DescribeBoardFaults(), "");
    }

    void WinTheFight() {
        Level().SwitchState(LevelState::Combat);
        Run(1);
        Level().CombatWaveClear();
        ASSERT_TRUE(RunUntil([] { return Level().State() == LevelState::Loot; }));
        Run(3);
    }
};

TEST_F(Checkpoint, TheShopComesBackAsItWas) {
    Build();
    const auto attackSpeed = [] {
        return UnitOnCell({1, 1})->Get<TowerBase>().ReadPropertyValue(EUnitProperty::AttackSpeed);
    };
    const auto linked = attackSpeed();
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    EXPECT_EQ(CoinManager::Instance()->Coin(), 37) << "The round's coins are paid only once.";
    EXPECT_EQ(attackSpeed(), linked);
    const TowerBase& wall = UnitOnCell({9, 5})->Get<TowerBase>();
    EXPECT_LT(wall.Hp(), wall.MaxHp());
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
}

TEST_F(Checkpoint, ChestsAndChunksCanStillBeOpenedAfterContinuing) {
    StartAtFirstShop(*this);
    ASSERT_NO_FATAL_FAILURE(WinTheFight());
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    TakeAllLoot(*this);
    ASSERT_TRUE(RunUntil([] { return Level().State() == LevelState::OpenChunk; }));
    Run(2);
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    EXPECT_GE(SkillManager::Instance()->GetSkillIdAndLevel().size(), 1u);
}

TEST_F(Checkpoint, AFightThatIsQuitBeginsAgainFromItsShop) {
    Build();
    ASSERT_TRUE(Saves().SaveLevel());
    Level().SwitchState(LevelState::Combat);
    Run(2);
    ASSERT_EQ(Level().State(), LevelState::Combat);
    CoinManager::Instance()->SetCoin(90);
    EXPECT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());

    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    EXPECT_EQ(Level().State(), LevelState::Shop);
    EXPECT_EQ(CoinManager::Instance()->Coin(), 37);
    EXPECT_NE(UnitOnCell({1, 1}), nullptr);
}

TEST_F(Checkpoint, ABrokenCheckpointIsRefusedBeforeTheRunningGameIsTouched) {
    Build();
    ASSERT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());
    const RunCheckpointData good = *Saves().CurrentRun();
    const std::string file = ReadTextFile(SaveFilePolicy::GetPath("autosave"));

    using Towers = std::vector<TowerSaveData>;
    const std::pair<const char*, void (*)(Towers&)> kBreaks[] = {
        {"overlap", [](Towers& towers) { towers[1].gridPos = towers[0].gridPos; }},
        {"one identity twice",
         [](Towers& towers) { towers[1].persistentSnapshot.UnitId = towers[0].persistentSnapshot.UnitId; }},
        {"another's state",
         [](Towers& towers) { std::swap(towers[0].persistentSnapshot, towers[1].persistentSnapshot); }},
    };
    for (const auto& [name, damage] : kBreaks) {
        SCOPED_TRACE(name);
        Towers towers = *good.Towers();
        damage(towers);
        RunCheckpointData broken = good;
        broken.SetTowers(std::move(towers));
        Saves().SetCurrentRun(std::move(broken));
        LogCapture log;
        EXPECT_FALSE(Saves().LoadLevel());
        EXPECT_FALSE(Saves().IsGameplayRestoreBlocked());
        EXPECT_EQ(ReadTextFile(SaveFilePolicy::GetPath("autosave")), file);
    }
}

}  // namespace
}  // namespace game

#include "meta/enemy_handbook_progress.h"

#include "catalog/records/enemy_data.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/persistent_directory.h"
#include "field/enemies/enemy_base.h"
#include "run/loop/transition_manager.h"
#include "save/format/save_file_store.h"
#include "save/save_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"

namespace game {
namespace {

using Discoveries = EnemyHandbookProgress;

class HandbookProgress : public PlayFixture {
protected:
    static const EnemyDataSO* Archer() { return Load<EnemyDataSO>("SO/Enemys/E_3_Archer").Get(); }
    static FilePath LegacyFile() { return PersistentDirectory() / Discoveries::LegacySaveFileName; }
};

TEST_F(HandbookProgress, AKillInAFightCountsAndOutlastsTheGame) {
    StartAtFirstShop(*this);
    StartEmptyFight(*this);
    HitEnemy(PutEnemy(*this, "Archer", {4, 4}), 100000);
    Step(2);
    Start();
    EXPECT_EQ(Discoveries::GetKillCount(Archer()), 1);
}

TEST_F(HandbookProgress, NoKillWaitsForTheDiskBeforeTheFightIsOver) {
    StartAtFirstShop(*this);
    StartEmptyFight(*this);
    int writes = 0;
    const Subscription counting = SaveFileStore::Written.Subscribe(
        [&](const FilePath& path) { writes += path.filename() == "mainsave.json"; });
    for (const float column : {3, 4, 5}) HitEnemy(PutEnemy(*this, "Archer", {column, 4}), 100000);
    Run(1);
    EXPECT_EQ(writes, 0);
    WinFight(*this);
    EXPECT_EQ(writes, 1);
    const auto saved = SaveManager::Instance()->TryReadMainSaveSnapshot();
    EXPECT_EQ(saved->EnemyHandbook()->enemies.at(0).killCount, 3);
}

TEST_F(HandbookProgress, WhatAFullDiskHasRefusedIsSavedWhenTheGameIsClosedAtTheTitle) {
    StartAtFirstShop(*this);
    StartEmptyFight(*this);
    HitEnemy(PutEnemy(*this, "Archer", {4, 4}), 100000);
    Step(2);
    LogCapture log;
    WithRoomFor(100, [&] { ChangeScene(*this, TransitionManager::Instance()->menuIndex); });
    Start();
    EXPECT_EQ(Discoveries::GetKillCount(Archer()), 1);
}

TEST_F(HandbookProgress, AnOldFileIsMergedAndThenDeleted) {
    Start();
    for (int kill = 0; kill < 4; ++kill) Discoveries::RecordKill(Archer());
    Quit();
    WriteFileAtomically(LegacyFile(), R"({"enemies": [{"enemyId": "Archer", "killCount": 7}]})");
    Start();
    EXPECT_EQ(Discoveries::GetKillCount(Archer()), 7);
    EXPECT_FALSE(FileExists(LegacyFile()));
    Start();
    EXPECT_EQ(Discoveries::GetKillCount(Archer()), 7);
}

TEST_F(HandbookProgress, AnUnreadableOldFileIsKept) {
    WriteFileAtomically(LegacyFile(), "{ half a record");
    Start();
    Discoveries::RecordKill(Archer());
    EXPECT_EQ(Discoveries::GetKillCount(Archer()), 1);
    EXPECT_EQ(ReadTextFile(LegacyFile()), "{ half a record");
}

TEST_F(HandbookProgress, WhatIsRecordedBeforeTheSaveIsThereWipesNothing) {
    Start();
    for (int kill = 0; kill < 4; ++kill) Discoveries::RecordKill(Archer());
    Quit();
    ResetStatics();
    Discoveries::RecordEnemyTagEncounter("Early");
    Start();
    Discoveries::RecordEnemyTagEncounter("Late");
    Start();
    EXPECT_EQ(Discoveries::GetKillCount(Archer()), 4);
    EXPECT_TRUE(Discoveries::IsEnemyTagUnlocked("Early") && Discoveries::IsEnemyTagUnlocked("Late"));
}

}  // namespace
}  // namespace game

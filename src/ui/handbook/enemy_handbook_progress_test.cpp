#include "ui/handbook/enemy_handbook_progress.h"

#include "catalog/records/enemy_data.h"
#include "engine/content/assets.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/persistent_directory.h"
#include "field/enemies/enemy_base.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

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

// The permanent progress, through the real files of a game that stands at its title.

#include "camp/rescue/in_run_event_states.h"
#include "engine/base/json.h"
#include "engine/base/log.h"
#include "meta/enemy_handbook_progress.h"
#include "save/achievement_save_manager.h"
#include "save/format/save_fields.h"
#include "save/format/save_file_store.h"
#include "save/save_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_profile.h"

#include <gmock/gmock.h>

#include <fstream>

namespace game {
namespace {

using Field = MainProgressField;
using ::testing::IsSupersetOf;
using ::testing::UnorderedElementsAre;

// Checks that permanent progress and achievements survive restarts, and what becomes of their
// files when they are damaged, deleted, or marked as a newer build's. The constructor starts the
// game at its title and prepares a profile. From there a test changes progress through the
// managers, quits before it touches a file, and restarts to see what is read back. Backups are
// made where a test asks for them, and a LogCapture is set up before the restarts that meet a bad
// file.
class Profile : public PlayFixture {
protected:
    // A constructor can't use ASSERT, which returns from its function, so a failure here is only
    // recorded and the test goes on.
    Profile() {
        Restart();
        EXPECT_TRUE(Saves().TryPrepareNewGame());
    }
    void Restart() { Start({.scene = "MainMenu"}); }
    static SaveManager& Saves() { return *Ref(SaveManager::TryGetExisting()); }
    // Needs a readable save, as the snapshot is dereferenced unchecked. A test with a lost save
    // calls this only after a fresh profile exists.
    static MainProgressData Stored() { return *Saves().TryReadMainSaveSnapshot(); }
    static FilePath MainSave() { return SaveFilePolicy::GetPath("mainsave"); }
    // Opening the stream empties the file first, so all that remains is the beginning of a JSON
    // text.
    static void Damage(const FilePath& path) { std::ofstream(path) << R"({"header":{"forma)"; }
    static void SetBalance(std::int32_t crystals) {
        MainProgressData patch;
        patch.SetCurrencyBalance(crystals);
        ASSERT_TRUE(Saves().SaveMainProgressFrom(patch, {Field::CurrencyBalance}));
    }
};

TEST_F(Profile, AStaleCopyTakesNoProgressAwayUnlessItReplaces) {
    MainProgressData newer, stale;
    newer.Inputs.SetUnlockedItems({"T_AK47"});
    newer.SetHighestClearedEndlessWave(20);
    newer.SetForestCleared(true);
    stale.Inputs.SetUnlockedItems({"T_Gatling"});
    stale.SetHighestClearedEndlessWave(3);
    stale.SetForestCleared(false);
    stale.SetCurrencyBalance(999);
    // The balance is left out on purpose: the stale copy sets it to 999, and that must not reach
    // the file.
    const SaveManager::Fields fields{Field::UnlockedItems, Field::HighestClearedEndlessWave,
                                     Field::ForestCleared};
    ASSERT_TRUE(Saves().SaveMainProgressFrom(newer, fields));
    // Saving merges: the lists are united, the higher wave of 20 and 3 stays, and a flag once true
    // isn't cleared.
    ASSERT_TRUE(Saves().SaveMainProgressFrom(stale, fields));

    Restart();
    EXPECT_THAT(*Stored().Inputs.UnlockedItems(), UnorderedElementsAre("T_AK47", "T_Gatling"));
    EXPECT_EQ(Stored().HighestClearedEndlessWave(), 20);
    EXPECT_TRUE(Stored().ForestCleared());
    EXPECT_EQ(Stored().CurrencyBalance(), 0) << "It wasn't among the named fields.";

    ASSERT_TRUE(Saves().LoadMainProgress());
    Saves().MainProgress().Inputs.SetUnlockedItems({"T_AK47"});
    // Replacing takes the manager's own copy as it is, so "T_Gatling" disappears, which no merge
    // could do.
    ASSERT_TRUE(Saves().ReplaceMainProgress({Field::UnlockedItems}));
    EXPECT_THAT(*Stored().Inputs.UnlockedItems(), UnorderedElementsAre("T_AK47"));
}

TEST_F(Profile, EveryFieldIsKnownToTheFilesByItsKeyAndType) {
// Expands to three checks for each entry of the list, so a new field is covered without a change
// here. The pointer is removed from the type because the files know a field by the type of its
// value.
#define PROFILE_FIELD(Name, Type, key, ...)                                                  \
    EXPECT_EQ(TryGetSaveFieldType(key), &ValueTypeOf<std::remove_pointer_t<Type>>()) << key; \
    EXPECT_EQ(ProgressFieldKey(Field::Name), key);                                           \
    EXPECT_TRUE(IsInKeySet(key, MainProgressKeys)) << key;
#include "save/format/profile_fields.inl"
    const LogCapture log;
    // A key that isn't registered must be reported, or its value would vanish unnoticed.
    RunCheckpointData().Apply("Forgotten", SaveValue(true));
    EXPECT_TRUE(log.Has(LogType::Error, "The save key 'Forgotten' isn't registered, so its value is lost."));
}

TEST_F(Profile, ARunsCrystalsAreCreditedOnce) {
    SetBalance(5);
    Saves().GenerateNewSingleRunRandomSeed();
    EXPECT_FALSE(Saves().SaveMainProgress({Field::CurrencyBalance}));
    // The victory, the same again after a crash, and the end of the endless play that followed.
    for (const auto& [total, balance] : {std::pair{30, 35}, {30, 35}, {10, 35}, {42, 47}}) {
        ASSERT_TRUE(Saves().TrySettleRunCurrency(total, false));
        EXPECT_EQ(Stored().CurrencyBalance(), balance) << total;
    }
    // A new seed begins another run with nothing credited yet, so its 3 count in full: 47 + 3 =
    // 50.
    Saves().GenerateNewSingleRunRandomSeed();
    ASSERT_TRUE(Saves().TrySettleRunCurrency(3, false));
    EXPECT_EQ(Stored().CurrencyBalance(), 50);
}

// Or a run that ends could not be paid for, and no other begin.
TEST_F(Profile, AFullPurseTakesNoMoreAndStopsNobody) {
    constexpr std::int32_t kLargest = std::numeric_limits<std::int32_t>::max();
    // Leaves room for 3 crystals. Of the 50 offered the rest is dropped, and the settlement still
    // succeeds instead of overflowing.
    SetBalance(kLargest - 3);
    Saves().GenerateNewSingleRunRandomSeed();
    ASSERT_TRUE(Saves().TrySettleRunCurrency(50, false));
    EXPECT_EQ(Stored().CurrencyBalance(), kLargest);
}

TEST_F(Profile, ADamagedSaveGivesWayToItsNewestGoodBackup) {
    // Makes two backups, the older with 7 and the newer with 8.
    for (const int crystals : {7, 8}) {
        SetBalance(crystals);
        SaveManager::BackupMainSaveBeforeRun();
    }
    Quit();
    Damage(MainSave());
    // The newest backup comes first in the list. With it and the save damaged, the 7 of the older
    // one is the best that is left.
    Damage(SaveFileStore::ListBackups(MainSave()).front());

    LogCapture log;
    Restart();
    EXPECT_FALSE(Saves().IsMainSaveLost());
    EXPECT_EQ(Stored().CurrencyBalance(), 7);
    EXPECT_EQ(ReadTextFile(MainSave().string() + ".damaged1"), R"({"header":{"forma)");
    EXPECT_NE(TryFind("SaveTroubleNotice/Message"), nullptr);
}

// A new profile would be short enough for what is left of the disk, and would take the backups along.
TEST_F(Profile, ADamagedOrVanishedSaveWaitsUntilTheDiskHasRoomForItsBackup) {
    for (const bool isDamaged : {true, false}) {
        SetBalance(7);
        // Adds to the save, so that a new profile would fit into the room given below while this
        // save doesn't.
        ASSERT_TRUE(Saves().SetTeleportUnlocksForDebug(1, 1));
        SaveManager::BackupMainSaveBeforeRun();
        Quit();
        const std::size_t length = ReadTextFile(MainSave()).size();
        isDamaged ? Damage(MainSave()) : DeleteFile(MainSave());
        LogCapture log;
        // One byte less than the save needs, so its backup can't be put back. Until it can, the
        // game must write nothing and move nothing aside.
        WithRoomFor(length - 1, [&] {
            Restart();
            EXPECT_FALSE(Saves().IsMainSaveLost());
            EXPECT_EQ(Saves().FindFileOutOfReach(), "mainsave");
            EXPECT_FALSE(Saves().TryPrepareNewGame());
            EXPECT_FALSE(Saves().TrySetTutorialCompleted(true));
            EXPECT_TRUE(ListFiles(MainSave().parent_path(), "*.damaged*").empty());
        });
        // There is room again, and the same running game recovers the save without a restart.
        EXPECT_TRUE(Saves().TryPrepareNewGame());
        EXPECT_EQ(Stored().CurrencyBalance(), 7);
        // The next pass expects no file set aside while the disk is full, so those of this pass
        // must go.
        for (const FileInfo& aside : ListFiles(MainSave().parent_path(), "*.damaged*"))
            DeleteFile(MainSave().parent_path() / aside.name);
    }
}

// A cloud folder or a virus scanner may take one file and leave the others.
TEST_F(Profile, ASaveThatHasVanishedComesBackFromItsBackup) {
    // The id tells the restored profile from a new one, which the balance alone would not prove.
    const std::string profile = Stored().ProfileId;
    for (const bool isFolderThere : {false, true}) {
        SetBalance(7);
        SaveManager::BackupMainSaveBeforeRun();
        Quit();
        DeleteFile(MainSave());
        // Puts a folder where the save should be. It can't be read or written as a file, and has
        // to be moved aside with its content before the backup takes its place.
        if (isFolderThere) CreateFolder(MainSave() / "in the way");
        LogCapture log;
        Restart();
        EXPECT_NE(TryFind("SaveTroubleNotice/Message"), nullptr);
        EXPECT_TRUE(Saves().TryPrepareNewGame());
        EXPECT_EQ(Stored().ProfileId, profile);
        EXPECT_EQ(Stored().CurrencyBalance(), 7);
        EXPECT_EQ(FolderExists(MainSave().string() + ".damaged1/in the way"), isFolderThere);
    }
}

TEST_F(Profile, ALostSaveIsOnlyReplacedOnRequestAndKeptAsideWithItsBackup) {
    SaveManager::BackupMainSaveBeforeRun();
    Quit();
    // With all backups damaged too, there is nothing to recover from, and the save counts as lost.
    for (const FilePath& backup : SaveFileStore::ListBackups(MainSave())) Damage(backup);
    Damage(MainSave());
    const std::string damaged = ReadTextFile(MainSave());

    LogCapture log;
    Restart();
    EXPECT_TRUE(Saves().IsMainSaveLost());
    EXPECT_FALSE(Saves().TryPrepareNewGame());
    EXPECT_FALSE(Saves().TrySetTutorialCompleted(true));
    // The refused calls must not have touched the file, as the player hasn't agreed to a new
    // profile yet.
    EXPECT_EQ(ReadTextFile(MainSave()), damaged);

    ASSERT_TRUE(Saves().TryCreateFreshProfile());
    EXPECT_THAT(*Stored().Inputs.UnlockedWeapons(), IsSupersetOf({"Gun"}));
    int keptAside = 0;
    for (const auto& file : std::filesystem::directory_iterator(MainSave().parent_path()))
        keptAside += file.is_regular_file() && ReadTextFile(file.path()) == damaged;
    // The save and its one backup were given the same damaged text, so two files with it must
    // remain.
    EXPECT_EQ(keptAside, 2);
}

TEST_F(Profile, LifetimeCountersStopAtTheLargestNumberAndOutliveTheProcess) {
    constexpr std::int32_t kLargest = std::numeric_limits<std::int32_t>::max();
    AchievementSaveManager::AddWallAbsorbDamage(kLargest - 1);
    // The sum would pass the largest number by 4 and overflow, so the counter stops there.
    AchievementSaveManager::AddWallAbsorbDamage(5);
    // Marked twice, but listed once.
    for (int times = 0; times < 2; ++times)
        AchievementSaveManager::MarkAchievementCompleted("WallAbsorb5000");
    Restart();
    EXPECT_EQ(AchievementSaveManager::GetWallAbsorbDamage(), kLargest);
    EXPECT_THAT(AchievementSaveManager::GetCompletedAchievements(), UnorderedElementsAre("WallAbsorb5000"));
}

TEST_F(Profile, ADamagedFileOfAchievementsIsKeptAsideAndLaterOnesAreSaved) {
    const FilePath path = AchievementSaveManager::GetSavePath();
    // An empty file, a text cut off, a list instead of an object, and an object without a header.
    for (const std::string text : {"", R"({"header":{"forma)", "[]", "{}"}) {
        Quit();
        WriteFile(path, text);
        LogCapture log;
        Restart();
        AchievementSaveManager::MarkAchievementCompleted("Kill5000Enemies");
        EXPECT_NE(TryFind("SaveTroubleNotice/Message"), nullptr);
        // The second restart shows that the mark reached the disk and wasn't just held in memory.
        Restart();
        EXPECT_TRUE(AchievementSaveManager::IsAchievementCompleted("Kill5000Enemies")) << text;
        EXPECT_EQ(ReadTextFile(path.string() + ".damaged1"), text);
        // Frees the number, so that the next text is again found under ".damaged1".
        DeleteFile(path.string() + ".damaged1");
    }
}

TEST_F(Profile, DamagedOrVanishedAchievementsComeBackFromTheirBackup) {
    const FilePath path = AchievementSaveManager::GetSavePath();
    AchievementSaveManager::AddKillCount(7);
    AchievementSaveManager::MarkAchievementCompleted("Kill5000Enemies");
    // Covers the achievements as well as the main save. Both passes below rely on this one backup.
    SaveManager::BackupMainSaveBeforeRun();
    for (const bool isDamaged : {true, false}) {
        Quit();
        if (isDamaged)
            WriteFile(path, R"({"header":{"forma)");
        else
            DeleteFile(path);
        LogCapture log;
        Restart();
        EXPECT_TRUE(AchievementSaveManager::IsAchievementCompleted("Kill5000Enemies")) << isDamaged;
        EXPECT_EQ(AchievementSaveManager::GetTotalKillCount(), 7) << isDamaged;
        EXPECT_NE(TryFind("SaveTroubleNotice/Message"), nullptr) << isDamaged;
    }
}

TEST_F(Profile, TheFilesOfANewerBuildAreNeverWrittenOver) {
    AchievementSaveManager::MarkAchievementCompleted("Kill5000Enemies");
    Quit();
    std::map<FilePath, std::string> files;
    for (const FilePath& path : {MainSave(), AchievementSaveManager::GetSavePath()}) {
        JsonValue file = ParseJson(ReadTextFile(path));
        file.Find("header")->Set("releaseVersion", 1'000'000);
        // Remembers the exact text written, to be compared byte for byte at the end.
        WriteFile(path, files[path] = WriteJson(file));
    }

    LogCapture log;
    Restart();
    EXPECT_FALSE(Saves().IsMainSaveLost());
    // A call is reached only if those before it answered false, so all three are tried when the
    // test passes.
    EXPECT_FALSE(Saves().TryPrepareNewGame() || Saves().TryCreateFreshProfile() ||
                 Saves().TrySetTutorialCompleted(true));
    AchievementSaveManager::MarkAchievementCompleted("Spend1000Gold");
    // Even a reset of the achievements must leave the newer build's file alone.
    AchievementSaveManager::Reset();
    // Closing comes before the comparison, so that anything written on the way out is noticed too.
    Quit();
    for (const auto& [path, text] : files) EXPECT_EQ(ReadTextFile(path), text);
}

}  // namespace
}  // namespace game

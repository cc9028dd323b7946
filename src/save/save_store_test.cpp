#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/base/test_mode.h"
#include "engine/base/testing/failures.h"
#include "engine/content/assets.h"
#include "engine/storage/persistent_directory.h"
#include "save/format/save_file_reading.h"
#include "save/format/save_file_store.h"
#include "save/format/save_profile.h"
#include "save/save_manager.h"
#include "testing/out_of_reach.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

namespace game {
namespace {

using Result = SaveReadResult;
const auto kNoWarning = [](const std::string& text) { ADD_FAILURE() << text; };

TEST(SaveProfile, MustBeSound) {
    struct Case {
        std::string tag;
        std::int32_t release, schema;
        std::string_view error;
    };
    constexpr std::string_view kTag = "存档发行标记只能包含英文字母、数字、下划线和连字符，且不能为空。",
                               kVersion = "ReleaseVersion 和 SchemaVersion 必须为正整数。";
    for (const Case& c : {Case{"Shop_Demo-2", 1, 1, ""},
                          {"", 1, 1, kTag},
                          {"../x", 1, 1, kTag},
                          {"龙", 1, 1, kTag},
                          {"a\n", 1, 1, kTag},
                          {"a", 0, 1, kVersion},
                          {"a", 1, -1, kVersion}}) {
        SaveProfile profile;
        profile.distributionTag = c.tag;
        profile.releaseVersion = c.release;
        profile.schemaVersion = c.schema;
        EXPECT_EQ(FailureOf([&] { profile.Validate(); }), c.error) << c.tag;
    }
}

TEST(SaveFilePolicy, EveryQuestionFailsWithoutAProfile) {
    const TemporaryDataFolder empty;
    SetContentFolders({empty.Path()});
    ForgetLoadedAssets();
    SaveFilePolicy::Reset();
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(FailureOf([] { SaveFilePolicy::GetPath("mainsave"); }), "缺少 SaveProfile 配置。");
    SetContentFolders({"content", "build/assets"});
    ForgetLoadedAssets();
    EXPECT_NE(SaveFilePolicy::DistributionTag(), "");
}

TEST(SaveFilePolicy, NamesStayInsideTheFolderOfSaves) {
    const TemporaryDataFolder data;
    EXPECT_EQ(SaveFilePolicy::GetPath("mainsave"),
              data.Path() / "Saves" / SaveFilePolicy::DistributionTag() / "mainsave.json");
    EXPECT_EQ(SaveFilePolicy::GetPath("achievement_data.json").filename(), "achievement_data.json");
    for (const char* name : {"", " ", "a/b", "/a", "a/", "../a"})
        EXPECT_EQ(FailureOf([&] { SaveFilePolicy::GetPath(name); }), "存档名不能包含目录。") << name;
}

TEST(SaveFilePolicy, JudgesHeaders) {
    const SaveHeader own = SaveHeader::Create("p");
    const std::int32_t schema = own.schemaVersion, release = own.releaseVersion;
    const std::string tag = own.distributionTag;
    struct Case {
        SaveHeader header;
        Result main, run;
    };
    for (const Case& c : {Case{own, Result::Success, Result::Success},
                          {{schema, release + 1, tag, "p"}, Result::FutureVersion, Result::FutureVersion},
                          {{schema + 1, 0, "", ""}, Result::FutureVersion, Result::FutureVersion},
                          {{schema, release, tag + "2", "p"}, Result::TagMismatch, Result::TagMismatch},
                          {{schema, release + 1, "Demo", "p"}, Result::TagMismatch, Result::TagMismatch},
                          {{0, release, tag, "p"}, Result::Corrupt, Result::Corrupt},
                          {{schema, 0, tag, "p"}, Result::Corrupt, Result::Corrupt},
                          {{schema, release, tag, " "}, Result::Corrupt, Result::Corrupt},
                          {{schema, release, " ", "p"}, Result::Corrupt, Result::Corrupt}}) {
        EXPECT_EQ(SaveFilePolicy::Check(&c.header, true), c.main) << c.header.distributionTag;
        EXPECT_EQ(SaveFilePolicy::Check(&c.header, false), c.run) << c.header.distributionTag;
    }
    EXPECT_EQ(SaveFilePolicy::Check(nullptr, true), Result::Corrupt);
}

// The game's own profile may have no older version yet: this one has.
TEST(SaveFilePolicy, AnOlderRunIsOnlySettled) {
    const TemporaryDataFolder content;
    WriteFile(content.Path() / "SaveProfile.json",
              R"({"class":"SaveProfile","distributionTag":"Standard","releaseVersion":4,"schemaVersion":7})");
    SetContentFolders({content.Path()});
    ForgetLoadedAssets();
    SaveFilePolicy::Reset();
    for (const SaveHeader& header : {SaveHeader{7, 3, "Standard", "p"}, {6, 4, "Standard", "p"}}) {
        EXPECT_EQ(SaveFilePolicy::Check(&header, true), Result::Success);
        EXPECT_EQ(SaveFilePolicy::Check(&header, false), Result::SettlementRequired);
    }
    SetContentFolders({"content", "build/assets"});
    ForgetLoadedAssets();
    SaveFilePolicy::Reset();
}

// ---- files

class SaveFiles : public testing::Test {
protected:
    std::vector<std::string> Names() const {
        std::vector<std::string> names;
        for (const FileInfo& file : ListFiles(path.parent_path())) names.push_back(file.name);
        return names;
    }
    void Write(std::string_view text) { SaveFileStore::Write(path, text, kNoWarning); }

    const TemporaryDataFolder data;
    const FilePath path = SaveFilePolicy::GetPath("mainsave");
};

TEST_F(SaveFiles, TheLastThreeRunsCanBeFetchedBack) {
    LogCapture log;
    SaveManager::BackupMainSaveBeforeRun();
    EXPECT_TRUE(log.Has(LogType::Warning, "开局主存档备份失败：主存档不存在。"));
    for (const char* text : {"1", "2", "3", "4", "5"}) {
        Write(text);
        SaveManager::BackupMainSaveBeforeRun();
    }
    Write("torn");
    const FilePath aside = SaveFileStore::SetDamagedAside(path);
    EXPECT_EQ(ReadTextFile(aside), "torn");
    EXPECT_FALSE(FileExists(path));
    std::string backups;
    for (const FilePath& backup : SaveFileStore::ListBackups(path)) backups += ReadTextFile(backup);
    EXPECT_EQ(backups, "543");
    Write("torn again");
    EXPECT_NE(SaveFileStore::SetDamagedAside(path), aside);
    SaveManager::DeleteSaveFamily("mainsave");
    EXPECT_THAT(Names(), testing::ElementsAre("mainsave.json.damaged1", "mainsave.json.damaged2"));
    SaveManager::DeleteSaveFamily("mainsave");
}

TEST_F(SaveFiles, ABackupOnABadSectorIsNotTheLast) {
    for (const char* text : {"1", "2"}) {
        Write(text);
        SaveManager::BackupMainSaveBeforeRun();
    }
    Write("3");
    const OutOfReach newest("mainsave.json.bak1");
    SaveManager::BackupMainSaveBeforeRun();
    EXPECT_EQ(ReadTextFile(SaveFileStore::ListBackups(path).front()), "3");
}

TEST_F(SaveFiles, AFolderInTheWayIsSetAside) {
    for (const char* aside : {"mainsave.json.damaged1", "mainsave.json.damaged2"}) {
        CreateFolder(path / "in the way");
        EXPECT_EQ(ReadSaveFile(path, true).result, Result::Missing);
        Write("x");
        EXPECT_THAT(Names(), testing::ElementsAre("mainsave.json"));
        EXPECT_TRUE(FolderExists(path.parent_path() / aside / "in the way"));
        SaveManager::DeleteSaveFamily("mainsave");
    }
}

std::string MakeMainSave(std::int32_t balance) {
    SaveFieldBuffer buffer;
    buffer.ProfileId = "p";
    buffer.Save("Currency", balance);
    buffer.Save("UnlockedItem",
                std::vector<std::string>(static_cast<std::size_t>(balance % 5000), "T_Pistol"));
    return SaveFormat::SerializeFileFields(buffer);
}

TEST_F(SaveFiles, AKilledGameLeavesTheOldOrTheNewSave) {
    Write(MakeMainSave(0));
    int killedInside = 0;
    std::int32_t last = 0;
    // Chance decides where a kill falls, so the kills go on until one has met a half-written file.
    RandomTest test(1000);
    Random moments(1);
    for (int extra = 0; test.Next() || (killedInside == 0 && ++extra < 1000);) {
        int begun[2];
        ASSERT_EQ(pipe(begun), 0);
        const pid_t writer = fork();
        ASSERT_GE(writer, 0);
        if (writer == 0)
            for (std::int32_t balance = last + 1;; ++balance) {
                SaveFileStore::Write(path, MakeMainSave(balance), [](const std::string&) {});
                SaveFileStore::Backup(path, [](const std::string&) {});
                if (balance == last + 1) close(begun[1]);
            }
        // A large process is slow to begin: the pipe ends when the writer has saved once.
        close(begun[1]);
        char nothing = 0;
        ASSERT_EQ(read(begun[0], &nothing, 1), 0);
        close(begun[0]);
        usleep(static_cast<useconds_t>(moments.Range(0, 20000)));
        ASSERT_EQ(kill(writer, SIGKILL), 0);
        waitpid(writer, nullptr, 0);
        std::vector<FilePath> files = SaveFileStore::ListBackups(path);
        files.push_back(path);
        for (const FilePath& file : files) {
            const SaveFileReading reading = ReadSaveFile(file, true);
            ASSERT_EQ(reading.result, Result::Success) << file;
            const SaveFieldBuffer buffer = SaveFormat::ParseMainSaveEntries(reading.envelope, false);
            const auto balance = buffer.Load<std::int32_t>("Currency");
            ASSERT_EQ(buffer.TryGet<std::vector<std::string>>("UnlockedItem")->size(),
                      static_cast<std::size_t>(balance % 5000));
            if (file != path) continue;
            ASSERT_GE(balance, last);
            last = balance;
        }
        for (const std::string& name : Names())
            if (name.ends_with(".tmp")) {
                ++killedInside;
                DeleteFile(path.parent_path() / name);
            }
    }
    EXPECT_GT(last, 0);
    EXPECT_GT(killedInside, 0) << "no kill met a half-written file: the test proves nothing";
}

}  // namespace
}  // namespace game

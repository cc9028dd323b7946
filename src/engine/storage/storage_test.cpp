#include "engine/base/error.h"
#include "engine/base/hash.h"
#include "engine/base/log.h"
#include "engine/base/test_mode.h"
#include "engine/base/testing/failures.h"
#include "engine/storage/folder_lock.h"
#include "engine/storage/persistent_directory.h"
#include "engine/storage/preferences.h"
#include "engine/storage/unfinished_files.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <new>

namespace engine {
namespace {

TEST(Files, FailuresAreToldApartByKind) {
    const TemporaryDataFolder data;
    const FilePath file = data.Path() / "a.txt";
    EXPECT_EQ(KindThrownBy([&] { ReadTextFile(file); }), ErrorKind::FileNotFound);
    EXPECT_EQ(KindThrownBy([&] { ReadTextFile(data.Path() / "none" / "a.txt"); }),
              ErrorKind::DirectoryNotFound);
    EXPECT_EQ(KindThrownBy([&] { WriteFileAtomically(data.Path() / "none" / "a.txt", "x"); }),
              ErrorKind::DirectoryNotFound);
    EXPECT_EQ(KindThrownBy([&] { ReadTextFile(data.Path()); }), ErrorKind::IO);
    EXPECT_EQ(KindThrownBy([&] { DeleteFile(file); }), std::nullopt);
    WriteNewFile(file, AsBytes("\xEF\xBB\xBF龙"));
    EXPECT_EQ(KindThrownBy([&] { WriteNewFile(file, AsBytes("x")); }), ErrorKind::IO);
    EXPECT_EQ(ReadTextFile(file), "龙");
    EXPECT_EQ(FileLength(file), 6);
    AppendToFile(file, "!");
    EXPECT_EQ(ReadTextFile(file), "龙!");
}

TEST(Files, ListsByPattern) {
    const TemporaryDataFolder data;
    for (const char* name : {"b.json", "a.json", "a.txt", "ab.json"}) WriteFile(data.Path() / name, name);
    CreateFolder(data.Path() / "c.json");
    std::vector<std::string> names;
    for (const FileInfo& file : ListFiles(data.Path(), "?.json")) names.push_back(file.name);
    EXPECT_EQ(names, (std::vector<std::string>{"a.json", "b.json"}));
}

TEST(WriteFileAtomically, LeavesNothingBehindWhenTheRenameFails) {
    const TemporaryDataFolder data;
    CreateFolder(data.Path() / "target" / "inner");
    EXPECT_THROW(WriteFileAtomically(data.Path() / "target", "x"), Error);
    EXPECT_TRUE(ListFiles(data.Path()).empty());
}

// Whoever keeps a save in a folder that is copied to other machines has a link in its place.
TEST(WriteFileAtomically, FollowsALinkToAnotherFolder) {
    const TemporaryDataFolder data;
    CreateFolder(data.Path() / "shared");
    WriteFile(data.Path() / "shared" / "a.txt", "old");
    std::filesystem::create_symlink("shared/a.txt", data.Path() / "a.txt");
    WriteFileAtomically(data.Path() / "a.txt", "new");
    EXPECT_TRUE(std::filesystem::is_symlink(data.Path() / "a.txt"));
    EXPECT_EQ(ReadTextFile(data.Path() / "shared" / "a.txt"), "new");
    EXPECT_EQ(ListFiles(data.Path() / "shared").size(), 1u);
}

// A version tells its number and sum, so that a mixed or cut file can't pass as whole.
std::string MakeVersion(std::uint32_t number) {
    Random random(number);
    std::string body = std::to_string(number) + "\n";
    body.append(random.Below(200'000), static_cast<char>('a' + number % 26));
    return Sha256Hex(body) + body;
}
std::uint32_t ReadVersion(const std::string& text) {
    EXPECT_GE(text.size(), 64u);
    EXPECT_EQ(Sha256Hex(std::string_view(text).substr(64)), text.substr(0, 64)) << "a mixed or cut file";
    return static_cast<std::uint32_t>(std::stoul(text.substr(64, 12)));
}

[[noreturn]] void WriteForever(const FilePath& path, std::uint32_t number,
                               std::atomic<std::uint32_t>& finished) {
    while (true) {
        ++number;
        const FlushMode flush = number % 4 == 0 ? FlushMode::ToDevice : FlushMode::ToSystem;
        WriteFileAtomically(path, MakeVersion(number), flush);
        finished = number;
    }
}

TEST(WriteFileAtomically, AKilledWriterLeavesOneWholeVersion) {
    const TemporaryDataFolder data;
    const FilePath path = data.Path() / "save";
    void* shared = mmap(nullptr, sizeof(std::atomic<std::uint32_t>), PROT_READ | PROT_WRITE,
                        MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(shared, MAP_FAILED);
    auto& finished = *new (shared) std::atomic<std::uint32_t>(1);
    WriteFileAtomically(path, MakeVersion(1));
    int killedInside = 0;
    for (RandomTest test(1000); test.Next();) {
        const std::uint32_t before = finished;
        const pid_t writer = fork();
        ASSERT_GE(writer, 0);
        if (writer == 0) WriteForever(path, before, finished);
        // Under the sanitizers a child takes longer to begin than the whole wait below.
        while (finished == before) usleep(100);
        usleep(static_cast<useconds_t>(test.Source().Range(0, 6000)));
        ASSERT_EQ(kill(writer, SIGKILL), 0);
        waitpid(writer, nullptr, 0);
        const std::uint32_t found = ReadVersion(ReadTextFile(path));
        ASSERT_TRUE(found == finished || found == finished + 1) << found << " after " << finished;
        finished = found;
        const std::vector<FileInfo> unfinished = ListFiles(data.Path(), "save.*.tmp");
        DeleteUnfinishedFiles(data.Path());
        for (const FileInfo& file : unfinished) {
            ++killedInside;
            const FilePath left = data.Path() / file.name;
            ASSERT_TRUE(FileExists(left)) << "Another program might still be writing it.";
            std::filesystem::last_write_time(left,
                                             std::filesystem::last_write_time(left) - std::chrono::hours(2));
        }
        DeleteUnfinishedFiles(data.Path());
        ASSERT_EQ(ListFiles(data.Path()).size(), 1u);
    }
    EXPECT_GT(killedInside, 0) << "no kill met a half-written file: the test proves nothing";
    munmap(shared, sizeof finished);
}

TEST(PersistentDirectory, IsOpenToItsOwnerAlone) {
    const TemporaryDataFolder data;
    const auto rightsOf = [](const FilePath& path) {
        return static_cast<int>(std::filesystem::status(path).permissions());
    };
    SetPersistentDirectory(data.Path() / "home" / "game");
    const FilePath folder = PersistentDirectory();
    EXPECT_EQ(rightsOf(folder), 0700);

    // A folder that is there may be open to others, but whoever can read the lock can hold it.
    std::filesystem::permissions(folder, std::filesystem::perms(0755));
    WriteFile(folder / "game.lock", "");
    ASSERT_TRUE(FolderLock::TryTake(folder));
    EXPECT_EQ(rightsOf(folder / "game.lock"), 0600);
}

TEST(PersistentDirectory, SaysOnceWhenItCannotBeMadeAndGoesOn) {
    const TemporaryDataFolder data;
    WriteFile(data.Path() / "home", "a file where a folder should be");
    LogCapture capture;
    // A reporter that looks for the folder while it is told of it.
    const LogListener reporter([](const LogEntry&) { PersistentDirectory(); });
    SetPersistentDirectory(data.Path() / "home" / "game");
    PersistentDirectory();
    EXPECT_EQ(capture.Count(LogType::Warning), 1);
    Preferences& preferences = Preferences::Shared();
    preferences.SetInt("volume", 3);
    preferences.Flush();
    preferences.SetInt("volume", 4);
    preferences.Flush();
    EXPECT_EQ(Preferences::Shared().GetInt("volume"), 4);
    EXPECT_FALSE(OpenLogFile(PersistentDirectory()));
    EXPECT_EQ(capture.Entries().size(), 1u);
}

TEST(Preferences, KeepTypedValuesAcrossRuns) {
    const TemporaryDataFolder data;
    const FilePath file = data.Path() / "p.json";
    {
        Preferences preferences(file);
        preferences.SetInt("键", -5);
        preferences.SetFloat("volume", 2.0f);
        preferences.SetText("name", "\"龙\"\n");
        preferences.SetInt("gone", 1);
        preferences.Delete("gone");
    }  // a normal end writes the rest
    Preferences preferences(file);
    EXPECT_EQ(preferences.GetInt("键"), -5);
    EXPECT_EQ(preferences.GetFloat("volume"), 2.0f);
    EXPECT_EQ(preferences.GetInt("volume", 7), 7);
    EXPECT_EQ(preferences.GetText("name"), "\"龙\"\n");
    EXPECT_FALSE(preferences.Has("gone"));
    EXPECT_THROW(preferences.SetFloat("volume", std::numeric_limits<float>::infinity()), Error);
}

TEST(Preferences, TwoRunningGamesKeepEachOthersChanges) {
    const TemporaryDataFolder data;
    const FilePath file = data.Path() / "p.json";
    WriteFile(file, R"({"volume": 1, "language": "en", "gone": 1, "mode": 0})");
    Preferences first(file), second(file);
    second.SetText("language", "zh-Hans");
    second.SetInt("mode", 1);
    second.Flush();
    first.SetInt("volume", 3);
    first.SetInt("mode", 2);
    first.Delete("gone");
    first.Flush();
    const Preferences later(file);
    EXPECT_EQ(later.GetInt("volume"), 3);
    EXPECT_EQ(later.GetText("language"), "zh-Hans");
    EXPECT_EQ(later.GetInt("mode"), 2);
    EXPECT_FALSE(later.Has("gone"));
}

TEST(Preferences, ReadingAndUnchangedFlushesNeverWrite) {
    const TemporaryDataFolder data;
    const FilePath file = data.Path() / "p.json";
    Preferences preferences(file);
    preferences.GetInt("a", 5);
    preferences.Flush();
    EXPECT_FALSE(FileExists(file));
    preferences.SetInt("a", 1);
    preferences.Flush();
    DeleteFile(file);
    preferences.SetInt("a", 1);
    preferences.Flush();
    EXPECT_FALSE(FileExists(file));
}

TEST(Preferences, ADamagedFileIsSetAsideAndNeverStopsTheGame) {
    constexpr std::string_view kSeed =
        R"({"volume": 0.5, "KeyBinding_MoveUp_Primary": 119, "语言": "zh-Hans"})";
    constexpr std::string_view kSpice[] = {"{",    "}",           "\"",   ",",   ":",
                                           "null", "99999999999", "1e99", "[1]", "\"a\":1,"};
    const TemporaryDataFolder data;
    const FilePath file = data.Path() / "p.json";
    const FilePath aside = data.Path() / "p.json.damaged1";
    int damaged = 0;
    for (RandomTest test(1'000'000); test.Next();) {
        const std::string text = Damage(kSeed, kSpice, test.Source());
        // New files: the file system takes ten times as long to replace one.
        DeleteFile(file);
        DeleteFile(aside);
        WriteFile(file, text);
        LogCapture capture;
        Preferences preferences(file);
        const bool isDamaged = !capture.Entries().empty();
        damaged += isDamaged;
        ASSERT_EQ(FileExists(file), !isDamaged) << text;
        // The rest costs more than the reading that this is about.
        if (test.Run() % 16 != 0) continue;
        ASSERT_EQ(preferences.TakeSetAside(), isDamaged) << text;
        if (isDamaged) {
            ASSERT_FALSE(preferences.Has("volume"));
            ASSERT_EQ(ReadTextFile(aside), text.starts_with("\xEF\xBB\xBF") ? text.substr(3) : text);
        }
        preferences.SetInt("volume", static_cast<std::int32_t>(test.Run()));
        preferences.Flush();
        ASSERT_EQ(Preferences(file).GetInt("volume", -1), test.Run()) << text;
    }
    EXPECT_GT(damaged, 10);
}

// As after a bad sector, or while a drive is being mounted.
TEST(Preferences, AFileThatCannotBeReadNowStaysAndComesBack) {
    const TemporaryDataFolder data;
    const FilePath file = data.Path() / "p.json";
    const std::string text = R"({"volume": 3, "language": "en"})";
    for (const bool comesBack : {true, false}) {
        WriteFile(file, text);
        std::filesystem::permissions(file, std::filesystem::perms(0));
        const auto open = [&] { std::filesystem::permissions(file, std::filesystem::perms(0600)); };
        LogCapture log;
        {
            std::optional<Preferences> preferences(file);
            EXPECT_FALSE(preferences->Has("volume"));
            // What the game chooses by itself must not replace what the player chose.
            preferences->SetText("language", "zh-Hans");
            preferences->SetInt("new", 1);
            for (int frame = 0; frame < 50; ++frame) preferences->Flush();
            EXPECT_FALSE(preferences->TakeSetAside());
            if (!comesBack) {
                preferences.reset();
                open();
                EXPECT_EQ(ReadTextFile(file), text);
                continue;
            }
            open();
            for (int frame = 0; frame < 50; ++frame) preferences->Flush();
            EXPECT_EQ(preferences->GetInt("volume"), 3);
        }
        const Preferences later(file);
        EXPECT_EQ(later.GetText("language"), "en");
        EXPECT_EQ(later.GetInt("new"), 1);
        EXPECT_EQ(log.Count(LogType::Warning), 1);
    }
}

}  // namespace
}  // namespace engine

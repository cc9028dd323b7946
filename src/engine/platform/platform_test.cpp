/*
 * Tests the platform services against real processes, signals and files. The link tests put a
 * shell script in the browser's place and wait for the file or the warning that it leads to. The
 * signal and stream tests work on the state of a process, one of them in a forked child. The
 * account test steps a world to let delayed answers arrive, and the consent test uses a
 * preferences file in the fixture's own folder.
 */
#include "engine/platform/platform.h"

#include "engine/base/log.h"
#include "engine/platform/links.h"
#include "engine/platform/quit_signals.h"
#include "engine/platform/standard_streams.h"
#include "engine/scene/world.h"
#include "engine/storage/preferences.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

namespace engine {
namespace {

class PlatformTest : public ::testing::Test {
protected:
    PlatformTest() {
        std::string name = (std::filesystem::temp_directory_path() / "platform_test.XXXXXX").string();
        // mkdtemp writes the chosen name over the X's in this buffer, so it must be writable.
        folder = ::mkdtemp(name.data());
    }
    ~PlatformTest() override {
        // The link program is shared by the whole process: left as it is, the next test would
        // start a script that has been deleted.
        SetLinkProgram("xdg-open");
        std::filesystem::remove_all(folder);
    }
    // A browser that writes down its arguments, one a line.
    void UseScript(const std::string& last) {
        // The script writes to "arguments.new" and renames it at the end. A test that sees
        // "arguments" therefore finds it complete, not half written. `last` runs after that and
        // can set the exit code.
        const std::filesystem::path script = folder / "open", answer = folder / "arguments";
        std::ofstream(script) << "#!/bin/sh\nprintf '%s\\n' \"$@\" > '" << answer.string() << ".new'\nmv '"
                              << answer.string() << ".new' '" << answer.string() << "'\n"
                              << last << "\n";
        ::chmod(script.c_str(), 0700);
        SetLinkProgram(script.string());
    }
    // Another process answers: a moment's patience.
    static bool Comes(const std::function<bool()>& isThere) {
        // 1000 tries with 10 ms between them: about ten seconds before it gives up.
        for (int i = 0; i < 1000; ++i) {
            if (isThere()) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    }
    std::filesystem::path folder;
};

TEST(QuitSignals, TheFirstIsAWishTheSecondAnOrder) {
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        // A new object for each signal: its constructor clears the mark that the round before has
        // set.
        const QuitSignals signals;
        EXPECT_FALSE(QuitSignals::WereSent());
        std::raise(signal);
        EXPECT_TRUE(QuitSignals::WereSent());
        struct sigaction next {};
        // With no new action given, this only asks. The default is back after one delivery, so a
        // second signal would end the process; it isn't raised here, as it would end the test.
        sigaction(signal, nullptr, &next);
        EXPECT_EQ(next.sa_handler, SIG_DFL);
    }
}

TEST(StandardStreams, NoOtherFileTakesTheirNumbers) {
    // In a child, because the test program needs its own streams for its report.
    const pid_t child = ::fork();
    ASSERT_GE(child, 0);
    if (child == 0) {
        for (const int stream : {0, 1, 2}) ::close(stream);
        OpenStandardStreams();
        // dup gives the lowest free number. If it is above 2, then 0, 1 and 2 are all taken; the
        // write shows that 2 can also be written to. _exit leaves without running the exit
        // handlers copied from the test program.
        const bool canWrite = ::write(STDERR_FILENO, "x", 1) == 1;
        ::_exit(canWrite && ::dup(STDERR_FILENO) > STDERR_FILENO ? 0 : 1);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}

TEST_F(PlatformTest, OnlyWebLinksLeaveTheGame) {
    const struct {
        const char* link;
        bool isWeb;
    } cases[] = {
        {"https://example.org/privacy?lang=zh&v=1#top", true},
        {"HTTP://example.org", true},
        {"https://example.org/$(id)`;'\"", true},
        {"", false},
        {"http://", false},
        {"https:///etc/passwd", false},
        {"file:///etc/passwd", false},
        {"javascript:alert(1)", false},
        {" https://example.org", false},
        {"https://example.org/a b", false},
        {"https://example.org/\nfile:///x", false},
        {"--help", false},
        {"httpsx://example.org", false},
    };
    for (const auto& test : cases) EXPECT_EQ(IsWebLink(test.link), test.isWeb) << test.link;
}

TEST_F(PlatformTest, ALinkReachesTheBrowserAsOneArgument) {
    UseScript("");
    // A shell would expand or split these characters, so their arrival unchanged shows that none
    // took part.
    const std::string link = "https://example.org/$(id);`id`'\"&x=*";
    EXPECT_TRUE(OpenLink(link));
    ASSERT_TRUE(Comes([this] { return std::filesystem::exists(folder / "arguments"); }));
    std::stringstream written;
    written << std::ifstream(folder / "arguments").rdbuf();
    // The script ends each argument with a line break. A link split in two would show as two
    // lines.
    EXPECT_EQ(written.str(), link + "\n");
}

TEST_F(PlatformTest, ARefusalOrAMissingBrowserIsLogged) {
    LogCapture log;
    UseScript("");
    EXPECT_FALSE(OpenLink("file:///etc/passwd"));
    EXPECT_EQ(log.Count(LogType::Warning), 1);
    SetLinkProgram((folder / "missing").string());
    EXPECT_FALSE(OpenLink("https://example.org"));
    EXPECT_EQ(log.Count(LogType::Warning), 2);
    UseScript("exit 3");
    EXPECT_TRUE(OpenLink("https://example.org"));
    // The exit code 3 is known only once the script has ended, after OpenLink has returned true.
    // The third warning comes from the waiting thread, so it is polled for.
    EXPECT_TRUE(Comes([&log] { return log.Count(LogType::Warning) == 3; }));
}

TEST_F(PlatformTest, TheLocalPlayerIsLetInInALaterFrame) {
    World world;
    AccountService& accounts = world.Module<Platform>().Accounts();
    const auto account = accounts.CurrentAccount().Result();
    ASSERT_TRUE(account && !account->unionId.empty());
    EXPECT_EQ(accounts.LogIn({"public_profile"}).Result().unionId, account->unionId);

    std::vector<int> codes;
    accounts.SetComplianceCallback([&codes](int code, const std::string&) { codes.push_back(code); });
    accounts.StartCompliance(account->unionId);
    // Nothing may come from within StartCompliance itself; the answer needs a frame.
    EXPECT_TRUE(codes.empty());
    world.Step(0.02);
    world.Step(0.02);
    EXPECT_EQ(codes, std::vector<int>{500});
    // Left, or begun anew: the old check answers no more.
    accounts.StartCompliance(account->unionId);
    accounts.ExitCompliance();
    world.Step(0.02);
    world.Step(0.02);
    accounts.StartCompliance(account->unionId);
    accounts.StartCompliance(account->unionId);
    world.Step(0.02);
    world.Step(0.02);
    // Three more starts give one more code: the first was left, the second was replaced by the
    // third. With the code from before, that makes two.
    EXPECT_EQ(codes.size(), 2u);
    EXPECT_THROW(accounts.StartCompliance(""), Error);

    accounts.LogOut();
    EXPECT_FALSE(accounts.CurrentAccount().Result());
    accounts.LogIn({}).Result();
    EXPECT_TRUE(accounts.CurrentAccount().Result());
    // A service that is replaced while its answer is under way gives none.
    accounts.StartCompliance("somebody");
    // Destroying the old service releases its check. The waiting coroutine sees that its weak
    // pointer has expired and stops before it touches the service.
    world.Module<Platform>().SetAccounts(std::make_unique<LocalAccounts>());
    world.Step(0.02);
    world.Step(0.02);
    EXPECT_EQ(codes.size(), 2u);
}

TEST_F(PlatformTest, ConsentIsForOneVersionOfTheAgreement) {
    Preferences preferences(folder / "preferences.json");
    PreferenceConsent consent(preferences, 2);
    // Version 2 is asked for: neither a missing entry nor the older 1 will do.
    EXPECT_FALSE(consent.HasAccepted());
    preferences.SetInt(PreferenceConsent::kKey, 1);
    EXPECT_FALSE(consent.HasAccepted());
    preferences.SetInt(PreferenceConsent::kKey, 2);
    EXPECT_TRUE(consent.HasAccepted());
}

}  // namespace
}  // namespace engine

/*
 * Tests when listeners are called, what captures collect, how failures are described, how warnings
 * are held back and how log files follow each other. Most tests use a LogCapture, which keeps
 * messages off the console and the file while listeners still hear them. The last two do without
 * one, because they look at what reaches the console and the file.
 */
#include "engine/base/log.h"
#include "engine/base/error.h"
#include "engine/base/log_console.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

namespace engine {
namespace {

// A file that can't be opened gives an empty string.
std::string Read(const std::filesystem::path& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST(Log, ListenersHearTheMainThreadAtOnceAndOthersInTheNextFrame) {
    LogCapture capture;
    std::vector<std::string> heard;
    const LogListener listener([&](const LogEntry& entry) { heard.push_back(entry.message); });
    // Joined at once, so the warning is certainly logged before "near" and yet is heard after it.
    std::thread([] { LogWarning("from afar"); }).join();
    LogInfo("near");
    EXPECT_EQ(heard, (std::vector<std::string>{"near"}));
    PumpLogNotices();
    EXPECT_EQ(heard, (std::vector<std::string>{"near", "from afar"}));
}

TEST(Log, AListenerMayLogFailAndEndOthers) {
    LogCapture capture;
    int first = 0, second = 0;
    // For "one", this listener runs, then `failing` ends it, then `last` runs: second is 2. For
    // "two" only `last` adds to it, which makes 3.
    auto doomed = std::make_unique<LogListener>([&](const LogEntry&) { ++second; });
    const LogListener failing([&](const LogEntry&) {
        ++first;
        doomed.reset();
        LogInfo("inside");
        ThrowInvalidOperation("broken listener");
    });
    const LogListener last([&](const LogEntry&) { ++second; });
    LogError("one");
    LogError("two");
    EXPECT_EQ(first, 2);
    EXPECT_EQ(second, 3);
    // One for each throw of `failing`. Neither these nor "inside" are sent to listeners, so first
    // stays at 2.
    EXPECT_EQ(capture.Count(LogType::Exception), 2);
    EXPECT_TRUE(capture.Has(LogType::Log, "inside"));
}

TEST(Log, ExceptionsTellAllInnerFailuresAndWhereTheyBegan) {
    LogCapture capture;
    const auto before = LoggedErrorCount();
    const auto inner = std::make_exception_ptr(Error(ErrorKind::IO, "disk"));
    LogException(std::make_exception_ptr(Error(ErrorKind::Aggregate, "both", {}, {inner})), "Tower");
    const LogEntry entry = capture.Entries().at(0);
    EXPECT_EQ(entry.message, "AggregateException: both\n  IOException: disk");
    EXPECT_EQ(entry.context, "Tower");
    // The test itself runs inside this gtest function, so a trace of where the error was made must
    // contain it.
    EXPECT_NE(entry.stackTrace.find("testing::Test::Run"), std::string::npos) << entry.stackTrace;
    EXPECT_EQ(LoggedErrorCount(), before);

    // One clear line for whoever writes content.
    LogException(std::make_exception_ptr(Error(ErrorKind::BadContent, "Scenes/A.json:3:5: no such field")));
    EXPECT_EQ(capture.Entries().at(1).stackTrace, "");
}

TEST(Log, HeldWarningsAreShownOnDemandAndOnceEach) {
    const auto shownBy = [](auto call) {
        ::testing::internal::CaptureStderr();
        call();
        return ::testing::internal::GetCapturedStderr();
    };
    // Holding works only while ShowAllOnConsole is off, and this test relies on that being so
    // already.
    HoldWarnings();
    const auto warn = [] {
        for (const char* text : {"one", "two", "one", "one"}) LogWarning(text);
    };
    EXPECT_EQ(shownBy(warn), "");
    EXPECT_EQ(shownBy([] { ShowHeldWarnings(); }), "(3 times) [Warning] one\n[Warning] two\n");
    EXPECT_EQ(shownBy([] { LogWarning("later"); }), "");
    EXPECT_EQ(shownBy([] { ShowHeldWarnings(); }), "[Warning] later\n");
    HoldWarnings();
    LogWarning("forgotten");
    // The second call forgets the warning that the first had kept waiting.
    HoldWarnings();
    EXPECT_EQ(shownBy([] { ShowHeldWarnings(); }), "");
}

TEST(Log, KeepsThePreviousRunsFileOnceAndSurvivesAnUnwritableFolder) {
    // The process id keeps test runs at the same time out of each other's folder.
    const auto folder = std::filesystem::temp_directory_path() / ("log-test-" + std::to_string(::getpid()));
    // Each opening moves the file before it to "game.previous.log", replacing what was there, so
    // after three runs the first is gone.
    for (const char* run : {"first run", "second run", "third run"}) {
        EXPECT_TRUE(OpenLogFile(folder));
        LogInfo(run);
    }
    CloseLogFile();
    EXPECT_NE(Read(folder / "game.log").find("third run"), std::string::npos);
    EXPECT_NE(Read(folder / "game.previous.log").find("second run"), std::string::npos);
    EXPECT_FALSE(OpenLogFile(folder / "game.log"));  // a file stands where the folder should be
    LogInfo("the console goes on");
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace engine

/*
 * Checks which calls to GameLog are written, by counting and searching the entries that a
 * LogCapture collects. The switches and the marks of what was already logged are static, so each
 * test would inherit them from the one before; the fixture clears the marks first and puts back
 * the switches these tests change.
 */
#include "core/logging/game_log.h"

#include "engine/base/error.h"

#include <gtest/gtest.h>

namespace game {
namespace {

class GameLogTest : public testing::Test {
protected:
    GameLogTest() { GameLog::ClearLogOnceCache(); }
    ~GameLogTest() override {
        GameLog::LoggingEnabled = true;
        GameLog::EnableWarningLogs = true;
        GameLog::EnableErrorLogs = true;
        GameLog::EnableCombatHotPathLogs = false;
        GameLog::ClearLogOnceCache();
    }
    LogCapture log;
};

TEST_F(GameLogTest, WritesOnceForEachTextAndKind) {
    for (int i = 0; i < 2; ++i) {
        GameLog::WarnOnce("broken");
        GameLog::Warn("broken");
        GameLog::ErrorOnce("broken");
        GameLog::WTF("broken");
    }
    // Four warning calls leave one entry, so Warn shares its mark with WarnOnce.
    EXPECT_EQ(log.Count(LogType::Warning), 1);
    EXPECT_EQ(log.Count(LogType::Error), 2);
    GameLog::ClearLogOnceCache();
    GameLog::WarnOnce("broken");
    EXPECT_EQ(log.Count(LogType::Warning), 2);
}

TEST_F(GameLogTest, DoesNotMarkWhatWasSwitchedOff) {
    GameLog::EnableWarningLogs = false;
    GameLog::WarnOnce("late");
    EXPECT_TRUE(log.Entries().empty());
    GameLog::EnableWarningLogs = true;
    // Written now, because the silenced call above left no mark for this text.
    GameLog::WarnOnce("late");
    EXPECT_TRUE(log.Has(LogType::Warning, "late"));
}

TEST_F(GameLogTest, RepeatsWarningsOfHotPathsAndLeavesThemUnmarked) {
    GameLog::Log("shot");
    EXPECT_TRUE(log.Entries().empty());
    GameLog::EnableCombatHotPathLogs = true;
    GameLog::Warn("again");
    GameLog::Warn("again");
    GameLog::Log("shot");
    GameLog::EnableCombatHotPathLogs = false;
    GameLog::Warn("again");
    // Two while the hot path switch is on and one after it: had the first two left a mark, the
    // third would be missing.
    EXPECT_EQ(log.Count(LogType::Warning), 3);
    EXPECT_TRUE(log.Has(LogType::Log, "日志内容: --->   shot   <--- "));
}

TEST_F(GameLogTest, MasterSwitchSilencesAllAndAssertsFollowErrors) {
    GameLog::EnableErrorLogs = false;
    // Asserts have no switch of their own here; turning errors off silences them.
    EXPECT_FALSE(GameLog::IsLogEnabled(LogType::Assert));
    EXPECT_TRUE(GameLog::IsLogEnabled(LogType::Warning));
    GameLog::LoggingEnabled = false;
    GameLog::LogInfo("a");
    GameLog::LogWarningFormat("{0}", 1);
    GameLog::LogException(std::make_exception_ptr(Error(ErrorKind::IO, "b")));
    EXPECT_TRUE(log.Entries().empty());
}

}  // namespace
}  // namespace game

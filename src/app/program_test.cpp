/*
 * Runs the whole program headless, once beside another process that holds its data folder and once
 * with an option that has lost its value. A forked child stands in for the first game by taking
 * nothing but the folder's lock, and a pipe tells the parent when to go on.
 */
#include "app/program.h"

#include "engine/base/log.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/folder_lock.h"
#include "engine/storage/persistent_directory.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

namespace game {
namespace {

int PlayBriefly() {
    const int result = RunProgram({"--headless", "--frames", "3"});
    // One process plays several games here, so each closes its log before the next begins.
    CloseLogFile();
    return result;
}

TEST(Program, ASecondGameOnTheSameDataSaysSoAndEnds) {
    const TemporaryDataFolder data;
    int isHeld[2];
    ASSERT_EQ(pipe(isHeld), 0);
    const pid_t first = fork();
    ASSERT_GE(first, 0);
    if (first == 0) {
        const auto lock = FolderLock::TryTake(data.Path());
        // The byte goes out after the lock was taken, so the parent can't start its game too
        // early.
        if (write(isHeld[1], "x", 1) == 1)
            for (;;) pause();
        _exit(1);
    }
    char byte = 0;
    ASSERT_EQ(read(isHeld[0], &byte, 1), 1);
    testing::internal::CaptureStderr();
    EXPECT_EQ(PlayBriefly(), 1);
    EXPECT_NE(testing::internal::GetCapturedStderr().find("The game is already open."), std::string::npos);
    EXPECT_FALSE(FileExists(data.Path() / "game.log")) << "It is the first one's.";

    // A crash stops nobody.
    ASSERT_EQ(kill(first, SIGKILL), 0);
    // Once the child is reaped, its lock is gone, and the next game can't meet it.
    waitpid(first, nullptr, 0);
    for (const int fd : isHeld) close(fd);
    ASSERT_TRUE(FileExists(data.Path() / "game.lock"));
    // Twice, so that a game that ends by itself must give the folder back too.
    for (int game = 0; game < 2; ++game) EXPECT_EQ(PlayBriefly(), 0);
}

// An empty variable in a script led to the player's own saves, and a forgotten name made a folder
// "--headless".
TEST(Program, AnOptionWhoseValueIsForgottenStartsNothing) {
    for (const std::vector<std::string>& words :
         std::vector<std::vector<std::string>>{{"--headless", "--frames", "3", "--data-dir", ""},
                                               {"--frames", "3", "--data-dir", "--headless"},
                                               {"--headless", "--frames", "3", "--data-dir"}}) {
        testing::internal::CaptureStderr();
        EXPECT_EQ(RunProgram(words), 2);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "--data-dir needs FOLDER.\n");
    }
}

}  // namespace
}  // namespace game

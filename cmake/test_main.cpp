// The main() of every test program. Random and kill tests ask engine::LongTests() how much time they have.

#include "engine/base/log.h"
#include "engine/base/log_console.h"
#include "engine/base/random.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/persistent_directory.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>

namespace {

// Gives each test a process as good as new, and fails it when it logs an error. The engine catches what
// leaves a hook, so without this a test would pass while components throw in every frame.
class CleanSlate : public ::testing::EmptyTestEventListener {
    void OnTestStart(const ::testing::TestInfo&) override {
        errorsBefore_ = engine::LoggedErrorCount();
        dataFolder_.emplace();
        engine::ResetStatics();
        engine::Random::Shared() = engine::Random(1);
    }
    void OnTestEnd(const ::testing::TestInfo&) override {
        dataFolder_.reset();
        if (const auto errors = engine::LoggedErrorCount() - errorsBefore_; errors > 0)
            ADD_FAILURE() << errors << " error(s) were logged, and no LogCapture took them.";
    }

    std::int64_t errorsBefore_ = 0;
    std::optional<engine::TemporaryDataFolder> dataFolder_;
};

}  // namespace

int main(int argc, char** argv) {
    ::testing::InitGoogleTest(&argc, argv);
    engine::ShowAllOnConsole(std::getenv("GAME_VERBOSE") != nullptr);
    ::testing::UnitTest::GetInstance()->listeners().Append(new CleanSlate);
    return RUN_ALL_TESTS();
}

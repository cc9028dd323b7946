// The main() of every test program. Random and kill tests ask engine::LongTests() how much time they have.

#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/base/log_console.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/persistent_directory.h"

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace {

// The administrator may read and write every file. In tests permissions bind him, too: what would fail for
// everybody else fails for him, and a file can be put out of the game's reach. He acts as the owner of what
// was built, who can read the game in his private folder and write pictures beside it.
void BindByPermissions() {
    __user_cap_header_struct version{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3]{};
    syscall(SYS_capget, &version, rights);
    const std::uint32_t all = rights[0].effective;
    const std::filesystem::path content = std::filesystem::absolute("content");
    if (struct stat build{}; stat("build", &build) == 0) setfsuid(build.st_uid);
    rights[0].effective &= ~(CAP_TO_MASK(CAP_DAC_OVERRIDE) | CAP_TO_MASK(CAP_DAC_READ_SEARCH));
    syscall(SYS_capset, &version, rights);
    // Without them, what he has built in somebody else's private folder finds no game.
    if (std::error_code failure; std::filesystem::exists(content, failure)) return;
    rights[0].effective = all;
    syscall(SYS_capset, &version, rights);
}

// The functions that lead to a failure, one a line, from its place up to the test. Those that a file keeps to
// itself, such as the test's own body, have no name in the program: of them the symbolizer tells file and
// line.
std::string WayTo(const engine::Error& failure) {
    std::vector<std::string> way;
    std::string unnamed;
    for (const std::string& function : engine::Split(failure.StackTrace(), "\n", engine::EmptyParts::Drop)) {
        if (function.find("testing::internal::") != function.npos) break;
        way.push_back(function);
        if (const auto place = function.find("(+0x"); place != function.npos)
            unnamed += " " + function.substr(place + 2, function.find(')') - place - 2);
    }
    // What is known is where each call returns to, which may be the next line already.
    const std::string ask =
        "llvm-symbolizer-19 -Cfp --output-style=GNU --no-inlines --adjust-vma=1 -e /proc/" +
        std::to_string(getpid()) + "/exe" + unnamed + " 2>/dev/null";
    std::FILE* answer = unnamed.empty() ? nullptr : popen(ask.c_str(), "r");
    std::string text;
    for (std::string& function : way) {
        char line[4096];
        if (answer && function.find("(+0x") != function.npos && std::fgets(line, sizeof line, answer))
            function = engine::Trim(line);
        text += "    " + function + "\n";
    }
    if (answer) pclose(answer);
    return text;
}

// Gives each test a process as good as new, and fails it when it logs an error. The engine catches what
// leaves a hook, so without this a test would pass while components throw in every frame. A test that fails
// shows its warnings, too.
class CleanSlate : public ::testing::EmptyTestEventListener {
    void OnTestStart(const ::testing::TestInfo&) override {
        engine::HoldWarnings();
        errorsBefore_ = engine::LoggedErrorCount();
        dataFolder_.emplace();
        engine::ResetStatics();
        engine::Random::Shared() = engine::Random(1);
    }
    void OnTestPartResult(const ::testing::TestPartResult& result) override {
        if (!result.failed()) return;
        engine::ShowHeldWarnings();
        // An exception that left the test is being handled, and only its trace tells where it came from.
        if (!result.file_name() && std::current_exception())
            std::fputs(WayTo(engine::ToError(std::current_exception())).c_str(), stdout);
    }
    void OnTestEnd(const ::testing::TestInfo& test) override {
        dataFolder_.reset();
        if (test.result()->Failed()) engine::ShowHeldWarnings();
        if (const auto errors = engine::LoggedErrorCount() - errorsBefore_; errors > 0)
            ADD_FAILURE() << errors << " error(s) were logged, and no LogCapture took them.";
    }

    std::int64_t errorsBefore_ = 0;
    std::optional<engine::TemporaryDataFolder> dataFolder_;
};

}  // namespace

int main(int argc, char** argv) {
    BindByPermissions();
    ::testing::InitGoogleTest(&argc, argv);
    engine::ShowAllOnConsole(std::getenv("GAME_VERBOSE") != nullptr);
    ::testing::UnitTest::GetInstance()->listeners().Append(new CleanSlate);
    return RUN_ALL_TESTS();
}

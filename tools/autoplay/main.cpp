// Plays the real game without a window. Each trial has a process of its own, so that a crash ends only one.

#include "engine/base/log.h"
#include "engine/base/log_console.h"
#include "engine/jobs/parallel_for.h"
#include "engine/storage/persistent_directory.h"
#include "process.h"
#include "report.h"
#include "trial.h"

#include <sys/resource.h>

#include <atomic>
#include <cstdio>
#include <mutex>
#include <optional>
#include <thread>

namespace game::autoplay {
namespace {

constexpr std::size_t kLongestShownLog = 6000;

// Keyed by the first word of the command line. main refuses a name that isn't here, so PlayHere
// can rely on at(). The list in Help() is kept by hand, and a new trial doesn't show up there by
// itself.
const std::map<std::string, JsonValue (*)(const Options&)> kTrials{
    {"runs", PlayRuns},           {"resume", PlayResumed},
    {"repeat", PlayRepeated},     {"monkey", PlayMonkey},
    {"kill", PlayKilled},         {"memory", WatchMemory},
    {"victim", PlayUntilKilled},  {"continued", DescribeContinued},
    {"profile", DescribeProfile}, {"journey", PlayJourney},
    {"spoiled", MeetSpoiledRuns},
};

// A rule that runs away must not take the machine with it. The sanitizers need more room than they use.
void LimitMemory() {
#ifndef GAME_SANITIZE
    constexpr rlim_t kMostBytes = rlim_t{3} << 29;
    const rlimit limit{kMostBytes, kMostBytes};
    setrlimit(RLIMIT_DATA, &limit);
    // Running out of memory ends the process by SIGABRT instead of a std::bad_alloc that a handler
    // might swallow, so RunChild sees a crash.
    std::set_new_handler(std::abort);
#endif
}

int PlayHere(const Options& options) {
    LimitMemory();
    ShowAllOnConsole(false);
    const WorkerLimit workers(std::max(1, options.workers));
    // A game that is to be killed would leave a folder of its own behind.
    std::optional<TemporaryDataFolder> scratch;
    if (options.dataFolder.empty())
        scratch.emplace();
    else
        SetPersistentDirectory(options.dataFolder);
    const JsonValue result = kTrials.at(options.trial)(options);
    // Comes before Tell, so that a run with a logged error hands over no result; main then returns
    // 1, and the parent counts the trial as failed.
    ThrowIfErrorWasLogged();
    Tell(result);
    return 0;
}

// Setting isChild adds --here, so the command replays the trial in one process: seed 7 with all
// else at its default gives "autoplay runs --seed 7 --here".
std::string CommandFor(const std::string& program, Options options) {
    options.isChild = true;
    std::string command = program;
    for (const std::string& word : WordsOf(options)) command += " " + word;
    return command;
}

int Supervise(const std::string& program, const Options& options) {
    std::vector<Finished> finished;
    std::vector<std::string> failed;
    WarningTally warnings;
    std::mutex output;
    std::atomic<int> next = 0;
    const auto work = [&] {
        // Each index goes to just one thread. With a count of 3 and two threads, 0, 1 and 2 are
        // played, while 3 and 4 end the two loops.
        for (int index; (index = next++) < options.count;) {
            Options trial = options;
            trial.seed += static_cast<std::uint32_t>(index);
            trial.count = 1;
            trial.jobs = 0;
            // Decided before the start, so that the table and the failed command name the drawn
            // map or weapon and not "any". The child decides again, but finds nothing left open.
            trial = Decided(trial);
            const Outcome outcome = RunChild(trial, kLongestTrial);

            const std::scoped_lock lock(output);
            warnings.Add(trial.seed, outcome.log);
            std::printf("[%zu/%d] ", finished.size() + failed.size() + 1, options.count);
            if (outcome.failure.empty()) {
                // RunChild reports a failure when there is no message, so back() has one here.
                finished.push_back({trial, outcome.messages.back()});
                std::printf("%s\n%s", Describe(finished.back()).c_str(),
                            options.isVerbose ? outcome.log.c_str() : "");
            } else {
                failed.push_back(CommandFor(program, trial));
                std::printf("seed %u: %s\n%s\n", trial.seed, outcome.failure.c_str(),
                            outcome.log.substr(0, kLongestShownLog).c_str());
            }
            std::fflush(stdout);
        }
    };
    {
        // The end of this block joins all threads; only then may the tallies be read without the
        // lock.
        std::vector<std::jthread> jobs(options.jobs > 0 ? options.jobs : std::thread::hardware_concurrency());
        for (std::jthread& job : jobs) job = std::jthread(work);
    }
    std::printf("\n%s%s%zu of %d trials failed.\n", Tabulate(finished).c_str(), warnings.Describe().c_str(),
                failed.size(), options.count);
    for (const std::string& command : failed) std::printf("  %s\n", command.c_str());
    return failed.empty() ? 0 : 1;
}

}  // namespace
}  // namespace game::autoplay

int main(int argc, char** argv) {
    using namespace game::autoplay;
    Options options;
    try {
        options = ReadOptions({argv + 1, argv + argc});
        if (!kTrials.contains(options.trial))
            engine::ThrowInvalidOperation("There is no such trial; see --help.");
    } catch (const engine::Error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 2;
    }
    if (options.showsHelp) return std::fputs(Help().c_str(), stdout) < 0;
    try {
        // Supervise gets the options undecided, since each trial draws with its own seed.
        return options.isChild ? PlayHere(Decided(options)) : Supervise(argv[0], options);
    } catch (...) {
        engine::LogException(std::current_exception());
        return 1;
    }
}

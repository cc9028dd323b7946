#include "testing/bench_game.h"

#include "engine/base/log.h"
#include "engine/base/log_console.h"
#include "engine/base/testing/allocation_count.h"

namespace game {
namespace {

// Errors that were logged while the situation was set up count too.
void Report(benchmark::State& state, std::int64_t allocations) {
    static std::int64_t knownErrors = 0;
    state.counters["allocations"] =
        benchmark::Counter(static_cast<double>(allocations), benchmark::Counter::kAvgIterations);
    if (std::exchange(knownErrors, LoggedErrorCount()) != LoggedErrorCount())
        state.SkipWithError("An error was logged.");
}

}  // namespace

BenchGame::BenchGame() {
    ShowAllOnConsole(false);
}

std::int64_t AllocationsSoFar() {
    return engine::allocationCount;
}

void Measure(benchmark::State& state, FunctionRef<void()> work) {
    std::int64_t allocations = 0;
    for (auto _ : state) {
        const std::int64_t before = AllocationsSoFar();
        work();
        allocations += AllocationsSoFar() - before;
    }
    Report(state, allocations);
}

void Measure(benchmark::State& state, FunctionRef<void()> prepare, FunctionRef<void()> work) {
    std::int64_t allocations = 0;
    for (auto _ : state) {
        state.PauseTiming();
        prepare();
        state.ResumeTiming();
        const std::int64_t before = AllocationsSoFar();
        work();
        allocations += AllocationsSoFar() - before;
    }
    Report(state, allocations);
}

}  // namespace game

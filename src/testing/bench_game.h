#pragma once

#include "engine/storage/persistent_directory.h"
#include "testing/game_driver.h"

#include <benchmark/benchmark.h>

namespace game {

// The real game in a benchmark, on an empty data folder. The short ways of `play_*.h` work on it:
//
//     // A frame of a quiet fight. [1 ms, allocations = 0]
//     void BM_FieldFrame(benchmark::State& state) {
//         BenchGame game;
//         StartOnOpenBoard(game);
//         StartQuietFight(game);
//         Measure(state, [&] { game.Step(); });
//     }
//     BENCHMARK(BM_FieldFrame)->Iterations(200);
//
// With a fixed number of iterations the game is started once for each repetition, and not for each trial.
class BenchGame : private engine::TemporaryDataFolder, public GameDriver {
public:
    BenchGame();
};

// Times `work`, and reports its mean number of allocations as the counter "allocations". `prepare` runs
// before each turn and is neither timed nor counted. A logged error spoils the result.
void Measure(benchmark::State& state, FunctionRef<void()> work);
void Measure(benchmark::State& state, FunctionRef<void()> prepare, FunctionRef<void()> work);

// How many blocks the program has allocated so far.
std::int64_t AllocationsSoFar();

}  // namespace game

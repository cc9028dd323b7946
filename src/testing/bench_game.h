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

// Most of these look at the board or at the princess in every frame; none gives anything as time passes.
inline constexpr std::string_view kBusySkills[] = {
    "S_Coal",         "S_Radar",         "S_Bubble",       "S_AirFreshener",
    "S_Catalyst",     "S_SwarmNetwork",  "S_GoldenBullet", "S_Lubricant",
    "S_Shuriken",     "S_PaperAirplane", "S_RustyKnife",   "S_UnbreakableMirror",
    "S_EdibleOil",    "S_GreenPaint",    "S_Dumbbell",     "S_Nest",
    "S_SilverThread", "S_HedgehogSkin",  "S_SeaUrchin",    "S_TwinStars",
    "S_PlumbBob",     "S_PenguinSuit",   "S_LavaBoot",     "S_Wrench",
    "S_PressedBrick", "S_Thorns",        "S_Permafrost",   "S_WinterHorn",
    "S_MoldyBread",   "S_PhoticPanel"};

// Times `work`, and reports its mean number of allocations as the counter "allocations". `prepare` runs
// before each turn and is neither timed nor counted. A logged error spoils the result.
void Measure(benchmark::State& state, FunctionRef<void()> work);
void Measure(benchmark::State& state, FunctionRef<void()> prepare, FunctionRef<void()> work);

// How many blocks the program has allocated so far.
std::int64_t AllocationsSoFar();

}  // namespace game

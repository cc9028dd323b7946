#include "testing/bench_game.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

// A frame of a fight in which nothing happens. [0.2 ms]
void BM_GameIdleFrame(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    StartQuietFight(game);
    Measure(state, [&] { game.Step(); });
}
BENCHMARK(BM_GameIdleFrame)->Iterations(200);

}  // namespace
}  // namespace game

#include "engine/render/draw_system.h"
#include "seeds/seed_manager.h"
#include "seeds/seed_world_driver.h"
#include "testing/bench_game.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"

namespace game {
namespace {

constexpr int kSeeds = 5000, kFrames = 180;

// A fight without enemies, so that a step of the game is mostly the work of its seeds.
struct Meadow {
    explicit Meadow(const benchmark::State& state) {
        StartOnOpenBoard(game);
        StartEmptyFight(game);
        CeaseFire(game);
        driver = SeedWorldDriver::Current();
        SeedWorldDriver::SetRenderBackendMode(static_cast<SeedRenderBackendMode>(state.range(0)));
        game.Step();
        emptyCalls = DrawCalls();
    }
    // Every tenth becomes a fruit.
    void Sow(int count) {
        SeedManager& seeds = *SeedManager::Instance();
        for (int i = 0; i < count; ++i) {
            const float x = lots.Range(-9.0f, 9.0f), y = lots.Range(-5.0f, 5.0f);
            const SeedHandle seed = seeds.PlaceSeed({x, y, 0}, false, 1);
            if (++sown % 10 == 0) seeds.ActivateSeedFromStoredSource(seed, sown % 20 == 0);
        }
    }
    int DrawCalls() {
        game.Picture();
        return game.World().Module<DrawSystem>().LastCounts().drawCalls;
    }
    void Report(benchmark::State& state) {
        state.counters["seeds"] = driver->SeedCount() + driver->FruitCount();
        state.counters["calls"] = DrawCalls() - emptyCalls;
    }

    BenchGame game;
    Ref<SeedWorldDriver> driver;
    Random lots{1};
    int sown = 0, emptyCalls = 0;
};

// A whole frame of the game with 5,000 seeds and fruits at rest, in each way of drawing them.
// [0.5 ms, seeds >= 5000, calls <= 49]
void BM_SeedsAtRest(benchmark::State& state) {
    Meadow meadow(state);
    meadow.Sow(kSeeds);
    meadow.game.Run(1);
    Measure(state, [&] { meadow.game.Step(); });
    meadow.Report(state);
}
BENCHMARK(BM_SeedsAtRest)->DenseRange(0, 2)->Iterations(kFrames);

// The same while as many are sown as expire, so that some 750 are always in the air. Sowing is counted.
// [0.5 ms, seeds >= 5000, calls <= 49]
void BM_SeedsComingAndGoing(benchmark::State& state) {
    constexpr int kPerFrame = 17;
    Meadow meadow(state);
    const auto frame = [&] {
        meadow.Sow(kPerFrame);
        meadow.game.Step();
    };
    for (int i = 0; i < 330; ++i) frame();
    Measure(state, frame);
    meadow.Report(state);
}
BENCHMARK(BM_SeedsComingAndGoing)
    ->Arg(static_cast<int>(SeedRenderBackendMode::EventDrivenSlotChunk))
    ->Iterations(kFrames);

}  // namespace
}  // namespace game

#include "engine/jobs/parallel_for.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace engine {
namespace {

constexpr std::int32_t kItems = 5000;

// About 1 µs.
float Work(std::int32_t item) {
    float value = static_cast<float>(item);
    for (int i = 0; i < 560; ++i) value = value * 0.999f + 0.5f;
    return value;
}

void RunLoop(benchmark::State& state, int workers) {
    const WorkerLimit limit(workers);
    std::vector<float> results(kItems);
    for (auto _ : state) {
        ParallelFor(kItems, 64, [&](std::int32_t begin, std::int32_t end) {
            for (std::int32_t i = begin; i < end; ++i) results[static_cast<std::size_t>(i)] = Work(i);
        });
        benchmark::DoNotOptimize(results.data());
    }
    state.SetItemsProcessed(state.iterations() * kItems);
}

// Aim: 5,000 items of about 1 µs at least 4 times as fast on 8 cores as its peer, the same loop on one. [peer
// / 4] [peer / 4]
void BM_ParallelFor(benchmark::State& state) {
    RunLoop(state, 8);
}
BENCHMARK(BM_ParallelFor)->UseRealTime()->Unit(benchmark::kMicrosecond);

void BM_ParallelFor_Peer(benchmark::State& state) {
    RunLoop(state, 1);
}
BENCHMARK(BM_ParallelFor_Peer)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace engine

BENCHMARK_MAIN();

#include "save/format/sample_units.h"
#include "save/format/save_format.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

SaveFieldBuffer LateRun() {
    SaveFieldBuffer buffer;
    buffer.IsRunCheckpoint = true;
    buffer.ProfileId = SampleId(1);
    buffer.Save("RunAttributeSourceFormatVersion", 16);
    buffer.Save(kSampleUnitsKey, MakeSampleUnits(300, 8));
    return buffer;
}

// A late run: 300 units with eight bonuses each. It is saved in the middle of play, so writing it and reading
// it again takes no more than a frame or so. [20 ms]
void BM_WriteAndReadRun(benchmark::State& state) {
    const SaveFieldBuffer run = LateRun();
    std::size_t length = 0;
    for (auto _ : state) {
        const std::string text = SaveFormat::SerializeFileFields(run);
        length = text.size();
        benchmark::DoNotOptimize(SaveFormat::ParseRunEntries(SaveFormat::ParseFileEnvelope(text), true));
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(length));
}
BENCHMARK(BM_WriteAndReadRun)->Unit(benchmark::kMillisecond);

void BM_WriteRun(benchmark::State& state) {
    const SaveFieldBuffer run = LateRun();
    for (auto _ : state) benchmark::DoNotOptimize(SaveFormat::SerializeFileFields(run));
}
BENCHMARK(BM_WriteRun)->Unit(benchmark::kMillisecond);

void BM_ReadRun(benchmark::State& state) {
    const std::string text = SaveFormat::SerializeFileFields(LateRun());
    for (auto _ : state)
        benchmark::DoNotOptimize(SaveFormat::ParseRunEntries(SaveFormat::ParseFileEnvelope(text), true));
}
BENCHMARK(BM_ReadRun)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace game

BENCHMARK_MAIN();

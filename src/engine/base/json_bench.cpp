#include "engine/base/json.h"
#include "engine/base/random.h"

#include <benchmark/benchmark.h>
#include <nlohmann/json.hpp>

namespace engine {
namespace {

// About 5 MB of what saves and tables are made of: records with short names, numbers and some Chinese text.
const std::string& SampleText() {
    static const std::string text = [] {
        Random random(1);
        JsonValue::Array rows;
        for (int i = 0; i < 22'000; ++i) {
            JsonValue row = JsonValue::NewObject();
            row.Set("ID", "T_Tower_" + std::to_string(i));
            row.Set("Name", "龙之塔");
            row.Set("Description", "Shoots at the \"nearest\" enemy in range and slows it for a moment.");
            row.Set("AttackRange", random.Range(0.0f, 20.0f));
            row.Set("Position", JsonValue::Array{random.Range(-99.0f, 99.0f), random.Range(-99.0f, 99.0f)});
            row.Set("Hp", random.Range(0, 100'000));
            row.Set("CanSell", i % 2 == 0);
            row.Set("Tags", JsonValue::Array{random.Range(0, 40), random.Range(0, 40), random.Range(0, 40)});
            rows.push_back(std::move(row));
        }
        return WriteJson(JsonValue(std::move(rows)));
    }();
    return text;
}

void CountBytes(benchmark::State& state) {
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(SampleText().size()));
}

// Aim: at least half the speed of its peer, nlohmann-json building its tree from the same 5 MB. [2 * peer]
void BM_ReadJson(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(ParseJson(SampleText()));
    CountBytes(state);
}
BENCHMARK(BM_ReadJson)->Unit(benchmark::kMillisecond);

void BM_ReadJson_Peer(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(SampleText()));
    CountBytes(state);
}
BENCHMARK(BM_ReadJson_Peer)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine

BENCHMARK_MAIN();

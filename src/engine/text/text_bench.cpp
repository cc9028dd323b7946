#include "engine/base/testing/allocation_count.h"
#include "engine/base/unicode.h"
#include "engine/text/text_layout.h"

#include <benchmark/benchmark.h>

namespace engine {
namespace {

std::unique_ptr<Font> OpenFont() {
    return std::make_unique<Font>("Text", Font::Recipe{.file = "NotoSansCJK-Regular.ttc", .faceIndex = 2});
}

// 200 Chinese characters that the font has never drawn: a new page of the handbook. Aim: under 100 ms. [100
// ms]
void BM_NewChineseCharacters(benchmark::State& state) {
    constexpr char32_t kFirst = 0x4E00, kLast = 0x9F00;
    std::unique_ptr<Font> font = OpenFont();
    char32_t next = kFirst;
    for (auto _ : state) {
        state.PauseTiming();
        if (next + 200 > kLast) {
            font = OpenFont();
            next = kFirst;
        }
        std::string text;
        for (int i = 0; i < 200; ++i) AppendCharacter(text, next++);
        state.ResumeTiming();
        font->AddCharacters(text);
    }
}
BENCHMARK(BM_NewChineseCharacters)->Unit(benchmark::kMillisecond);

// A tooltip of 200 characters with colours and a line break, laid out again and again. [0.05 ms, allocations
// = 0]
void BM_LayOutTooltip(benchmark::State& state) {
    const std::unique_ptr<Font> font = OpenFont();
    std::string text;
    for (int i = 0; i < 10; ++i) text += "Deals <color=#ff8040>25</color> damage, 并使其减速。";
    TextStyle style;
    style.font = *font;
    style.size = 24;
    TextLayout layout;
    layout.Set(text, style, {400, 300});
    const std::int64_t before = allocationCount;
    for (auto _ : state) {
        layout.Set(text, style, {400, 300});
        benchmark::DoNotOptimize(layout.Quads().data());
    }
    state.counters["allocations"] = static_cast<double>(allocationCount - before);
}
BENCHMARK(BM_LayOutTooltip)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine

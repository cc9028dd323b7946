/*
 * Measures the cost of UI frames: laying out a long list, laying it out with new texts, changing
 * many labels, and moving many small canvases. Each benchmark builds its scene before the timed
 * loop and repeats only the work in question inside it. Where allocations are reported, the global
 * allocationCount is read before and after the loop, so whatever is built earlier does not count.
 * The results are totals over all iterations, not values for one.
 */
#include "engine/base/testing/allocation_count.h"
#include "engine/render/draw_system.h"
#include "engine/render/graphics_device.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/layout/size_fitter.h"
#include "engine/ui/text/label.h"

#include <benchmark/benchmark.h>

namespace engine {
namespace {

// A column of rows, each with a picture, a name and a description that wraps.
class LongList {
public:
    // Builds the canvas, a vertical list that fits its height to its rows, and in each row one
    // picture and two labels. 500 rows thus hold 1000 labels.
    explicit LongList(int rows) {
        SceneObject& canvas = world_.Create("Canvas");
        canvas.Add<Canvas>();
        list_ = &world_.Create("List", &canvas);
        list_->Transform().MakeRect().SetSizeDelta({600, 0});
        Settle(list_->Add<VerticalLayout>());
        list_->Add<SizeFitter>().SetVerticalFit(FitMode::PreferredSize);
        for (int i = 0; i < rows; ++i) {
            SceneObject& row = world_.Create("Row", list_);
            Settle(row.Add<HorizontalLayout>());
            world_.Create("Picture", &row).Add<Image>();
            AddText(row, "Tower " + std::to_string(i));
            AddText(row, "Hits all enemies in its range and slows them for a moment, 并使其减速。");
        }
        // One whole frame runs here, before a benchmark starts its clock.
        world_.Step(0.02);
    }
    SceneObject& List() { return *list_; }
    World& GetWorld() { return world_; }
    // The labels belong to the world below, so these pointers hold only as long as this object
    // lives.
    std::vector<Label*> texts;

private:
    // Children get their width and height from the layout, but are not stretched to fill spare
    // height.
    static void Settle(LineLayout& layout) {
        layout.SetControlsWidth(true);
        layout.SetControlsHeight(true);
        layout.SetExpandsHeight(false);
    }
    void AddText(SceneObject& row, const std::string& text) {
        auto& label = world_.Create("Text", &row).Add<Label>();
        label.SetSize(24);
        label.SetText(text);
        texts.push_back(&label);
    }
    World world_;
    SceneObject* list_ = nullptr;
};

// 500 rows with texts. Aim: under 5 ms, without allocating. [5 ms, allocations = 0]
void BM_LayoutOfRows(benchmark::State& state) {
    LongList list(500);
    RectTransform& rect = *list.List().Transform().TryRect();
    // Read after the list is built and before the first rebuild, so that a single allocation in
    // any round shows up as more than 0.
    const std::int64_t before = allocationCount;
    for (auto _ : state) {
        Layouts::RebuildNow(list.List());
        // Uses the result, so that the compiler cannot drop the work that leads to it.
        benchmark::DoNotOptimize(rect.Size());
    }
    state.counters["allocations"] = static_cast<double>(allocationCount - before);
}
BENCHMARK(BM_LayoutOfRows)->Unit(benchmark::kMillisecond);

// 500 rows whose texts are all new, so that each is measured afresh. Aim: under 5 ms. [5 ms]
void BM_LayoutOfNewTexts(benchmark::State& state) {
    LongList list(500);
    const std::string texts[] = {"Heals the tower 5 points with each wave.", "Burns enemies, 每秒造成伤害。"};
    std::size_t round = 0;
    for (auto _ : state) {
        ++round;
        // The two texts take turns: round 1 sets the second, round 2 the first. No label ever gets
        // the text it already has, which could spare it the measuring.
        for (Label* label : list.texts) label->SetText(texts[round % 2]);
        Layouts::RebuildNow(list.List());
    }
}
BENCHMARK(BM_LayoutOfNewTexts)->Unit(benchmark::kMillisecond);

// Takes everything and draws nothing.
class IdleDevice final : public GraphicsDevice {
public:
    void BeginPicture(int, int, float, const PostProfile*) override {}
    void Draw(const DrawView&, const DrawSink& sink) override {
        // Reading the vertices here keeps the work that filled them from being optimized away.
        benchmark::DoNotOptimize(sink.Vertices().data());
    }
    void EndPicture() override {}
    Bitmap ReadPicture() override { return {}; }
};

// 600 labels of 20 letters, each with a new text in every frame, up to the draw call. Aim: under 2 ms,
// without allocating. [2 ms, allocations = 0]
void BM_ChangingLabels(benchmark::State& state) {
    // Declared before the world, which is given a pointer to it, and so destroyed after it.
    IdleDevice device;
    World world;
    world.Module<DrawSystem>().SetDevice(&device);
    SceneObject& canvas = world.Create("Canvas");
    canvas.Add<Canvas>();
    std::vector<Label*> labels;
    for (int i = 0; i < 600; ++i) {
        SceneObject& object = world.Create("Label", &canvas);
        labels.push_back(&object.Add<Label>());
        // Ten columns of 190 and sixty rows of 18: label 599 stands at (1710, 1062), and all of
        // them together fill 1900 × 1080 without overlapping.
        object.Transform().MakeRect().SetAll(
            {0, 0}, {0, 0}, {0, 0}, {static_cast<float>(i % 10) * 190, static_cast<float>(i / 10) * 18},
            {190, 18});
        labels.back()->SetSize(14);
    }
    int frame = 0;
    const auto step = [&] {
        ++frame;
        char text[32];
        for (std::size_t i = 0; i < labels.size(); ++i) {
            // The remainder keeps the frame number at six digits, so the length never changes.
            // Frame 7 gives label 42 the text "Tower000007/Wave00042", which fits the 32 bytes
            // with its closing zero.
            std::snprintf(text, sizeof text, "Tower%06d/Wave%05d", frame % 1000000, static_cast<int>(i));
            labels[i]->SetText(text);
        }
        world.Step(0.02);
    };
    // Buffers that grow in the first frames do so here, outside the count.
    for (int i = 0; i < 3; ++i) step();
    const std::int64_t before = allocationCount;
    for (auto _ : state) step();
    state.counters["allocations"] = static_cast<double>(allocationCount - before);
    // Four vertices make one letter; the number is that of the last frame.
    state.counters["letters"] = static_cast<double>(world.Module<DrawSystem>().LastCounts().vertices) / 4;
}
BENCHMARK(BM_ChangingLabels)->Unit(benchmark::kMillisecond);

// 300 status bars of units that all move; their contents stay. Aim: under 0.5 ms. [0.5 ms, allocations = 0]
void BM_StatusBars(benchmark::State& state) {
    World world;
    std::vector<SceneObject*> bars;
    for (int i = 0; i < 300; ++i) {
        SceneObject& bar = world.Create("Bar");
        bar.Add<Canvas>().SetMode(CanvasMode::World);
        // Six images on each of 300 canvases make 1800 pictures.
        for (int part = 0; part < 6; ++part) world.Create("Part", &bar).Add<Image>();
        bars.push_back(&bar);
    }
    float x = 0;
    const auto step = [&] {
        x += 0.01f;
        // Only the bar's own position changes; its parts are never touched, so they move just
        // through their parent.
        for (SceneObject* bar : bars) bar->Transform().SetPosition({x, 1, 0});
        world.Step(0.02);
    };
    // The first frame meets all canvases as new and is left out of the count.
    step();
    const std::int64_t before = allocationCount;
    for (auto _ : state) step();
    state.counters["allocations"] = static_cast<double>(allocationCount - before);
}
BENCHMARK(BM_StatusBars)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine
BENCHMARK_MAIN();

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
        world_.Step(0.02);
    }
    SceneObject& List() { return *list_; }
    World& GetWorld() { return world_; }
    std::vector<Label*> texts;

private:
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

// Aim: under 5 ms.
void RebuildLayoutOf500Rows(benchmark::State& state) {
    LongList list(500);
    RectTransform& rect = *list.List().Transform().TryRect();
    for (auto _ : state) {
        Layouts::RebuildNow(list.List());
        benchmark::DoNotOptimize(rect.Size());
    }
}
BENCHMARK(RebuildLayoutOf500Rows)->Unit(benchmark::kMillisecond);

// All texts are new: each is measured afresh. Aim: under 5 ms.
void RebuildLayoutOf500RowsWithNewTexts(benchmark::State& state) {
    LongList list(500);
    const std::string texts[] = {"Heals the tower 5 points with each wave.", "Burns enemies, 每秒造成伤害。"};
    std::size_t round = 0;
    for (auto _ : state) {
        ++round;
        for (Label* label : list.texts) label->SetText(texts[round % 2]);
        Layouts::RebuildNow(list.List());
    }
}
BENCHMARK(RebuildLayoutOf500RowsWithNewTexts)->Unit(benchmark::kMillisecond);

// Status bars of units that all move; their contents stay. Aim: under 0.5 ms.
void MoveWorldCanvases300(benchmark::State& state) {
    World world;
    std::vector<SceneObject*> bars;
    for (int i = 0; i < 300; ++i) {
        SceneObject& bar = world.Create("Bar");
        bar.Add<Canvas>().SetMode(CanvasMode::World);
        for (int part = 0; part < 6; ++part) world.Create("Part", &bar).Add<Image>();
        bars.push_back(&bar);
    }
    float x = 0;
    for (auto _ : state) {
        x += 0.01f;
        for (SceneObject* bar : bars) bar->Transform().SetPosition({x, 1, 0});
        world.Step(0.02);
    }
}
BENCHMARK(MoveWorldCanvases300)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine
BENCHMARK_MAIN();

/*
 * Measures two costs: a world step over a box of settled discs, and a point query among many boxes
 * just after one of them has moved. Both build their scene before the timed loop, so only the
 * loop's own work counts.
 */
#include "engine/bodies/bodies.h"

#include <benchmark/benchmark.h>

namespace engine {
namespace {

// A floor and two walls hold rows of 35 discs, at x from -17 to 17 and with rows 1.1 apart: index
// 36 starts at -16, 1.1.
void FillBox(World& world, int bodies) {
    const auto wall = [&world](Vector2 position, Vector2 size) {
        SceneObject& object = world.Create("Wall");
        object.Transform().SetPosition(position);
        object.Add<BoxCollider>([size](BoxCollider& box) { box.SetSize(size); });
    };
    wall({0, -1}, {40, 1});
    wall({-20, 15}, {1, 40});
    wall({20, 15}, {1, 40});
    for (int i = 0; i < bodies; ++i) {
        SceneObject& object = world.Create("Item");
        object.Transform().SetPosition({static_cast<float>(i % 35) - 17, static_cast<float>(i / 35) * 1.1f});
        object.Add<CircleCollider>();
        object.Add<Body>().isInterpolated = true;
    }
}

// A frame with one step, after all have landed.
void StorageBoxFrame(benchmark::State& state) {
    World world;
    FillBox(world, static_cast<int>(state.range(0)));
    // 300 steps of 0.02 s give the items 6 s to settle before the timing starts.
    for (int i = 0; i < 300; ++i) world.Step(FrameClock::kFixedStep);
    for (auto _ : state) world.Step(FrameClock::kFixedStep);
}
BENCHMARK(StorageBoxFrame)->Arg(100)->Arg(1000)->Unit(benchmark::kMicrosecond);

// What the pointer asks in every frame, with 5,000 units around.
void PickAmongUnits(benchmark::State& state) {
    World world;
    Bodies& bodies = world.Module<Bodies>();
    std::vector<SceneObject*> units;
    for (int i = 0; i < 5000; ++i) {
        units.push_back(&world.Create("Unit"));
        units.back()->Transform().SetPosition({static_cast<float>(i % 100), static_cast<float>(i / 100)});
        units.back()->Add<BoxCollider>([](BoxCollider& box) { box.SetSize({1.5f, 1.5f}); });
    }
    std::vector<RayHit> hits;
    std::size_t at = 0;
    for (auto _ : state) {
        // 7 and 5,000 share no divisor, so each unit has its turn before one is moved again.
        SceneObject& moved = *units[at = (at + 7) % units.size()];
        moved.Transform().Translate({0.01f, 0, 0});
        bodies.RayCast(moved.Transform().Position().XY(), {}, 0, hits);
        benchmark::DoNotOptimize(hits.data());
    }
}
BENCHMARK(PickAmongUnits);

}  // namespace
}  // namespace engine

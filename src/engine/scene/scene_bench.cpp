#include "engine/base/event.h"
#include "engine/scene/world.h"

#include <benchmark/benchmark.h>
#include <boost/signals2.hpp>

namespace engine {
namespace {

class Counter : public Component {
public:
    std::int64_t count = 0;
    void OnUpdate() override { count += Object().Layer() + 1; }
};

void Populate(World& world) {
    for (int i = 0; i < 10'000; ++i) {
        SceneObject& object = world.Create("o");
        if (i % 5 == 0) object.Add<Counter>();
    }
    world.Step(0.001);
}

// Aim: a frame over 10,000 objects with 2,000 frame hooks costs at most 3 times a plain loop over the same
// 2,000 virtual calls. [3 * peer]
void BM_Frame(benchmark::State& state) {
    World world;
    Populate(world);
    for (auto _ : state) world.Step(0.001);
}
BENCHMARK(BM_Frame);

void BM_Frame_Peer(benchmark::State& state) {
    World world;
    Populate(world);
    const std::vector<Counter*> counters = world.FindAll<Counter>();
    for (auto _ : state) {
        for (Component* counter : counters) counter->OnUpdate();
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BM_Frame_Peer);

struct Listener : Receiver {
    std::int64_t heard = 0;
    void Hear(int value) { heard += value; }
};

// Aim: raising an event with 4 listeners is at least twice as fast as its peer, Boost.Signals2. [peer / 2]
void BM_RaiseEvent(benchmark::State& state) {
    Event<int> event;
    Listener listeners[4];
    for (Listener& listener : listeners) event.Add(&listener, &Listener::Hear);
    for (auto _ : state) event.Raise(1);
    benchmark::DoNotOptimize(listeners[0].heard);
}
BENCHMARK(BM_RaiseEvent);

void BM_RaiseEvent_Peer(benchmark::State& state) {
    boost::signals2::signal<void(int)> signal;
    Listener listeners[4];
    for (Listener& listener : listeners) signal.connect([&](int value) { listener.Hear(value); });
    for (auto _ : state) signal(1);
    benchmark::DoNotOptimize(listeners[0].heard);
}
BENCHMARK(BM_RaiseEvent_Peer);

constexpr int kReads = 1000;

// Aim: reading through a Ref costs at most 3 times a raw pointer. [3 * peer]
void BM_ReadThroughRef(benchmark::State& state) {
    World world;
    std::vector<Ref<Counter>> refs;
    for (int i = 0; i < kReads; ++i) refs.emplace_back(world.Create("o").Add<Counter>());
    for (auto _ : state) {
        std::int64_t sum = 0;
        for (const Ref<Counter>& ref : refs) sum += ref->count;
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(BM_ReadThroughRef);

void BM_ReadThroughRef_Peer(benchmark::State& state) {
    World world;
    std::vector<Counter*> pointers;
    for (int i = 0; i < kReads; ++i) pointers.push_back(&world.Create("o").Add<Counter>());
    for (auto _ : state) {
        std::int64_t sum = 0;
        for (const Counter* pointer : pointers) sum += pointer->count;
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(BM_ReadThroughRef_Peer);

}  // namespace
}  // namespace engine

BENCHMARK_MAIN();

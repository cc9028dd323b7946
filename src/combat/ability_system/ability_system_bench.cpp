// 256 units with 8 effects each, as in a late wave. What happens in every frame may not allocate.

#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/test_world.h"
#include "engine/base/testing/allocation_count.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

// 256 units with 8 effects make 2,048 periodic callbacks a frame. The scheduler's limit per tick
// and the check in BM_LateWaveFrame hold that product as a plain number, so change them together.
constexpr int kUnits = 256;
constexpr int kEffectsPerUnit = 8;
constexpr double kFrameSeconds = 0.02;
constexpr int kHitsPerFrame = 2000;

// One instance serves all eight definitions, so periods adds up over every unit and effect.
class Counting final : public GameplayEffectLogic {
public:
    std::int64_t periods = 0;
    void OnPeriodic(const Context&) override { ++periods; }
};

// Takes every event that comes, one wait after the other.
class Waiting final : public GameplayAbility {
public:
    engine::Task<void> ActivateAsync(AbilityContext context, engine::CancellationToken token) override {
        // The loop has no exit of its own. Each round begins its next wait while the last event is
        // still being delivered, which is what makes the source pool matter.
        for (;;) {
            auto wait = context.Tasks().WaitGameplayEventAsync(context.executionScope,
                                                               GameplayEventType::Custom, 0, token);
            const GameplayEvent event = co_await wait;
            benchmark::DoNotOptimize(event.value);
        }
    }
};

// Each benchmark builds its own wave, so none inherits effects or damage from another. The
// constructor registers definitions, sets the options, starts the world, adds units, applies
// effects and then runs a few frames.
struct LateWave {
    TestWorld test;
    std::shared_ptr<Counting> logic = std::make_shared<Counting>();
    std::vector<EffectRuntimeId> effects;
    AbilityRuntimeId waiting;
    std::vector<std::shared_ptr<AbilitySystemComponent>> units;
    TestReceiver listener{[](auto&, auto&) {}};

    // Each effect has a period that ends in every frame.
    LateWave() {
        for (int i = 0; i < kEffectsPerUnit; ++i) {
            GameplayEffectDefinitionBuilder builder;
            // The number keeps the asset ids apart, from Bench.Effect0 to Bench.Effect7, so that
            // there are eight definitions and not one applied eight times.
            builder.assetId = "Bench.Effect" + std::to_string(i);
            builder.durationType = GameplayEffectDurationType::Infinite;
            // As a float, 0.02 is a little below the double that the frame advances by, so a frame
            // doesn't fall short of the period.
            builder.period = static_cast<float>(kFrameSeconds);
            builder.periodExecutionPolicy = GameplayEffectPeriodExecutionPolicy::OncePerTick;
            // All eight add to the same attribute, which gives BM_ReadAttributeForShot its eight
            // modifiers.
            builder.modifiers = {{test.power, AttributeModifierOperation::FlatAdd, 1}};
            builder.grantedTags = {test.Tag("Bench.Tag" + std::to_string(i))};
            builder.logic = logic;
            effects.push_back(test.Register(builder));
        }
        GameplayAbilityDefinitionBuilder ability;
        ability.assetId = "Bench.Waiting";
        ability.executionPolicy = GameplayAbilityExecutionPolicy::Passive;
        ability.logic = std::make_shared<Waiting>();
        // Registered here with the rest, before the start, but granted only in BM_WaitForEvent.
        waiting = test.Register(ability);
        *test.options = {.initialEntityCapacity = 256,
                         .initialAbilityCapacityPerEntity = 4,
                         .initialExecutionCapacityPerEntity = 2,
                         .initialEffectCapacityPerEntity = 8,
                         .initialModifierCapacityPerEntity = 8,
                         .initialEventListenerCapacityPerEntity = 8,
                         .initialCueCapacityPerEntity = 4,
                         .initialSchedulerCapacity = 512,
                         .initialCommandCapacity = 128,
                         .maxScheduledCallbacksPerTick = 2048};
        test.Start();
        for (int i = 0; i < kUnits; ++i) {
            units.push_back(test.AddUnit(std::int64_t{1} << 60));
            // One receiver with an empty body listens on every unit, so a hit's cost includes
            // delivering its event.
            units.back()->Events().Register(GameplayEventType::DamageCommitted, 0, 0,
                                            GameplayEventListenerOwner::External(), &listener);
        }
        // The first unit is the source of every effect. BM_ApplyMerging names the same source
        // again so that its applications meet the ones made here.
        for (const auto& unit : units)
            for (const EffectRuntimeId effect : effects)
                unit->ApplyEffect(TestWorld::Spec(effect, *units.front()));
        // Lets lists and pools grow to their working size before anything is counted.
        for (int i = 0; i < 3; ++i) Frame();
    }
    void Frame() {
        test.Advance(kFrameSeconds);
        // 2,000 hits over 256 units: units 0 to 207 are hit eight times a frame, the others seven
        // times.
        for (int i = 0; i < kHitsPerFrame; ++i) Hit(i);
    }
    void Hit(int i) {
        // 7 and 256 share no factor, so the attackers pass through all units too. Hit 1 goes from
        // unit 7 to unit 1; attacker and target are the same only when i is a multiple of 128.
        const AbilitySystemComponent& from = *units[static_cast<std::size_t>(i * 7 % kUnits)];
        test.world->SubmitDamage(TestWorld::Hit(from, *units[static_cast<std::size_t>(i % kUnits)], 10));
    }
};

template <class Work>
void Measure(benchmark::State& state, std::int64_t itemsEach, Work&& work) {
    // One uncounted round first, so that memory taken once at the first use doesn't show up.
    work();
    const std::int64_t before = engine::allocationCount;
    for (auto _ : state) work();
    // The total over all iterations, not an average: a single allocation in a long run still shows
    // as 1.
    state.counters["allocations"] = static_cast<double>(engine::allocationCount - before);
    state.SetItemsProcessed(state.iterations() * itemsEach);
}

// Aim: 2,048 due callbacks and 2,000 hits in one frame take under 4 ms on one core, without allocation.
// [4 ms, allocations = 0]
void BM_LateWaveFrame(benchmark::State& state) {
    LateWave wave;
    Measure(state, 1, [&] { wave.Frame(); });
    // With fewer callbacks the time would be for a lighter frame. Only the last tick is looked at.
    if (wave.test.world->Scheduler().LastTickProcessedCount() != 2048)
        state.SkipWithError("not all were due");
}
BENCHMARK(BM_LateWaveFrame)->Unit(benchmark::kMillisecond);

// Aim: a scheduled callback doesn't allocate. [allocations = 0]
void BM_ScheduledCallbacks(benchmark::State& state) {
    LateWave wave;
    // Counts 2,048 items a round, so the reported rate is callbacks per second, not frames.
    Measure(state, kUnits * kEffectsPerUnit, [&] { wave.test.Advance(kFrameSeconds); });
}
BENCHMARK(BM_ScheduledCallbacks)->Unit(benchmark::kMicrosecond);

// Aim: a hit doesn't allocate. [allocations = 0]
void BM_Hit(benchmark::State& state) {
    LateWave wave;
    int i = 0;
    Measure(state, 1, [&] { wave.Hit(++i); });
}
BENCHMARK(BM_Hit);

// Aim: one more application of an effect that is there doesn't allocate. [allocations = 0]
void BM_ApplyMerging(benchmark::State& state) {
    LateWave wave;
    std::size_t i = 0;
    Measure(state, 1, [&] {
        ++i;
        // 8 divides 256, so a unit meets the same effect each time it comes round: unit 9 gets
        // effect 1. All of these pairs exist since the constructor.
        wave.units[i % kUnits]->ApplyEffect(
            TestWorld::Spec(wave.effects[i % kEffectsPerUnit], *wave.units.front()));
    });
}
BENCHMARK(BM_ApplyMerging);

// Aim: an effect that comes and goes doesn't allocate either. [allocations = 0]
void BM_ApplyAndRemove(benchmark::State& state) {
    LateWave wave;
    AbilitySystemComponent& unit = *wave.units[9];
    // The effect from the constructor has to go first, or the first application would find it
    // still there.
    unit.RemoveEffect(unit.TryGetTargetEffect(wave.effects[3])->handle,
                      GameplayEffectRemovalReason::Dispelled);
    // Built once outside the loop, so that making the spec is neither timed nor counted.
    const GameplayEffectSpec spec = TestWorld::Spec(wave.effects[3], *wave.units[5]);
    Measure(state, 1, [&] {
        unit.RemoveEffect(unit.ApplyEffect(spec).handle, GameplayEffectRemovalReason::Dispelled);
    });
}
BENCHMARK(BM_ApplyAndRemove);

// Aim: an ability that waits for one event after the other doesn't allocate. [allocations = 0]
void BM_WaitForEvent(benchmark::State& state) {
    LateWave wave;
    AbilitySystemComponent& unit = *wave.units[9];
    unit.ActivateAbility(
        unit.GrantAbility({.abilityRuntimeId = wave.waiting, .source = GameplaySource(unit.Owner(), 0, 0)}));
    // With an empty pool, activation makes one wait source and this event a second, because the
    // first comes back only after the next wait has begun. From then on the two take turns.
    unit.SendEvent({});
    Measure(state, 1, [&] { unit.SendEvent({}); });
}
BENCHMARK(BM_WaitForEvent);

// Aim: reading a stat with eight modifiers for a shot doesn't allocate. [allocations = 0]
void BM_ReadAttributeForShot(benchmark::State& state) {
    LateWave wave;
    const AttributeSet& attributes = wave.units[9]->Attributes();
    Measure(state, 1, [&] {
        // The sum depends on both reads, so neither can be optimised away.
        benchmark::DoNotOptimize(attributes.GetCurrentValueForShot(wave.test.power, 2, 0.5f) +
                                 attributes.GetCurrentValue(wave.test.power));
    });
}
BENCHMARK(BM_ReadAttributeForShot);

}  // namespace
}  // namespace game

BENCHMARK_MAIN();

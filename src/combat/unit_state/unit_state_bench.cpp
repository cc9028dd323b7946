// One tower in a late run: 40 bonuses, most of them on its attack. Reads for a shot may not allocate.

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/test_units.h"
#include "engine/base/testing/allocation_count.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

constexpr EUnitProperty kAttack = EUnitProperty::Atk;
constexpr int kBonuses = 40;
constexpr int kUnits = 300;

AttributeContributionRequest Request(const UnitState& unit, std::string_view rule, float value) {
    return {.objectId = 1,
            .entity = unit.Entity(),
            .ruleId = rule,
            .property = kAttack,
            .bonus = EPropertyBonusType::AddValue,
            .value = value};
}

struct LateRun {
    TestUnits test;
    std::shared_ptr<AttributeContributionService> service = AttributeContributionService::Create(
        *test.world, [](SceneObject&) -> AbilitySystemComponent* { return nullptr; },
        [this](EntityHandle entity) { return test.units->TryGetByEntity(entity); });
    UnitStatePtr tower = test.AddUnit();

    LateRun() {
        for (int i = 0; i < kBonuses; ++i) {
            AttributeContributionHandle handle;
            service->SetSourceValue(handle, Request(*tower, "Skill.Number" + std::to_string(i), 1));
        }
    }
};

void CountAllocations(benchmark::State& state, std::int64_t before) {
    state.counters["allocations"] =
        static_cast<double>(engine::allocationCount - before) / static_cast<double>(state.iterations());
}

// A skill gives a tower attack and takes it back. [20 us]
void BM_AddAndRemoveBonus(benchmark::State& state) {
    LateRun run;
    for (auto _ : state) {
        AttributeContributionHandle handle;
        run.service->SetSourceValue(handle, Request(*run.tower, "Skill.Alarm.Attack", 5));
        run.service->Remove(handle);
    }
}
BENCHMARK(BM_AddAndRemoveBonus);

// A bonus follows a number that moves all the time, such as a tower's weight. [5 us]
void BM_ChangeBonus(benchmark::State& state) {
    LateRun run;
    AttributeContributionHandle handle;
    float value = 1;
    for (auto _ : state) {
        value = value > 100 ? 1 : value + 1;
        run.service->SetSourceValue(handle, Request(*run.tower, "Tower.Mechanic.WeightRange", value));
    }
}
BENCHMARK(BM_ChangeBonus);

// What each shot asks for its damage. [1 us, allocations = 0]
void BM_ReadForShot(benchmark::State& state) {
    LateRun run;
    const std::int64_t before = engine::allocationCount;
    for (auto _ : state) {
        const float value = run.tower->ReadScalarForShot(kAttack, 2, 0.5f);
        benchmark::DoNotOptimize(run.tower->ClampScalarValue(kAttack, value));
    }
    CountAllocations(state, before);
}
BENCHMARK(BM_ReadForShot);

// Every hit writes a resource; nobody may wait for memory there. [2 us, allocations = 0]
void BM_TakeHit(benchmark::State& state) {
    LateRun run;
    const auto hit = [&] {
        run.tower->ChangeResource(UnitResource::Health, -1, run.tower->GetResourceReason("Damage", "Health"));
    };
    hit();
    const std::int64_t before = engine::allocationCount;
    for (auto _ : state) hit();
    CountAllocations(state, before);
}
BENCHMARK(BM_TakeHit);

// A checkpoint at the end of a late round. It falls into one frame. [8 ms]
void BM_Capture300Units(benchmark::State& state) {
    TestUnits test;
    for (int i = 0; i < kUnits; ++i) {
        const UnitStatePtr unit = test.AddUnit();
        unit->SetScrapClaimTriggerCount(3);
        unit->SetAttachmentContent(UnitAttachmentSlot::Coating, "P_DiamondCoating", "1");
        for (int j = 0; j < 5; ++j)
            unit->AddPersistentAttributeSource(TestUnits::Reason(*unit, "Growth." + std::to_string(j)),
                                               kAttack, EPropertyBonusType::AddValue, 1);
    }
    for (auto _ : state) benchmark::DoNotOptimize(test.units->CapturePersistent());
}
BENCHMARK(BM_Capture300Units)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace game

BENCHMARK_MAIN();

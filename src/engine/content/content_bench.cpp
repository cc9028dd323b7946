/*
 * Times two jobs of the content code, each beside a peer that sets the measure for it. Copying a
 * template is held against building the same 20 objects by hand, and reading a thousand records
 * against merely parsing their JSON. Both sides of a pair must keep doing the same work on the
 * same data, or their ratio means nothing.
 */
#include "engine/content/assets.h"
#include "engine/content/demo/demo_components.h"
#include "engine/content/instantiate.h"
#include "engine/registry/records.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"

#include <benchmark/benchmark.h>

namespace engine {
namespace {

class Part : public Component {
public:
    float weight = 1;
    std::int32_t count = 0;
    std::string label;
    Vector3 offset;
    Color tint;
    bool isShown = true;
    Ref<SceneObject> root;
};
REGISTER_TYPE(Part)
    .Field("weight", &Part::weight)
    .Field("count", &Part::count)
    .Field("label", &Part::label)
    .Field("offset", &Part::offset)
    .Field("tint", &Part::tint)
    .Field("isShown", &Part::isShown)
    .Field("root", &Part::root);

constexpr int kParts = 19;

void FillPart(SceneObject& object, SceneObject& root, int index) {
    object.Transform().SetLocalPosition({static_cast<float>(index), 2, 0});
    // The component comes back as its base class; the cast holds because the class asked for is
    // Part's own.
    Part& part = static_cast<Part&>(object.AttachComponent(ComponentClass::Of<Part>()));
    part.weight = static_cast<float>(index);
    part.count = index;
    part.label = "part";
    part.offset = {1, 2, 3};
    part.tint = {1, 0.5f, 1, 1};
    part.root = root;
}

// 20 objects with a component each.
void Fill(SceneObject& root) {
    FillPart(root, root, 0);
    for (int i = 1; i <= kParts; ++i) FillPart(root.AddChild("Part"), root, i);
}

// Aim: at most 5 times building the same objects by hand. [5 * peer]
void BM_CopyTemplate(benchmark::State& state) {
    World world;
    // Made once outside the loop, so that only the copying is timed.
    const auto original = SceneObject::CreateTemplate("Original");
    Fill(*original);
    for (auto _ : state) {
        SceneObject& copy = Instantiate(*original);
        // Cleaning up stays out of the time. It is still done in each round, as otherwise the
        // world would fill with copies and later rounds would run under other conditions than the
        // first.
        state.PauseTiming();
        world.DestroyNow(copy);
        world.Step(0.01);
        state.ResumeTiming();
    }
}
BENCHMARK(BM_CopyTemplate);
void BM_CopyTemplate_Peer(benchmark::State& state) {
    World world;
    for (auto _ : state) {
        SceneObject& built = world.CreateDormant("Original(Clone)");
        Fill(built);
        // Waking belongs to the time measured, as does the filling before it.
        world.Wake(built);
        state.PauseTiming();
        world.DestroyNow(built);
        world.Step(0.01);
        state.ResumeTiming();
    }
}
BENCHMARK(BM_CopyTemplate_Peer);

struct Row {
    std::string ID, Name, Description;
    std::int32_t Hp = 0, BuyCost = 0;
    float AttackRange = 0, AttackSpeed = 0;
    bool CanSell = false;
    std::vector<std::string> CombFormula;
};
// These names match the keys that ThousandRows writes; change them together.
REGISTER_TYPE(Row)
    .Field("ID", &Row::ID)
    .Field("Name", &Row::Name)
    .Field("Description", &Row::Description)
    .Field("Hp", &Row::Hp)
    .Field("BuyCost", &Row::BuyCost)
    .Field("AttackRange", &Row::AttackRange)
    .Field("AttackSpeed", &Row::AttackSpeed)
    .Field("CanSell", &Row::CanSell)
    .Field("CombFormula", &Row::CombFormula);

std::string ThousandRows() {
    std::string text = "[";
    // Only the ID differs between rows, from T_0 to T_999. Each row but the first brings the comma
    // before it.
    for (int i = 0; i < 1000; ++i)
        text += (i ? "," : "") + std::string(R"({"ID":"T_)") + std::to_string(i) +
                R"(","Name":"Tower","Description":"A tower that shoots at what comes near.","Hp":100,)"
                R"("BuyCost":12,"AttackRange":4.25,"AttackSpeed":1.5,"CanSell":true,)"
                R"("CombFormula":["T_Pistol","T_Rifle"]})";
    return text + "]";
}

// Aim: at most twice the bare JSON parse. [2 * peer]
void BM_LoadRecords(benchmark::State& state) {
    const std::string text = ThousandRows();
    // Nobody uses the records, so without DoNotOptimize the compiler might drop the work.
    for (auto _ : state)
        benchmark::DoNotOptimize(RecordFromJson<std::vector<Row>>(text, ReadStyle::TableRows));
}
BENCHMARK(BM_LoadRecords);
void BM_LoadRecords_Peer(benchmark::State& state) {
    const std::string text = ThousandRows();
    // Parses the same text but fills no rows, so the difference to the other is the cost of making
    // records.
    for (auto _ : state) benchmark::DoNotOptimize(ParseJson(text));
}
BENCHMARK(BM_LoadRecords_Peer);

}  // namespace
}  // namespace engine

// Defines main, so it stands outside the namespaces and may occur only once in the program.
BENCHMARK_MAIN();

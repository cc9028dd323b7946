/*
 * Measures what a frame costs the gene and tower mechanisms on boards in a quiet fight. Two
 * benchmarks share a hand-linked crowd of dynamic genes and differ in what they do before a frame;
 * the third ticks a row of services on a mixed board of placed units. The boards are built and
 * stepped before measuring begins, so that their set-up stays out of the result.
 */
#include "combat/session/combat_host_services.h"
#include "economy/coin_manager.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/gene_laser_network_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/towers/charging_compensation_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/towers/trap_runtime_service.h"
#include "run/waves/spawn_manager.h"
#include "testing/bench_game.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

constexpr float kFrame = 1.0f / 60;

// Takes the services from the dragon's tower, so a board has to be started before this is called.
const CombatHostServices& Services() {
    return *DragonUnit().Get<TowerBase>().Services();
}

// 128 dynamic genes, each linked to two of 16 guns. No board holds so many, so the links are made by hand.
DynamicGeneRuntimeService& LinkManyGenes(BenchGame& game) {
    constexpr const char* kGenes[] = {
        "P_MidasStone",      "P_FruitBasket",   "P_MartyrsGear",     "P_OverheatedReactor",
        "P_SpaceEngine",     "P_Guillotine",    "P_Rangefinder",     "P_BloodPact",
        "P_ColdVault",       "P_GravityAnchor", "P_IronBloodfang",   "P_WhiteLily",
        "P_EternalTentacle", "P_PhantomWeight", "P_PhantomRecycler", "P_LizardTails"};
    // Sixteen kinds with eight copies make the 128 genes.
    constexpr int kGuns = 16, kOfEachKind = 8;
    StartOnOpenBoard(game);
    std::vector<TowerBase*> guns;
    // Two rows of eight: gun 9 stands in column 1 of row 1.
    for (int gun = 0; gun < kGuns; ++gun) guns.push_back(&PutTower(game, "T_Pistol", {gun % 8, gun / 8}));
    StartQuietFight(game);
    CoinManager::Instance()->SetCoin(40);
    std::vector<GeneBase*> genes;
    // Copies of a kind lie next to each other in the list, which the linking below builds on.
    for (const char* id : kGenes)
        for (int copy = 0; copy < kOfEachKind; ++copy)
            genes.push_back(SpawnManager::Instance()->SpawnGene(id));
    game.Step(5);

    DynamicGeneRuntimeService& dynamic = *Services().DynamicGenes();
    // Links 2n and 2n + 1 belong to gene n: gene 17 has links 34 and 35, which go to guns 2 and 3.
    // The eight copies of a kind own 16 links in a row, so each gun gets one link from each kind.
    for (std::size_t link = 0; link < 2 * genes.size(); ++link) {
        SceneObject* gun = &guns[link % kGuns]->Object();
        dynamic.ApplyDynamicGeneLink(gun, dynamic.Session().Ensure(gun),
                                     genes[link / 2]->Object().InstanceId(), 1, {});
    }
    game.Step(5);
    return dynamic;
}

void MeasureDynamicGenes(benchmark::State& state, FunctionRef<void()> prepare) {
    BenchGame game;
    DynamicGeneRuntimeService& dynamic = LinkManyGenes(game);
    // A smaller crowd would give a better time without being faster, so the run is given up
    // instead.
    if (dynamic.DynamicGeneSources().size() != 128 || dynamic.DynamicGeneLinks().size() != 256)
        return state.SkipWithError("Genes or links are missing.");
    // The preparation is handed over apart from the measured body, which holds the gameplay tick
    // and then the flush of the weight consumers.
    Measure(state, prepare, [&] {
        dynamic.TickDynamicGeneGameplay(kFrame);
        dynamic.FlushWeightConsumers();
    });
}

// A frame of 128 dynamic genes with 256 links, while nothing changes. [0.3 ms, allocations = 0]
void BM_MechanicDynamicGenesAtRest(benchmark::State& state) {
    MeasureDynamicGenes(state, [] {});
}
BENCHMARK(BM_MechanicDynamicGenesAtRest)->Iterations(1000);

// The same while the coins change in every frame, so that 16 links write their bonus anew. [0.3 ms]
void BM_MechanicDynamicGenesFollowCoins(benchmark::State& state) {
    int frame = 0;
    // The coins go 42, 40, 42 and so on. Each frame sees a change, yet the wealth doesn't drift
    // over the run.
    MeasureDynamicGenes(state, [&] { CoinManager::Instance()->SetCoin(40 + 2 * (++frame % 2)); });
}
BENCHMARK(BM_MechanicDynamicGenesFollowCoins)->Iterations(300);

// All other mechanisms that look at every frame, on a crowded board in a quiet fight. [0.1 ms, allocations =
// 0]
void BM_MechanicWatchersAtRest(benchmark::State& state) {
    // Guns, charging genes, a laser hub, crowns, traps and weights stand together, so that the
    // services ticked below have units on the board to look at.
    const std::pair<const char*, Vector2Int> kUnits[] = {
        {"T_Pistol", {0, 0}},       {"P_IRLaser", {1, 0}},      {"T_Pistol", {2, 0}},
        {"T_Pistol", {1, 1}},       {"P_CrownofGuns", {0, 1}},  {"P_DominionCrown", {1, 2}},
        {"T_ChargeGun", {3, 0}},    {"P_EnergyCell", {3, 1}},   {"P_Resonator", {4, 1}},
        {"P_MoneyTree", {5, 0}},    {"T_BasicMine", {7, 0}},    {"T_RustySpikes", {8, 0}},
        {"T_GoldConeGun", {0, 4}},  {"P_AstralAnchor", {0, 5}}, {"P_GoldenWeight", {1, 5}},
        {"P_GildLens", {2, 5}},     {"P_BlightCrown", {2, 1}},  {"T_ChargeGun", {8, 5}},
        {"T_StoneBreaker", {8, 6}}, {"P_Safe", {8, 2}}};
    BenchGame game;
    StartOnOpenBoard(game);
    for (const auto& [id, cell] : kUnits) PutUnit(game, id, cell);
    StartQuietFight(game);
    game.Step(5);
    // Looked up once, outside the measured body.
    const CombatHostServices& services = Services();
    // There is no preparation here, and the same frame time goes to the services that take one.
    Measure(state, [&] {
        services.Traps()->Tick(kFrame);
        services.DynamicGenes()->TickDynamicGeneGameplay(kFrame);
        services.EconomyCharge()->Tick(kFrame);
        services.GeneLaserNetworks()->Tick(kFrame);
        services.ChargingCompensation()->Tick();
        services.TowerMechanics()->Dispatch()->Tick(kFrame);
        services.ManaRuntime()->ManaGenes()->Tick();
        services.TowerMechanics()->TickSeedActivationGameplay();
    });
}
BENCHMARK(BM_MechanicWatchersAtRest)->Iterations(1000);

}  // namespace
}  // namespace game

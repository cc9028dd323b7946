#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_host_services.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "testing/bench_game.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Guns and genes of one cell each, like the squares of a chessboard: the most units and links that a board
// holds. Rows of connectors can join them all into one network.
void FillBoard(GameDriver& game, std::span<const char* const> genes, bool isOneNetwork) {
    std::size_t next = 0;
    for (int y = 0; y < Board().mapSize.y; ++y)
        for (int x = 0; x < Board().mapSize.x; ++x) {
            if (UnitOnCell({x, y})) continue;
            const bool isRow = isOneNetwork && (x % 3 == 1 || y == 0);
            PutUnit(game,
                    isRow              ? "P_Connector1"
                    : (x + y) % 2 == 0 ? "T_Pistol"
                                       : genes[next++ % genes.size()],
                    {x, y});
        }
}

constexpr const char* kGenes[] = {"P_Spring",      "P_PoisonPowder", "P_Scope",     "P_ManaCoil",
                                  "P_GlassBottle", "P_FrostGem",     "P_IronThorn", "P_RotPotion"};

void MeasureUpdates(benchmark::State& state, std::span<const char* const> genes, bool isOneNetwork = false) {
    BenchGame game;
    StartOnOpenBoard(game);
    FillBoard(game, genes, isOneNetwork);
    StartQuietFight(game);
    LinkManager& links = *LinkManager::Instance();
    Measure(
        state, [&] { game.Step(); }, [&] { links.UpdateLinks(); });
    state.counters["units"] = static_cast<double>(links.AllLinks.size());
}

// A link update on a full board of 12 by 8 cells; one runs at every death in combat. [2 ms]
void BM_LinkUpdateOfAFullBoard(benchmark::State& state) {
    MeasureUpdates(state, kGenes);
}
BENCHMARK(BM_LinkUpdateOfAFullBoard)->Iterations(200);

// The same, where every fifth gene is a connector. [2 ms]
void BM_LinkUpdateWithConnectors(benchmark::State& state) {
    constexpr const char* kSomeConnectors[] = {
        "P_Spring",   "P_PoisonPowder", "P_Connector1", "P_ManaCoil",  "P_GlassBottle",
        "P_FrostGem", "P_IronThorn",    "P_Connector1", "P_RotPotion", "P_Scope"};
    MeasureUpdates(state, kSomeConnectors);
}
BENCHMARK(BM_LinkUpdateWithConnectors)->Iterations(200);

// The same, where all 92 units are linked to one another. [12 ms]
void BM_LinkUpdateOfOneNetwork(benchmark::State& state) {
    MeasureUpdates(state, kGenes, true);
}
BENCHMARK(BM_LinkUpdateOfOneNetwork)->Iterations(100);

// Building one shot from ten linked rules: statuses, hit rules and pooled effects. [allocations = 0]
void BM_LinkShotOfTenRules(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    TowerBase& gun = PutTower(game, "T_Pistol", {0, 1});
    int x = 1;
    for (const char* id :
         {"P_PoisonPowder", "P_FrostGem", "P_RotPotion", "P_ExplosiveGunpowder", "P_DiffusionToxicDust",
          "P_TTPaddle", "P_TriangleRuler", "P_GildedEmber", "P_VampireFang", "P_Balloon"}) {
        PutUnit(game, "P_Connector1", {x, 1});
        PutUnit(game, id, {x++, 0});
    }
    const std::size_t rules = gun.Services()->LinkedProjectiles()->ProvidersOf(&gun.Object()).size();
    if (rules < 10) return state.SkipWithError("The gun has fewer than ten rules.");
    BulletInfo info = gun.GetBulletInfo();
    const auto build = [&] {
        BulletRuntimeSpawnCapture shot;
        BulletRuntimeSpawnCaptureBuilder::TryBuild(&info, &gun, nullptr, nullptr, true, shot);
        // As the bullet does at its end.
        for (const BulletEffectPtr& effect : shot.RuntimeEffects)
            if (auto* pooled = dynamic_cast<PooledBulletEffect*>(effect.get())) pooled->Recycle();
    };
    build();
    Measure(state, build);
    state.counters["rules"] = static_cast<double>(rules);
}
BENCHMARK(BM_LinkShotOfTenRules)->Iterations(20000);

}  // namespace
}  // namespace game

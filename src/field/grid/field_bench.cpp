#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/enemy_flow_field.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/physics2d/light_body.h"
#include "testing/bench_game.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

// The way to the dragon, anew, on a board with 14 obstacles. [50 us, allocations = 0]
void BM_FieldRebuildFlowField(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    game.Find<ObstacleSpawner>().RespawnObstaclesByRule(14);
    EnemyFlowField& field = *Board().EnemyFlowField();
    field.EnsureField();
    Measure(state, [&] {
        field.MarkDirty();
        if (!field.EnsureField()) state.SkipWithError("The board has no way to the dragon.");
    });
}
BENCHMARK(BM_FieldRebuildFlowField)->Iterations(2000)->Unit(benchmark::kMicrosecond);

// A gun on every tile, and 500 enemies in rings round the board, where the walls of a full board hold them.
// The guns hold their fire, so that the enemies stay.
std::vector<TowerAttackSolverBase*> BesiegeFullBoard(GameDriver& game) {
    StartOnOpenBoard(game);
    std::vector<TowerAttackSolverBase*> guns;
    for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index)
        if (const Vector2Int cell = Board().IndexToGridPos(index); !UnitOnCell(cell))
            guns.emplace_back(PutTower(game, "T_Pistol", cell).attackSolver.Get())->SetEnabled(false);
    StartQuietFight(game);

    const Vector2 edge = Board().mapSize.ToFloat() / 2;
    int enemies = 0;
    for (float gap = 0.4f; enemies < 500; gap += 0.6f) {
        const Vector2 half = edge + Vector2{gap, gap};
        const auto put = [&](Vector2 at) {
            if (enemies++ < 500) PutEnemy(game, "Common", at).Rb()->SetBodyType(LightBodyType::Static);
        };
        for (const float side : {-1.0f, 1.0f}) {
            for (float x = -half.x; x < half.x; x += 0.6f) put({x, half.y * side});
            for (float y = -half.y; y < half.y; y += 0.6f) put({half.x * side, y});
        }
    }
    game.Step(3);
    return guns;
}

// The worst frame: every gun of a full board looks for its targets at once. [0.2 ms, allocations = 0]
void BM_FieldFindTargets(benchmark::State& state) {
    BenchGame game;
    const std::vector<TowerAttackSolverBase*> guns = BesiegeFullBoard(game);
    const auto targetsEach = static_cast<std::int32_t>(state.range(0));
    int armed = 0;
    const auto look = [&] {
        armed = 0;
        for (TowerAttackSolverBase* gun : guns) {
            gun->TargetDetector->GetSortedFirstTarget(gun->lockedTargets, targetsEach);
            armed += gun->IfHaveValidTarget();
        }
    };
    look();
    const auto nextFrame = [&] {
        for (TowerAttackSolverBase* gun : guns) gun->parentTower->SetHp(gun->parentTower->MaxHp());
        game.Step();
    };
    Measure(state, nextFrame, look);
    if (armed < std::ssize(guns) / 2) state.SkipWithError("Most guns have found nobody.");
}
BENCHMARK(BM_FieldFindTargets)->Arg(1)->Arg(3)->Iterations(60)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace game

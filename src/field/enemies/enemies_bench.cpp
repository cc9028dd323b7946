#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_world.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/waves/spawn_manager.h"
#include "testing/bench_game.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"

#include <cmath>

namespace game {
namespace {

// A dragon that doesn't answer and outlasts everything.
void StartSiege(BenchGame& game) {
    StartOnOpenBoard(game);
    StartEmptyFight(game);
    CeaseFire(game);
    TowerBase& dragon = DragonUnit().Get<TowerBase>();
    dragon.SetMaxHp(100'000'000);
    dragon.SetHp(100'000'000);
}

// One to a square unit, in a spiral round the dragon.
Vector2 PlaceInCrowd(int index) {
    constexpr float kGoldenAngle = 2.39996f, kDragonRadius = 2;
    const auto n = static_cast<float>(index);
    return Vector2{std::cos(n * kGoldenAngle), std::sin(n * kGoldenAngle)} *
           std::sqrt(kDragonRadius * kDragonRadius + n / 3);
}

// The inner ones strike and shoot, the others press on toward the dragon. Between two timed ticks the game
// runs a frame, which moves the bodies and finds their contacts.
void MeasureTick(benchmark::State& state, int count) {
    constexpr const char* kKinds[] = {"Common", "Strong", "Knight", "Assassin", "Archer"};
    BenchGame game;
    StartSiege(game);
    for (int i = 0; i < count; ++i) PutEnemy(game, kKinds[i % 5], PlaceInCrowd(i));
    // What is made only once comes before the timing: the record of an enemy's first blow, and the sparks'
    // pool, which this volley fills.
    for (EnemyBase* enemy : EnemiesOnField()) {
        DamageInfo blow;
        blow.damage = 1;
        blow.sourceObj = enemy->Object();
        DragonUnit().Get<TowerBase>().TakeDamage(blow);
    }
    // The ticks are the benchmark's alone.
    game.Find<SpawnManager>().SetEnabled(false);
    EnemyWorld& enemies = game.Find<SpawnManager>().Enemies();
    for (int frame = 0; frame < 300; ++frame) {
        game.Step();
        enemies.FixedTick();
    }
    Measure(
        state, [&] { game.Step(); }, [&] { enemies.FixedTick(); });
}

// The fixed tick of 500 enemies that walk and fight, where only arrows allocate. [1 ms, allocations <= 1]
void BM_EnemiesTick500(benchmark::State& state) {
    MeasureTick(state, 500);
}
BENCHMARK(BM_EnemiesTick500)->Iterations(200);

// The same of 2,000: at most five times as long. [5 * peer, 5 ms, allocations <= 1]
void BM_EnemiesTick2000(benchmark::State& state) {
    MeasureTick(state, 2000);
}
BENCHMARK(BM_EnemiesTick2000)->Iterations(100);

void BM_EnemiesTick2000_Peer(benchmark::State& state) {
    MeasureTick(state, 500);
}
BENCHMARK(BM_EnemiesTick2000_Peer)->Iterations(100);

// One enemy out of a warm pool, among 200 others. [60 us]
void BM_EnemySpawnFromPool(benchmark::State& state) {
    BenchGame game;
    StartSiege(game);
    for (int i = 0; i < 200; ++i) PutEnemy(game, "Common", PlaceInCrowd(i));
    SpawnManager& spawner = game.Find<SpawnManager>();
    EnemyBase* enemy = &PutEnemy(game, "Knight", {12, 0});
    game.Step();
    Measure(
        state, [&] { enemy->Recycle(); },
        [&] {
            enemy = spawner.SpawnEnemy("Knight", {12, 0, 0});
        });
}
BENCHMARK(BM_EnemySpawnFromPool)->Iterations(500);

}  // namespace
}  // namespace game

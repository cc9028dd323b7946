#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/combat_session.h"
#include "combat/session/gameplay_runtime_composition_root.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/host_damage_commit.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/wound_runtime_service.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_teleporter.h"
#include "field/entities/tower_base.h"
#include "presentation/effects/status_marks.h"
#include "testing/bench_game.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

constexpr int kEnemies = 500, kSources = 5;
constexpr int kFramesPerPoisonTick = 12;
constexpr float kForEver = 1e5f;

// Five walls, and enemies that carry poison, slow and wounds of each. They were poisoned in different frames,
// as in a fight.
class AfflictedCrowd {
public:
    BenchGame game;
    std::vector<TowerBase*> sources;
    std::vector<EnemyBase*> enemies;

    AfflictedCrowd() {
        StartOnOpenBoard(game);
        for (int i = 0; i < kSources; ++i) sources.push_back(&PutTower(game, "T_SapphireWall", {2 * i, 0}));
        StartEmptyFight(game);
        CeaseFire(game);
        game.Find<EnemyTeleporter>().SetEnabled(false);
        for (int i = 0; i < kEnemies; ++i) {
            const Vector2 place(12 + 0.18f * static_cast<float>(i % 25),
                                0.5f * static_cast<float>(i / 25) - 5);
            EnemyBase& enemy = *enemies.emplace_back(&PutDummy(game, place, 2'000'000'000));
            for (TowerBase* source : sources) Afflict(enemy, *source);
        }
        game.Run(2);
    }

    const StatusSession& Session() const { return sources[0]->StatusRuntime()->Session(); }

    void Afflict(EnemyBase& enemy, TowerBase& source) const {
        bool applied = false;
        StatusRuntimeService& statuses = *source.StatusRuntime();
        enemy.PoisonRuntime()->TryApplyPoison(&enemy, &source, nullptr, 1, kForEver, 1);
        enemy.Wounds()->TryApplyWound(&enemy, &source, nullptr, 1, applied);
        Session().Find(&enemy)->ApplyEffect(statuses.Definitions().Slow->CreateSpec(
            statuses.ResolveStatusSource(&source, nullptr), 1, kForEver, 1));
    }
};

// The statuses' part of a frame, for 500 enemies with poison, slow and wounds from five sources each: the
// ticks that are due with all that their damage sets off, and the badges. Some 40 enemies lose health in it,
// and each loss notes twice who caused it. [0.5 ms, allocations <= 100]
void BM_StatusFrame(benchmark::State& state) {
    AfflictedCrowd crowd;
    GameplayAbilitySystemWorld& world = crowd.Session().world;
    auto& marks = crowd.game.Find<StatusMarks>();
    auto& root = crowd.game.Find<GameplayRuntimeCompositionRoot>();
    // The rest of the frame runs untimed, while the session stands still.
    marks.SetEnabled(false);
    root.Session()->SetGameplayPaused(true);
    const std::int64_t healthBefore = crowd.enemies[0]->Health();
    Measure(
        state, [&] { crowd.game.Step(); },
        [&] {
            world.Tick();
            marks.OnLateUpdate();
        });
    if (healthBefore - crowd.enemies[0]->Health() != state.iterations() / kFramesPerPoisonTick * kSources)
        state.SkipWithError("The poison did not tick as it should.");
}
BENCHMARK(BM_StatusFrame)->Iterations(20 * kFramesPerPoisonTick);

// A direct hit that brings poison, slow and a wound to an enemy who has them all. [allocations = 0]
void BM_StatusHit(benchmark::State& state) {
    AfflictedCrowd crowd;
    DamageInfo hit;
    std::size_t turn = 0;
    const auto strike = [&] {
        EnemyBase& enemy = *crowd.enemies[turn % kEnemies];
        TowerBase& source = *crowd.sources[turn++ / kEnemies % kSources];
        hit.Reset();
        hit.damage = 1;
        hit.isDirectWeaponHit = true;
        hit.sourceObj = &source.Object();
        crowd.Afflict(enemy, source);
        if (HostDamageCommit::BeforeDamage(&enemy, hit)) HostDamageCommit::CommitDamage(&enemy, hit);
    };
    const auto endFrame = [&] {
        if (turn % 50 == 0) crowd.game.Step();
    };
    for (int i = 0; i < 6 * kEnemies; ++i, endFrame()) strike();
    Measure(state, endFrame, strike);
}
BENCHMARK(BM_StatusHit)->Iterations(2500);

// Poison, slow and wounds that end on an enemy, and begin again. [allocations = 0]
void BM_StatusBeginAndEnd(benchmark::State& state) {
    AfflictedCrowd crowd;
    std::size_t turn = 0;
    const auto renew = [&] {
        EnemyBase& enemy = *crowd.enemies[turn++ % kEnemies];
        enemy.StatusRuntime()->GameplayService()->CleanseDebuffStatuses(enemy.CombatEntity());
        crowd.Afflict(enemy, *crowd.sources[0]);
    };
    for (int i = 0; i < kEnemies; ++i) renew();
    Measure(state, renew);
}
BENCHMARK(BM_StatusBeginAndEnd)->Iterations(2500);

// A spiked wall answers a blow. [allocations = 0]
void BM_StatusRetaliation(benchmark::State& state) {
    AfflictedCrowd crowd;
    TowerBase& wall = *crowd.sources[0];
    SpikeHostCommands::Apply(&wall.Object(), 3);
    DamageInfo blow;
    blow.damage = 1;
    blow.sourceKind = DamageSourceKind::EnemyAttack;
    std::size_t turn = 0;
    const auto strike = [&] {
        blow.sourceObj = &crowd.enemies[turn++ % kEnemies]->Object();
        wall.OnCombatDamageResolving.Raise(blow);
    };
    const auto endFrame = [&] {
        if (turn % 50 == 0) crowd.game.Step();
    };
    for (int i = 0; i < 6 * kEnemies; ++i, endFrame()) strike();
    Measure(state, endFrame, strike);
}
BENCHMARK(BM_StatusRetaliation)->Iterations(2500);

}  // namespace
}  // namespace game

#include "testing/play_enemies.h"

#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

namespace game {
namespace {

// Null where nobody who walks is stopped.
const LightCompositeCollider2D* TryFindUnitAt(World& world, Vector2 place, float radius) {
    const auto overlaps = [&](const LightAABB& box) {
        const Vector2 least = box.Min(), most = box.Max();
        return Distance(place, {Clamp(place.x, least.x, most.x), Clamp(place.y, least.y, most.y)}) < radius;
    };
    for (LightCompositeCollider2D* unit : world.FindAll<LightCompositeCollider2D>()) {
        if (unit->IsTrigger() || !unit->CollisionMask().Has(Layers::kEnemy)) continue;
        unit->RefreshRuntimeColliders();
        for (const Ref<LightBoxCollider2D>& box : unit->RuntimeColliders())
            if (box && box->IsActiveAndEnabled() && overlaps(box->WorldBounds())) return unit;
    }
    return nullptr;
}

}  // namespace

void StartWaveOf(GameDriver& game, std::vector<EnemySpawnDataPerPoint> points) {
    StartFight(game);
    auto& wave = game.Find<WaveManager>();
    RoundRuntimeDataSnapshot round = wave.CurrentWaveData()->CreateSnapshot();
    round.Points = std::move(points);
    wave.StopWave();
    wave.SetWaveData(RoundRuntimeData::FromSnapshot(round));
    wave.StartWave();
}

void StartEmptyFight(GameDriver& game) {
    EnemySpawnDataPerPoint never;
    never.ID = "Common";
    never.Count = 1;
    never.Wait = 1e6f;
    StartWaveOf(game, {never});
}

void CeaseFire(GameDriver& game) {
    game.Find<PlayerController>().Object().SetActive(false);
    if (auto* breath = DragonUnit().Object().TryGetBelow<TowerAttackSolverBase>()) breath->SetEnabled(false);
}

EnemyBase& PutEnemy(GameDriver& game, std::string_view id, Vector2 position) {
    EnemyBase& enemy = *Ref(game.Find<SpawnManager>().SpawnEnemy(id, {position.x, position.y, 0}));
    enemy.SetIgnoreWaveClearRequirementKill(true);
    CheckThatItCanStandThere(enemy);
    return enemy;
}

void CheckThatItCanStandThere(EnemyBase& enemy) {
    constexpr float kPressedIn = 0.05f;
    const Vector2 place = enemy.Transform().Position().XY();
    enemy.RefreshWorldShape();
    if (const auto* unit = TryFindUnitAt(enemy.World(), place, enemy.BodyRadius() - kPressedIn))
        throw Error(
            ErrorKind::InvalidOperation,
            Format("No enemy gets to ({0:F2}, {1:F2}): {2} stands there.", place.x, place.y, unit->Name()));
}

Vector2 NearestPlaceToStand(const GameDriver& game, Vector2 from, Vector2 direction) {
    constexpr float kRadius = 0.25f, kStep = 0.05f;
    while (TryFindUnitAt(game.World(), from, kRadius)) from += direction.Normalized() * kStep;
    return from;
}

void GiveTrait(EnemyBase& enemy, const std::string& traitId) {
    LevelManager::Instance()->WaveManager()->ApplyTagFromID(&enemy, traitId, true);
}

std::int64_t HitEnemy(EnemyBase& enemy, DamageInfo hit) {
    const EnemyLife life(&enemy);
    const std::int64_t before = enemy.Health();
    enemy.TakeCombatDamageWithResult(hit);
    return before - (life.IsCurrent() ? enemy.Health() : 0);
}

std::int64_t HitEnemy(EnemyBase& enemy, std::int32_t damage, DamageType type) {
    DamageInfo hit;
    hit.damage = damage;
    hit.damageType = type;
    return HitEnemy(enemy, hit);
}

std::vector<EnemyBase*> EnemiesOnField(std::string_view id) {
    std::vector<EnemyBase*> found;
    for (const Ref<EnemyBase>& enemy : SpawnManager::Instance()->EnemyList())
        if (enemy && !enemy->IsDead() && (id.empty() || enemy->Data()->ID == id))
            found.push_back(enemy.Get());
    return found;
}

}  // namespace game

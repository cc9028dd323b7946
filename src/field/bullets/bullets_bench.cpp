#include "engine/content/assets.h"
#include "engine/render/draw_system.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_body.h"
#include "testing/bench_game.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

#include <box2d/box2d.h>

#include <random>

namespace game {
namespace {

constexpr int kEnemies = 500, kBullets = 2048;
constexpr float kSpeed = 10, kBulletRadius = 0.1f, kEnemyRadius = 0.35f;
constexpr Vector2 kHalfField{20, 12};
constexpr int kWarmUpFrames = 200, kFrames = 200;

// The same places and headings for the game and for its peer.
class Scatter {
public:
    Vector2 Place() {
        const float x = Next(), y = Next();
        return Vector2{x, y} * kHalfField;
    }
    Vector2 Heading() { return BulletWorld::RotateOffset({1, 0}, 180 * Next()); }

private:
    float Next() { return std::uniform_real_distribution(-1.0f, 1.0f)(random_); }
    std::mt19937 random_{7};
};

// What leaves the field comes back on the other side.
Vector2 Wrapped(Vector2 place) {
    return {std::remainder(place.x, 2 * kHalfField.x), std::remainder(place.y, 2 * kHalfField.y)};
}

// A crowd that can't die, in a game whose bullets are ticked by hand.
class Range {
public:
    explicit Range(int enemies) {
        StartOnOpenBoard(game);
        tower_ = &PutTower(game, "T_Pistol", {1, 1});
        StartQuietFight(game);
        CeaseFire(game);
        tower_->attackSolver->SetEnabled(false);
        for (int i = 0; i < enemies; ++i) {
            // Out of reach of the dragon and the tower, who must live to the end.
            Vector2 place = scatter.Place();
            while (std::abs(place.x) < 6 && std::abs(place.y) < 4) place = scatter.Place();
            EnemyBase& enemy = PutEnemy(game, "Common", place);
            enemy.FillHpTo(2'000'000'000);
            enemy.Rb()->SetBodyType(LightBodyType::Static);
        }
        driver = BulletWorldDriver::Instance();
        driver->SetEnabled(false);
    }
    void Shoot(Vector2 from, Vector2 heading, std::int32_t penetration) {
        info_.PenetrationNum = penetration;
        BulletRuntimeSpawnUtility::Spawn({.BulletObjectTemplate = bullet_.Get(),
                                          .BulletInfo = &info_,
                                          .SourceTower = tower_,
                                          .SpawnPosition = from,
                                          .Direction = heading,
                                          .LifeSpan = 1000,
                                          .OverrideLifeSpan = true});
    }
    void Fill(std::int64_t bullets, std::int32_t penetration) {
        while (driver->ActiveCount() < bullets) {
            const Vector2 from = scatter.Place();
            Shoot(from, scatter.Heading(), penetration);
        }
    }
    void NextFrame() {
        for (BulletRuntime* bullet : driver->ActiveBullets())
            bullet->Motion.Position = Wrapped(bullet->Motion.Position);
        game.Step();
    }
    void Measure(benchmark::State& state, FunctionRef<void()> work) {
        for (int i = 0; i < kWarmUpFrames; ++i) NextFrame(), work();
        double hits = 0;
        game::Measure(
            state, [&] { NextFrame(); },
            [&] {
                work();
                hits += driver->Bullets()->FrameStatistics().resolvedHits;
            });
        state.counters["hits"] = hits / static_cast<double>(state.iterations());
    }

    BenchGame game;
    Scatter scatter;
    BulletWorldDriver* driver = nullptr;

private:
    TowerBase* tower_ = nullptr;
    Ref<SceneObject> bullet_ = Load<SceneObject>("Prefabs/Bullet/Bullet");
    BulletInfo info_{.standPoint = UnitStandPoint::Gun, .speed = kSpeed, .damage = 1, .sourceID = "T_Pistol"};
};

void TickPiercingBullets(benchmark::State& state, std::int64_t bullets) {
    Range range(kEnemies);
    range.Fill(bullets, -1);
    range.Measure(state, [&] { range.driver->OnLateUpdate(); });
}

// A whole tick of 2,048 bullets among 500 enemies: motion, sweep, hits and mesh. [peer, allocations = 0]
void BM_BulletTick(benchmark::State& state) {
    TickPiercingBullets(state, kBullets);
}
BENCHMARK(BM_BulletTick)->Iterations(kFrames);

// Box2D only finds the contacts: as many sensors, which ignore each other, among the same crowd.
void BM_BulletTick_Peer(benchmark::State& state) {
    b2World world({0, 0});
    Scatter scatter;
    const auto add = [&](bool isBullet) {
        const Vector2 place = scatter.Place(), velocity = isBullet ? scatter.Heading() * kSpeed : Vector2();
        b2BodyDef definition;
        definition.type = isBullet ? b2_dynamicBody : b2_kinematicBody;
        definition.position.Set(place.x, place.y);
        definition.linearVelocity.Set(velocity.x, velocity.y);
        b2CircleShape circle;
        circle.m_radius = isBullet ? kBulletRadius : kEnemyRadius;
        b2FixtureDef fixture;
        fixture.shape = &circle;
        fixture.isSensor = isBullet;
        fixture.filter.groupIndex = isBullet ? -1 : 0;
        world.CreateBody(&definition)->CreateFixture(&fixture);
    };
    for (int i = 0; i < kEnemies + kBullets; ++i) add(i >= kEnemies);
    const auto wrap = [&] {
        for (b2Body* body = world.GetBodyList(); body; body = body->GetNext()) {
            const Vector2 place{body->GetPosition().x, body->GetPosition().y}, wrapped = Wrapped(place);
            if (wrapped != place) body->SetTransform({wrapped.x, wrapped.y}, 0);
        }
    };
    const auto step = [&] { world.Step(static_cast<float>(GameDriver::kFrameSeconds), 8, 3); };
    for (int i = 0; i < kWarmUpFrames; ++i) wrap(), step();
    Measure(state, wrap, step);
}
BENCHMARK(BM_BulletTick_Peer)->Iterations(kFrames);

// Four times the bullets cost at most six times as much. [6 * peer, allocations = 0]
void BM_BulletTickFourfold(benchmark::State& state) {
    TickPiercingBullets(state, 4 * kBullets);
}
BENCHMARK(BM_BulletTickFourfold)->Iterations(kFrames);

void BM_BulletTickFourfold_Peer(benchmark::State& state) {
    TickPiercingBullets(state, kBullets);
}
BENCHMARK(BM_BulletTickFourfold_Peer)->Iterations(kFrames);

// Each shot that ends in a hit is fired anew by the tower. [allocations = 0]
void BM_BulletShotsAndHits(benchmark::State& state) {
    Range range(kEnemies);
    // A denser fight first, so that no pool has yet to reach its peak.
    for (int frame = 0; frame < kWarmUpFrames; ++frame) {
        range.NextFrame();
        range.Fill(kBullets, 0);
        range.driver->OnLateUpdate();
    }
    for (BulletRuntime* bullet : range.driver->ActiveBullets()) BulletWorldDriver::RequestEnd(bullet);
    range.Measure(state, [&] {
        range.Fill(256, 0);
        range.driver->OnLateUpdate();
    });
}
BENCHMARK(BM_BulletShotsAndHits)->Iterations(kFrames);

// The draw calls that 2,048 bullets add to a picture. [calls >= 1, calls <= 4]
void BM_BulletDrawCalls(benchmark::State& state) {
    Range range(0);
    const auto callsNow = [&] {
        range.game.Picture();
        return range.game.World().Module<DrawSystem>().LastCounts().drawCalls;
    };
    range.Fill(kBullets, -1);
    range.Measure(state, [&] { range.driver->OnLateUpdate(); });
    const int with = callsNow();
    for (BulletRuntime* bullet : range.driver->ActiveBullets()) BulletWorldDriver::RequestEnd(bullet);
    range.driver->OnLateUpdate();
    state.counters["calls"] = with - callsNow();
}
BENCHMARK(BM_BulletDrawCalls)->Iterations(kFrames);

}  // namespace
}  // namespace game

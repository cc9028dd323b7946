// The whole game: a late wave, and the ways into it.

#include "engine/render/draw_system.h"
#include "field/bullets/bullet_spawn_request.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "presentation/floating_text/mesh_floating_text_renderer.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/bench_game.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <box2d/box2d.h>

#include <ctime>
#include <limits>
#include <map>

namespace game {
namespace {

constexpr int kEnemies = 500, kBullets = 2000, kNumbers = 3000, kWarmingFrames = 240;
constexpr std::int32_t kEndlessHealth = 100'000'000;
constexpr const char* kUnits[] = {"T_Pistol",      "P_Scope",      "T_PoisonGun", "P_Ice",
                                  "T_PierceArrow", "P_VortexVane", "T_Revolver"};
constexpr const char* kKinds[] = {"Common", "Strong", "Knight", "Assassin", "Archer"};

// One to a square unit, in a spiral round the board.
Vector2 PlaceInCrowd(int index) {
    constexpr float kGoldenAngle = 2.39996f, kBoardRadius = 7.5f;
    const auto n = static_cast<float>(index);
    return Vector2{std::cos(n * kGoldenAngle), std::sin(n * kGoldenAngle)} *
           std::sqrt(kBoardRadius * kBoardRadius + n / 3);
}

// A full board with 30 skills under siege. Nobody dies, and bullets and numbers are topped up to their
// counts.
class LateWave {
public:
    explicit LateWave(int scale) : scale_(scale) {
        StartOnOpenBoard(game);
        std::size_t placed = 0;
        for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index)
            if (const Vector2Int cell = Board().IndexToGridPos(index); !UnitOnCell(cell))
                PutUnit(game, kUnits[placed++ % std::size(kUnits)], cell);
        for (const std::string_view id : kBusySkills) GrantSkill(game, id);
        StartEmptyFight(game);
        for (FieldItem* item : game.World().FindAll<FieldItem>()) {
            item->SetMaxHp(kEndlessHealth);
            item->SetHp(kEndlessHealth);
            if (item->ContentId() == "T_Pistol") gun_ = item->TryGet<TowerBase>();
        }
        for (int index = 0; index < kEnemies * scale; ++index)
            PutEnemy(game, kKinds[index % std::size(kKinds)], PlaceInCrowd(index)).FillHpTo(kEndlessHealth);
        for (int frame = 0; frame < kWarmingFrames; ++frame) {
            TopUp();
            game.Step();
        }
    }

    void TopUp() {
        const BulletInfo shot = gun_->GetBulletInfo();
        for (int count = BulletWorldDriver::Instance()->Bullets()->ActiveCount(); count < kBullets * scale_;
             ++count) {
            const Vector2 from = random_.InsideUnitCircle() * 2;
            BulletWorldDriver::Spawn({.Template = gun_->attackSolver->RuntimeTemplate(),
                                      .Info = &shot,
                                      .SourceTower = gun_.Get(),
                                      .SpawnPosition = from,
                                      .Direction = from.Normalized(),
                                      .BulletLayer = -1});
        }
        FloatingTextManager& texts = *FloatingTextManager::Instance();
        const int lacking = kNumbers - texts.meshTextRenderer->ActiveCount();
        for (int count = 0; count < std::min(lacking, kNumbers / 30); ++count)
            texts.ShowEnemyHurtText(random_.InsideUnitCircle() * 6, DamageType::Normal, 10 + count, false);
    }

    BenchGame game;

private:
    int scale_;
    Random random_{1};
    Ref<TowerBase> gun_;
};

// The slowest frame is found by the processor's time, and each frame counts as in its best repetition, in
// which it does the same: else it would mostly be one in which another program had its turn.
void MeasureLateWave(benchmark::State& state, int scale) {
    static std::map<int, std::vector<double>> bestByScale;
    std::vector<double>& best = bestByScale[scale];
    if (std::ssize(best) < state.max_iterations)
        best.resize(static_cast<std::size_t>(state.max_iterations), std::numeric_limits<double>::infinity());
    LateWave wave(scale);
    auto frame = best.begin();
    Measure(
        state, [&] { wave.TopUp(); },
        [&] {
            const std::clock_t start = std::clock();
            wave.game.Step();
            *frame = std::min(*frame, static_cast<double>(std::clock() - start));
            ++frame;
        });
    std::vector<double> frames = best;
    std::ranges::sort(frames);
    state.counters["slowestByMedian"] = frames.back() / frames[frames.size() / 2];
    wave.game.Picture();
    state.counters["drawCalls"] = wave.game.World().Module<DrawSystem>().LastCounts().drawCalls;
}

// All logic of a frame with 500 enemies, 2,000 bullets and 3,000 numbers takes at most half of the time in
// which the peer moves as many circles. [0.5 * peer, slowestByMedian <= 3, drawCalls <= 99]
void BM_GameLateWave(benchmark::State& state) {
    MeasureLateWave(state, 1);
}
BENCHMARK(BM_GameLateWave)->Iterations(1000)->Unit(benchmark::kMillisecond);

// As many circles as there are enemies, bullets and numbers, on a field of the same size.
void BM_GameLateWave_Peer(benchmark::State& state) {
    constexpr float kFieldRadius = 15;
    b2World world({0, 0});
    world.SetAllowSleeping(false);
    Random random(1);
    std::vector<b2Body*> bodies;
    for (int index = 0; index < kEnemies + kBullets + kNumbers; ++index) {
        const Vector2 place = random.InsideUnitCircle() * kFieldRadius;
        const Vector2 way = random.InsideUnitCircle().Normalized() *
                            (index < kEnemies || index >= kEnemies + kBullets ? 1.0f : 10.0f);
        b2BodyDef definition;
        definition.type = b2_dynamicBody;
        definition.fixedRotation = true;
        definition.position.Set(place.x, place.y);
        definition.linearVelocity.Set(way.x, way.y);
        b2CircleShape circle;
        circle.m_radius = index < kEnemies ? 0.3f : 0.1f;
        b2FixtureDef fixture;
        fixture.shape = &circle;
        fixture.density = 1;
        // Enemies push each other, bullets only notice enemies, and numbers touch nothing.
        fixture.isSensor = index >= kEnemies;
        fixture.filter.categoryBits = index < kEnemies ? 1 : 2;
        fixture.filter.maskBits = index < kEnemies ? 3 : index < kEnemies + kBullets ? 1 : 0;
        bodies.emplace_back(world.CreateBody(&definition))->CreateFixture(&fixture);
    }
    const auto keepInside = [&] {
        for (b2Body* body : bodies)
            if (body->GetPosition().Length() > kFieldRadius &&
                b2Dot(body->GetPosition(), body->GetLinearVelocity()) > 0)
                body->SetLinearVelocity(-body->GetLinearVelocity());
    };
    Measure(state, keepInside, [&] { world.Step(static_cast<float>(GameDriver::kFrameSeconds), 8, 3); });
}
BENCHMARK(BM_GameLateWave_Peer)->Iterations(300)->Unit(benchmark::kMillisecond);

// Four times the enemies and bullets may take four times what the late wave may, which is twice the time of
// its peer. [2 * peer]
void BM_GameFourfoldWave(benchmark::State& state) {
    MeasureLateWave(state, 4);
}
BENCHMARK(BM_GameFourfoldWave)->Iterations(100)->Unit(benchmark::kMillisecond);

void BM_GameFourfoldWave_Peer(benchmark::State& state) {
    BM_GameLateWave_Peer(state);
}
BENCHMARK(BM_GameFourfoldWave_Peer)->Iterations(100)->Unit(benchmark::kMillisecond);

// A frame of a fight in which nothing happens. [0.2 ms]
void BM_GameIdleFrame(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    StartQuietFight(game);
    Measure(state, [&] { game.Step(); });
}
BENCHMARK(BM_GameIdleFrame)->Iterations(200);

// From nothing loaded to the first picture of the title's menu, without the waiting that fades ask for. The
// pages of pictures stay on the device after the first turn. [1 s]
void BM_GameStartToTitle(benchmark::State& state) {
    BenchGame game;
    const auto forget = [&] {
        game.Quit();
        ResetStatics();
        ForgetLoadedAssets();
    };
    Measure(state, forget, [&] {
        StartAtTitle(game);
        game.Picture();
    });
}
BENCHMARK(BM_GameStartToTitle)->Iterations(2)->Unit(benchmark::kMillisecond);

// From the camp into a run whose content isn't loaded yet, in the same way. [0.5 s]
void BM_GameEnterRun(benchmark::State& state) {
    BenchGame game;
    const auto goToCamp = [&] {
        game.Quit();
        ResetStatics();
        ForgetLoadedAssets();
        StartInCamp(game);
        game.Picture();
    };
    Measure(state, goToCamp, [&] {
        ChangeScene(game, TransitionManager::Instance()->gameplayIndex);
        WaitForState(game, LevelState::Shop);
        game.Picture();
    });
}
BENCHMARK(BM_GameEnterRun)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace game

/*
 * Runs the demos frame by frame in a world of their own and checks the colours, positions, counts
 * and objects that result. Step advances input and world together by 0.02 seconds unless told
 * otherwise, so 50 steps are one second and expected distances are speed times time. The shooter
 * tests add a camera and a fixed random seed, while most benchmark tests build the same actors on
 * two backends and compare them. Input and random numbers are shared by the whole process, so the
 * fixtures reset or reseed them.
 */
#include "engine/base/format.h"
#include "engine/base/random.h"
#include "engine/input/input.h"
#include "engine/registry/type_info.h"
#include "engine/render/camera.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"
#include "field/physics2d/demos/batched_benchmark.h"
#include "field/physics2d/demos/body_benchmark.h"
#include "field/physics2d/demos/collider_benchmark.h"
#include "field/physics2d/demos/demo_common.h"
#include "field/physics2d/demos/layout_benchmark.h"
#include "field/physics2d/demos/overlap_demo.h"
#include "field/physics2d/demos/shooter_demo.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_physics_system.h"

#include <gtest/gtest.h>

namespace game {
namespace {

class Demos : public ::testing::Test {
protected:
    // Some tests end with a button still held. Resetting before and after keeps it from reaching
    // the next test.
    Demos() { Input::Shared().Reset(); }
    ~Demos() override { Input::Shared().Reset(); }

    void Step(int frames = 1, double seconds = 0.02) {
        for (int i = 0; i < frames; ++i) {
            // The input frame begins first, so that the world's step sees the keys pushed before
            // it.
            Input::Shared().BeginFrame();
            world.Step(seconds);
        }
    }
    void Press(std::int32_t key, bool isDown = true) { Input::Shared().Push(KeyInput{key, isDown}); }
    int CountObjects(std::string_view name) {
        int count = 0;
        // Searches below the first root only. A scene without roots counts 0 instead of being
        // asked for one.
        for (const auto& root : scene.RootCount() ? std::vector{&scene.Root(0)} : std::vector<SceneObject*>{})
            root->VisitBelow([&](SceneObject& object) { count += object.Name() == name; });
        return count;
    }

    World world;
    // Has to stay below world, since members are initialised in the order of their declaration and
    // the scene is made by the world.
    Scene& scene = world.CreateScene("Demo");
};

TEST_F(Demos, TheTwoShapesAreRedWhileTheyTouch) {
    world.SetActiveScene(scene);
    SceneObject& box = world.Create("box");
    box.Add<LightPhysicsDemoBoxSpawner>();
    SceneObject& circle = world.Create("circle");
    circle.Add<LightPhysicsDemoCircleSpawner>();
    EXPECT_EQ(world.FindAll<LightPhysicsSystem>().size(), 1u) << "the second spawner finds the first one's";
    const auto colorOf = [](SceneObject& spawner) { return spawner.TryGetBelow<SpriteRenderer>()->Color(); };
    EXPECT_EQ(colorOf(box), Color(0.35f, 0.75f, 1, 1));
    Step();
    EXPECT_EQ(colorOf(box), Color(1, 0, 0, 1));
    EXPECT_EQ(colorOf(circle), Color(1, 0, 0, 1));
    // Five units away the shapes no longer touch, so the next step must end the contact on both
    // sides and bring back each one's own colour.
    circle.Transform().SetPosition({5, 0, 0});
    Step();
    EXPECT_EQ(colorOf(box), Color(0.35f, 0.75f, 1, 1));
    EXPECT_EQ(colorOf(circle), Color(1, 0.8f, 0.35f, 1));
}

class Shooter : public Demos {
protected:
    Shooter() {
        world.SetActiveScene(scene);
        // A fixed seed repeats the same enemy places in each run.
        Random::Shared() = Random(5);
        world.Module<Screen>().SetSize(1280, 720);
    }
    // The settings are applied while the component is being added, not afterwards, because the
    // first enemies already exist when Begin returns. The camera carries the tag by which PointAt
    // finds it as the main one.
    LightPhysicsShooterDemoBootstrap& Begin(std::function<void(LightPhysicsShooterDemoBootstrap&)> set = {}) {
        LightPhysicsShooterDemoBootstrap& game = world.Create("Game").Add<LightPhysicsShooterDemoBootstrap>(
            [&](LightPhysicsShooterDemoBootstrap& made) {
                if (set) set(made);
            });
        SceneObject& eye = world.Create("Eye");
        eye.SetTag("MainCamera");
        eye.Transform().SetPosition({0, 0, -10});
        eye.Add<Camera>();
        return game;
    }
    void PointAt(Vector2 place) {
        // Pointer input is in pixels, so a place in the world first goes through the camera.
        const Vector3 pixel = world.Module<Cameras>().Main()->WorldToScreen(place);
        Input::Shared().Push(PointerInput{pixel.XY()});
    }
    Vector2 PlaceOf(const Component& component) { return component.Transform().Position().XY(); }
};

TEST_F(Shooter, ThePlayerWalksAndStaysInsideTheWorld) {
    auto& game = Begin([](auto& g) { g.maxEnemyCount = 0; });
    Press('d');
    Press('w');
    // One second at 4 units a second. Split over two equal axes, that is 4 * 0.70711, or about
    // 2.83, on each.
    Step(50);
    const Vector2 place = PlaceOf(*game.Player());
    EXPECT_NEAR(place.x, 4 * 0.70711f, 1e-3f) << "no faster on the diagonal";
    EXPECT_NEAR(place.y, place.x, 1e-5f);
    Press('w', false);
    // Twelve seconds would carry the player 48 units to the right, well past the edge, so the
    // final place shows the limit and not the walking time.
    Step(600);
    EXPECT_NEAR(PlaceOf(*game.Player()).x, 20 - 0.45f, 1e-4f);
}

TEST_F(Shooter, EnemiesRunAtThePlayerAndFallAfterThreeHits) {
    auto& game = Begin([](auto& g) {
        g.initialEnemyCount = 1;
        // Far longer than the test runs, so no further wave joins the single enemy.
        g.spawnInterval = 1000;
    });
    // Held as a Ref, which turns empty once the enemy is destroyed; the loop and the checks after
    // it depend on that.
    const Ref<LightPhysicsShooterDemoEnemy> enemy = game.Enemies().at(0);
    const float distance = PlaceOf(*enemy).Length();
    EXPECT_GE(distance, 6);
    Step(50);
    // One second of running at 3.2 units a second, straight towards the player at the origin.
    EXPECT_NEAR(PlaceOf(*enemy).Length(), distance - 3.2f, 1e-3f);

    Press(key::kMouse0);
    int hits = 0;
    for (int frame = 0, health = 3; frame < 400 && enemy; ++frame) {
        // The enemy keeps moving, so the aim is renewed before each frame.
        PointAt(PlaceOf(*enemy));
        Step();
        // The enemy may have fallen during this very step, so it is tested before its health is
        // read. That is also why the last hit isn't counted here.
        if (!enemy || enemy->Health() == health) continue;
        health = enemy->Health();
        ++hits;
        EXPECT_EQ(enemy->Object().TryGetBelow<SpriteRenderer>()->Color(), Color(1, 0, 0, 1));
    }
    EXPECT_EQ(hits, 2) << "the third one was its last";
    EXPECT_FALSE(enemy);
    Step();
    EXPECT_TRUE(game.Enemies().empty());
    EXPECT_EQ(game.BeatenCount(), 1);
}

TEST_F(Shooter, HoldingTheButtonFiresAtItsRate) {
    Begin([](auto& g) { g.maxEnemyCount = 0; });
    PointAt({3, 0});
    Press(key::kMouse0);
    Step();
    EXPECT_EQ(CountObjects("Shooter Bullet"), 1) << "at once";
    // One second in all: the first bullet plus seven more. The number also shows that none has
    // expired by then.
    Step(49);
    EXPECT_EQ(CountObjects("Shooter Bullet"), 8);
    // Released and pressed again it doesn't wait.
    Press(key::kMouse0, false);
    // The button has to be up for a frame of its own, or the release would go unnoticed between
    // two presses.
    Step();
    Press(key::kMouse0);
    Step();
    EXPECT_EQ(CountObjects("Shooter Bullet"), 9);
    Press(key::kMouse0, false);
    // 4.2 seconds without firing, long enough for the last bullet to expire.
    Step(210);
    EXPECT_EQ(CountObjects("Shooter Bullet"), 0) << "their time is up";
}

TEST_F(Shooter, OneBulletHurtsOneEnemy) {
    auto& game = Begin([](auto& g) {
        g.initialEnemyCount = 2;
        g.maxEnemyCount = 2;
        g.enemyMoveSpeed = 0;
    });
    // Both stand on the same spot, so the bullet reaches them together and has to choose one.
    for (const auto& enemy : game.Enemies()) enemy->Transform().SetPosition({3, 0, 0});
    game.SpawnBullet({1, 0}, {1, 0});
    Step(50);
    // Two enemies with 3 health each make 6, and a single hit leaves 5. Which of them was hit
    // doesn't matter.
    EXPECT_EQ(game.Enemies()[0]->Health() + game.Enemies()[1]->Health(), 5);
}

TEST_F(Shooter, ACrowdStandsAroundThePlayerAndCanBeShot) {
    auto& game = Begin([](auto& g) {
        g.initialEnemyCount = g.maxEnemyCount = 12;
        g.elbowRoom = 1.1f;
    });
    // Six seconds for the crowd to close in and settle before distances are measured.
    Step(300);
    for (const auto& enemy : game.Enemies()) {
        EXPECT_GT(Distance(PlaceOf(*enemy), PlaceOf(*game.Player())), 1.09f);
        for (const auto& other : game.Enemies())
            EXPECT_TRUE(enemy == other || Distance(PlaceOf(*enemy), PlaceOf(*other)) > 0.9f);
    }
    Press(key::kMouse0);
    for (int frame = 0; frame < 200; ++frame) {
        // The first entry may be an enemy that has just fallen, so it is tested before it is aimed
        // at.
        if (const auto& enemy = game.Enemies().at(0)) PointAt(PlaceOf(*enemy));
        Step();
    }
    EXPECT_GT(game.BeatenCount(), 3);
}

TEST_F(Shooter, WavesFillUpToTheLimit) {
    auto& game = Begin([](auto& g) {
        g.maxEnemyCount = 8;
        g.enemiesPerWave = 5;
        g.worldSize = {3, 3};
    });
    EXPECT_EQ(game.Enemies().size(), 6u);
    // A tiny world: nobody appears outside.
    for (const auto& enemy : game.Enemies()) EXPECT_LE(std::fabs(PlaceOf(*enemy).x), 1.05f + 1e-5f);
    // No wave has come after one second, but one has by 1.3 seconds. Its five enemies would make
    // 11, so the limit cuts the total to 8.
    Step(50);
    EXPECT_EQ(game.Enemies().size(), 6u);
    Step(15);
    EXPECT_EQ(game.Enemies().size(), 8u);
}

// ---- benchmarks

TEST_F(Demos, BothWaysOfBatchedCirclesMoveAlike) {
    world.SetActiveScene(scene);
    using Spawner = LightPhysicsBatchedBenchmarkSpawner;
    const auto build = [&](Spawner::BenchmarkBackend backend) -> Spawner& {
        return world.Create("Circles").Add<Spawner>([&](Spawner& spawner) {
            spawner.backend = backend;
            spawner.spawnCount = 200;
            spawner.columnCount = 20;
            spawner.showStatsOverlay = false;
        });
    };
    Spawner& batched = build(Spawner::BenchmarkBackend::LightPhysicsBatched);
    Spawner& classic = build(Spawner::BenchmarkBackend::LightPhysicsClassic);
    Step(60);
    ASSERT_EQ(batched.BatchedSnapshots().size(), 200u);
    // The last of 200 circles has index 199, and its id is -2000000000 + 199.
    EXPECT_EQ(batched.BatchedSnapshots()[199].InstanceId, -1999999801);
    int i = 0;
    for (const LightColliderSnapshot& snapshot : batched.BatchedSnapshots()) {
        const SceneObject* circle = classic.Object().FindBelow(Format("ClassicCircle_{0:00000}", i++));
        // Compared without a tolerance: both ways must arrive at the very same floats after 60
        // frames. The names carry the index padded to five digits, such as ClassicCircle_00007.
        ASSERT_EQ(circle->Transform().Position().XY(), snapshot.Center);
    }
    EXPECT_GT(batched.RuntimeWorld()->SpatialIndexRebuildCount(), 50);
    EXPECT_EQ(batched.RuntimeWorld()->ActiveColliderCount(), 0) << "gone after each frame";
    classic.ClearBenchmark();
    // Checked without a step in between, so clearing has to take effect at once.
    EXPECT_EQ(classic.RuntimeWorld(), nullptr);
}

// One grid of actors on each physics, standing still: both see the same neighbours.
TEST_F(Demos, BothSidesOfTheColliderBenchmarkFindTheSameNeighbours) {
    world.SetActiveScene(scene);
    using Spawner = LightPhysicsBenchmarkSpawner;
    // Indexed by isLight: 1 holds the light physics result and 0 the engine's.
    int hits[2] = {};
    for (const bool isLight : {true, false}) {
        auto& spawner = world.Create("Actors").Add<Spawner>([&](Spawner& s) {
            s.backend = isLight ? Spawner::BenchmarkBackend::LightPhysics
                                : Spawner::BenchmarkBackend::EngineCollider2D;
            s.benchmarkMode = Spawner::BenchmarkMode::OverlapQueryCore;
            s.movementMode = Spawner::MovementMode::None;
            s.spawnCount = 60;
            s.columnCount = 10;
            s.spacing = {0.6f, 0.75f};
            s.showStatsOverlay = false;
        });
        Step(2);
        hits[isLight] = spawner.LastQueryHitCount();
        EXPECT_EQ(spawner.Actors()[0].transform->Position().XY(), Vector2(-2.7f, -1.875f));
        // The first side's actors must be gone before the second side is built on the same places.
        world.Destroy(spawner.Object());
        Step();
    }
    // Each of the 6 rows has 9 touching pairs, and each pair is found from both ends, which makes
    // 108. Rows are 0.75 apart and don't touch.
    EXPECT_EQ(hits[1], 2 * 9 * 6) << "the ones beside each";
    EXPECT_EQ(hits[0], hits[1]);
}

TEST_F(Demos, ActorsOfBothSidesAreTintedWhileTheyTouch) {
    world.SetActiveScene(scene);
    using Spawner = LightPhysicsBenchmarkSpawner;
    for (const auto backend :
         {Spawner::BenchmarkBackend::LightPhysics, Spawner::BenchmarkBackend::EngineCollider2D}) {
        auto& spawner = world.Create("Actors").Add<Spawner>([&](Spawner& s) {
            s.backend = backend;
            s.spawnCount = 2;
            s.spacing = {0.6f, 1};
            s.moveSpeed = 0;
            s.showStatsOverlay = false;
        });
        Step(3);
        const auto isTinted = [&] {
            return spawner.Actors()[0].transform->Object().Get<SpriteRenderer>().Color() ==
                   spawner.collidingColor;
        };
        EXPECT_TRUE(isTinted()) << EnumName(backend);
        // Switching off the neighbour must also end the contact for the actor that stays active.
        spawner.Actors()[1].transform->Object().SetActive(false);
        Step(3);
        EXPECT_FALSE(isTinted()) << EnumName(backend);
        world.Destroy(spawner.Object());
        Step();
    }
}

TEST_F(Demos, BallsOfBothArenasKeepMovingInside) {
    world.SetActiveScene(scene);
    using Spawner = LightPhysicsBodyBenchmarkSpawner;
    const auto build = [&]() -> Spawner& {
        return world.Create("Arenas").Add<Spawner>([](Spawner& s) {
            s.ballCountPerGroup = 60;
            s.showStatsOverlay = false;
        });
    };
    Spawner& spawner = build();
    Step();
    ASSERT_EQ(spawner.Balls().size(), 120u);
    std::vector<Vector2> first;
    // Copied as plain values, because rebuilding replaces the balls they came from.
    for (const auto& ball : spawner.Balls()) first.push_back(ball.transform->Position().XY());
    spawner.BuildBenchmark();
    Step();
    for (std::size_t i = 0; i < first.size(); ++i)
        EXPECT_EQ(spawner.Balls()[i].transform->Position().XY(), first[i]) << "the same seed, the same balls";
    Step(500);
    for (const auto& ball : spawner.Balls()) {
        const Vector2 offset = ball.transform->Position().XY() - ball.arenaCenter;
        // The limits are a little wider than the inner half size of (6.575, 4.075) checked below.
        EXPECT_LT(std::fabs(offset.x), 7);
        EXPECT_LT(std::fabs(offset.y), 4.5f);
    }
    EXPECT_EQ(spawner.GetInnerHalfSize(), Vector2(6.575f, 4.075f));
    // The place is 7.5 to the left of the centre at -8.5, beyond the 6.575 allowed, so the speed
    // of -3 turns into 3.
    EXPECT_EQ(spawner.MaintainVelocity({-16, 0}, {-3, 0}, {-8.5f, 0}), Vector2(3, 0))
        << "turned back at the edge";
    // Well inside the arena the direction stays and a speed of 1 is raised to 2.2.
    EXPECT_FLOAT_EQ(spawner.MaintainVelocity({0, 0}, {0, 1}, {0, 0}).y, 2.2f);
}

TEST_F(Demos, BothMemoryLayoutsCountTheSame) {
    auto& benchmark = world.Create("Layouts").Add<LightPhysicsDataLayoutBenchmark>([](auto& b) {
        b.bodyCount = 1021;
        b.worldSize = {30, 30};
        b.showOverlay = false;
    });
    Step(3);
    // Makes sure there are plenty of hits, since two layouts that both found nothing would agree
    // as well.
    EXPECT_GT(benchmark.Records().latestHits, 256);
    EXPECT_EQ(benchmark.Records().latestHits, benchmark.Packed().latestHits);
}

}  // namespace
}  // namespace game

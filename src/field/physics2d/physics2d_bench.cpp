/*
 * Times the light physics world against Box2D at three jobs: stepping a crowd of circles, finding
 * the colliders around a point, and testing bullets against enemies. Both sides take their start
 * from MakeMovers with the same arguments, so they face the same scene. Building the scene stays
 * outside the timed loop. In searches and bullets the moving of the colliders is timed on both
 * sides, since keeping search data up to date is part of the price. There the counters "found" and
 * "hits" show whether both sides found about the same.
 */
#include "engine/base/random.h"
#include "engine/base/testing/allocation_count.h"
#include "engine/jobs/parallel_for.h"
#include "field/physics2d/world/overlap_query.h"
#include "field/physics2d/world/physics_scene.h"

#include <benchmark/benchmark.h>
#include <box2d/box2d.h>

#include <cmath>

namespace game {
namespace {

// Shared by both engines' steps, MoveWithin and SampleOf: a bullet's samples fit its frame only
// while these agree.
constexpr float kStepSeconds = 0.02f;

struct Mover {
    Vector2 position, velocity;
};

// Evenly spread over an area, each on its own way.
std::vector<Mover> MakeMovers(int count, Vector2 area, float speed) {
    // The fixed seed makes the list depend on the arguments alone. A benchmark and its peer rely
    // on that to start from equal places and speeds.
    engine::Random random(7);
    // Picks a grid whose cells are about square. For 1,000 movers on 60 by 42: sqrt(1000 * 60 /
    // 42) = 37.8, so 38 columns and 27 rows, with cells of about 1.58 by 1.56. Rounding up keeps
    // columns * rows at or above count.
    const int columns = static_cast<int>(std::ceil(std::sqrt(static_cast<float>(count) * area.x / area.y)));
    const int rows = (count + columns - 1) / columns;
    std::vector<Mover> movers;
    for (int i = 0; i < count; ++i) {
        // The half puts a mover in the middle of its cell, not on the edge of the area.
        const Vector2 cell{static_cast<float>(i % columns) + 0.5f, static_cast<float>(i / columns) + 0.5f};
        const float angle = random.Range(0.0f, 6.2831853f);
        // The area is centred on the origin: with 38 columns over 60 the first column lies at (0.5
        // / 38 - 0.5) * 60 = -29.2. Speeds run from half of the given speed up to the whole of it;
        // a speed of 0 gives movers that stand still.
        movers.push_back({{(cell.x / static_cast<float>(columns) - 0.5f) * area.x,
                           (cell.y / static_cast<float>(rows) - 0.5f) * area.y},
                          Vector2{std::cos(angle), std::sin(angle)} * speed * random.Range(0.5f, 1.0f)});
    }
    return movers;
}

// Positions aren't clamped, so a mover may end a frame up to one step outside. At x = 29.99 with
// speed 3 and an edge at 30 it goes to 30.05, turns, and is back at 29.99 a frame later.
void MoveWithin(std::vector<Mover>& movers, Vector2 area) {
    for (Mover& mover : movers) {
        mover.position += mover.velocity * kStepSeconds;
        // copysign gives the speed the sign of the position and the minus turns it inwards. Merely
        // flipping the sign would send a mover that is still outside on the next frame out again.
        if (std::fabs(mover.position.x) > area.x / 2)
            mover.velocity.x = -std::copysign(mover.velocity.x, mover.position.x);
        if (std::fabs(mover.position.y) > area.y / 2)
            mover.velocity.y = -std::copysign(mover.velocity.y, mover.position.y);
    }
}

// ---- steps: circles of radius 0.35 cover 40 percent of a walled box and never come to rest

constexpr float kRadius = 0.35f;

float SideFor(int circles) {
    // The circles' area divided by the share they cover. 5,000 circles of 0.385 each make 1,924,
    // and 1,924 / 0.4 has a side of about 69.4.
    return std::sqrt(static_cast<float>(circles) * 3.1415927f * kRadius * kRadius / 0.4f);
}

// Contacts take speed away and nothing bounces: slow circles get a new way, those at a wall turn back.
class Stirrer {
public:
    // The furthest a centre may be from the middle before it counts as at a wall: where the rim is
    // 0.05 short of touching. With a side of 69.4 that is about 34.3.
    explicit Stirrer(float side) : inner_(side / 2 - kRadius - 0.05f) {}
    Vector2 NextVelocity(Vector2 position, Vector2 velocity) {
        // The new way has to be chosen before the wall checks below, which then turn it inwards
        // too if it happens to point at a near wall.
        if (velocity.Length() < 2) {
            const float angle = random_.Range(0.0f, 6.2831853f);
            velocity = Vector2{std::cos(angle), std::sin(angle)} * random_.Range(2.0f, 5.0f);
        }
        if (std::fabs(position.x) > inner_) velocity.x = -std::copysign(velocity.x, position.x);
        if (std::fabs(position.y) > inner_) velocity.y = -std::copysign(velocity.y, position.y);
        return velocity;
    }

private:
    float inner_;
    // Each stirrer starts the same random sequence, so runs can be repeated.
    engine::Random random_{3};
};

void RunSteps(benchmark::State& state, int circles, int workers) {
    // A local object, so that the limit lasts through the warm-up and the timed loop.
    const engine::WorkerLimit limit(workers);
    const float side = SideFor(circles);
    PlainScene scene;
    scene.AddWalls({side, side});
    // One less than the side keeps the outer circles off the walls. With 5,000 circles the cells
    // are about 0.96 wide, more than the diameter of 0.7, so no two overlap at the start.
    for (const Mover& mover : MakeMovers(circles, {side - 1, side - 1}, 5))
        scene.AddBody(scene.AddCircle(mover.position, kRadius), mover.velocity);
    scene.RegisterAll();
    Stirrer stirrer(side);
    const auto keepMoving = [&] {
        LightBodyRuntimeWorld& bodies = scene.world.Bodies();
        // Takes bodies 0 to circles - 1 to be the circles. The walls are added without AddBody; a
        // further body added before the circles would shift these indices.
        for (std::int32_t i = 0; i < circles; ++i)
            bodies.SetLinearVelocity(
                i, stirrer.NextVelocity(bodies.GetPosition(i), bodies.GetLinearVelocity(i)));
    };
    // Six simulated seconds pass first, so that the tidy starting grid is gone and buffers that
    // grow early on don't count as allocations below.
    for (int i = 0; i < 300; ++i) {
        scene.Step(kStepSeconds);
        keepMoving();
    }
    const std::int64_t before = engine::allocationCount;
    for (auto _ : state) {
        scene.Step(kStepSeconds);
        // The stirring is kept out of the time but not out of the allocation count, which runs on
        // while the clock is paused. keepMoving must therefore not allocate either.
        state.PauseTiming();
        keepMoving();
        state.ResumeTiming();
    }
    // The sum over the whole timed loop, not per step; the hits are those of the last step.
    state.counters["allocations"] = static_cast<double>(engine::allocationCount - before);
    state.counters["hits"] = scene.world.Pipeline().LastRun().NarrowPhaseHitCount;
}

// Aim: a step of 5,000 moving circles 3 times as fast as its peer, Box2D, on one core, without any
// allocation. [peer / 3, allocations = 0]
void BM_Step(benchmark::State& state) {
    RunSteps(state, 5000, 1);
}
BENCHMARK(BM_Step)->UseRealTime()->Unit(benchmark::kMillisecond);

void BM_Step_Peer(benchmark::State& state) {
    constexpr int kCircles = 5000;
    const float half = SideFor(kCircles) / 2;
    b2World world({0, 0});
    // A sleeping body would drop out of the work and make the peer look faster.
    world.SetAllowSleeping(false);
    b2BodyDef wallDefinition;
    b2Body* walls = world.CreateBody(&wallDefinition);
    // Each direction gives one wall, 1 thick, with its inner face at half: its centre is at half +
    // 0.5 and it reaches 0.5 to either side. The length of half + 1 to both ends closes the
    // corners.
    for (const b2Vec2 side : {b2Vec2{0, 1}, b2Vec2{0, -1}, b2Vec2{1, 0}, b2Vec2{-1, 0}}) {
        b2PolygonShape box;
        box.SetAsBox(side.x == 0 ? half + 1 : 0.5f, side.x == 0 ? 0.5f : half + 1, (half + 0.5f) * side, 0);
        walls->CreateFixture(&box, 0);
    }
    std::vector<b2Body*> bodies;
    for (const Mover& mover : MakeMovers(kCircles, {2 * half - 1, 2 * half - 1}, 5)) {
        b2BodyDef definition;
        definition.type = b2_dynamicBody;
        // Without rotation and, below, without friction, the solver has only the circles' straight
        // movement to deal with.
        definition.fixedRotation = true;
        definition.position.Set(mover.position.x, mover.position.y);
        definition.linearVelocity.Set(mover.velocity.x, mover.velocity.y);
        b2Body* body = bodies.emplace_back(world.CreateBody(&definition));
        b2CircleShape circle;
        circle.m_radius = kRadius;
        b2FixtureDef fixture;
        fixture.shape = &circle;
        fixture.density = 1;
        fixture.friction = 0;
        body->CreateFixture(&fixture);
    }
    // 8 velocity and 3 position iterations. Changing them changes the peer's time, and with it the
    // aim of BM_Step.
    const auto step = [&] { world.Step(kStepSeconds, 8, 3); };
    Stirrer stirrer(2 * half);
    const auto keepMoving = [&] {
        for (b2Body* body : bodies) {
            const b2Vec2 position = body->GetPosition(), old = body->GetLinearVelocity();
            const Vector2 velocity = stirrer.NextVelocity({position.x, position.y}, {old.x, old.y});
            body->SetLinearVelocity({velocity.x, velocity.y});
        }
    };
    // The same warm-up as in RunSteps, so both are timed in a stirred crowd.
    for (int i = 0; i < 300; ++i) {
        step();
        keepMoving();
    }
    for (auto _ : state) {
        step();
        state.PauseTiming();
        keepMoving();
        state.ResumeTiming();
    }
}
BENCHMARK(BM_Step_Peer)->UseRealTime()->Unit(benchmark::kMillisecond);

// Aim: even where threads wake slowly, 5,000 circles on 8 cores take at most half as long again as their
// peer, the same step on one. [1.5 * peer]
void BM_StepOnAllCores(benchmark::State& state) {
    RunSteps(state, 5000, 8);
}
// Real time matters most here: by default the benchmark library measures the CPU time of the main
// thread, which leaves out what other threads do.
BENCHMARK(BM_StepOnAllCores)->UseRealTime()->Unit(benchmark::kMillisecond);
void BM_StepOnAllCores_Peer(benchmark::State& state) {
    RunSteps(state, 5000, 1);
}
BENCHMARK(BM_StepOnAllCores_Peer)->UseRealTime()->Unit(benchmark::kMillisecond);

// How the cost grows with the number of circles, on one core. Near linear is wanted.
void BM_StepGrowth(benchmark::State& state) {
    // The number given by Arg. The box grows with it, so the crowd stays equally dense.
    RunSteps(state, static_cast<int>(state.range(0)), 1);
}
BENCHMARK(BM_StepGrowth)
    ->Arg(1000)
    ->Arg(2500)
    ->Arg(5000)
    ->Arg(10000)
    ->Arg(20000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// ---- searches among moving colliders; a frame moves them all, then searches

// Circles that others look up in a Box2D world. Reads the position only: a user would not run the general
// shape test for two circles.
class PeerCrowd {
public:
    // The bodies are kinematic sensors because they are only placed and searched; this world is
    // never stepped. It owns the bodies, and bodies_ keeps plain pointers in the order of the
    // movers.
    PeerCrowd(const std::vector<Mover>& movers, float radius) : radius_(radius) {
        for (const Mover& mover : movers) {
            b2BodyDef definition;
            definition.type = b2_kinematicBody;
            definition.position.Set(mover.position.x, mover.position.y);
            b2Body* body = bodies_.emplace_back(world_.CreateBody(&definition));
            b2CircleShape circle;
            circle.m_radius = radius;
            b2FixtureDef fixture;
            fixture.shape = &circle;
            fixture.isSensor = true;
            body->CreateFixture(&fixture);
        }
    }
    // Expects the movers in the order given to the constructor, and no more of them. SetTransform
    // also updates Box2D's search tree, so Search sees the new places without a step.
    void Place(const std::vector<Mover>& movers) {
        for (std::size_t i = 0; i < movers.size(); ++i)
            bodies_[i]->SetTransform({movers[i].position.x, movers[i].position.y}, 0);
    }
    void Search(Vector2 center, float radius, std::vector<b2Body*>& found) {
        struct Callback final : b2QueryCallback {
            // The same question as ours: enabled, of a wanted layer, and really touching.
            bool ReportFixture(b2Fixture* fixture) override {
                b2Body* body = fixture->GetBody();
                if ((body->GetPosition() - center).LengthSquared() <= reach * reach && body->IsEnabled() &&
                    (fixture->GetFilterData().categoryBits & layers) != 0)
                    found->push_back(body);
                // Goes on with the search; false would end it at the first fixture.
                return true;
            }
            b2Vec2 center;
            float reach;
            // Matches the category bit that Box2D gives a fixture by default.
            std::uint16_t layers = 1;
            std::vector<b2Body*>* found;
        } callback;
        callback.center.Set(center.x, center.y);
        // Two circles touch when their centres are no further apart than both radii together, here
        // 0.35 + 0.35 = 0.7 for a near search. The area below needs the searched radius alone, as
        // the tree's boxes already contain the targets' own radius.
        callback.reach = radius + radius_;
        callback.found = &found;
        found.clear();
        b2AABB area;
        area.lowerBound.Set(center.x - radius, center.y - radius);
        area.upperBound.Set(center.x + radius, center.y + radius);
        world_.QueryAABB(&callback, area);
    }

private:
    float radius_;
    b2World world_{{0, 0}};
    std::vector<b2Body*> bodies_;
};

constexpr Vector2 kField{60, 42};
constexpr int kTargets = 1000, kSearches = 2000;
constexpr float kTargetRadius = 0.35f;

void RunQueries(benchmark::State& state, float radius) {
    const engine::WorkerLimit one(1);
    std::vector<Mover> targets = MakeMovers(kTargets, kField, 3);
    const std::vector<Mover> searches = MakeMovers(kSearches, kField, 0);
    PlainScene scene;
    for (const Mover& target : targets) scene.AddCircle(target.position, kTargetRadius);
    scene.RegisterAll();
    std::vector<engine::Ref<ColliderSource>> found;
    std::size_t total = 0;
    for (auto _ : state) {
        MoveWithin(targets, kField);
        for (std::size_t i = 0; i < targets.size(); ++i)
            scene.colliders[i]->transform.WorldPosition = targets[i].position;
        // Raised after the targets were moved, so that the searches below belong to the new frame.
        ++scene.frame;
        for (const Mover& search : searches) {
            // Asked before every search rather than once a frame, so that its cost is part of each
            // search.
            scene.world.EnsureQueryData(true);
            found.clear();
            ForEachOverlap(
                scene.world, LightPhysicsMath::CreateCircleQuery(search.position, radius),
                [](const ColliderSource& collider) { return collider.Layer() == 0; },
                [&](std::int32_t index, ColliderSource&) {
                    // The index is a place in the registry's list of colliders. Storing a Ref
                    // makes filling the results part of the time.
                    found.push_back(scene.world.Registry().Colliders()[static_cast<std::size_t>(index)]);
                });
            total += found.size();
        }
    }
    // kAvgIterations divides the total by the number of frames, which makes the figure comparable
    // with the peer's even though the two run a different number of frames.
    state.counters["found"] =
        benchmark::Counter(static_cast<double>(total), benchmark::Counter::kAvgIterations);
}

void RunPeerQueries(benchmark::State& state, float radius) {
    std::vector<Mover> targets = MakeMovers(kTargets, kField, 3);
    const std::vector<Mover> searches = MakeMovers(kSearches, kField, 0);
    PeerCrowd crowd(targets, kTargetRadius);
    std::vector<b2Body*> found;
    std::size_t total = 0;
    for (auto _ : state) {
        MoveWithin(targets, kField);
        crowd.Place(targets);
        for (const Mover& search : searches) {
            crowd.Search(search.position, radius, found);
            total += found.size();
        }
    }
    state.counters["found"] =
        benchmark::Counter(static_cast<double>(total), benchmark::Counter::kAvgIterations);
}

// Aim: 2,000 searches of radius 0.35 in a frame 3 times as fast as its peer, Box2D. [peer / 3]
void BM_NearQueries(benchmark::State& state) {
    RunQueries(state, 0.35f);
}
BENCHMARK(BM_NearQueries)->UseRealTime()->Unit(benchmark::kMicrosecond);
void BM_NearQueries_Peer(benchmark::State& state) {
    RunPeerQueries(state, 0.35f);
}
BENCHMARK(BM_NearQueries_Peer)->UseRealTime()->Unit(benchmark::kMicrosecond);

// Aim: with radius 3 no slower than its peer, Box2D. [peer]
void BM_WideQueries(benchmark::State& state) {
    RunQueries(state, 3);
}
BENCHMARK(BM_WideQueries)->UseRealTime()->Unit(benchmark::kMicrosecond);
void BM_WideQueries_Peer(benchmark::State& state) {
    RunPeerQueries(state, 3);
}
BENCHMARK(BM_WideQueries_Peer)->UseRealTime()->Unit(benchmark::kMicrosecond);

// ---- bullets: each is tested at some places along the way it flew in the frame

constexpr Vector2 kBattlefield{24, 14};
constexpr int kEnemies = 500, kBullets = 2000;
constexpr float kEnemyRadius = 0.4f, kBulletRadius = 0.1f;

// Goes back from the present place along the velocity. With four samples at speed 20 the places
// lie 0, 0.1, 0.2 and 0.3 back; the start of the frame, 0.4 back, is not among them.
Vector2 SampleOf(const Mover& bullet, int sample, int samples) {
    return bullet.position -
           bullet.velocity * (kStepSeconds * static_cast<float>(sample) / static_cast<float>(samples));
}

void RunBullets(benchmark::State& state, int samples) {
    const engine::WorkerLimit one(1);
    std::vector<Mover> enemies = MakeMovers(kEnemies, kBattlefield, 2),
                       bullets = MakeMovers(kBullets, kBattlefield, 20);
    PlainScene scene;
    // Layer 8 is the one bit set in the bullets' CollisionMask below; the two must change
    // together.
    for (const Mover& enemy : enemies) scene.AddCircle(enemy.position, kEnemyRadius).layer = 8;
    scene.RegisterAll();
    std::vector<LightColliderSnapshot> snapshots;
    for (auto _ : state) {
        MoveWithin(enemies, kBattlefield);
        MoveWithin(bullets, kBattlefield);
        for (std::size_t i = 0; i < enemies.size(); ++i)
            scene.colliders[i]->transform.WorldPosition = enemies[i].position;
        ++scene.frame;
        snapshots.clear();
        for (std::size_t i = 0; i < bullets.size(); ++i)
            for (int sample = 0; sample < samples; ++sample) {
                // The reference holds only until the next emplace_back, which may move the
                // snapshots.
                LightColliderSnapshot& snapshot = snapshots.emplace_back(LightPhysicsMath::CreateCircleQuery(
                    SampleOf(bullets[i], sample, samples), kBulletRadius));
                // Bullet 0 gets -1 and bullet 1,999 gets -2,000. The samples of one bullet share
                // its id.
                snapshot.InstanceId = -1 - static_cast<std::int32_t>(i);
                snapshot.Layer = 12;
                snapshot.CollisionMask = 1 << 8;
            }
        // Asks for bullets against enemies only; pairs among the 2,000 bullets would be extra work
        // that the peer doesn't do.
        scene.world.SimulateInjectedRawOnly(snapshots, CollisionPipeline::Pairs::InjectedAgainstColliders);
    }
    // The results of the last frame, not an average.
    state.counters["hits"] = static_cast<double>(scene.world.CurrentRawResults().size());
}

void RunPeerBullets(benchmark::State& state, int samples) {
    std::vector<Mover> enemies = MakeMovers(kEnemies, kBattlefield, 2),
                       bullets = MakeMovers(kBullets, kBattlefield, 20);
    PeerCrowd crowd(enemies, kEnemyRadius);
    std::vector<b2Body*> found;
    std::vector<std::pair<std::size_t, b2Body*>> hits;
    for (auto _ : state) {
        MoveWithin(enemies, kBattlefield);
        MoveWithin(bullets, kBattlefield);
        crowd.Place(enemies);
        hits.clear();
        for (std::size_t i = 0; i < bullets.size(); ++i)
            for (int sample = 0; sample < samples; ++sample) {
                // One search for each sample, so an enemy can be listed several times for the same
                // bullet.
                crowd.Search(SampleOf(bullets[i], sample, samples), kBulletRadius, found);
                for (b2Body* enemy : found) hits.emplace_back(i, enemy);
            }
    }
    state.counters["hits"] = static_cast<double>(hits.size());
}

// Aim: 2,000 bullets against 500 enemies twice as fast as its peer, Box2D. [peer / 2]
void BM_Bullets(benchmark::State& state) {
    RunBullets(state, 1);
}
BENCHMARK(BM_Bullets)->UseRealTime()->Unit(benchmark::kMicrosecond);
void BM_Bullets_Peer(benchmark::State& state) {
    RunPeerBullets(state, 1);
}
BENCHMARK(BM_Bullets_Peer)->UseRealTime()->Unit(benchmark::kMicrosecond);

// The same with four places for each bullet.
void BM_BulletsFourSamples(benchmark::State& state) {
    RunBullets(state, 4);
}
BENCHMARK(BM_BulletsFourSamples)->UseRealTime()->Unit(benchmark::kMicrosecond);
void BM_BulletsFourSamples_Peer(benchmark::State& state) {
    RunPeerBullets(state, 4);
}
BENCHMARK(BM_BulletsFourSamples_Peer)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace game

// Supplies main, which runs what the BENCHMARK lines registered.
BENCHMARK_MAIN();

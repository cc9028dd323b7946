/*
 * Drives a small physics scene of circles and checks what it reports: contact events, overlap
 * queries, injected snapshots and the step itself. The usual path is to add colliders, register
 * them, step the scene, then compare the text or list that listeners and queries left behind.
 * Registration must come before the first step or query, since adding a collider to the scene
 * alone doesn't make it known to the world. The later tests run a crowd of bodies to check that
 * results don't depend on the worker count and that a warmed-up step doesn't allocate.
 */
#include "engine/base/random.h"
#include "engine/base/test_mode.h"
#include "engine/jobs/parallel_for.h"
#include "field/physics2d/world/overlap_query.h"
#include "field/physics2d/world/physics_scene.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <set>

#ifdef GAME_SANITIZE
// Part of the address sanitizer's library; the compiler comes without its header.
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*, std::size_t),
                                                         void (*)(const volatile void*));
#endif

namespace game {
namespace {

// Listeners append to `told` in the order they are called, so the expected strings check the order
// of calls as well as their content.
class World : public ::testing::Test {
protected:
    // Writes down what the collider is told: "name+" enter, "name=" stay, "name-" exit.
    PlainCollider& AddListener(std::string name, Vector2 position) {
        PlainCollider& collider = scene.AddCircle(position, 0.5f);
        // The name is captured by copy because the parameter is gone by the time a step calls the
        // listener.
        collider.listener = [this, name](LightContactPhase phase, const LightContactView& contact) {
            // The phase is used as an index into "+=-", so Enter, Stay and Exit must keep the
            // values 0, 1 and 2.
            told += name + "+=-"[static_cast<int>(phase)];
            lastNormal = contact.Normal;
        };
        return collider;
    }
    std::string StepAndRead() {
        told.clear();
        scene.Step();
        return told;
    }
    // Indices come back in the order the query visits them, unsorted, which the test of query
    // order relies on. The default mask has all bits set and lets every layer through.
    std::vector<std::int32_t> Query(Vector2 center, float radius, std::uint32_t mask = ~0u) {
        std::vector<std::int32_t> found;
        scene.world.EnsureQueryData(true);
        ForEachOverlap(
            scene.world, LightPhysicsMath::CreateCircleQuery(center, radius),
            [&](const ColliderSource& collider) { return (mask & LayerBit(collider.Layer())) != 0; },
            [&](std::int32_t index, ColliderSource&) { found.push_back(index); });
        return found;
    }

    PlainScene scene;
    std::string told;
    Vector2 lastNormal;
};

TEST_F(World, TellsOfContactsThatBeginLastAndEnd) {
    AddListener("a", {0, 0});
    PlainCollider& b = AddListener("b", {0.8f, 0});
    scene.RegisterAll();
    EXPECT_EQ(StepAndRead(), "a+b+");
    // `b` is told last, so the normal kept is the one handed to it. It points from `b` at x = 0.8
    // towards `a` at 0.
    EXPECT_EQ(lastNormal, Vector2(-1, 0)) << "seen from b";
    EXPECT_EQ(StepAndRead(), "a=b=");
    b.transform.WorldPosition.x = 5;
    EXPECT_EQ(StepAndRead(), "a-b-");
    EXPECT_EQ(StepAndRead(), "");
}

// Colliders wander, come and go, so that their places in the registry change from step to step.
TEST(ContactEvents, TellEachColliderOfEachContactWhatBecameOfIt) {
    for (engine::RandomTest test(20); test.Next();) {
        engine::Random& random = test.Source();
        PlainScene scene;
        using Pair = std::pair<const ColliderSource*, const ColliderSource*>;
        // Keys are ordered as (who is told, the other one), so one contact between two enabled
        // colliders makes two entries. The listener's emplace fails if the same collider hears of
        // the same partner twice in a step.
        std::map<Pair, LightContactPhase> told, expected;
        std::set<Pair> touching;
        for (int i = 0; i < 30; ++i) {
            PlainCollider& collider = scene.AddCircle({}, random.Range(0.2f, 1.5f));
            collider.isStatic = random.Chance(30);
            collider.listener = [&](LightContactPhase phase, const LightContactView& contact) {
                EXPECT_TRUE(told.emplace(Pair{&collider, contact.Other.Get()}, phase).second) << "told twice";
            };
        }
        for (int step = 0; step < 50; ++step) {
            for (const auto& collider : scene.colliders) {
                if (step == 0 || random.Chance(10))
                    collider->transform.WorldPosition = random.InsideUnitCircle() * 4;
                if (random.Chance(10)) collider->isEnabled = !collider->isEnabled;
                if (collider->isEnabled) scene.world.RegisterCollider(collider.get());
            }
            told.clear();
            scene.Step();
            expected.clear();
            // A plain model of the rules, checked over all ordered pairs. `touching` outlives the
            // step and supplies the previous state, while `told` and `expected` start empty each
            // time.
            for (const auto& a : scene.colliders)
                for (const auto& b : scene.colliders) {
                    const Pair pair{a.get(), b.get()};
                    const bool was = touching.contains(pair);
                    const bool is = a != b && a->isEnabled && b->isEnabled && !(a->isStatic && b->isStatic) &&
                                    LightPhysicsMath::Overlaps(a->CreateSnapshot(), b->CreateSnapshot());
                    if (is)
                        touching.insert(pair);
                    else
                        touching.erase(pair);
                    // Only the listening side must be enabled. If `b` was switched off during a
                    // contact, `a` still gets Exit and `b` gets nothing. The pair leaves
                    // `touching` either way, so a later return begins with Enter.
                    if (a->isEnabled && (was || is))
                        expected[pair] = !was ? LightContactPhase::Enter
                                         : is ? LightContactPhase::Stay
                                              : LightContactPhase::Exit;
                }
            ASSERT_EQ(told, expected) << test.Run() << ", step " << step;
        }
    }
}

TEST_F(World, ASwitchedOffColliderHearsNothingMoreItsPartnerDoes) {
    PlainCollider& a = AddListener("a", {0, 0});
    AddListener("b", {0.8f, 0});
    // Replaces the listener that AddListener set. It switches its own collider off in the middle
    // of the step, yet `b` must still hear the start of that contact, and its end in the next
    // step.
    a.listener = [&](LightContactPhase, const LightContactView&) {
        told += "off ";
        a.isEnabled = false;
    };
    scene.RegisterAll();
    EXPECT_EQ(StepAndRead(), "off b+");
    EXPECT_EQ(StepAndRead(), "b-");
}

TEST_F(World, SwitchingEventsOffForgetsContacts) {
    AddListener("a", {0, 0});
    AddListener("b", {0.8f, 0});
    scene.RegisterAll();
    StepAndRead();
    scene.world.SetCollisionEvents(false);
    EXPECT_EQ(StepAndRead(), "");
    scene.world.SetCollisionEvents(true);
    // The circles never moved apart, but the contact was forgotten while events were off, so it
    // begins again with Enter instead of Stay.
    EXPECT_EQ(StepAndRead(), "a+b+");
}

TEST_F(World, AListenerMayEndTheWorld) {
    PlainCollider& a = AddListener("a", {0, 0});
    AddListener("b", {0.8f, 0});
    // The exchange keeps the recording listener for later and puts in one that resets the world
    // while the step is still telling of contacts.
    const auto listener = std::exchange(a.listener, [this](auto, const auto&) { scene.world.Reset(); });
    scene.RegisterAll();
    scene.Step();
    a.listener = listener;
    scene.RegisterAll();
    EXPECT_EQ(StepAndRead(), "a+b+") << "the new world begins without contacts";
}

TEST_F(World, AFailingListenerEndsTheStepAndIsToldAgain) {
    PlainCollider& a = AddListener("a", {0, 0});
    scene.AddBody(a);
    AddListener("b", {0.8f, 0});
    const auto listener =
        std::exchange(a.listener, [](auto, const auto&) { throw std::runtime_error("no"); });
    scene.RegisterAll();
    EXPECT_THROW(scene.Step(), std::runtime_error);
    // The exception must not leave the bodies marked as simulating.
    EXPECT_FALSE(scene.world.Bodies().IsSimulating());
    a.listener = listener;
    // The step that threw doesn't count as having told of the contact, so both hear Enter, not
    // Stay.
    EXPECT_EQ(StepAndRead(), "a+b+");
}

TEST_F(World, QueriesGiveMovingOnesFirstThenCellByCell) {
    for (const Vector2 place : {Vector2{0, 0}, {2.5f, 0.5f}, {-1.5f, 0.5f}, {0.5f, -1.5f}, {1.5f, 0.5f}})
        scene.AddCircle(place, 0.3f).layer = 3;
    scene.colliders[0]->isStatic = true;
    scene.colliders[4]->layer = 4;
    scene.colliders[2]->isTrigger = false;
    scene.RegisterAll();
    // Circle 3 has the lowest y and comes first. Then 2, 4 and 1 share a row and follow by x:
    // -1.5, 1.5, 2.5. Circle 0 is static and so comes last, although it lies between them.
    EXPECT_EQ(Query({0, 0}, 5), (std::vector<std::int32_t>{3, 2, 4, 1, 0}));
    EXPECT_EQ(Query({0, 0}, 5, 1 << 3), (std::vector<std::int32_t>{3, 2, 1, 0}));
    EXPECT_EQ(Query({2.8f, 0.5f}, 0), std::vector<std::int32_t>{1}) << "a point on the rim";
    EXPECT_TRUE(Query({2.9f, 0.5f}, 0).empty());
    scene.colliders[1]->isEnabled = false;
    // Switching off takes effect without another step. Circle 4, one unit away with radius 0.3, is
    // also within reach of this query, but the mask leaves out its layer.
    EXPECT_TRUE(Query({2.5f, 0.5f}, 1, 1 << 3).empty());
}

TEST_F(World, QueriesShareOneViewPerFrame) {
    scene.AddCircle({0, 0}, 0.5f);
    scene.RegisterAll();
    scene.Step();
    // Moved behind the world's back: queries keep using the step's view until it is synchronized
    // by hand, a new frame begins or a shape is marked dirty. The rest of the test tries these in
    // turn.
    scene.colliders[0]->transform.WorldPosition.x = 9;
    EXPECT_EQ(Query({0, 0}, 1).size(), 1u) << "still seen where the step found it";
    EXPECT_EQ(scene.world.RuntimeDiagnostics().QueryCacheHitCount, 1);
    scene.world.SynchronizeQueries();
    EXPECT_TRUE(Query({0, 0}, 1).empty());
    ++scene.frame;
    EXPECT_EQ(Query({9, 0}, 1).size(), 1u);
    EXPECT_EQ(scene.world.RuntimeDiagnostics().QueryFrameSyncCount, 1);
    scene.world.MarkColliderShapeDirty(scene.colliders[0].get());
    Query({9, 0}, 1);
    EXPECT_EQ(scene.world.RuntimeDiagnostics().QueryInvalidationSyncCount, 1);
}

TEST_F(World, InjectedSnapshotsAreGoneAfterTheirPass) {
    scene.AddCircle({0, 0}, 0.5f);
    scene.RegisterAll();
    LightColliderSnapshot bullet = LightPhysicsMath::CreateCircleQuery({0.2f, 0}, 0.1f);
    bullet.InstanceId = -5;
    for (const auto pairs :
         {CollisionPipeline::Pairs::All, CollisionPipeline::Pairs::InjectedAgainstColliders}) {
        scene.world.SimulateInjectedRawOnly({&bullet, 1}, pairs);
        ASSERT_EQ(scene.world.CurrentRawResults().size(), 1u);
        // The injected snapshot stands second in the pair, and its id comes through unchanged.
        EXPECT_EQ(scene.world.CurrentRawResults()[0].SecondInstanceId, -5);
        EXPECT_EQ(scene.world.Registry().ActiveColliderCount(), 1);
        // The bullet at x = 0.2 lies inside this query too, so a count of 1 shows that it didn't
        // stay in the query view.
        EXPECT_EQ(Query({0, 0}, 1).size(), 1u);
    }
    const auto diagnostics = scene.world.RuntimeDiagnostics();
    EXPECT_EQ(diagnostics.QueryCacheHitCount, 2);
    EXPECT_EQ(diagnostics.RawOnlyPipelineCount, 2);
    // Two passes injected one snapshot each. This figure describes the latest pass, while the
    // pipeline count above adds up.
    EXPECT_EQ(diagnostics.InjectedSnapshotCount, 1);
}

TEST_F(World, CollidersMayComeAndGoWhileABatchWaits) {
    PlainCollider& first = AddListener("first", {0, 0});
    AddListener("second", {5, 0});
    scene.RegisterAll();
    LightColliderSnapshot bullet = LightPhysicsMath::CreateCircleQuery({5, 0}, 0.1f);
    bullet.InstanceId = -5;
    for (const bool hasBullet : {true, false}) {
        scene.world.InjectBatchedSnapshots({&bullet, hasBullet ? 1u : 0u});
        // Taken out between injection and simulation. The bullet must still meet `second` at x =
        // 5, and the empty batch must give no hit.
        scene.world.UnregisterCollider(&first);
        scene.world.SimulateCurrentSnapshots();
        EXPECT_EQ(scene.world.Pipeline().LastRun().NarrowPhaseHitCount, hasBullet);
        scene.world.RegisterCollider(&first);
    }
}

TEST_F(World, TwoStepsInOneFrameAddUp) {
    scene.AddCircle({0, 0}, 0.5f);
    scene.RegisterAll();
    scene.world.RunFrame(0.02f);
    scene.world.RunFrame(0.02f);
    EXPECT_EQ(scene.world.RuntimeDiagnostics().FixedStepCount, 2);
    scene.Step();
    // The two RunFrame calls share a frame and are summed; the step afterwards starts the count
    // anew, giving 1 and not 3.
    EXPECT_EQ(scene.world.RuntimeDiagnostics().FixedStepCount, 1);
}

// A crowd that is stirred now and then. Long chains of touching bodies and loose ones both occur.
std::unique_ptr<PlainScene> MakeCrowd(int count, float filled, engine::Random& random) {
    auto scene = std::make_unique<PlainScene>();
    // The side follows from the share of the floor that circles cover. For 4500 circles and 0.6 it
    // is sqrt(4500 * 3.14 * 0.1225 / 0.6), about 53.7.
    const float radius = 0.35f,
                side = std::sqrt(static_cast<float>(count) * 3.14f * radius * radius / filled);
    scene->AddWalls({side, side});
    // Centres stay one radius inside the walls, so no circle starts in a wall, though circles may
    // start overlapping each other.
    const auto along = [&] { return random.Range(radius - side / 2, side / 2 - radius); };
    for (int i = 0; i < count; ++i) scene->AddBody(scene->AddCircle({along(), along()}, radius));
    scene->RegisterAll();
    return scene;
}

void Stir(PlainScene& scene, engine::Random& random) {
    // Velocities are drawn in body order, so the same seed gives each body the same push in every
    // run.
    for (std::int32_t body = 0; body < scene.world.Bodies().Count(); ++body)
        scene.world.Bodies().SetLinearVelocity(body, random.InsideUnitCircle() * 5);
}

std::vector<LightBodyState> RunCrowd(int workers) {
    const engine::WorkerLimit limit(workers);
    engine::Random random(7);
    const auto scene = MakeCrowd(4500, 0.6f, random);
    std::size_t mostContacts = 0;
    for (int step = 0; step < 250; ++step) {
        if (step % 50 == 0) Stir(*scene, random);
        scene->Step();
        mostContacts = std::max(mostContacts, scene->world.Pipeline().CurrentBodyResults().size());
    }
    // Below this the run with eight workers would prove nothing about sharing the work.
    EXPECT_GT(mostContacts, 2048u) << "too few to be shared among workers";
    const auto states = scene->world.Bodies().States();
    // Copied out, because the scene is destroyed on return.
    return {states.begin(), states.end()};
}

TEST(Crowd, TheNumberOfWorkersChangesNoBit) {
    const auto one = RunCrowd(1), eight = RunCrowd(8);
    ASSERT_EQ(one.size(), eight.size());
    // Compares raw bytes, so even 0.0 against -0.0 counts as a difference.
    EXPECT_EQ(std::memcmp(one.data(), eight.data(), one.size() * sizeof one[0]), 0);
    // The walls stand about 26.9 from the middle. A position that became NaN fails here as well.
    for (const LightBodyState& body : one) ASSERT_LT(std::fabs(body.position.x), 28) << "through a wall";
}

#ifdef GAME_SANITIZE
// Global because the hook is passed as a plain function pointer, which can't carry captures.
std::int64_t allocationCount = 0;

TEST(Crowd, AWarmStepAllocatesNothing) {
    const engine::WorkerLimit limit(1);
    engine::Random random(7);
    const auto scene = MakeCrowd(300, 0.5f, random);
    // One listener, so that telling of contacts is part of the measured step.
    scene->colliders.back()->listener = [](LightContactPhase, const LightContactView&) {};
    Stir(*scene, random);
    // Lets buffers grow to their working size before anything is counted.
    for (int step = 0; step < 200; ++step) scene->Step();
    ASSERT_NE(__sanitizer_install_malloc_and_free_hooks(
                  [](const volatile void*, std::size_t) { ++allocationCount; }, [](const volatile void*) {}),
              0);
    // The hook already counts from its installation on, so only the difference across the 50 steps
    // matters.
    const std::int64_t before = allocationCount;
    for (int step = 0; step < 50; ++step) scene->Step();
    EXPECT_EQ(allocationCount, before);
}
#endif

}  // namespace
}  // namespace game

/*
 * Checks the pair search against a plain double loop over the same snapshots, then the counters of
 * a crowded cell, the growth of the candidate room and the merging of body contacts. PairsOf and
 * AllPairs both give index pairs in order, so that one comparison tells missing, extra and
 * misplaced pairs alike. Indices refer to the active snapshots, where the registered colliders
 * come first and the injected bullets stand behind them. The random scenes change between searches
 * without a word to the world, so a stale result would show.
 */
#include "engine/base/test_mode.h"
#include "engine/jobs/parallel_for.h"
#include "field/physics2d/world/physics_scene.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using Pipeline = CollisionPipeline;

std::vector<std::pair<std::int32_t, std::int32_t>> PairsOf(
    const std::vector<LightRawCollisionResult>& results) {
    std::vector<std::pair<std::int32_t, std::int32_t>> pairs;
    for (const auto& result : results) pairs.emplace_back(result.FirstIndex, result.SecondIndex);
    return pairs;
}

// The whole rule, pair by pair and without a grid.
std::vector<std::pair<std::int32_t, std::int32_t>> AllPairs(std::span<const LightColliderSnapshot> all,
                                                            std::int32_t colliders, bool onlyMixed) {
    // Pairs with a static collider are gathered apart and appended, since the search must give the
    // moving pairs first. Inside each group they rise by i, then by j.
    std::vector<std::pair<std::int32_t, std::int32_t>> moving, withStatic;
    for (std::int32_t i = 0; i < std::ssize(all); ++i)
        for (std::int32_t j = i + 1; j < std::ssize(all); ++j) {
            const LightColliderSnapshot &a = all[static_cast<std::size_t>(i)],
                                        &b = all[static_cast<std::size_t>(j)];
            if (a.IsStatic && b.IsStatic) continue;
            if (a.InstanceId == b.InstanceId || !a.CanCollideWith(b)) continue;
            // Index 0 means no body, so two colliders without one aren't taken for parts of the
            // same body.
            if (a.BodyRuntimeIndexPlusOne != 0 && a.BodyRuntimeIndexPlusOne == b.BodyRuntimeIndexPlusOne)
                continue;
            // Positions below colliders are registered, the rest injected: with 40 colliders, 3
            // and 45 stay, while 3 and 7 or 45 and 50 are left out.
            if (onlyMixed && (i < colliders) == (j < colliders)) continue;
            if (LightPhysicsGridUtility::IntersectsAABB(a, b) && LightPhysicsMath::Overlaps(a, b))
                (a.IsStatic || b.IsStatic ? withStatic : moving).emplace_back(i, j);
        }
    moving.insert(moving.end(), withStatic.begin(), withStatic.end());
    return moving;
}

TEST(CollisionPipeline, FindsExactlyThePairsThatTouchInTheirOrder) {
    for (engine::RandomTest test(300); test.Next();) {
        engine::Random& random = test.Source();
        PlainScene scene(random.Range(0.2f, 3.0f));
        const auto place = [&] { return Vector2{random.Range(-5.0f, 5.0f), random.Range(-5.0f, 5.0f)}; };
        for (int i = 0; i < 40; ++i) {
            PlainCollider& collider = random.Chance(50)
                                          ? scene.AddCircle(place(), random.Range(0.1f, 1.0f))
                                          : scene.AddBox(place(), {random.Range(0.1f, 2.0f), 1});
            collider.transform.WorldRotation = random.Range(0.0f, 360.0f);
            collider.layer = random.Range(0, 3);
            // Three bits for the three layers 0 to 2, so that pairs occur which both masks, one or
            // neither of them would let through.
            collider.mask = static_cast<std::uint32_t>(random.Range(0, 8));
            collider.isStatic = random.Chance(30);
            if (i > 0 && random.Chance(20)) {
                scene.AddBody(collider);
                // Ties the first collider to this body too, so that the pair of them must be left
                // out. A later body takes the first collider over, and in the end only the last
                // one shares with it.
                scene.colliders.front()->body = collider.body;
                scene.colliders.front()->store = collider.store;
            }
        }
        scene.RegisterAll();
        std::vector<LightColliderSnapshot> bullets(20);
        for (std::size_t i = 0; i < bullets.size(); ++i) {
            bullets[i] = LightPhysicsMath::CreateCircleQuery(place(), 0.3f);
            // Two samples of one bullet share an id.
            bullets[i].InstanceId = -1 - static_cast<std::int32_t>(i / 2);
            bullets[i].IsStatic = random.Chance(10);
        }
        for (const auto pairs : {Pipeline::Pairs::All, Pipeline::Pairs::InjectedAgainstColliders})
            // What a search remembers of the one before must not outlast a change.
            for (int turn = 0; turn < 3; ++turn) {
                scene.world.SimulateInjectedRawOnly(bullets, pairs);
                const auto found = PairsOf(scene.world.CurrentRawResults());
                // Puts the bullets at 40 to 59, so that AllPairs reads the numbering which the
                // search used. The pairs found are copied by now and can't change with it.
                scene.world.InjectBatchedSnapshots(bullets);
                EXPECT_EQ(found, AllPairs(scene.world.Registry().ActiveSnapshots(), 40,
                                          pairs == Pipeline::Pairs::InjectedAgainstColliders))
                    << test.Run();
                PlainCollider& changed = *scene.colliders[static_cast<std::size_t>(random.Range(0, 40))];
                if (turn == 0) changed.layer = random.Range(0, 3);
                if (turn == 1) changed.transform.WorldPosition = place();
            }
    }
}

TEST(CollisionPipeline, TellsHowCrowdedTheCellsAre) {
    const engine::WorkerLimit one(1);
    PlainScene scene;
    for (int i = 0; i < 100; ++i) scene.AddCircle({0.5f, 0.5f}, 0.01f).mask = i ? ~0u : 1;
    scene.AddBox({0.5f, 0.5f}, {0.1f, 0.1f}).isStatic = true;
    scene.RegisterAll();
    scene.Step();
    const Pipeline::Counters& run = scene.world.Pipeline().LastRun();
    // All circles share one cell: 100 × 99 / 2 = 4950 pairs among themselves, and 100 × 1 with the
    // static box.
    EXPECT_EQ(run.DynamicPairCheckUpperBound, 4950);
    EXPECT_EQ(run.DynamicStaticPairCheckUpperBound, 100);
    EXPECT_EQ(run.PairCheckBudget, 512);
    // 4950 checks at 512 a piece need 10 pieces, as 9 hold only 4608. The 100 checks against the
    // static box make one more.
    EXPECT_EQ(run.PairWorkItemCount, 10 + 1);
    EXPECT_EQ(run.MaxPairCellEntryCount, 100);
    EXPECT_EQ(run.BroadPhaseCandidateCount, 0) << "triggers push no bodies, and nobody listens";
}

TEST(CollisionPipeline, ItsRoomGrowsByPowersOfTwoOfTheHits) {
    PlainScene scene;
    std::vector<PlainCollider*> circles;
    for (int i = 0; i < 70; ++i) {
        circles.push_back(&scene.AddCircle({0.5f, 0.5f}, 0.01f));
        circles.back()->isStatic = i >= 40;
        scene.AddBody(*circles.back());
    }
    scene.RegisterAll();
    scene.Step();
    // 40 moving circles give 40 × 39 / 2 = 780 hits among themselves and 40 × 30 = 1200 with the
    // static ones. The next power of two above 1980 is 2048.
    EXPECT_EQ(scene.world.Pipeline().LastRun().NarrowPhaseHitCount, 1980);
    EXPECT_EQ(scene.world.Pipeline().LastRun().CandidateBufferCapacity, 2048);
}

TEST(CollisionPipeline, TheDeepestContactOfTwoBodiesCounts) {
    const auto contact = [](std::uint64_t key, float depth) {
        LightBodyCollisionResult result;
        result.PairKey = key;
        result.Penetration = depth;
        return result;
    };
    BodyContactList list;
    for (const auto& c :
         {contact(5, 1), contact(7, 1), contact(5, 3), contact(7, 1), contact(2, 1), contact(5, 2)})
        list.Add(c);
    // Contacts stand in the order in which their keys first came: 5, 7, 2. Key 5 rises from depth
    // 1 to 3, and the later 2 doesn't lower it again.
    ASSERT_EQ(list.Contacts().size(), 3u);
    EXPECT_EQ(list.Contacts()[0].Penetration, 3);
    EXPECT_EQ(list.Contacts()[2].PairKey, 2u);
}

}  // namespace
}  // namespace game

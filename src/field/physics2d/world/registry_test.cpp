/*
 * Checks how the registry keeps colliders and their snapshots in step: places after a removal,
 * clean-up during Sync, revisions, and injected batches. Each test fills a scene through the
 * fixture, changes something and looks at the registry before or after the next Sync. The
 * revisions matter beyond these tests, as the spatial grid compares them to decide what to file
 * again.
 */
#include "field/physics2d/world/collider_registry.h"
#include "field/physics2d/world/physics_scene.h"

#include <gtest/gtest.h>

namespace game {
namespace {

class Registry : public ::testing::Test {
protected:
    void Fill(int count) {
        // The layer wraps at 32, the number of bits in a mask. The circles stand 1 apart with
        // radius 0.25, so none touch.
        for (int i = 0; i < count; ++i) scene.AddCircle({static_cast<float>(i), 0}, 0.25f).layer = i % 32;
        scene.RegisterAll();
        registry.Sync();
    }
    PlainCollider& At(std::size_t i) { return *scene.colliders[i]; }

    PlainScene scene;
    // Refers into scene, which must therefore be declared before it.
    ColliderRegistry& registry = scene.world.Registry();
};

TEST_F(Registry, TheLastColliderTakesARemovedOnesPlace) {
    Fill(3);
    // A second registration of the same collider must not count twice.
    registry.Register(&At(0));
    EXPECT_EQ(registry.ComponentCount(), 3);
    registry.Unregister(&At(0));
    EXPECT_EQ(At(0).RuntimeIndex(), -1);
    EXPECT_EQ(At(2).RuntimeIndex(), 0);
    registry.Sync();
    EXPECT_EQ(registry.ActiveSnapshots()[0].InstanceId, At(2).InstanceId());
    // The snapshot has to follow the collider into its new place: x is 2, where the third circle
    // was put.
    EXPECT_EQ(registry.ActiveSnapshots()[0].Center.x, 2);
    registry.Unregister(&At(0));
    EXPECT_EQ(registry.ComponentCount(), 2);
}

TEST_F(Registry, DropsWhatIsGoneOrSwitchedOff) {
    Fill(4);
    // Switched off before the erase below, which moves the others up: afterwards At(1) would be
    // another collider.
    At(1).isEnabled = false;
    scene.colliders.erase(scene.colliders.begin());
    registry.Sync();
    EXPECT_EQ(registry.ComponentCount(), 2);
    for (std::int32_t i = 0; i < 2; ++i) EXPECT_EQ(registry.GetCollider(i)->RuntimeIndex(), i);
}

TEST_F(Registry, RevisionsRiseOnlyWithChanges) {
    Fill(2);
    At(0).isStatic = true;
    registry.MarkStateDirty();
    registry.Sync();
    const std::int32_t statics = registry.StaticRevision(), dynamics = registry.DynamicRevision();
    registry.Sync();
    EXPECT_EQ(registry.StaticRevision(), statics);
    At(0).transform.WorldPosition.x = 9;
    // A moved static collider is noticed without a mark. The second Sync finds nothing new, so the
    // revision rises by 1 and not by 2.
    registry.Sync();
    registry.Sync();
    EXPECT_EQ(registry.StaticRevision(), statics + 1);
    EXPECT_EQ(registry.DynamicRevision(), dynamics);
    // A new size without a move: only the mark tells.
    At(1).circle.radius = 3;
    registry.MarkShapeDirty(&At(1));
    registry.Sync();
    EXPECT_EQ(registry.DynamicRevision(), dynamics + 1);
    EXPECT_EQ(registry.ActiveSnapshots()[1].Radius, 3);
}

TEST_F(Registry, AnInjectedBatchStandsBehindTheCollidersUntilTheNextSync) {
    Fill(5);
    const std::int32_t revision = registry.InjectedRevision();
    registry.InjectBatchedSnapshots({});
    EXPECT_EQ(registry.InjectedRevision(), revision);
    std::vector<LightColliderSnapshot> batch(3, LightPhysicsMath::CreateCircleQuery({}, 1));
    batch[1].IsStatic = 1;
    batch[2].Layer = 40;
    batch[2].InstanceId = -7;
    registry.InjectBatchedSnapshots(batch);
    EXPECT_EQ(registry.ActiveColliderCount(), 8);
    EXPECT_EQ(registry.GetCollider(6), nullptr);
    // The batch stands at 5 to 7 behind five colliders, so its static second snapshot is at 6. No
    // collider belongs to that place.
    EXPECT_EQ(registry.InjectedStaticSnapshotIndices()[0], 6);
    LightColliderSnapshot last;
    EXPECT_TRUE(registry.TryGetSnapshot(7, last));
    EXPECT_EQ(last.InstanceId, -7);
    EXPECT_EQ(registry.ActiveLayerMask(), 0b11111u) << "layer 40 is none";
    // One more collider moves the batch on by one.
    registry.Register(&scene.AddCircle({}, 1));
    EXPECT_TRUE(registry.TryGetSnapshot(8, last));
    EXPECT_EQ(last.InstanceId, -7);
    registry.Sync();
    EXPECT_EQ(registry.ActiveColliderCount(), 6);
    EXPECT_EQ(registry.InjectedRevision(), revision + 2);
    // Place 7 is gone with the batch, and a failed look-up overwrites last with an empty snapshot
    // instead of leaving the old one.
    EXPECT_FALSE(registry.TryGetSnapshot(7, last));
    EXPECT_EQ(last, LightColliderSnapshot{});
}

TEST_F(Registry, ResetLetsGoOfAll) {
    Fill(3);
    const std::int32_t revision = registry.DynamicRevision();
    registry.ResetRuntimeState();
    EXPECT_EQ(registry.ComponentCount(), 0);
    EXPECT_EQ(At(1).RuntimeIndex(), -1);
    // A reset alone doesn't raise this revision, so a grid that compares it sees no change and has
    // to be invalidated or reset as well.
    EXPECT_EQ(registry.DynamicRevision(), revision);
}

}  // namespace
}  // namespace game

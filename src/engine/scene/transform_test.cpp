#include "engine/base/random.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

namespace engine {
namespace {

void ExpectNear(Vector3 a, Vector3 b) {
    EXPECT_LT(Distance(a, b), 1e-4f) << a.x << " " << a.y << " " << a.z;
}

TEST(Transform, RootsReadBackWhatWasWrittenAndUnmovedChildrenNeverChange) {
    World world;
    SceneObject& root = world.Create("root");
    const Vector3 written{0.1f, 1e-7f, -0.01f};
    root.Transform().SetPosition(written);
    EXPECT_EQ(root.Transform().Position(), written);
    SceneObject& child = world.Create("child", &root);
    root.Transform().SetAngle(33);
    child.Transform().SetLocalPosition({1.3f, 0.7f});
    const Vector3 before = child.Transform().Position();
    for (int i = 0; i < 1000; ++i) world.Step(0.01);
    EXPECT_EQ(child.Transform().Position(), before);
}

TEST(Transform, ReparentingKeepsTheWorldPoseAlsoUnderMirroredAndTurnedParents) {
    World world;
    SceneObject& mirrored = world.Create("mirrored");
    mirrored.Transform().SetLocalScale({-2, 2, 1});
    mirrored.Transform().SetAngle(30);
    mirrored.Transform().SetPosition({5, 1});
    SceneObject& unit = world.Create("unit");
    unit.Transform().SetPosition({2, 3});
    unit.Transform().SetAngle(70);
    unit.SetParent(&mirrored);
    ExpectNear(unit.Transform().Position(), {2, 3});
    EXPECT_NEAR(unit.Transform().Angle(), 70, 1e-3f);
    unit.Transform().SetAngle(10);
    EXPECT_NEAR(unit.Transform().Angle(), 10, 1e-3f);
    // Mirrored outside: a point to the right of the unit in its own space lies where the matrix says.
    const Vector3 right = unit.Transform().PointToWorld({1, 0});
    ExpectNear(unit.Transform().PointToLocal(right), {1, 0});
    unit.SetParent(nullptr);
    ExpectNear(unit.Transform().Position(), {2, 3});

    unit.SetParent(&mirrored, false);
    EXPECT_THROW(mirrored.SetParent(&unit), Error);
}

TEST(Transform, WatchedMovesAreReportedOnceForParentsAndOwnWrites) {
    World world;
    const int channel = world.OpenMoveChannel();
    SceneObject& root = world.Create("root");
    SceneObject& child = world.Create("child", &root);
    child.Transform().WatchMoves(channel);
    EXPECT_EQ(world.TakeMoved(channel).size(), 1u);
    root.Transform().SetPosition({1, 0});
    root.Transform().SetPosition({2, 0});
    child.Transform().SetLocalPosition({0, 1});
    EXPECT_EQ(world.TakeMoved(channel), std::vector<Transform*>{&child.Transform()});
    EXPECT_TRUE(world.TakeMoved(channel).empty());
    root.Transform().SetPosition({3, 0});
    world.DestroyNow(child);
    EXPECT_TRUE(world.TakeMoved(channel).empty());
}

// Moves are handed down only to those who have looked since the last one, by their places among the siblings.
TEST(Transform, NoMoveIsMissedHoweverSeldomPartsAreReadAndHoweverTheFamilyChanges) {
    World world;
    Random random(7);
    const int channel = world.OpenMoveChannel();
    std::vector<SceneObject*> all{&world.Create("root")};
    std::set<Transform*> watched, unreported;
    std::map<Transform*, std::uint32_t> countsRead;
    std::set<Transform*> movedSinceRead;
    const auto any = [&] {
        return all[static_cast<std::size_t>(random.Range(0, static_cast<int>(all.size())))];
    };
    for (int i = 0; i < 200; ++i) {
        all.push_back(&world.Create("part", i % 2 ? any() : all[0]));
        if (i % 9 != 0) continue;
        all.back()->Transform().WatchMoves(channel);
        watched.insert(&all.back()->Transform());
    }
    world.TakeMoved(channel);
    const auto noteMoved = [&](SceneObject& object) {
        object.VisitBelow([&](SceneObject& part) {
            movedSinceRead.insert(&part.Transform());
            if (watched.contains(&part.Transform())) unreported.insert(&part.Transform());
        });
    };
    for (int step = 1; step <= 30000; ++step) {
        SceneObject& object = random.Range(0, 8) == 0 ? *all[0] : *any();
        Transform& transform = object.Transform();
        const int action = random.Range(0, 20);
        if (action < 5) {
            transform.SetLocalPosition({static_cast<float>(step), 0});
            noteMoved(object);
        } else if (action == 5) {
            SceneObject* parent = step % 2 ? any() : all[0];
            if (parent == &object || parent == object.Parent() || parent->IsBelow(object)) continue;
            object.SetParent(parent, false);
            noteMoved(object);
        } else if (action == 6) {
            object.SetSiblingIndex(random.Range(0, 100));
        } else if (action == 7) {
            const std::vector<Transform*> reported = world.TakeMoved(channel);
            ASSERT_EQ(std::set(reported.begin(), reported.end()), std::exchange(unreported, {})) << step;
        } else if (action < 14) {
            float sum = 0;
            for (const Transform* at = &transform; at; at = at->Parent()) sum += at->LocalPosition().x;
            ASSERT_EQ(transform.Position().x, sum) << step;
        } else {
            const bool wasMoved = movedSinceRead.erase(&transform) > 0;
            if (countsRead.contains(&transform)) {
                ASSERT_EQ(transform.MoveCount() != countsRead[&transform], wasMoved) << step;
            }
            countsRead[&transform] = transform.MoveCount();
        }
    }
}

TEST(RectTransform, FollowsItsAnchorsWhenTheParentGrows) {
    World world;
    SceneObject& panel = world.Create("panel");
    panel.Transform().MakeRect().SetSizeDelta({200, 100});
    SceneObject& child = world.Create("child", &panel);
    RectTransform& rect = child.Transform().MakeRect();
    rect.SetAll({0, 0}, {1, 1}, {0, 1}, {10, -10}, {-20, -20});
    EXPECT_EQ(rect.Size(), (Vector2{180, 80}));
    // The pivot is the upper left corner, ten in from the panel's.
    EXPECT_EQ(child.Transform().LocalPosition(), (Vector3{-90, 40}));
    int resized = 0;
    const Subscription subscription = rect.sizeChanged.Subscribe([&] { ++resized; });
    panel.Transform().TryRect()->SetSizeDelta({300, 100});
    EXPECT_EQ(rect.Size(), (Vector2{280, 80}));
    EXPECT_EQ(resized, 1);
    child.Transform().SetLocalPosition({0, 0});
    EXPECT_EQ(rect.AnchoredPosition(), (Vector2{150, -50}));
    rect.SetWidth(100);
    EXPECT_EQ(rect.Size(), (Vector2{100, 80}));
}

}  // namespace
}  // namespace engine

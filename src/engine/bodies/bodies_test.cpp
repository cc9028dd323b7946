/*
 * Puts small scenes into a world, runs fixed steps and checks what queries return, where bodies go
 * and which notices arrive. A BodiesTest case starts with its own world, builds it with Make, Box,
 * Loose and Zone, and then mixes writes with queries and steps: a query must see a write at once,
 * while notices wait for a step. Diary components record the notices and can run a callback in the
 * middle of one. The last case uses the interface fixture instead and checks which object a click
 * reaches.
 */
#include "engine/bodies/bodies.h"

#include "engine/base/test_mode.h"
#include "engine/bodies/body_contact.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/layers.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/ui_fixture.h"

#include <gmock/gmock.h>

#include <functional>
#include <limits>

namespace engine {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
// Serves as a ray length without limit and as the expected distance to a collider that is nowhere.
constexpr float kEndless = std::numeric_limits<float>::infinity();

// Writes down what it is told, and does what the test wants on top.
class Diary : public Component,
              public ContactEnteredHandler,
              public ContactStayingHandler,
              public ContactLeftHandler,
              public TriggerEnteredHandler,
              public TriggerLeftHandler {
public:
    void OnContactEntered(const BodyContact& contact) override { Note("hit", contact); }
    // Counts instead of adding a line, so tests can compare the exact list of entries and exits
    // however long a contact lasts. Without points the normal goes back to zero here, while Note
    // keeps the last one.
    void OnContactStaying(const BodyContact& contact) override {
        ++staying;
        normal = contact.points.empty() ? Vector2{} : contact.points[0].normal;
    }
    void OnContactLeft(const BodyContact& contact) override { Note("off", contact); }
    void OnTriggerEntered(const BodyContact& contact) override { Note("in", contact); }
    void OnTriggerLeft(const BodyContact& contact) override { Note("out", contact); }

    // The line is stored before the callback runs, so a callback that reads the diary already
    // finds the notice it was called for.
    void Note(const std::string& what, const BodyContact& contact) {
        lines.push_back(what + " " + std::string(contact.otherName));
        if (!contact.points.empty()) normal = contact.points[0].normal;
        if (then) then(contact);
    }
    std::vector<std::string> lines;
    int staying = 0;
    Vector2 normal;
    std::function<void(const BodyContact&)> then;
};

class BodiesTest : public ::testing::Test {
protected:
    // The position is set after the parent and in world space, so it holds whatever the parent's
    // place.
    SceneObject& Make(const char* name, Vector2 position, SceneObject* parent = nullptr) {
        SceneObject& object = world.Create(name, parent);
        object.Transform().SetPosition(position);
        return object;
    }
    BoxCollider& Box(const char* name, Vector2 position, Vector2 size = {1, 1}) {
        return Make(name, position).Add<BoxCollider>([size](BoxCollider& box) { box.SetSize(size); });
    }
    // A box that moves freely.
    Body& Loose(const char* name, Vector2 position, float gravityScale = 0) {
        // Each loose body brings a diary and a 1 by 1 box. With the default scale of 0 gravity
        // leaves it alone, so it moves only by what the test does to it.
        SceneObject& object = Box(name, position).Object();
        object.Add<Diary>();
        return object.Add<Body>([gravityScale](Body& body) { body.gravityScale = gravityScale; });
    }
    // A trigger with a diary but no body of its own; what enters it has to bring the body.
    BoxCollider& Zone(const char* name, Vector2 position, Vector2 size = {3, 3}) {
        BoxCollider& zone = Box(name, position, size);
        zone.SetTrigger(true);
        zone.Object().Add<Diary>();
        return zone;
    }
    static Diary& DiaryOf(Component& component) { return component.Get<Diary>(); }
    // One call per fixed step, so a count of 50 is one second of world time.
    void Steps(int count) {
        for (int i = 0; i < count; ++i) world.Step(FrameClock::kFixedStep);
    }
    std::vector<std::string> NamesAt(Vector2 point, const ColliderFilter& filter = {}) {
        std::vector<Collider*> found;
        bodies.CollectAt(point, found, filter);
        std::vector<std::string> names;
        for (const Collider* collider : found) names.push_back(collider->Name());
        return names;
    }

    // Must stand before the reference below: members are initialized in this order, and the module
    // is taken from the world.
    World world;
    Bodies& bodies = world.Module<Bodies>();
};

// ---- queries

TEST_F(BodiesTest, FindsAColliderOnlyWhereItWasJustPutWhileTimeStandsStill) {
    BoxCollider& box = Box("Box", {0, 0});
    // With time stopped no step can refresh the colliders, so each expectation below depends on
    // the query taking up the write itself.
    world.Clock().SetTimeScale(0);
    Steps(2);
    EXPECT_THAT(NamesAt({0.4f, 0}), ElementsAre("Box"));
    box.Transform().SetPosition({5, 0});
    EXPECT_THAT(NamesAt({0.4f, 0}), IsEmpty());
    EXPECT_THAT(NamesAt({5.4f, 0}), ElementsAre("Box"));
    box.SetSize({4, 4});
    // The box now reaches from 3 to 7, so 6.9 lies inside; at its old size it ended at 5.5.
    EXPECT_THAT(NamesAt({6.9f, 0}), ElementsAre("Box"));
    box.Object().SetActive(false);
    EXPECT_THAT(NamesAt({5, 0}), IsEmpty());
    box.Object().SetActive(true);
    box.SetEnabled(false);
    EXPECT_THAT(NamesAt({5, 0}), IsEmpty());
    box.SetEnabled(true);
    Body& body = box.Object().Add<Body>();
    // The collider now belongs to a body, and must be found once, neither lost nor doubled by the
    // change.
    EXPECT_THAT(NamesAt({5, 0}), ElementsAre("Box"));
    body.SetSimulated(false);
    EXPECT_THAT(NamesAt({5, 0}), IsEmpty());
    // A collider whose body is not simulated has no place, so the distance is endless even to a
    // box at the same position.
    EXPECT_EQ(box.DistanceTo(Box("Near", {5, 0})), kEndless);
    body.SetSimulated(true);
    // Near is still at 5, 0 but ends at y 0.5. At 1.9 only the 4 by 4 box is left, which reaches
    // up to 2.
    EXPECT_THAT(NamesAt({5.1f, 1.9f}), ElementsAre("Box"));
}

TEST_F(BodiesTest, FollowsScaleMirroringAndTurnOfAllParents) {
    // An item as it lies in a slot of the interface: 67 times as large.
    SceneObject& slot = Make("Slot", {1000, 500});
    slot.Transform().SetLocalScale({-67, 67, 67});
    slot.Transform().SetAngle(90);
    SceneObject& item = world.Create("Item", &slot);
    item.Transform().SetLocalPosition({2, 0, 0});
    item.Add<BoxCollider>([](BoxCollider& box) {
        box.SetSize({1, 0.5f});
        box.SetOffset({0.5f, 0});
    });
    // Mirrored, then turned: from the slot downwards, and further down by the offset.
    const Vector2 middle{1000, 500 - 67 * 2.5f};
    // Along the slot's x axis the middle lies at 2 + 0.5 = 2.5. Mirroring and scaling make that
    // -167.5, and the quarter turn points it down, to 1000, 332.5.
    EXPECT_THAT(NamesAt(middle), ElementsAre("Item"));
    // The turn swaps the sides: 0.5 × 67 = 33.5 wide and 1 × 67 = 67 high. Half of that is 16.75
    // and 33.5, so 16, 33 is just inside, while 18 and 34 are just outside.
    EXPECT_THAT(NamesAt(middle + Vector2{16, 33}), ElementsAre("Item"));
    EXPECT_THAT(NamesAt(middle + Vector2{18, 0}), IsEmpty());
    EXPECT_THAT(NamesAt(middle + Vector2{0, 34}), IsEmpty());
    const Bounds bounds = item.Get<Collider>().Bounds();
    EXPECT_NEAR(bounds.extents.x, 67 * 0.25f, 1e-3f);
    EXPECT_NEAR(bounds.extents.y, 67 * 0.5f, 1e-3f);
    // A scale of zero leaves no area, so the collider counts as nowhere, and not as a point at the
    // slot.
    slot.Transform().SetLocalScale({0, 0, 0});
    EXPECT_THAT(NamesAt({1000, 500}), IsEmpty());
}

// Places the areas so that they pass or fail by a few thousandths, or lie inside a shape's
// bounding box but outside the shape itself.
TEST_F(BodiesTest, TestsExactFormsAndNotTheirSurroundings) {
    Box("Box", {0, 0});
    Make("Disc", {3, 0}).Add<CircleCollider>();
    Make("Notch", {6, 0}).Add<PolygonCollider>([](PolygonCollider& polygon) {
        polygon.SetPoints({{-1, -1}, {1, -1}, {1, 1}, {0, -0.5f}, {-1, 1}});
    });
    Make("Line", {9, 0}).Add<EdgeCollider>();
    const auto names = [](const std::vector<Collider*>& found) {
        std::vector<std::string> result;
        for (const Collider* collider : found) result.push_back(collider->Name());
        return result;
    };
    std::vector<Collider*> found;
    // The box ends at 0.5. The circle's lowest point is 0.755 - 0.25 = 0.505 here and 0.495 in the
    // next call, so a margin of 0.005 on either side would already fail.
    bodies.OverlapCircle({0, 0.755f}, 0.25f, found);
    EXPECT_THAT(names(found), IsEmpty());
    bodies.OverlapCircle({0, 0.745f}, 0.25f, found);
    EXPECT_THAT(names(found), ElementsAre("Box"));
    // The corners of its box miss the disc.
    bodies.OverlapBox({3.45f, 0.45f}, {0.1f, 0.1f}, 0, found);
    // The nearest corner is 0.4, 0.4 away from the disc's middle, which is a distance of 0.57
    // against a radius of 0.5.
    EXPECT_THAT(names(found), IsEmpty());
    // Turned by 90 degrees the tall strip lies flat, from x 0 to 3, and so reaches both the box
    // and the disc, which begins at 2.5.
    bodies.OverlapBox({1.5f, 0}, {0.1f, 3}, 90, found);
    EXPECT_THAT(names(found), ElementsAre("Box", "Disc"));
    // Above the notch, whose lowest point is at -0.5. At 6.8 the slanted side is at -0.5 + 1.5 ×
    // 0.8 = 0.7, so 0.2 is inside the shape.
    EXPECT_THAT(NamesAt({6, 0.2f}), IsEmpty());
    EXPECT_THAT(NamesAt({6.8f, 0.2f}), ElementsAre("Notch"));
    // The point lies on the line, but an edge has no inside that could contain it.
    EXPECT_THAT(NamesAt({9, 0}), IsEmpty());
    // Each once, though the notched one is in pieces.
    bodies.OverlapBox({5, 0}, {20, 1}, 0, found);
    EXPECT_THAT(names(found), ElementsAre("Box", "Disc", "Notch", "Line"));
}

TEST_F(BodiesTest, RaysHitInOrderOfDistanceByLayerAndTrigger) {
    Box("Far", {6, 0}).Object().SetLayer(Layers::kEnemy);
    Box("Near", {3, 0}).SetTrigger(true);
    Make("Disc", {9, 0}).Add<CircleCollider>();
    Box("Start", {0, 0});
    Make("Line", {12, 0}).Add<EdgeCollider>().Transform().SetAngle(90);
    std::vector<RayHit> hits;
    const auto cast = [&](const ColliderFilter& filter, std::size_t most = SIZE_MAX) {
        // The direction has length 2 on purpose of the check: distances must come out in world
        // units and not in multiples of it. Near begins at 2.5, which is 2.25 from the start at
        // 0.25.
        bodies.RayCast({0.25f, 0}, {2, 0}, kEndless, hits, filter, most);
        std::vector<std::pair<std::string, float>> result;
        for (const RayHit& hit : hits) result.emplace_back(hit.collider->Name(), hit.distance);
        return result;
    };
    using Hits = std::vector<std::pair<std::string, float>>;
    EXPECT_EQ(cast({}),
              (Hits{{"Start", 0}, {"Near", 2.25f}, {"Far", 5.25f}, {"Disc", 8.25f}, {"Line", 11.75f}}));
    // The list still holds the cast above, so index 2 is Far and index 3 the disc.
    EXPECT_EQ(hits[2].normal, Vector2(-1, 0));
    EXPECT_EQ(hits[3].point, Vector2(8.5f, 0));
    EXPECT_EQ(cast({}, 2), (Hits{{"Start", 0}, {"Near", 2.25f}}));
    // Far drops out by its layer and Near as a trigger; the limit on layers and the one on
    // triggers apply together.
    EXPECT_EQ(cast({LayerMask{Layers::kDefault}, false}),
              (Hits{{"Start", 0}, {"Disc", 8.25f}, {"Line", 11.75f}}));
    RayHit hit;
    // The top of Far is at 0.5, so the ray from 3 needs a length of 2.5: 2.6 reaches it and 2.4
    // does not.
    EXPECT_TRUE(bodies.TryRayCast({6, 3}, {0, -1}, 2.6f, hit));
    EXPECT_FALSE(bodies.TryRayCast({6, 3}, {0, -1}, 2.4f, hit));
    EXPECT_FALSE(bodies.TryRayCast({6, 3}, {0, 1}, kEndless, hit));
}

TEST_F(BodiesTest, ThePointerFindsTheTopmostOfOverlappingUnitsInEveryFrame) {
    struct Look {
        int order;
        float z;
        int groupOrder;  // 0 = no group around the sprite
    };
    const struct {
        const char* what;
        Look older, newer;
        bool isOlderOnTop;
    } cases[] = {
        {"newer", {0, 0, 0}, {0, 0, 0}, false},
        {"nearer to the camera", {0, -1, 0}, {0, 0, 0}, true},
        {"higher order beats near", {1, 1, 0}, {0, -1, 0}, true},
        {"a group hides the orders inside", {0, 0, 2}, {9, 0, 1}, true},
    };
    // The boxes have no sprite themselves. Their place in the drawing order has to come from the
    // sprite next to them under the same unit, and from the unit's group where there is one.
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        std::vector<SceneObject*> units;
        for (const Look& look : {test.older, test.newer}) {
            SceneObject& unit = Make(units.empty() ? "Older" : "Newer", {0, 0});
            // Overwrites the position from Make to add the depth; a smaller z is nearer to the
            // camera.
            unit.Transform().SetPosition({0, 0, look.z});
            if (look.groupOrder) unit.Add<SortingGroup>().SetSortingOrder(look.groupOrder);
            world.Create("Body", &unit).Add<SpriteRenderer>().SetSortingOrder(look.order);
            world.Create("Cell", &unit).Add<BoxCollider>();
            units.push_back(&unit);
        }
        for (int frame = 0; frame < 100; ++frame) {
            std::vector<RayHit> hits;
            // A zero direction makes this a point query, whatever the length. The point stays
            // within 0.39 of the middle, and a square with half side 0.5 contains it at any angle,
            // so turning the units never loses a hit.
            bodies.RayCast({0.01f * static_cast<float>(frame % 40), 0}, {0, 0}, kEndless, hits);
            ASSERT_EQ(hits.size(), 2u);
            ASSERT_EQ(hits[0].collider->Object().Parent(), units[test.isOlderOnTop ? 0 : 1]);
            // What moves meanwhile changes nothing.
            units[static_cast<std::size_t>(frame % 2)]->Transform().SetAngle(static_cast<float>(frame));
            Steps(1);
        }
        // The next case uses the same place and expects exactly two hits there.
        for (SceneObject* unit : units) world.DestroyNow(*unit);
    }
}

TEST_F(BodiesTest, MeasuresDistancesAndClosestPoints) {
    BoxCollider& box = Box("Box", {500, 500}, {2, 2});
    CircleCollider& disc = Make("Disc", {503, 500}).Add<CircleCollider>();
    // The box ends at 501 and the disc begins at 502.5. Near 500 a float has steps of about
    // 0.00003, so the tolerance leaves room for about three.
    EXPECT_NEAR(box.DistanceTo(disc), 1.5f, 1e-4f);
    EXPECT_FALSE(box.Overlaps(disc));
    EXPECT_EQ(box.ClosestPoint({505, 500.5f}), Vector2(501, 500.5f));
    // A point inside the collider is its own closest point and is not pushed out to the border.
    EXPECT_EQ(box.ClosestPoint({500.5f, 500}), Vector2(500.5f, 500));
    disc.Transform().SetPosition({501.4f, 500});
    // The disc now begins at 500.9, 0.1 inside the box.
    EXPECT_TRUE(disc.Overlaps(box));
    disc.SetEnabled(false);
    // The disc has not moved, but a disabled collider is nowhere and so overlaps nothing.
    EXPECT_FALSE(disc.Overlaps(box));
}

// ---- motion

TEST_F(BodiesTest, AnInterpolatedBodyCoversExactlyVelocityTimesTime) {
    Body& body = Loose("Body", {0, 0});
    body.isInterpolated = true;
    body.velocity = {2, 0};
    body.angularVelocity = 90;
    // Any damping would slow the turn and miss the 90 degrees expected after one second.
    body.angularDamping = 0;
    float shown = 0;
    // Frames of another length than the steps.
    for (int i = 0; i < 144; ++i) {
        world.Step(1.0 / 144);
        const float now = body.Transform().Position().x;
        // The second step falls into the frame with index 5, because 6 / 144 s is just over 0.04
        // s. Only from then on are there two stepped poses to move between.
        if (i > 5) {
            EXPECT_NEAR(now - shown, 2.0f / 144, 1e-5f);
        }
        shown = now;
    }
    // 144 frames make one second or 50 steps, and 50 × 0.02 × 2 = 2. The body reports the pose of
    // the last step, while the transform shows one step less, 2 - 0.04.
    EXPECT_NEAR(body.Position().x, 2, 1e-5f);
    EXPECT_NEAR(body.Rotation(), 90, 0.1f);
    EXPECT_EQ(body.velocity, Vector2(2, 0));
    EXPECT_NEAR(shown, 2 - 0.04f, 1e-4f);
}

TEST_F(BodiesTest, WritingATransformTeleportsAndKeepsTheVelocity) {
    SceneObject& parent = Make("Parent", {0, 0});
    for (const bool isInterpolated : {false, true}) {
        Body& body = Loose("Body", {0, 0});
        body.Object().SetParent(&parent);
        body.isInterpolated = isInterpolated;
        body.velocity = {1, 0};
        Steps(10);
        // The write has to win over the pose from the steps, and at once: the next line reads the
        // body before any step.
        body.Transform().SetPosition({10, 5});
        EXPECT_EQ(body.Position(), Vector2(10, 5));
        Steps(10);
        // 10 steps of 0.02 s at speed 1 add 0.2 to the new place, so the teleport has not cost any
        // speed.
        EXPECT_NEAR(body.Position().x, 10.2f, 1e-4f);
        // Taken from the transform, which for an interpolated body trails along x. The parent is
        // moved along y only, where nothing trails, so one expectation fits both rounds.
        const Vector2 before = body.Transform().Position().XY();
        parent.Transform().Translate({0, 3, 0});
        EXPECT_NEAR(body.Position().y, before.y + 3, 1e-5f);
        EXPECT_EQ(body.velocity, Vector2(1, 0));
        body.SetPosition({-4, 0});
        EXPECT_EQ(body.Transform().Position().XY(), Vector2(-4, 0));
        EXPECT_THAT(NamesAt({-4, 0}), ElementsAre("Body"));
        // Otherwise the second round would find two bodies named Body at -4, 0.
        world.DestroyNow(body.Object());
    }
}

TEST_F(BodiesTest, FallsLandsAndRests) {
    Box("Ground", {0, -1}, {20, 1}).Object().Add<Diary>();
    Body& item = Loose("Item", {0, 3}, 1);
    item.isRotationFrozen = true;
    Diary& diary = DiaryOf(item);
    float fallen = 0;
    // Speed grows before the body moves, so the first step already falls 9.81 × 0.0004. The sum is
    // about 0.216, where the exact curve for 0.2 s would give 0.196.
    Steps(10);
    // 10 steps of 0.02 s: 9.81 × 0.0004 × (1 + 2 + … + 10).
    fallen = 3 - item.Position().y;
    EXPECT_NEAR(fallen, 9.81f * 0.0004f * 55, 1e-4f);
    Steps(140);
    EXPECT_THAT(diary.lines, ElementsAre("hit Ground"));
    // The normal points towards the one who is told: up for the item, down for the ground.
    EXPECT_GT(diary.normal.y, 0.99f);
    EXPECT_LT(DiaryOf(*world.FindByName("Ground")->TryGet<Collider>()).normal.y, -0.99f);
    // The ground's top and the item's underside meet at -0.5, which puts the item's middle at 0.
    EXPECT_NEAR(item.Position().y, 0, 0.02f);
    // Long asleep for others, but told every step.
    const int told = diary.staying;
    Steps(50);
    EXPECT_EQ(diary.staying, told + 50);

    world.FindByName("Ground")->SetActive(false);
    // Switching the ground off sends nothing by itself; the end of the contact is told in the next
    // step.
    EXPECT_EQ(diary.lines.size(), 1u);
    Steps(1);
    EXPECT_THAT(diary.lines, ElementsAre("hit Ground", "off Ground"));
    Steps(20);
    // The item was at rest, so losing its ground must also set it moving again.
    EXPECT_LT(item.Position().y, -0.2f);
}

TEST_F(BodiesTest, KindsMayChangeAtAnyTime) {
    Body& body = Loose("Body", {0, 0}, 1);
    body.velocity = {1, 0};
    body.kind = BodyKind::Kinematic;
    Steps(50);
    // 50 steps at speed 1 are one unit. Gravity does not act on a kinematic body, so y stays
    // exactly 0.
    EXPECT_NEAR(body.Position().x, 1, 1e-4f);
    EXPECT_EQ(body.Position().y, 0);
    body.kind = BodyKind::Static;
    Steps(5);
    EXPECT_NEAR(body.Position().x, 1, 1e-4f);
    // Becoming static clears the velocity. That is why x is still 1 at the end, when the body is
    // dynamic again and only falls.
    EXPECT_EQ(body.velocity, Vector2());
    body.kind = BodyKind::Dynamic;
    Steps(50);
    // 9.81 × 0.0004 × (1 + … + 50) is about 5.
    EXPECT_LT(body.Position().y, -4);
    EXPECT_NEAR(body.Position().x, 1, 1e-4f);
}

TEST_F(BodiesTest, ImpulsesGoByMassAndForm) {
    Body& body = Loose("Body", {0, 0});
    body.mass = 2;
    body.angularDamping = 0;
    body.AddImpulse({4, 0});
    // 4 / 2 = 2, visible at once and without a step.
    EXPECT_EQ(body.velocity, Vector2(2, 0));
    // A square of mass 2 resists turning with 2 / 6.
    body.AddTorqueImpulse(1);
    // 1 / (2 / 6) = 3 radians per second, given here in degrees. The mass written a moment ago
    // must already count.
    EXPECT_NEAR(body.angularVelocity, 3 * 57.29578f, 0.01f);
    body.isRotationFrozen = true;
    const float turned = body.Rotation();
    Steps(5);
    // The angular velocity from the impulse is still there when the freeze is set, yet it must not
    // turn the body.
    EXPECT_EQ(body.Rotation(), turned);
}

TEST_F(BodiesTest, MovesOnceToATargetAndPushes) {
    Body& pusher = Loose("Pusher", {0, 0});
    pusher.kind = BodyKind::Kinematic;
    // The gap is 0.05: the pusher ends at 0.5 and this one begins at 0.55.
    Body& pushed = Loose("Pushed", {1.05f, 0});
    pusher.MoveTo({0.5f, 0});
    pusher.TurnTo(0);
    Steps(1);
    EXPECT_NEAR(pusher.Position().x, 0.5f, 1e-5f);
    Steps(10);
    // A target counts for one step. If its speed of 0.5 per step lived on, the pusher would be 5
    // units further by now.
    EXPECT_NEAR(pusher.Position().x, 0.5f, 1e-5f);
    // The pusher's front is at 1, so the other one needs its middle near 1.5 to be clear of it.
    EXPECT_GT(pushed.Position().x, 1.4f);
    pusher.MoveTo({-50, 7});
    Steps(1);
    // The whole way is covered in one step; no limit on speed cuts it short.
    EXPECT_EQ(pusher.Position(), Vector2(-50, 7));
}

TEST_F(BodiesTest, OnlyAcceptedLayersTouch) {
    Collider& ground = Box("Ground", {0, -1}, {20, 1});
    ground.Object().SetLayer(Layers::kObstacle);
    Body& body = Loose("Body", {0, 0}, 1);
    // Only the body's side refuses. The ground's own mask stays as it was, so one refusal is
    // enough to prevent the contact.
    body.Get<Collider>().contactLayers = LayerMask{Layers::kEnemy};
    Steps(60);
    EXPECT_LT(body.Position().y, -3);
    EXPECT_THAT(DiaryOf(body).lines, IsEmpty());
    body.SetPosition({0, 0});
    // Without this the speed from 60 steps of falling would carry over into the second half.
    body.velocity = {};
    // Only the layer of the ground changes; the mask on the body stays and now accepts it.
    ground.Object().SetLayer(Layers::kEnemy);
    Steps(60);
    EXPECT_NEAR(body.Position().y, 0, 0.02f);
}

TEST_F(BodiesTest, ABodyBelowAnotherIsCarriedUnlessItFalls) {
    Body& ship = Loose("Ship", {0, 0});
    ship.kind = BodyKind::Kinematic;
    ship.velocity = {5, 0};
    ship.angularVelocity = 90;
    ship.isInterpolated = true;
    Body& mast = Loose("Mast", {0, 4});
    mast.kind = BodyKind::Static;
    mast.Object().SetParent(&ship.Object());
    // Dynamic, unlike the mast. It must keep its own place in the world although its parent moves
    // and turns.
    Body& gull = Loose("Gull", {0, 8});
    gull.Object().SetParent(&ship.Object());
    // The ship is shown one step behind, so 51 steps show one full second: it is at 5, 0 and
    // turned by 90 degrees. The mast's 0, 4 becomes -4, 0 and thus 1, 0 in the world.
    Steps(51);
    EXPECT_NEAR(gull.Transform().Position().x, 0, 1e-4f);
    EXPECT_NEAR(gull.Transform().Position().y, 8, 1e-4f);
    EXPECT_THAT(NamesAt({0, 8}), ElementsAre("Gull"));
    // A quarter turn later it lies to the left, one step behind.
    EXPECT_NEAR(mast.Transform().Position().x, 1, 1e-3f);
    EXPECT_NEAR(mast.Transform().Position().y, 0, 1e-3f);
    EXPECT_THAT(NamesAt({1.2f, 0.2f}), ElementsAre("Mast"));
}

// ---- notices

TEST_F(BodiesTest, TriggersTellWhoEntersAndLeaves) {
    Body& body = Loose("Hero", {0, 0});
    body.Object().SetTag("Player");
    Collider& zone = Zone("Zone", {0, 0});
    zone.SetEnabled(false);
    Steps(100);
    zone.SetEnabled(true);
    // Enabling a collider inside another sends nothing yet; entries are found in the step.
    EXPECT_THAT(DiaryOf(zone).lines, IsEmpty());
    Steps(1);
    EXPECT_THAT(DiaryOf(zone).lines, ElementsAre("in Hero"));
    EXPECT_THAT(DiaryOf(body).lines, ElementsAre("in Zone"));
    // Two hundredths beside it is outside.
    body.SetPosition({2.02f, 0});
    Steps(1);
    EXPECT_THAT(DiaryOf(zone).lines, ElementsAre("in Hero", "out Hero"));
    // The hero's left side is now at 1.48, and the zone ends at 1.5. Together with 2.02 above this
    // pins the border to two hundredths on either side.
    body.SetPosition({1.98f, 0});
    Steps(3);
    std::string tag;
    // Set after the second entry was told, so it runs for the exit alone. The other object is gone
    // by then, but its tag can still be read from the contact.
    DiaryOf(zone).then = [&tag](const BodyContact& contact) {
        tag = contact.otherTag;
        EXPECT_EQ(contact.OtherObject(), nullptr);
    };
    world.Destroy(body.Object());
    Steps(1);
    // Destroy does not act at once: the hero lasts through this step, and its exit is told in the
    // one after.
    EXPECT_EQ(DiaryOf(zone).lines.size(), 3u);
    Steps(1);
    EXPECT_THAT(DiaryOf(zone).lines, ElementsAre("in Hero", "out Hero", "in Hero", "out Hero"));
    EXPECT_EQ(tag, "Player");
}

TEST_F(BodiesTest, TheBodysObjectHearsOfItsParts) {
    // The body's own box ends at 0.5 and the zone begins at 2.5, so what the body hears can come
    // only from the arm.
    Body& body = Loose("Body", {0, 0});
    SceneObject& arm = Make("Arm", {3, 0}, &body.Object());
    arm.Add<BoxCollider>();
    arm.Add<Diary>();
    Zone("Zone", {3, 0}, {1, 1});
    Steps(2);
    // The arm has no body and moves along with its parent, which takes it out of the zone.
    body.SetPosition({0, 9});
    Steps(2);
    EXPECT_THAT(DiaryOf(body).lines, ElementsAre("in Zone", "out Zone"));
    EXPECT_THAT(arm.Get<Diary>().lines, ElementsAre("in Zone", "out Zone"));
}

TEST_F(BodiesTest, AHandlerMayEndBothSidesWhileNoticesForThemWait) {
    // All three meet in one step; whoever is told first ends itself and another one.
    for (int first = 0; first < 3; ++first) {
        SCOPED_TRACE(first);
        // These become empty when their object is destroyed, which the checks below rely on.
        Ref<SceneObject> objects[3];
        const char* names[] = {"A", "B", "C"};
        for (int i = 0; i < 3; ++i) {
            Body& body = Loose(names[i], {0.1f * static_cast<float>(i), 0});
            body.Get<Collider>().SetTrigger(true);
            objects[i] = body.Object();
        }
        const int other = (first + 1) % 3, third = (first + 2) % 3;
        std::vector<std::string> told;
        objects[first]->Get<Diary>().then = [&](const BodyContact&) {
            // Fails if the first is told anything more after it has ended itself, although its
            // meeting with the third may still be waiting.
            ASSERT_TRUE(told.empty());
            told = objects[first]->Get<Diary>().lines;
            objects[first]->SetActive(false);
            world.DestroyNow(*objects[other]);
        };
        Steps(1);
        ASSERT_TRUE(objects[first]);
        EXPECT_FALSE(objects[other]);
        // One entry and no exit: an object that is inactive hears nothing further.
        EXPECT_EQ(objects[first]->Get<Diary>().lines.size(), 1u);
        // The third still hears of the one that is only inactive.
        const std::vector<std::string> lines = objects[third]->Get<Diary>().lines;
        EXPECT_THAT(lines, ::testing::Contains(std::string("in ") + names[first]));
        Steps(1);
        EXPECT_THAT(objects[third]->Get<Diary>().lines,
                    ::testing::Contains(std::string("out ") + names[first]));
        // Of each entry it was told it hears the end, and of nothing else.
        EXPECT_EQ(objects[third]->Get<Diary>().lines.size(), lines.size() * 2);
        // The callback refers to variables of this round, so its object has to go before they do.
        // It also clears the place for the next three.
        for (const auto& object : objects)
            if (object) world.DestroyNow(*object);
    }
}

TEST_F(BodiesTest, SurvivesWhateverHandlersDo) {
    Box("Ground", {0, -3}, {30, 1});
    std::vector<Ref<SceneObject>> objects;
    // A fixed seed repeats the same course of events in each run.
    Random random(7);
    const auto meddle = [&] {
        if (objects.empty()) return;
        SceneObject* object =
            objects[static_cast<std::size_t>(random.Range(0, static_cast<int>(objects.size())))].Get();
        SceneObject* parent =
            objects[static_cast<std::size_t>(random.Range(0, static_cast<int>(objects.size())))].Get();
        // The list is cleaned once per round, so an object may have died since then, also through
        // an earlier handler in the same step.
        if (!object) return;
        // The upper end is excluded, as with the index above, so the default case stands for 8
        // alone.
        switch (random.Range(0, 9)) {
            case 0: world.DestroyNow(*object); break;
            case 1: world.Destroy(*object); break;
            case 2: object->SetActive(!object->IsActiveSelf()); break;
            case 3:
                object->Transform().SetPosition({random.Range(-5.0f, 5.0f), random.Range(-3.0f, 5.0f)});
                break;
            case 4: object->Get<Collider>().SetTrigger(!object->Get<Collider>().IsTrigger()); break;
            // Covers mirrored shapes and widths close to zero.
            case 5: object->Transform().SetLocalScale({random.Range(-2.0f, 2.0f), 1, 1}); break;
            case 6:
                // A parent from below the object would close a ring in the tree.
                if (parent && parent != object && !parent->IsBelow(*object)) object->SetParent(parent);
                break;
            case 7:
                // The object stays in the list without a body, so later picks have to ask whether
                // there is one.
                if (Body* body = object->TryGet<Body>()) world.DestroyNow(*body);
                break;
            default:
                if (Body* body = object->TryGet<Body>())
                    body->kind = static_cast<BodyKind>(random.Range(0, 3));
        }
    };
    for (int step = 0; step < 600; ++step) {
        // Removes the dead first, so that the refill counts living objects only.
        std::erase_if(objects, [](const auto& object) { return !object; });
        while (objects.size() < 25) {
            Body& body = Loose("Body", {random.Range(-5.0f, 5.0f), random.Range(0.0f, 5.0f)}, 1);
            body.isInterpolated = random.Range(0, 2) == 0;
            DiaryOf(body).then = [&](const BodyContact&) {
                // About one notice in four changes the scene while the step is still telling
                // others.
                if (random.Range(0, 4) == 0) meddle();
            };
            objects.emplace_back(body.Object());
        }
        meddle();
        // Shorter than a fixed step, so some frames have no step in them and only show.
        world.Step(0.013);
        for (const auto& object : objects) {
            if (!object || !object->IsActive()) continue;
            const Vector3 position = object->Transform().Position();
            // One sum checks both: if x or y is infinite or not a number, so is the sum.
            ASSERT_TRUE(std::isfinite(position.x + position.y));
        }
    }
}

// ---- the pointer

class PointerCollidersTest : public UiFixture {};

// The click must go past a collider without a handler and then climb from the lid to the button on
// its parent.
TEST_F(PointerCollidersTest, ClicksReachTheTopmostThingWithAHandler) {
    struct Button : Component, PointerClickHandler {
        void OnPointerClick(PointerEvent*) override { ++clicks; }
        int clicks = 0;
    };
    AddCamera();
    SceneObject& chest = world_.Create("Chest");
    Button& button = chest.Add<Button>();
    world_.Create("Lid", &chest).Add<BoxCollider>();
    // The zone in which the player opens it, newer and so on top.
    world_.Create("Zone").Add<CircleCollider>([](CircleCollider& zone) {
        zone.SetTrigger(true);
        zone.SetRadius(3);
    });
    MoveTo({500, 500});
    Press();
    Release();
    EXPECT_EQ(button.clicks, 1);
    // Beside the lid, so the count stays. It rules out that a press anywhere would click the
    // button.
    MoveTo({600, 500});
    Press();
    Release();
    EXPECT_EQ(button.clicks, 1);
    // Behind all graphics.
    AddImage(AddCanvas().Object(), "Window", {0, 0, 1000, 1000});
    MoveTo({500, 500});
    Press();
    Release();
    EXPECT_EQ(button.clicks, 1);
}

}  // namespace
}  // namespace engine

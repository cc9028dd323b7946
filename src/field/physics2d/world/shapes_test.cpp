/*
 * Checks the geometry under the light physics: bounding boxes, shapes that follow a transform,
 * poses read from matrices, and contacts between circles and boxes. Most cases are tables whose
 * rows give the input and the expected numbers, with a text that names the row when it fails.
 * Contacts are tested twice, once in full and once by the plain overlap test, because both must
 * agree on what touches.
 */
#include "field/physics2d/world/collider_shape.h"
#include "field/physics2d/world/physics_math.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace game {
namespace {

void ExpectNear(Vector2 actual, Vector2 expected, const char* what) {
    EXPECT_NEAR(actual.x, expected.x, 1e-5f) << what;
    EXPECT_NEAR(actual.y, expected.y, 1e-5f) << what;
}

TEST(LightAABB, OrdersCornersAndNeverHasANegativeSize) {
    const LightAABB box = LightAABB::FromMinMax({3, 4}, {1, 0});
    EXPECT_EQ(box.Center(), Vector2(2, 2));
    EXPECT_EQ(box.Size(), Vector2(2, 4));
    // A single negative margin counts as none, so the box stays as it is.
    EXPECT_EQ(box.Expand(-1), box);
    EXPECT_EQ(box.Expand(1).Size(), Vector2(4, 6));
    // In a margin of two parts a negative one counts by its size: the width grows from 2 by 1 on
    // either side to 4.
    EXPECT_EQ(box.Expand(Vector2{-1, 0}).Size(), Vector2(4, 4));
    EXPECT_EQ(LightAABB({}, {-2, 3}).Size(), Vector2(2, 3));
    // Boxes that share only a corner or an edge still intersect.
    EXPECT_TRUE(box.Intersects(LightAABB::FromMinMax({3, 4}, {5, 5})));
    EXPECT_FALSE(box.Intersects(LightAABB::FromMinMax({3.1f, 0}, {5, 5})));
    EXPECT_TRUE(box.Contains(Vector2{3, 4}));
}

TEST(BoxShape, FollowsItsTransform) {
    struct Case {
        const char* what;
        Vector2 size, offset, scale;
        float degrees;
        Vector2 center, axisX, axisY, boundsSize;
    };
    // In the third row the offset (1, 0) is scaled to (2, 0) and then turned by 90 degrees to (0,
    // 2). In the last row a scale of 0 counts as positive for the axis, which keeps its length of
    // 1 while the bounds shrink to no width.
    const Case cases[] = {
        {"turned", {2, 1}, {}, {1, 1}, 90, {0, 0}, {0, 1}, {-1, 0}, {1, 2}},
        {"mirrored", {2, 1}, {}, {-1, 1}, 0, {0, 0}, {-1, 0}, {0, 1}, {2, 1}},
        {"offset scales, then turns", {1, 1}, {1, 0}, {2, 2}, 90, {0, 2}, {0, 1}, {-1, 0}, {2, 2}},
        {"zero scale turns nothing round", {1, 1}, {}, {0, 1}, 0, {0, 0}, {1, 0}, {0, 1}, {0, 1}},
    };
    for (const Case& c : cases) {
        BoxShape box;
        box.size = c.size;
        const LightAABB bounds = box.Update(c.offset, {}, c.scale, c.degrees);
        ExpectNear(box.worldCenter, c.center, c.what);
        ExpectNear(box.worldAxisX, c.axisX, c.what);
        ExpectNear(box.worldAxisY, c.axisY, c.what);
        ExpectNear(bounds.Size(), c.boundsSize, c.what);
    }
}

TEST(CircleShape, TakesTheLargerScale) {
    CircleShape circle;
    EXPECT_EQ(circle.Update({}, {}, {1, -3}, 0).Size(), Vector2(3, 3));
    // The scale counts by its size, so −3 beats 1 and the default radius 0.5 becomes 1.5.
    EXPECT_EQ(circle.worldRadius, 1.5f);
}

TEST(CreateTransformData, ReadsSignedScaleAlongTheTurnedAxes) {
    const auto rotation = engine::Quaternion::FromZ(-30);
    const auto pose =
        CreateTransformData(rotation, engine::Matrix4::FromTransform({3, 4, 5}, rotation, {2, -1, 1}));
    // The position's z is dropped. The angle of −30 comes back as 330, and the minus on y
    // survives, which the mere length of a matrix column would lose.
    EXPECT_EQ(pose.WorldPosition, Vector2(3, 4));
    EXPECT_NEAR(pose.WorldRotation, 330, 1e-3f);
    ExpectNear(pose.WorldScale, {2, -1}, "scale");
}

// The body has run ahead of its transform: its child keeps its place and angle on it.
TEST(CarryOntoBody, KeepsTheChildsPlaceAndAngle) {
    using engine::Matrix4;
    using engine::Quaternion;
    // The child sits 2 along the body's x axis, turned by 350 degrees against it. In the world its
    // angle is 10 + 350 = 360, which is the 0 handed over below.
    const Matrix4 body = Matrix4::FromTransform({1, 0, 0}, Quaternion::FromZ(10), {1, 1, 1});
    const Matrix4 child = body * Matrix4::FromTransform({2, 0, 0}, Quaternion::FromZ(350), {1, 1, 1});
    const auto pose = CarryOntoBody({{5, 5}, {1, 1}, 100}, body.AffineInverse(), child, 10, 0);
    ExpectNear(pose.WorldPosition, {5 + 2 * std::cos(100 * 0.0174533f), 5 + 2 * std::sin(100 * 0.0174533f)},
               "place");
    // The child's angle against the body is 0 − 10, and the body now stands at 100, which leaves
    // 90.
    EXPECT_NEAR(pose.WorldRotation, 90, 1e-3f);
    ExpectNear(pose.WorldScale, {1, 1}, "scale");
}

LightColliderSnapshot Circle(Vector2 center, float radius) {
    return LightPhysicsMath::CreateCircleQuery(center, radius);
}
LightColliderSnapshot Box(Vector2 center, Vector2 size, float degrees = 0) {
    return LightPhysicsMath::CreateBoxQuery(center, size, degrees);
}

TEST(LightPhysicsMath, GivesNormalPointAndDepth) {
    struct Case {
        const char* what;
        LightColliderSnapshot first, second;
        bool hits;
        Vector2 normal, point;
        float depth;
        // These decide the normal only where two circles share a centre: it points along +x from
        // the lower index to the higher, so swapping the two turns it round.
        std::int32_t firstIndex = 0, secondIndex = 1;
    };
    // Normals point from the first shape to the second. Boxes take the axis with the least
    // overlap: centres 0.8 and 0.1 apart leave 0.2 on x and 0.9 on y, so x wins. The turned box
    // overlaps on x, as 1.1 is less than 0.5 + 0.707, but along the diagonal the centres are 1.56
    // apart and the halves reach only 1.21. A circle centred in a box leaves by a face: 1 to the
    // face plus its radius 0.5 gives 1.5.
    const Case cases[] = {
        {"circles", Circle({0, 0}, 1), Circle({1.5f, 0}, 1), true, {1, 0}, {0.75f, 0}, 0.5f},
        {"circles that just touch", Circle({0, 0}, 1), Circle({2, 0}, 1), true, {1, 0}, {1, 0}, 0},
        {"circles apart", Circle({0, 0}, 1), Circle({2.01f, 0}, 1), false, {}, {}, 0},
        {"one centre", Circle({1, 2}, 1), Circle({1, 2}, 2), true, {1, 0}, {1, 2}, 3, 3, 7},
        {"one centre, other way", Circle({1, 2}, 1), Circle({1, 2}, 2), true, {-1, 0}, {1, 2}, 3, 7, 3},
        {"boxes", Box({0, 0}, {1, 1}), Box({0.8f, 0.1f}, {1, 1}), true, {1, 0}, {0.4f, 0.05f}, 0.2f},
        {"boxes swapped", Box({0.8f, 0.1f}, {1, 1}), Box({0, 0}, {1, 1}), true, {-1, 0}, {0.4f, 0.05f}, 0.2f},
        {"on a tie the first axis wins",
         Box({0, 0}, {1, 1}),
         Box({0.5f, 0.5f}, {1, 1}),
         true,
         {1, 0},
         {0.25f, 0.25f},
         0.5f},
        {"boxes apart only along a turned axis",
         Box({0, 0}, {1, 1}),
         Box({1.1f, 1.1f}, {1, 1}, 45),
         false,
         {},
         {},
         0},
        {"circle beside a box", Circle({-1.2f, 0}, 0.5f), Box({0, 0}, {2, 2}), true, {1, 0}, {-1, 0}, 0.3f},
        {"box beside a circle", Box({0, 0}, {2, 2}), Circle({-1.2f, 0}, 0.5f), true, {-1, 0}, {-1, 0}, 0.3f},
        {"circle in a box's middle", Circle({0, 0}, 0.5f), Box({0, 0}, {2, 2}), true, {1, 0}, {-1, 0}, 1.5f},
        {"centre just outside counts as inside",
         Circle({1.005f, 0}, 0.5f),
         Box({0, 0}, {2, 2}),
         true,
         {-1, 0},
         {1, 0},
         0.495f},
        {"corner out of reach", Circle({1.4f, 1.4f}, 0.5f), Box({0, 0}, {2, 2}), false, {}, {}, 0},
    };
    for (const Case& c : cases) {
        LightCollisionJobResult result;
        EXPECT_EQ(LightPhysicsMath::TryGetCollision(c.first, c.second, c.firstIndex, c.secondIndex, result),
                  c.hits)
            << c.what;
        EXPECT_EQ(result.HasCollision, c.hits) << c.what;
        // The indices are filled in even when nothing is hit, while normal, point and depth stay
        // zero.
        EXPECT_EQ(result.FirstIndex, c.firstIndex) << c.what;
        ExpectNear(result.Normal, c.normal, c.what);
        ExpectNear(result.ContactPoint, c.point, c.what);
        EXPECT_NEAR(result.Penetration, c.depth, 1e-5f) << c.what;
        EXPECT_EQ(LightPhysicsMath::Overlaps(c.first, c.second), c.hits) << c.what;
    }
}

TEST(LightPhysicsMath, QueryShapesAbsorbBadSizes) {
    // A negative radius becomes 0, but a negative box side counts by its size: −2 by 4 turned by
    // 90 degrees reaches 2 to each side and 1 up and down.
    EXPECT_EQ(Circle({1, 1}, -3).Size, Vector2());
    EXPECT_EQ(Circle({1, 1}, std::nanf("")).Radius, 0);
    const LightColliderSnapshot box = Box({0, 0}, {-2, 4}, 90);
    ExpectNear(box.BoxAxisX, {0, 1}, "x axis");
    ExpectNear(box.BoxAxisY, {-1, 0}, "y axis");
    ExpectNear(box.BoundsMin, {-2, -1}, "min");
    ExpectNear(box.BoundsMax, {2, 1}, "max");
}

TEST(LightColliderSnapshot, NeedsBothMasks) {
    LightColliderSnapshot a, b;
    a.Layer = 3;
    b.Layer = 5;
    a.CollisionMask = 1 << 5;
    // The mask of a admits layer 5, but b doesn't admit layer 3 yet, and one side alone isn't
    // enough.
    EXPECT_FALSE(a.CanCollideWith(b));
    b.CollisionMask = 1 << 3;
    EXPECT_TRUE(a.CanCollideWith(b));
}

}  // namespace
}  // namespace game

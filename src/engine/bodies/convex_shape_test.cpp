/*
 * Checks DistanceBetween against a table of pairs, and AppendPolygon against random stars. The
 * table is run in both orders, as the function branches on which side is the disc. For the stars,
 * the area worked out from the corners is the measure for the summed area of the pieces. Two odd
 * outlines follow, one that crosses itself and one without an area.
 */
#include "engine/bodies/convex_shape.h"

#include "engine/base/test_mode.h"

#include <gtest/gtest.h>

#include <numbers>

namespace engine {
namespace {

// Corners run counter-clockwise from -half, as Contains and the separating lines expect; `radians`
// turns the box about its centre.
ConvexShape Box(Vector2 center, Vector2 half, float radians = 0) {
    const ShapePlace turned = ShapePlace::Turned(radians, center);
    ConvexShape box;
    box.count = 4;
    box.corners = {turned.Point(-half), turned.Point({half.x, -half.y}), turned.Point(half),
                   turned.Point({-half.x, half.y})};
    return box;
}

TEST(ConvexShape, DistancesOfAllPairsOfForms) {
    // The expected values can be worked out by hand: for the disc and the corner, (3.5, 4.5) -
    // (0.5, 0.5) = (3, 4) has length 5, and less the radius 1 that is 4.
    const ConvexShape box = Box({0, 0}, {0.5f, 0.5f});
    const struct {
        const char* what;
        ConvexShape a, b;
        float distance;
    } cases[] = {
        {"boxes, one slightly beside the other", box, Box({0.1f, 0}, {0.5f, 0.5f}), 0},
        {"a small box inside", box, Box({0.1f, 0.1f}, {0.1f, 0.1f}, 0.3f), 0},
        {"boxes apart", box, Box({2, 0}, {0.5f, 0.5f}), 1},
        {"corner to edge", box, Box({2, 0}, {0.5f, 0.5f}, std::numbers::pi_v<float> / 4),
         1.5f - std::sqrt(0.5f)},
        {"discs", ConvexShape::Disc({0, 0}, 1), ConvexShape::Disc({4, 3}, 2), 2},
        {"disc and corner", ConvexShape::Disc({3.5f, 4.5f}, 1), box, 4},
        {"disc and edge", ConvexShape::Disc({0, 3}, 1), ConvexShape::Edge({-1, 0}, {1, 0}), 2},
        {"an edge through a box", box, ConvexShape::Edge({-2, 0.1f}, {2, 0}), 0},
        {"an edge beside a box", box, ConvexShape::Edge({-2, 1}, {2, 1}), 0.5f},
        {"crossing edges", ConvexShape::Edge({-1, 0}, {1, 0}), ConvexShape::Edge({0, -1}, {0.1f, 1}), 0},
        {"edges in one line", ConvexShape::Edge({-1, 0}, {1, 0}), ConvexShape::Edge({3, 0}, {5, 0}), 2},
    };
    for (const auto& test : cases) {
        EXPECT_NEAR(DistanceBetween(test.a, test.b), test.distance, 1e-6f) << test.what;
        EXPECT_NEAR(DistanceBetween(test.b, test.a), test.distance, 1e-6f) << test.what;
    }
}

TEST(ConvexShape, AnyOutlineIsCutWithoutGapsOrOverhang) {
    for (RandomTest test(20'000, 3, 1); test.Next();) {
        // A star with random rays: seen from its middle it never crosses itself.
        std::vector<Vector2> corners;
        const int count = test.Source().Range(3, 14);
        for (int i = 0; i < count; ++i) {
            const float angle =
                2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(count);
            corners.push_back(Vector2{std::cos(angle), std::sin(angle)} * test.Source().Range(0.2f, 2.0f));
        }
        float area = 0;
        for (std::size_t i = 0; i < corners.size(); ++i)
            area += Cross(corners[i], corners[(i + 1) % corners.size()]) / 2;
        // Every other outline runs clockwise, which AppendPolygon has to turn round. The area was
        // taken before this, so it stays positive.
        if (test.Run() % 2) std::reverse(corners.begin(), corners.end());
        std::vector<ConvexShape> pieces;
        ASSERT_TRUE(AppendPolygon(corners, pieces)) << test.Run();
        // A gap would make the sum too small, an overlap or overhang too large.
        ASSERT_NEAR(MassOf(pieces).area, area, 1e-4f) << test.Run();
    }
    std::vector<ConvexShape> pieces;
    const Vector2 bow[] = {{0, 0}, {2, 2}, {2, 0}, {0, 1}};
    // Edges cross here. The result is left unchecked; the call just has to return.
    AppendPolygon(bow, pieces);
    const Vector2 line[] = {{0, 0}, {1, 0}, {2, 0}};
    pieces.clear();
    EXPECT_TRUE(AppendPolygon(line, pieces));
    EXPECT_TRUE(pieces.empty());
}

}  // namespace
}  // namespace engine

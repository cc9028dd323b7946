/*
 * Checks the grid from the bottom up: cell keys and spans, then a single layer, then the manager
 * that rebuilds layers from a registry. Layers are filled by placing and filing before they are
 * searched or copied, as the code requires. The random test compares with a plain look at all
 * boxes, while the others use small scenes whose cells can be worked out by hand.
 */
#include "engine/base/log.h"
#include "engine/base/test_mode.h"
#include "engine/jobs/parallel_for.h"
#include "field/physics2d/world/collider_registry.h"
#include "field/physics2d/world/physics_scene.h"
#include "field/physics2d/world/spatial_grid.h"

#include <gtest/gtest.h>

#include <cmath>

namespace game {
namespace {

using namespace LightPhysicsGridUtility;

TEST(GridUtility, PacksCellsInMortonOrder) {
    struct Case {
        std::int32_t x, y;
        std::uint64_t key;
    };
    // The sign bit of each coordinate is flipped, so that negative cells sort below positive ones;
    // for (0, 0) this sets the two top bits. In (2, 3) the bits 10 and 11 interleave, y before x,
    // to 1110, which is E. The extremes give the lowest and the highest key.
    constexpr Case kCases[] = {{0, 0, 0xC000000000000000u},
                               {1, 0, 0xC000000000000001u},
                               {0, 1, 0xC000000000000002u},
                               {2, 3, 0xC00000000000000Eu},
                               {-1, -1, 0x3FFFFFFFFFFFFFFFu},
                               {INT32_MIN, INT32_MIN, 0},
                               {INT32_MAX, INT32_MAX, ~std::uint64_t{0}}};
    for (const Case& c : kCases) {
        EXPECT_EQ(PackCellKey(c.x, c.y), c.key) << c.x << ", " << c.y;
        EXPECT_EQ(UnpackCellKey(c.key), Vector2Int(c.x, c.y));
    }
}

TEST(GridUtility, CellsPairsAndOwners) {
    // Rounds down and not towards zero, so -0.5 lies in cell -1.
    EXPECT_EQ(GetCellCoord({-0.5f, 1.5f}, 1), Vector2Int(-1, 1));
    // A cell size of zero is replaced by a tiny one, here 0.0001, instead of dividing by zero.
    EXPECT_EQ(GetCellCoord({-3, 0.00025f}, 0), Vector2Int(-30000, 2));
    // Coordinates beyond the range stop at its ends.
    EXPECT_EQ(GetCellCoord({1e30f, -1e30f}, 1), Vector2Int(INT32_MAX, INT32_MIN));
    // The lower id goes into the upper half of the key, whichever comes first.
    EXPECT_EQ(BuildStablePairKey(5, -3), 0xFFFFFFFD00000005u);
    EXPECT_EQ(BuildStablePairKey(-3, 5), BuildStablePairKey(5, -3));
    // A box as large as a cell, on the grid's lines, reaches into four.
    LightColliderSnapshot box = LightPhysicsMath::CreateBoxQuery({0.5f, 0.5f}, {1, 1});
    // The box reaches from 0 to 1, and 1 already belongs to the next cell.
    WithCachedCellSpan(box, 1);
    EXPECT_EQ(box.MaxCellX, 1);
    LightColliderSnapshot wide = box;
    wide.MaxCellX = 9;
    // Both spans begin in cell (0, 0), so that cell owns the pair, though they share cell (1, 0)
    // as well.
    EXPECT_TRUE(IsCanonicalOwnerCell(PackCellKey(0, 0), box, wide));
    EXPECT_FALSE(IsCanonicalOwnerCell(PackCellKey(1, 0), box, wide));
    // Cell -1 of size 2 reaches from -2 to 0, and cell 2 from 4 to 6.
    EXPECT_EQ(GetCellBounds(PackCellKey(-1, 2), 2).Center(), Vector2(-1, 5));
}

// Files random boxes and compares every search with looking at all of them, in the order that queries
// promise.
TEST(GridLayer, FindsEachTouchingColliderOnceRowByRow) {
    for (engine::RandomTest test(2000); test.Next();) {
        engine::Random& random = test.Source();
        // Far apart the cells are searched, near together a table leads to them.
        const float area = random.Chance(50) ? 12.0f : 1e6f;
        const float cellSize = random.Range(0.3f, 3.0f);
        std::vector<LightColliderSnapshot> boxes;
        std::vector<std::int32_t> indices, refused;
        for (std::int32_t i = 0; i < 60; ++i) {
            // One box that is moved by 1e6 makes the area at least some 300000 columns wide, too
            // many for a table with so few boxes.
            const Vector2 near = random.InsideUnitCircle() * 6,
                          place = near + Vector2{random.Chance(10) ? area : 0, 0};
            boxes.push_back(LightPhysicsMath::CreateBoxQuery(
                place, {random.Range(0.0f, 3.0f), random.Range(0.0f, 3.0f)}));
            // Leaves gaps, so that a box's index differs from its place in the layer's list.
            if (random.Chance(80)) indices.push_back(i);
        }
        GridLayer layer;
        layer.Place(boxes, indices, cellSize, refused);
        layer.File();
        EXPECT_TRUE(refused.empty());
        const LightColliderSnapshot query =
            LightPhysicsMath::CreateBoxQuery(random.InsideUnitCircle() * 6, {4, 2});
        const Vector2Int from = GetCellCoord(query.BoundsMin, cellSize);
        std::vector<std::array<std::int32_t, 3>> expected;
        for (const std::int32_t i : indices) {
            const LightColliderSnapshot& box = boxes[static_cast<std::size_t>(i)];
            // The key is the first cell that box and search share, where the layer counts the box.
            // Sorted by row, column and index this gives the promised order.
            if (IntersectsAABB(box, query))
                expected.push_back({std::max(from.y, box.MinCellY), std::max(from.x, box.MinCellX), i});
        }
        std::sort(expected.begin(), expected.end());
        IndexBuffer found;
        layer.CollectTouching(query.BoundsMin, query.BoundsMax, found);
        // Stops the test on a difference, as the loop below would read past the shorter list.
        ASSERT_EQ(found.Items().size(), expected.size()) << test.Run();
        for (std::size_t at = 0; at < expected.size(); ++at)
            ASSERT_EQ(found.Items()[at], expected[at][2]) << test.Run();
    }
}

TEST(GridLayer, ShowsItsCellsInMortonOrder) {
    // The circle stays within cell (0, 0), while the box reaches from -0.5 to 0.5 and so into cell
    // (-1, 0) too.
    std::vector<LightColliderSnapshot> boxes{LightPhysicsMath::CreateCircleQuery({0.5f, 0.5f}, 0.2f),
                                             LightPhysicsMath::CreateBoxQuery({0, 0.5f}, {1, 0.2f})};
    const std::int32_t indices[] = {0, 1};
    std::vector<std::int32_t> refused;
    GridLayer layer;
    layer.Place(boxes, indices, 1, refused);
    layer.File();
    std::vector<LightGridCellEntry> entries;
    std::vector<LightGridCellRange> ranges;
    layer.CopyInMortonOrder(entries, ranges);
    const std::uint64_t left = PackCellKey(-1, 0), right = PackCellKey(0, 0);
    EXPECT_EQ(ranges, (std::vector<LightGridCellRange>{{left, 0, 1}, {right, 1, 2}}));
    EXPECT_EQ(entries, (std::vector<LightGridCellEntry>{{left, 1}, {right, 0}, {right, 1}}));
    EXPECT_EQ(layer.MaxOccupancy(), 2);
    EXPECT_EQ(layer.CountAt(0, 0), 2);
}

TEST(GridLayer, TheNumberOfWorkersChangesNoEntry) {
    engine::Random random(3);
    std::vector<LightColliderSnapshot> boxes;
    std::vector<std::int32_t> indices, refused;
    for (std::int32_t i = 0; i < 5000; ++i) {
        boxes.push_back(LightPhysicsMath::CreateBoxQuery(random.InsideUnitCircle() * 20, {1.5f, 1.5f}));
        indices.push_back(i);
    }
    std::vector<LightGridCellEntry> entries[2];
    std::vector<LightGridCellRange> ranges[2];
    for (const int run : {0, 1}) {
        // Holds until the end of the loop's body, so it covers placing as well as filing.
        const engine::WorkerLimit limit(run ? 7 : 1);
        GridLayer layer;
        layer.Place(boxes, indices, 1, refused);
        layer.File();
        layer.CopyInMortonOrder(entries[run], ranges[run]);
    }
    // A box 1.5 wide covers at least two columns and two rows of size 1, so 5000 boxes make 20000
    // entries or more. With fewer than 16384 both runs would use a single band and the comparison
    // would show nothing.
    EXPECT_GT(entries[0].size(), 16384u) << "enough to be shared";
    EXPECT_EQ(entries[0], entries[1]);
    EXPECT_EQ(ranges[0], ranges[1]);
}

TEST(SpatialGridManager, FilesOnlyWhatChanged) {
    PlainScene scene;
    scene.AddCircle({0, 0}, 0.5f);
    scene.AddBox({3, 0}, {1, 1}).isStatic = true;
    scene.RegisterAll();
    ColliderRegistry& registry = scene.world.Registry();
    SpatialGridManager grid;
    // The registry is synced first, so that a moved transform is seen by the rebuild.
    const auto rebuild = [&](float cellSize) {
        registry.Sync();
        grid.Rebuild(registry, cellSize);
        return grid.RebuildCount();
    };
    EXPECT_EQ(rebuild(1), 1);
    // Nothing has changed, so the count stays. A new cell size and a moved collider each raise it
    // by one.
    EXPECT_EQ(rebuild(1), 1);
    EXPECT_EQ(rebuild(2), 2);
    scene.colliders[0]->transform.WorldPosition = {1, 0};
    EXPECT_EQ(rebuild(2), 3);
}

TEST(SpatialGridManager, RefusesBrokenAndHugeShapesAndSaysSoOnce) {
    PlainScene scene;
    scene.AddCircle({0, 0}, 1e9f);
    scene.AddCircle({std::nanf(""), 0}, 0.5f);
    scene.AddCircle({0, 0}, 0.5f);
    scene.RegisterAll();
    const engine::LogCapture log;
    for (int step = 0; step < 3; ++step) {
        // Moving the good circle gives the grid something to file in each step, so a repeated
        // message would show: two refused shapes in three steps would make six.
        scene.colliders[2]->transform.WorldPosition.x += 1;
        scene.Step();
    }
    EXPECT_EQ(log.Count(engine::LogType::Error), 2);
    // Only the third circle is filed. It now stands at x = 3 on a corner of the grid and lies in
    // two columns and two rows.
    EXPECT_EQ(scene.world.Grid().Dynamic().EntryCount(), 4);
    scene.world.SimulateInjectedRawOnly({});
    EXPECT_TRUE(scene.world.CurrentRawResults().empty()) << "the huge one covers the third";
}

}  // namespace
}  // namespace game

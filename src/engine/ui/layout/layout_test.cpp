/*
 * Checks rows, columns, grids and size fitting by building small object trees, letting Step or
 * RebuildNow lay them out and comparing the rectangles. LayoutTest supplies the children through
 * AddItem and reads the results through BoundsInParent, which counts from the parent's lower left
 * corner, so a greater y lies higher.
 */
#include "engine/ui/layout/grid_layout.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/layout/size_fitter.h"
#include "engine/ui/ui_fixture.h"

namespace engine {
namespace {

class LayoutTest : public UiFixture {
protected:
    // The rectangle starts at 10 by 10, which stays wherever a group doesn't control the size; −1
    // leaves that wish unsaid.
    static RectTransform& AddItem(SceneObject& parent, Vector2 min, Vector2 preferred, float flexible = -1) {
        SceneObject& object = AddRect(parent, "Item", {0, 0, 10, 10});
        auto& element = object.Add<LayoutElement>();
        element.SetMinWidth(min.x);
        element.SetMinHeight(min.y);
        element.SetPreferredWidth(preferred.x);
        element.SetPreferredHeight(preferred.y);
        element.SetFlexibleWidth(flexible);
        return object.Transform().MakeRect();
    }
    // Left edge and width, counted from the parent's left edge.
    static Vector2 Span(const RectTransform& rect) {
        const Rect box = BoundsInParent(rect);
        return {box.x, box.width};
    }
    // The local position moves the child's rectangle into the parent's space; rotation and scale
    // are not considered.
    static Rect BoundsInParent(const RectTransform& rect) {
        const Rect parent = rect.Owner().Parent()->TryRect()->LocalRect(), own = rect.LocalRect();
        const Vector3 at = rect.Owner().LocalPosition();
        return {at.x + own.x - parent.x, at.y + own.y - parent.y, own.width, own.height};
    }
};

// expected holds the item widths from left to right.
struct RowCase {
    float width;
    float flexible;
    bool expands;
    float expected[3];
};

// Minima of 50 and preferences of 100 with gaps of 10 make totals of 170 and 320. A width of 240
// lies 70 / 150 of the way, so each item gets 50 + 50 * 0.4667 = 73.33; at 100 they keep the
// minimum and overflow. At 380 the surplus of 60 goes by weight, 20 each.
TEST_F(LayoutTest, RowGivesMinimaThenPreferencesThenTheRestByWeight) {
    const RowCase cases[] = {
        {240, -1, false, {73.3333f, 73.3333f, 73.3333f}},
        {170, -1, false, {50, 50, 50}},
        {100, -1, false, {50, 50, 50}},
        {500, -1, false, {100, 100, 100}},
        {380, 1, false, {120, 120, 120}},
        {350, -1, true, {110, 110, 110}},
    };
    for (const RowCase& c : cases) {
        SceneObject& row = AddRect(AddCanvas().Object(), "Row", {0, 0, c.width, 50});
        auto& layout = row.Add<HorizontalLayout>();
        layout.SetSpacing(10);
        layout.SetControlsWidth(true);
        // Expanding raises each weight to 1, so a width of 350 shares out its surplus of 30 as 10
        // each.
        layout.SetExpandsWidth(c.expands);
        RectTransform* items[3];
        for (auto& item : items) item = &AddItem(row, {50, 10}, {100, 20}, c.flexible);
        Step();
        float left = 0;
        for (int i = 0; i < 3; ++i) {
            EXPECT_NEAR(Span(*items[i]).y, c.expected[i], 0.001f) << c.width;
            EXPECT_NEAR(Span(*items[i]).x, left, 0.01f) << c.width;
            left += c.expected[i] + 10;
        }
    }
}

TEST_F(LayoutTest, ChildrenKeepTheirSizeWhereTheGroupDoesNotControlIt) {
    SceneObject& row = AddRect(AddCanvas().Object(), "Row", {0, 0, 300, 100});
    auto& layout = row.Add<HorizontalLayout>();
    layout.SetExpandsWidth(false);
    layout.SetExpandsHeight(false);
    layout.SetChildAlignment(LayoutAlignment::LowerRight);
    layout.SetPadding({.right = 5, .bottom = 7});
    RectTransform& first = AddItem(row, {-1, -1}, {-1, -1});
    RectTransform& second = AddItem(row, {-1, -1}, {-1, -1});
    first.SetSizeDelta({40, 20});
    Step();
    // The children need 50 of the 295 beside the padding, so the line starts at 245 and the second
    // follows at 285.
    EXPECT_EQ(BoundsInParent(second), (Rect{285, 7, 10, 10}));
    EXPECT_EQ(BoundsInParent(first), (Rect{245, 7, 40, 20}));
    layout.SetReversed(true);
    Step();
    EXPECT_EQ(BoundsInParent(first), (Rect{255, 7, 40, 20}));

    // A grown child moves its neighbours without anybody asking.
    first.SetWidth(60);
    Step();
    // Now 70 are needed, so the reversed line starts at 225 with the second child.
    EXPECT_EQ(BoundsInParent(second), (Rect{225, 7, 10, 10}));
    // So does one that is switched off.
    first.Owner().Object().SetActive(false);
    Step();
    EXPECT_EQ(BoundsInParent(second), (Rect{285, 7, 10, 10}));
}

TEST_F(LayoutTest, RebuildsNowInsideAnInactivePanel) {
    SceneObject& panel = AddRect(AddCanvas().Object(), "Panel", {0, 0, 200, 10});
    panel.SetActive(false);
    auto& column = panel.Add<VerticalLayout>();
    column.SetControlsHeight(true);
    column.SetControlsWidth(true);
    column.SetExpandsHeight(false);
    column.SetSpacing(5);
    panel.Add<SizeFitter>().SetVerticalFit(FitMode::PreferredSize);
    for (int i = 0; i < 3; ++i) AddItem(panel, {0, 0}, {50, 30});
    // The second one is hidden by its own switch.
    panel.Child(1).SetActive(false);
    // Marked roots are skipped while inactive, but this call doesn't look at the root's own
    // switch.
    Layouts::RebuildNow(panel);
    const RectTransform& rect = *panel.Transform().TryRect();
    // Two visible items of 30 and one gap of 5; the hidden one takes neither height nor gap.
    EXPECT_FLOAT_EQ(rect.Size().y, 65);
    EXPECT_EQ(BoundsInParent(*panel.Child(2).Transform().TryRect()), (Rect{0, 0, 200, 30}));
    panel.SetActive(true);
    Step();
    EXPECT_FLOAT_EQ(rect.Size().y, 65);
    EXPECT_EQ(BoundsInParent(*panel.Child(2).Transform().TryRect()), (Rect{0, 0, 200, 30}));
}

TEST_F(LayoutTest, InnerGroupsTellOuterOnesTheirSize) {
    SceneObject& list = AddRect(AddCanvas().Object(), "List", {0, 0, 200, 10});
    auto& column = list.Add<VerticalLayout>();
    column.SetControlsHeight(true);
    list.Add<SizeFitter>().SetVerticalFit(FitMode::PreferredSize);
    SceneObject& row = AddRect(list, "Row", {0, 0, 200, 10});
    row.Add<HorizontalLayout>().SetPadding({.top = 4, .bottom = 6});
    RectTransform& item = AddItem(row, {0, 0}, {50, 30});
    Step();
    // The row controls no height, so the item counts with its own 10 and not its preferred 30;
    // padding adds 10.
    EXPECT_FLOAT_EQ(list.Transform().TryRect()->Size().y, 20);
    // The mark climbs from the item through the row to the list, which becomes 40 + 10 high.
    item.SetHeight(40);
    Step();
    EXPECT_FLOAT_EQ(list.Transform().TryRect()->Size().y, 50);
}

struct GridCase {
    GridConstraint constraint;
    int count;
    LayoutAlignment alignment;
    GridCorner corner;
    Vector2 third, last;
};

TEST_F(LayoutTest, GridFillsItsCells) {
    const GridCase cases[] = {
        {GridConstraint::FixedColumnCount,
         2,
         LayoutAlignment::UpperLeft,
         GridCorner::UpperLeft,
         {0, 50},
         {0, 20}},
        {GridConstraint::Flexible, 0, LayoutAlignment::UpperLeft, GridCorner::UpperLeft, {100, 80}, {50, 50}},
        {GridConstraint::Flexible, 0, LayoutAlignment::LowerRight, GridCorner::UpperRight, {10, 30}, {60, 0}},
    };
    for (const GridCase& c : cases) {
        SceneObject& object = AddRect(AddCanvas().Object(), "Grid", {0, 0, 150, 100});
        auto& grid = object.Add<GridLayout>();
        grid.SetCellSize({40, 20});
        grid.SetSpacing({10, 10});
        grid.SetConstraint(c.constraint);
        // A count of 0 is raised to 1, and Flexible doesn't read it.
        grid.SetConstraintCount(c.count);
        grid.SetChildAlignment(c.alignment);
        grid.SetStartCorner(c.corner);
        for (int i = 0; i < 5; ++i) AddItem(object, {0, 0}, {0, 0});
        Step();
        // In the last case 3 columns take 140 of 150 and 2 rows take 50 of 100, so the block
        // starts 10 from the left and 50 from the top; filling from the right puts the third item
        // in the left column.
        EXPECT_EQ(BoundsInParent(*object.Child(2).Transform().TryRect()).Min(), c.third);
        EXPECT_EQ(BoundsInParent(*object.Child(4).Transform().TryRect()).Min(), c.last);
    }
}

}  // namespace
}  // namespace engine

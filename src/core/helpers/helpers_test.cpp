/*
 * Checks the helpers for ranges, footprints, cells, transforms and lists, together with Either and
 * BindableProperty. Tests that need objects build them in a World of their own, or in the canvas
 * fixture where cameras and canvases matter. Expected values are worked out by hand from small
 * inputs, so a changed formula, order or edge case shows up as a different number.
 */
#include "core/helpers/bindable_property.h"
#include "core/helpers/either.h"
#include "core/helpers/expanded_class.h"
#include "core/helpers/game_utils.h"
#include "core/helpers/transform_extensions.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/ui_fixture.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;
// An empty component is enough: SortCells and GetCellsBounds reach the transform and the object
// through it.
class Cell : public Component {};

TEST(ExpandedClass, RemapsBeyondTheEndsAndRefusesEmptyRanges) {
    // Half of 0 to 10 is half of 100 to 200, so 150; 15 is one and a half ranges and gives 250,
    // without clamping.
    EXPECT_EQ(ExpandedClass::RemapTo(5, 0, 10, 100, 200), 150);
    EXPECT_EQ(ExpandedClass::RemapTo(15, 0, 10, 100, 200), 250);
    try {
        // Both ranges are empty, so the error also shows that the source range is checked first.
        ExpandedClass::RemapTo(1, 2, 2, 3, 3);
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.Message(), "from1 和 to1 不能相等");
        EXPECT_EQ(error.Parameter(), "from1");
    }
}

TEST(GameUtils, TurnsFootprintsAndReadsTheirSize) {
    const IntMatrix matrix{{1, 2, 3}, {4, 5, 6}};
    // The left column read upwards, 4 then 1, becomes the top row.
    EXPECT_EQ(GameUtils::Rotate90Clockwise(matrix), (IntMatrix{{4, 1}, {5, 2}, {6, 3}}));
    EXPECT_EQ(GameUtils::Rotate90CounterClockwise(matrix), (IntMatrix{{3, 6}, {2, 5}, {1, 4}}));
    EXPECT_EQ(GameUtils::GetShapeSize(GridCellsShape::s3x2_001111), std::pair(3, 2));
    EXPECT_EQ(GameUtils::GetShapeSize(GridCellsShape::s4x1), std::pair(4, 1));
    // 99 stands for a value that has no enumerator, which leads to the fallback size.
    EXPECT_EQ(GameUtils::GetShapeSize(static_cast<GridCellsShape>(99)), std::pair(1, 1));
}

TEST(GameUtils, DirectionsCountDepth) {
    World world;
    SceneObject &a = world.Create("A"), &b = world.Create("B");
    // The distance is 5, as z counts, so the normalised x is 3 / 5 = 0.6 although the result has
    // no z.
    b.Transform().SetPosition({3, 0, 4});
    EXPECT_EQ(GameUtils::GetA2BDir(&a, &b, true), (Vector2{0.6f, 0}));
    EXPECT_EQ(GameUtils::GetA2BDir(&a, &b, false), (Vector2{3, 0}));
    // An object has no distance to itself, and the zero length must not be divided by.
    EXPECT_EQ(GameUtils::GetA2BDir(&a, &a, true), Vector2{});
    EXPECT_EQ(GameUtils::GetA2BDir(&a, nullptr, true), Vector2{});
}

TEST(GameUtils, SortsCellsByRowAndMeasuresThem) {
    World world;
    SceneObject& parent = world.Create("Parent");
    std::vector<Cell*> cells;
    // Created out of order on purpose: by y and then x the row must become (5, 0), (0, 1), (1, 1).
    for (const Vector3 at : {Vector3{1, 1, 0}, Vector3{0, 1, 0}, Vector3{5, 0, 0}}) {
        cells.push_back(&world.Create("x", &parent).Add<Cell>());
        cells.back()->Transform().SetPosition(at);
    }
    GameUtils::SortCells(cells, "Cell");
    // The children of the parent must follow the new order, not just the vector.
    EXPECT_EQ(parent.Child(0).Transform().Position().x, 5);
    EXPECT_EQ(parent.Child(1).Transform().Position().x, 0);
    // The vector itself was sorted too, so its last entry carries the highest index in its name.
    EXPECT_EQ(cells[2]->Name(), "Cell (2)");
    EXPECT_EQ(GameUtils::GetCellsBounds(cells), std::tuple(0.0f, 5.0f, 0.0f, 1.0f));
}

using GameUtilsOnCanvas = UiFixture;
TEST_F(GameUtilsOnCanvas, PlacesElementsOverTheWorld) {
    AddCamera();
    // The two canvases differ in mode, so that one rectangle has a camera and the other has none.
    Canvas& worldCanvas = AddCanvas(CanvasMode::World);
    Canvas& overlay = AddCanvas();
    RectTransform& target = world_.Create("Marker", &overlay.Object()).Transform().MakeRect();
    const RectTransform& source = *worldCanvas.Transform().TryRect();
    EXPECT_EQ(GameUtils::GetUICamera(target), nullptr);
    EXPECT_NE(GameUtils::GetUICamera(source), nullptr);
    // The camera shows 10 units over 1000 pixels; the canvas counts from its middle.
    const Vector2 place = GameUtils::WorldPosToUIPos({1, 2}, source, target);
    // At 100 pixels a unit, the world point (1, 2) lies 100 to the right of the middle and 200
    // above it.
    EXPECT_NEAR(place.x, 100, 0.01f);
    EXPECT_NEAR(place.y, 200, 0.01f);
    // The capture has to exist before the call whose message it should hold.
    LogCapture log;
    GameUtils::ScreenPosToUIPos({0, 0}, world_.Create("Alone", nullptr).Transform().MakeRect());
    EXPECT_TRUE(log.Has(LogType::Error, "ScreenPosToUIPos: target.parent is null"));
}

TEST(TransformExtensions, WalksAndEndsChildren) {
    World world;
    SceneObject& parent = world.Create("Parent");
    for (const char* name : {"a", "b", "c"}) world.Create(name, &parent);
    std::vector<std::string> names;
    for (Transform& child : TransformExtensions::Children(parent.Transform()))
        names.push_back(child.Object().Name());
    EXPECT_THAT(names, ElementsAre("a", "b", "c"));
    Transform& first = parent.Child(0).Transform();
    // The offset counts from the child's own place, here 0: 2 reaches "c", while -1 and 3 fall
    // outside the three places.
    EXPECT_EQ(TransformExtensions::GetSibling(first, 0), &first);
    EXPECT_EQ(TransformExtensions::GetSibling(first, 2)->Object().Name(), "c");
    EXPECT_EQ(TransformExtensions::GetSibling(first, -1), nullptr);
    EXPECT_EQ(TransformExtensions::GetSibling(first, 3), nullptr);
    TransformExtensions::DestroyChildren(parent.Transform());
    // Deferred destruction leaves the children attached for now, so the immediate variant still
    // finds all three.
    EXPECT_EQ(parent.ChildCount(), 3);
    TransformExtensions::DestroyChildrenImmediate(parent.Transform());
    EXPECT_EQ(parent.ChildCount(), 0);
}

TEST(TransformExtensions, RectanglesStayWhereTheyWere) {
    World world;
    SceneObject& parent = world.Create("Panel");
    parent.Transform().MakeRect().SetSizeDelta({400, 300});
    RectTransform& inner = world.Create("Inner", &parent).Transform().MakeRect();
    inner.SetSizeDelta({80, 40});
    inner.SetAnchoredPosition({10, 20});
    // Taken before any change, as both calls below must leave the corners exactly here.
    const auto before = inner.WorldCorners();
    TransformExtensions::SetPivotWithoutChangingPosition(inner, {0, 1});
    EXPECT_EQ(inner.WorldCorners(), before);
    // These anchors span the whole parent, so the rectangle keeps its corners only if its size is
    // restored as well.
    TransformExtensions::SetAnchorsWithoutChangingPosition(inner, {0, 0}, {1, 1});
    EXPECT_EQ(inner.WorldCorners(), before);
    EXPECT_EQ(inner.AnchorMax(), (Vector2{1, 1}));
}

TEST(CleanList, TakesOutTheDeadAndTheMissing) {
    World world;
    SceneObject &a = world.Create("A"), &b = world.Create("B");
    // One entry will be destroyed, one is null from the start and one stays alive, which covers
    // both reasons for removal.
    std::vector<Ref<SceneObject>> list{a, nullptr, b};
    world.DestroyNow(a);
    // The same list comes back by reference, not a copy.
    EXPECT_EQ(&ExpandedClass::CleanList(list), &list);
    EXPECT_THAT(list, ElementsAre(Ref<SceneObject>(b)));
}

TEST(Either, HoldsOneSide) {
    using Result = Either<std::string, int>;
    const Result right = Result::FromRight(5), left("none");
    EXPECT_EQ(right.Right(), 5);
    EXPECT_EQ(right.ToString(), "Right: 5");
    EXPECT_THROW(right.Left(), Error);
    // The mapped type may differ from the original: 5 * 0.5 gives a double on the right side.
    EXPECT_EQ(right.Select([](int x) { return x * 0.5; }).Right(), 2.5);
    // The function would throw if it ran, so this passes only when a left value skips it.
    EXPECT_EQ(left.Select([](int) -> int { throw 1; }).Left(), "none");
    // Unlike Select, the function returns a whole Either and can thus turn a right value into a
    // left one.
    EXPECT_EQ(right.SelectMany([](int) { return Result("failed"); }).Left(), "failed");
    EXPECT_EQ(
        left.Match([](const std::string& text) { return text.size(); }, [](int) { return std::size_t{0}; }),
        4u);
}

TEST(BindableProperty, TellsOnlyOfRealChanges) {
    BindableProperty<int> property(1);
    std::vector<int> told;
    // Mixes the value told with the value stored: 2 + 2 * 10 = 22 shows that the property is
    // updated before the callback runs. With the old value still stored it would be 12.
    property.OnValueChanged = [&](int value) { told.push_back(value + property.Value() * 10); };
    // The first 1 equals the initial value and the second 2 repeats the one before, so one call
    // remains.
    for (const int value : {1, 2, 2}) property.SetValue(value);
    EXPECT_THAT(told, ElementsAre(22));
}

}  // namespace
}  // namespace game

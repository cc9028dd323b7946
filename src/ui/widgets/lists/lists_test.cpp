/*
 * Checks the key-driven choice in lists and grids, the scroll views and the scrollbar that is kept
 * in step from outside. The index arithmetic is tested as plain functions, while the rest runs on
 * a canvas with simulated keys, wheel and pointer. The scrolling tests share a view 100 high over
 * a content 400 high, so 300 of it is out of sight.
 */
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scrollbar.h"
#include "engine/ui/widgets/text_field.h"
#include "field/grid/input/input_fixture.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/widgets/lists/scrolling.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

namespace game {
namespace {

using Keys = VerticalListKeyboardNavigation;

TEST(ListKeys, AListWraps) {
    struct Case {
        int current, count, direction, next;
    };
    // Stepping on from the last of five gives (4 + 5 + 1) % 5 = 0, and back from the first (0 + 5
    // - 1) % 5 = 4. With nothing selected, a step back enters at the end and a step on at the
    // start.
    for (const auto& c :
         {Case{4, 5, 1, 0}, {0, 5, -1, 4}, {-1, 5, -1, 4}, {-1, 5, 1, 0}, {2, 5, 1, 3}, {0, 0, 1, -1}})
        EXPECT_EQ(Keys::GetNextIndex(c.current, c.count, c.direction), c.next) << c.current;
}

TEST(ListKeys, AGridKeepsToItsEdges) {
    struct Case {
        int current, horizontal, vertical, next;
    };
    // Seven entries in three columns make the rows 0 to 2, 3 to 5 and a last one holding 6 alone.
    // Down from 4 would be 7, which is cut to 6; right from 5 stays, as the row ends there. With
    // both steps given, 1 goes down to 4.
    for (const auto& c : {Case{4, 0, 1, 6},
                          {6, 0, 1, 6},
                          {0, 0, -1, 0},
                          {5, 1, 0, 5},
                          {6, 1, 0, 6},
                          {3, -1, 0, 3},
                          {3, 1, 0, 4},
                          {1, 1, 1, 4},
                          {-1, 0, 1, 0}})
        EXPECT_EQ(Keys::GetGridNextIndex(c.current, 7, 3, c.horizontal, c.vertical), c.next) << c.current;
    EXPECT_EQ(Keys::GetGridNextIndex(0, 0, 3, 1, 0), -1);
    // Zero columns count as one, so the step down leads from 2 to 3.
    EXPECT_EQ(Keys::GetGridNextIndex(2, 4, 0, 0, 1), 3);
}

struct ListsTest : InputFixture {
    SceneObject& canvas = AddCanvas().Object();
    // 100 high, over a content of 400.
    template <class View>
    View& AddView() {
        SceneObject& object = AddImage(canvas, "View", {0, 0, 100, 100}).Object();
        // From -300 to 100, so the content's top meets the view's top and the view starts fully
        // scrolled up.
        SceneObject& content = AddRect(object, "Content", {0, -300, 100, 400});
        return object.Add<View>([&](View& view) { view.SetContent(content); });
    }
};

TEST_F(ListsTest, KeysAreReadUnlessThePlayerWrites) {
    auto& button = AddImage(canvas, "Buy", {0, 0, 50, 50}).Object().Add<Button>();
    auto& field = AddRect(canvas, "Name", {0, 100, 50, 50});
    field.Add<TextField>();
    // Any value but 0 would do: it shows that the step is overwritten even when no key went down.
    std::int32_t step = 7;
    Step();
    EXPECT_FALSE(Keys::TryGetDirection(step));
    EXPECT_EQ(step, 0);
    // One key for each of the three questions below; they go down in the same frame and must not
    // disturb one another.
    for (const std::int32_t code : {static_cast<std::int32_t>('s'), key::kRight, key::kReturn})
        SetKey(code, true);
    Step();
    EXPECT_TRUE(Keys::TryGetDirection(step));
    EXPECT_EQ(step, 1);
    EXPECT_TRUE(Keys::TryGetHorizontalDirection(step));
    EXPECT_TRUE(Keys::TryConfirm(&button));
    EXPECT_FALSE(Keys::TryConfirm(nullptr));

    auto& events = world_.Module<PointerEvents>();
    // With the text field selected the same keys belong to the writing, so neither a step nor a
    // confirmation may come of them.
    events.Select(&field);
    EXPECT_FALSE(Keys::TryGetDirection(step));
    EXPECT_FALSE(Keys::TryConfirm(&button));
    // A selected button presses itself.
    events.Select(&button.Object());
    EXPECT_FALSE(Keys::TryConfirm(&button));
    // The button lies below the canvas, so its selection is dropped and confirming falls to the
    // panel again.
    Keys::DisableAutomaticButtonNavigation(canvas);
    EXPECT_EQ(events.Selected(), nullptr);
    EXPECT_TRUE(Keys::TryConfirm(&button));
    button.SetInteractable(false);
    EXPECT_FALSE(Keys::TryConfirm(&button));

    Tap(key::kReturn);
    // Up and down in one frame add up to -1 + 1 = 0, which counts as no step.
    SetKey('w', true);
    SetKey(key::kDown, true);
    Step();
    EXPECT_FALSE(Keys::TryGetDirection(step));
}

TEST_F(ListsTest, TheChosenEntryComesIntoView) {
    auto& view = AddView<ScrollView>();
    Step();
    SceneObject& content = *view.Content();
    SceneObject& low = AddRect(content, "Low", {0, 100, 100, 50});
    const auto place = [&] { return content.Transform().TryRect()->AnchoredPosition().y; };
    // With the content at -300 this entry reaches from 20 to 70 in the view, so nothing moves.
    Keys::ScrollIntoView(&view, &AddRect(content, "Top", {0, 320, 100, 50}));
    EXPECT_FLOAT_EQ(place(), -300);
    // The entry's lower edge is at 100 - 300 = -200, so the content rises by 200, from -300 to
    // -100.
    Keys::ScrollIntoView(&view, &low);
    EXPECT_FLOAT_EQ(place(), -100);
    Keys::ScrollIntoView(&view, &low);
    EXPECT_FLOAT_EQ(place(), -100);
    // At -100 the entry reaches from 100 to 130, which is 30 over the view's top, so the content
    // sinks to -130.
    Keys::ScrollIntoView(&view, &AddRect(content, "High", {0, 200, 100, 30}));
    EXPECT_FLOAT_EQ(place(), -130);
    Keys::ScrollIntoView(&view, nullptr);
}

TEST_F(ListsTest, ABarOfItsOwnKeepsStep) {
    auto& view = AddView<ScrollView>();
    auto& bar = AddImage(canvas, "Bar", {200, 0, 20, 100}).Object().Add<Scrollbar>();
    bar.SetDirection(SlideDirection::BottomToTop);
    auto& sync = canvas.Add<ScrollSync>();
    sync.scrollRect = view;
    sync.customScrollbar = bar;
    Step();
    // Both sides start at the top, which is 1.
    EXPECT_FLOAT_EQ(bar.Value(), 1);
    sync.RefreshScrollbarImmediately();
    // 100 of 400 are in sight.
    EXPECT_FLOAT_EQ(bar.Size(), 0.25f);
    bar.SetValue(0.5f);
    EXPECT_FLOAT_EQ(view.VerticalPosition(), 0.5f);
    // Lets some frames pass, to show that the view doesn't push the bar away from where it was
    // set.
    Run(0.1);
    EXPECT_FLOAT_EQ(bar.Value(), 0.5f);
    MoveTo({50, 50});
    // Far more than the content can move, so the view ends at the bottom, which is 0.
    Wheel(-100);
    Run(0.1);
    EXPECT_FLOAT_EQ(bar.Value(), 0);
    // An empty content must give a full bar and not a division by zero.
    view.Content()->Transform().TryRect()->SetHeight(0);
    sync.RefreshScrollbarImmediately();
    EXPECT_FLOAT_EQ(bar.Size(), 1);
}

TEST_F(ListsTest, TipsGoAwayBeforeTheHandbookMoves) {
    auto& view = AddView<NoDragScrollRect>();
    std::string told;
    float before = 0;
    MobileTooltipInteraction::Toggle(&view, [&] {
        told += 'c';
        // Notes where the view stands at the moment the tip goes; 1 means that it hadn't moved
        // yet.
        before = view.VerticalPosition();
    });
    MoveTo({50, 50});
    Wheel(-1);
    EXPECT_EQ(told, "c");
    EXPECT_FLOAT_EQ(before, 1);
    EXPECT_LT(view.VerticalPosition(), 0.9f);
    MobileTooltipInteraction::Toggle(&view, [&] { told += 'd'; });
    // Drags 30 upwards. By the end the second tip has gone too, and each callback has run once.
    Press();
    MoveTo({50, 80});
    Release();
    EXPECT_EQ(told, "cd");
}

}  // namespace
}  // namespace game

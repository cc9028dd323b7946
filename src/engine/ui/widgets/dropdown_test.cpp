/*
 * Drives a dropdown with a simulated mouse and checks its value, its caption, what its listeners
 * hear and where its list stands. The constructor builds the whole template by hand and runs one
 * frame, so each test starts with a closed dropdown showing "English". Positions are pixels with y
 * pointing up; the bar covers 100 to 300 across and 500 to 540 upwards, and the list hangs below
 * it from 500 to 400.
 */
#include "engine/ui/widgets/dropdown.h"

#include "engine/ui/graphics/masks.h"
#include "engine/ui/text/label.h"
#include "engine/ui/ui_fixture.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "engine/ui/widgets/toggle.h"

namespace engine {
namespace {

class DropdownTest : public UiFixture {
protected:
    DropdownTest() : canvas_(AddCanvas().Object()), dropdown_(Make(canvas_)) {
        dropdown_.valueChanged.listeners.Add(&dropdown_,
                                             [this](std::int32_t value) { heard_.push_back(value); });
        Step();
    }

    // A bar of 200 × 40 with a list of up to 100 below it, items 40 high.
    static Dropdown& Make(SceneObject& canvas) {
        SceneObject& bar = AddImage(canvas, "Language", {100, 500, 200, 40}).Object();
        auto& caption = AddRect(bar, "Caption", {0, 0, 200, 40}).Add<Label>();
        caption.SetPointerTarget(false);
        SceneObject& list = AddImage(bar, "Template", {0, -100, 200, 100}).Object();
        // With the pivot in the upper left corner and no offset from the bar's lower left one, the
        // list hangs down from the bar.
        list.Transform().TryRect()->SetPivot({0, 1});
        list.Transform().TryRect()->SetAnchoredPosition({0, 0});
        SceneObject& view = AddImage(list, "Viewport", {0, 0, 200, 100}).Object();
        view.Transform().TryRect()->SetAll({0, 0}, {1, 1}, {0, 1}, {}, {});
        view.Add<RectMask>();
        SceneObject& content = AddRect(view, "Content", {0, 0, 200, 40});
        // As wide as the view and fixed to its upper edge, so that it grows downwards when
        // PlaceList sets its height.
        content.Transform().TryRect()->SetAll({0, 1}, {1, 1}, {0, 1}, {}, {0, 40});
        list.Add<ScrollView>().SetContent(content);
        list.Get<ScrollView>().SetViewport(view);
        SceneObject& item = AddImage(content, "Item", {0, 0, 200, 40}).Object();
        item.Add<Toggle>();
        AddRect(item, "Text", {0, 0, 200, 40}).Add<Label>().SetPointerTarget(false);
        // The template stays hidden; CreateDropdownList switches on the copy.
        list.SetActive(false);

        auto& dropdown = bar.Add<Dropdown>();
        dropdown.SetCaption(caption);
        dropdown.SetTemplate(list);
        // Four items need 160, more than the 100 of the template, so this list scrolls.
        dropdown.SetOptions(std::vector<std::string>{"English", "中文", "日本語", "한국어"});
        return dropdown;
    }

    // Must stay before dropdown_: members are initialized in this order, and Make needs the
    // canvas.
    SceneObject& canvas_;
    Dropdown& dropdown_;
    std::vector<std::int32_t> heard_;
};

TEST_F(DropdownTest, ChoosesFromItsList) {
    EXPECT_EQ(dropdown_.Caption()->Text(), "English");
    ClickAt({150, 520});
    ASSERT_TRUE(dropdown_.IsExpanded());
    Step();
    // The second item: 40 below the first.
    ClickAt({150, 440});
    EXPECT_FALSE(dropdown_.IsExpanded());
    EXPECT_EQ(dropdown_.Value(), 1);
    EXPECT_EQ(dropdown_.Caption()->Text(), "中文");
    // Its own item again changes nothing.
    ClickAt({150, 520});
    Step();
    SceneObject* list = dropdown_.Object().FindChild("Dropdown List");
    ASSERT_TRUE(list);
    EXPECT_TRUE(list->FindBelow("Item 1: 中文")->Get<Toggle>().IsOn());
    EXPECT_FALSE(list->FindBelow("Item 0: English")->Get<Toggle>().IsOn());
    // With value 1 the list opens scrolled by 40 * 1.5 - 50 = 10, so that item 1 covers 430 to 470
    // and no longer 420 to 460. This hits its middle.
    ClickAt({150, 450});
    EXPECT_FALSE(dropdown_.IsExpanded());
    EXPECT_EQ(heard_, std::vector<std::int32_t>{1});
    // Destroyed objects stay until the frame ends, so the search below needs one more step.
    Step();
    EXPECT_FALSE(dropdown_.Object().FindChild("Dropdown List"));
    EXPECT_FALSE(canvas_.FindChild("Blocker"));
}

TEST_F(DropdownTest, ClickBesideTheListClosesItAndReachesNothingElse) {
    int clicks = 0;
    auto& button = AddImage(canvas_, "Button", {600, 600, 100, 100}).Object().Add<Button>();
    button.clicked.listeners.Add(&button, [&] { ++clicks; });
    ClickAt({150, 520});
    Step();
    // The middle of the button, but the blocker lies above it and takes the click.
    ClickAt({650, 650});
    EXPECT_FALSE(dropdown_.IsExpanded());
    EXPECT_EQ(clicks, 0);
    EXPECT_TRUE(heard_.empty());
    LetGoOfMouse();
    ClickAt({650, 650});
    EXPECT_EQ(clicks, 1);
}

TEST_F(DropdownTest, ListIsAsHighAsItsItemsAndOpensUpwardsAtTheEdge) {
    dropdown_.SetOptions(std::vector<std::string>{"One", "Two"});
    dropdown_.Show();
    const RectTransform& list = *dropdown_.Object().FindChild("Dropdown List")->Transform().TryRect();
    // Two items of 40, which is less than the template's 100.
    EXPECT_FLOAT_EQ(list.Size().y, 80);
    // Corner 1 is the upper left one and touches the bar's lower edge.
    EXPECT_FLOAT_EQ(list.WorldCorners()[1].y, 500);
    dropdown_.Hide();
    // Lets the old list vanish, so that the search by name finds the new one.
    Step();
    dropdown_.Transform().TryRect()->SetAnchoredPosition({100, 10});
    dropdown_.Show();
    // The bar now covers 10 to 50, and 80 below it would end at -70, off the screen. Turned
    // upwards, the list has its lower left corner, number 0, on the bar's upper edge.
    EXPECT_FLOAT_EQ(dropdown_.Object().FindChild("Dropdown List")->Transform().TryRect()->WorldCorners()[0].y,
                    50);
    // Switched off it takes its list along.
    dropdown_.Object().SetActive(false);
    EXPECT_FALSE(dropdown_.IsExpanded());
    Step();
    EXPECT_FALSE(canvas_.FindChild("Blocker"));
}

}  // namespace
}  // namespace engine

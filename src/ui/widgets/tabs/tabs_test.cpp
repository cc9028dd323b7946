/*
 * Drives tabs and pages with pointer moves and clicks, and reads the result back from sprites and
 * from which objects are active. The first fixture holds a canvas and three sprites; the second
 * adds three pages, two buttons and a row of dots, and sums up the view in a short string. Each
 * test steps the world once before it clicks, by which time the tabs have joined their group. The
 * cases cover repeated and impossible choices, the end of a chosen tab, turning in a circle, and a
 * difficulty that follows the page.
 */
#include "catalog/black_board/game_black_board.h"
#include "engine/render/sprite.h"
#include "engine/render/texture.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/input_fixture.h"
#include "ui/widgets/looks/ui_difficulty_select.h"
#include "ui/widgets/tabs/menu_tab.h"
#include "ui/widgets/tabs/ui_page_controller.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;

struct TabsTest : InputFixture {
    Texture texture{"tab", 4, 4};
    Sprite normal{"normal", &texture, {}}, hover{"hover", &texture, {}}, chosen{"chosen", &texture, {}};
    SceneObject& canvas = AddCanvas().Object();
};

TEST_F(TabsTest, OneTabAtMostIsChosen) {
    auto& group = canvas.Add<MenuTabGroup>();
    std::vector<MenuTab*> tabs;
    for (int i = 0; i < 3; ++i) {
        // Tab i reaches from x = 100 * i to 100 * i + 90, so a click at 150 meets tab 1 and one at
        // 250 meets tab 2.
        Image& image = AddImage(canvas, "Tab", {static_cast<float>(i) * 100, 0, 90, 50});
        image.SetSprite(normal);
        tabs.push_back(&image.Object().Add<MenuTab>([&](MenuTab& tab) {
            tab.normalSprite = normal;
            tab.hoverSprite = hover;
            tab.highlightSprite = chosen;
            tab.tabGroup = group;
        }));
    }
    std::vector<int> changes;
    int clicks = 0;
    group.onTabIndexChanged.listeners.Add(&group, [&](int index) { changes.push_back(index); });
    tabs[1]->onTabClicked.listeners.Add(&group, [&] { ++clicks; });
    const auto sprite = [&](int i) { return tabs[static_cast<std::size_t>(i)]->Get<Image>().Sprite(); };

    Step();
    MoveTo({150, 20});
    EXPECT_EQ(sprite(1), &hover);
    ClickAt({150, 20});
    ClickAt({150, 20});
    EXPECT_EQ(clicks, 2);
    // The second click hit a tab that was chosen already: its own event ran again, the group's did
    // not.
    EXPECT_THAT(changes, ElementsAre(1));
    ClickAt({250, 20});
    EXPECT_EQ(sprite(1), &normal);
    EXPECT_EQ(sprite(2), &chosen);
    group.SelectTabByIndex(3);
    group.SelectTabByIndex(-1);
    EXPECT_EQ(group.CurrentSelected(), tabs[2]);

    world_.DestroyNow(tabs[2]->Object());
    EXPECT_EQ(group.CurrentSelected(), nullptr);
    EXPECT_EQ(group.tabs.size(), 2u);
    group.SelectTabByIndex(0);
    group.ClearAllHighlights();
    EXPECT_EQ(sprite(0), &normal);
    // Neither the destroyed tab nor the cleared highlights added an entry; the last 0 comes from
    // SelectTabByIndex.
    EXPECT_THAT(changes, ElementsAre(1, 2, 0));
}

struct PagesTest : TabsTest {
    PagesTest() {
        for (int i = 0; i < 3; ++i) sheets.push_back(&AddRect(canvas, "Page", {0, 100, 100, 100}));
        left = AddImage(canvas, "Left", {0, 0, 50, 50}).Object().Add<Button>();
        right = AddImage(canvas, "Right", {100, 0, 50, 50}).Object().Add<Button>();
        dots = AddRect(canvas, "Dots", {50, 0, 50, 50});
        // A leftover that GenerateIndicators has to clear away. If it stayed, Shown would meet a
        // fourth child.
        AddRect(*dots, "Old", {0, 0, 5, 5});
        dot->Add<Image>().SetPointerTarget(false);
        pager = canvas.Add<UIPageController>([&](UIPageController& pages) {
            pages.leftButton = left;
            pages.rightButton = right;
            for (SceneObject* sheet : sheets) pages.pages.push_back(PageData({sheet}));
            pages.pageIndicatorParent = dots;
            pages.indicatorTemplate = dot.get();
            pages.currentPageSprite = chosen;
            pages.otherPageSprite = normal;
        });
    }
    // One sign for each page, # if it is active, then one for each dot, O if it has the chosen
    // sprite. "--#..O" means that only page 2 is shown and that its dot is lit.
    std::string Shown() const {
        std::string shown;
        for (const SceneObject* sheet : sheets) shown += sheet->IsActive() ? '#' : '-';
        for (int i = 0; i < dots->ChildCount(); ++i)
            shown += dots->Child(i).Get<Image>().Sprite() == &chosen ? 'O' : '.';
        return shown;
    }
    std::unique_ptr<SceneObject> dot = SceneObject::CreateTemplate("Dot");
    std::vector<SceneObject*> sheets;
    Ref<Button> left, right;
    Ref<SceneObject> dots;
    Ref<UIPageController> pager;
};

TEST_F(PagesTest, PagesTurnInACircleAndGrowWhileTimeStandsStill) {
    world_.Clock().SetTimeScale(0);
    Step();
    EXPECT_EQ(Shown(), "###O..");
    ClickAt({20, 20});
    EXPECT_EQ(Shown(), "--#..O");
    EXPECT_LT(sheets[2]->Transform().LocalScale().x, 0.9f);
    // Longer than the default zoomDuration of 0.2, and the tween is unscaled, so the stopped clock
    // doesn't hold it up.
    Run(0.25);
    EXPECT_FLOAT_EQ(sheets[2]->Transform().LocalScale().x, 1);
    ClickAt({120, 20});
    EXPECT_EQ(Shown(), "#--O..");
    EXPECT_THROW(pager->ShowPage(3), Error);
    EXPECT_EQ(Shown(), "#--O..");
    // Without pages Turn must return early, or it would take a remainder by zero.
    pager->pages.clear();
    pager->ShowNextPage();
}

TEST_F(PagesTest, ThePageChoosesTheDifficulty) {
    auto& board = world_.Create("Board").Add<GameBlackBoard>();
    auto& select = world_.Create("Select").Add<UIDifficultySelect>();
    select._pageController = pager;
    Step();
    pager->ShowPage(2);
    EXPECT_EQ(board.GetDifficulty(), 2);
    // Shown again where it was.
    pager->SetEnabled(false);
    sheets[2]->SetActive(false);
    pager->SetEnabled(true);
    EXPECT_TRUE(sheets[2]->IsActive());
    world_.DestroyNow(select.Object());
    pager->ShowPage(1);
    EXPECT_EQ(board.GetDifficulty(), 2);
}

}  // namespace
}  // namespace game

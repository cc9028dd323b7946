#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/binding_tip.h"
#include "field/grid/input/key_board_btn.h"
#include "field/grid/input/key_board_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

namespace game {
namespace {

class KeyPage : public PlayFixture {
protected:
    void SetUp() override {
        StartAtFirstShop(*this);
        Instantiate(*Load<SceneObject>("Prefabs/UI/Keys/KeyPage"), Find("Interface")).SetName("KeyPage");
        Step(2);
    }
    KeyBoardBtn& Slot(const std::string& path) { return Find("KeyPage/" + path).Get<KeyBoardBtn>(); }
    std::string Shown(const std::string& path) { return Slot(path).Object().TryGetBelow<Label>()->Text(); }
    void Listen(const std::string& path) {
        Run(0.4);
        Click(Slot(path));
        ASSERT_TRUE(Slot(path).IsListening());
    }
    BindingTip& Tip() { return *KeyBoardManager::Instance()->BindingTip; }
};

TEST_F(KeyPage, TakesTheNextKeyAndShowsWhichSlotLostIt) {
    Listen("Right/Primary");
    PressKey(key::kLeftControl);
    Run(0.6);
    EXPECT_EQ(Shown("Right/Primary"), "...");
    EXPECT_EQ(Tip().Get<CanvasGroup>().Alpha(), 1);
    SavePicture("key_page");

    PressKey('w');
    Run(0.4);
    EXPECT_EQ(Shown("Right/Primary"), "<b>W</b>");
    EXPECT_EQ(Shown("Up/Primary"), "");
    EXPECT_FALSE(Tip().IsShowing());

    Listen("Sell/Primary");
    PressKey(key::kSpace);
    Step(2);
    EXPECT_EQ(Shown("Sell/Primary"), "<b>Space</b>");
}

TEST_F(KeyPage, EscapeEmptiesTheSlotAndStillCountsAsListeningInItsFrame) {
    Listen("Up/Secondary");
    HoldKey(key::kEscape);
    EXPECT_TRUE(Slot("Up/Secondary").IsListening());
    ReleaseKey(key::kEscape);
    EXPECT_FALSE(Slot("Up/Secondary").IsListening());
    EXPECT_EQ(KeyBoardManager::Instance()->GetKeyCode(EKeyBoardType::Up, EKeySlot::Secondary), key::kNone);
}

TEST_F(KeyPage, AClickOrClosingThePageKeepsTheKey) {
    Listen("Up/Primary");
    Click(Slot("Down/Primary"));
    Step(2);
    EXPECT_FALSE(Slot("Down/Primary").IsListening());
    EXPECT_EQ(Shown("Up/Primary"), "<b>W</b>");

    Listen("Up/Primary");
    SceneObject& page = Find("KeyPage");
    page.SetActive(false);
    PressKey('k');
    page.SetActive(true);
    Run(0.4);
    EXPECT_EQ(Shown("Up/Primary"), "<b>W</b>");
    EXPECT_FALSE(Tip().IsShowing());
}

}  // namespace
}  // namespace game

#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"
#include "engine/window/key_layout.h"
#include "field/grid/input/binding_tip.h"
#include "field/grid/input/key_board_btn.h"
#include "field/grid/input/key_board_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "ui/front_end/settings/setting_panel.h"

#include <set>

namespace game {
namespace {

class KeyPage : public PlayFixture {
protected:
    void SetUp() override {
        StartAtFirstShop(*this);
        PressKey(key::kEscape);
        Run(0.6);
        Click(Find("KeysTab"));
        Run(0.4);
    }
    KeyBoardBtn& Slot(const std::string& path) { return Find("Pages/Keys/" + path).Get<KeyBoardBtn>(); }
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

TEST_F(KeyPage, EscapeEmptiesTheSlotAndLeavesTheWindowOpen) {
    Listen("Up/Secondary");
    HoldKey(key::kEscape);
    EXPECT_TRUE(Slot("Up/Secondary").IsListening());
    ReleaseKey(key::kEscape);
    EXPECT_FALSE(Slot("Up/Secondary").IsListening());
    EXPECT_EQ(KeyBoardManager::Instance()->GetKeyCode(EKeyBoardType::Up, EKeySlot::Secondary), key::kNone);
    Run(0.6);
    EXPECT_TRUE(Find<SettingPanel>().IsOpen());
}

// So no key can be taken from a slot that the player doesn't see.
TEST_F(KeyPage, ShowsEveryActionAndEveryBoundKeyAtOnceByAReadableName) {
    std::set<EKeyBoardType> actions;
    for (const KeyBind* row : Find("Pages/Keys").GetAllBelow<KeyBind>()) {
        SCOPED_TRACE(row->Name());
        actions.insert(row->keyBoardType);
        EXPECT_FALSE(row->text->Text().empty());
        for (const EKeySlot slot : {EKeySlot::Primary, EKeySlot::Secondary}) {
            const KeyBoardBtn& button =
                slot == EKeySlot::Primary ? *row->primaryKeyBtn : *row->secondaryKeyBtn;
            const auto* label = button.Object().IsActive() ? button.Object().TryGetBelow<Label>() : nullptr;
            const std::string shown = label ? label->Text() : "";
            EXPECT_EQ(shown.empty(),
                      KeyBoardManager::Instance()->GetKeyCode(row->keyBoardType, slot) == key::kNone);
            EXPECT_EQ(shown.find("Mouse"), std::string::npos);
            const Vector2 pixel = Aim(button).Pixel(World());
            EXPECT_TRUE(pixel.x > 0 && pixel.x < 1280 && pixel.y > 0 && pixel.y < 720);
        }
    }
    EXPECT_EQ(std::ssize(actions), kKeyBoardTypeCount);
}

TEST_F(KeyPage, ShowsWhatTheKeyboardPrintsAlsoWhenItsLayoutChanges) {
    EXPECT_EQ(Shown("Up/Primary"), "<b>W</b>");
    KeyLayout::Shared().Set({{'w', 'z'}, {'z', 'w'}, {'a', 'q'}, {'q', 'a'}});
    EXPECT_EQ(Shown("Up/Primary"), "<b>Z</b>");
    EXPECT_EQ(Shown("Left/Primary"), "<b>Q</b>");
    EXPECT_EQ(Shown("DragonSkill/Primary"), "<b>A</b>");
    Listen("Sell/Primary");
    PressKey('z');
    Run(0.4);
    EXPECT_EQ(Shown("Sell/Primary"), "<b>W</b>");
    SavePicture("key_page_french");
}

TEST_F(KeyPage, DraggingTakesNoKeyThatWouldDoNothing) {
    EXPECT_FALSE(Find("Pages/Keys/Drag").FindChild("Secondary")->IsActive());
}

TEST_F(KeyPage, AClickOrClosingThePageKeepsTheKey) {
    Listen("Up/Primary");
    Click(Slot("Down/Primary"));
    Step(2);
    EXPECT_FALSE(Slot("Down/Primary").IsListening());
    EXPECT_EQ(Shown("Up/Primary"), "<b>W</b>");

    Listen("Up/Primary");
    SceneObject& page = Find("Pages/Keys");
    page.SetActive(false);
    PressKey('k');
    page.SetActive(true);
    Run(0.4);
    EXPECT_EQ(Shown("Up/Primary"), "<b>W</b>");
    EXPECT_FALSE(Tip().IsShowing());
}

}  // namespace
}  // namespace game

// Players who hold the mouse in the left hand put their keys elsewhere: round the arrows, or on the keypad.

#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/grounds/teleport.h"
#include "camp/npcs/camp_npc_controller.h"
#include "economy/currency_manager.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "meta/unlocks/unlock_window.h"
#include "skills/hud/active_skill_btn.h"
#include "skills/hud/skill_item_ui.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "ui/handbook/hand_book_panel.h"

namespace game {
namespace {

class BoundKeys : public PlayFixture {
protected:
    static void Bind(EKeyBoardType action, std::int32_t code) {
        KeyBoardManager::Instance()->SetKeyBinding(action, EKeySlot::Primary, code, true);
    }
    // Binds the action to one keyboard key after another and measures the drawn name against the
    // image above the label. Escape and the codes from the first mouse button upwards are left
    // out.
    void ExpectNamesToFit(EKeyBoardType action, std::string_view label) {
        for (const std::int32_t code : KeyBoardData::AvailableKeyCodes) {
            if (code == key::kEscape || code >= key::kMouse0) continue;
            Bind(action, code);
            // The label needs a moment to take over the new name before its size means anything.
            Step(2);
            Label& name = Find(label).Get<Label>();
            const Image* cap = name.Object().TryGetAbove<Image>();
            // Keeps 4 units free in the width: on a cap 40 wide, a name must stay under 36.
            EXPECT_LT(name.DrawnSize().x, cap->Transform().TryRect()->Size().x - 4) << name.Text();
        }
    }
};

TEST_F(BoundKeys, HaveNamesThatFitTheirCaps) {
    StartInCamp(*this);
    // Standing at the teleport brings up the interact prompt, whose label is measured next.
    PutPrincessAt(*this, Find<Teleport>().Transform().Position().XY());
    ExpectNamesToFit(EKeyBoardType::Interact, "InteractPrompt/Key");

    Start();
    WaitForOpenShop(*this);
    ExpectNamesToFit(EKeyBoardType::DragonSkill, "Key/Text");
    // The skill is granted before the fight so that the skill button has something to show its key
    // for.
    GrantSkill(*this, "S_IceCube");
    StartFight(*this);
    ExpectNamesToFit(EKeyBoardType::ActiveSkill, "SkillButton/Key/Text");
}

// Whoever gives the key to something else can still click on the cap, and a mouse on it says so.
TEST_F(BoundKeys, AKeyGivenAwayLeavesAMouseOnTheCap) {
    StartInCamp(*this);
    PutPrincessAt(*this, Find<Teleport>().Transform().Position().XY());
    const auto& mouse = Find("InteractPrompt/Mouse").Get<Image>();
    EXPECT_FALSE(mouse.IsActiveAndEnabled());
    // Interact holds this key until now. Giving it to another action takes it away, and Interact
    // is left without one.
    Bind(EKeyBoardType::RotateItemClockwise, 'e');
    Step(2);
    EXPECT_TRUE(mouse.IsActiveAndEnabled());
    SavePicture("camp_key_given_away");
}

TEST_F(BoundKeys, AKeyGivenAwayLeavesNoEmptyCapUnderASkill) {
    Start();
    WaitForOpenShop(*this);
    GrantSkill(*this, "S_IceCube");
    StartFight(*this);
    // The third pass gives the keys back, which shows that a cap that went away also returns.
    for (const bool isBound : {true, false, true}) {
        // In the middle pass both keys go to the same action. It keeps the last one, but the two
        // skills have lost theirs, and that is what counts here.
        for (const auto& [action, code] :
             {std::pair{EKeyBoardType::DragonSkill, 'q'}, {EKeyBoardType::ActiveSkill, int{key::kSpace}}})
            Bind(isBound ? action : EKeyBoardType::RotateItemClockwise, code);
        Step(2);
        std::vector<const SceneObject*> caps{Find<ActiveSkillBtn>().keyText->Object().Parent()};
        for (const SkillItemUI* slot : World().FindAll<SkillItemUI>())
            if (slot->activeTip->IsActive()) caps.push_back(slot->activeTip.Get());
        // Without this count the loop below would also pass if no slot had an active tip.
        EXPECT_EQ(caps.size(), 2u);
        for (const SceneObject* cap : caps) EXPECT_EQ(cap->Get<Image>().IsEnabled(), isBound) << cap->Path();
    }
}

TEST_F(BoundKeys, DoNothingElseInTheCamp) {
    StartInFullCamp(*this, true, 1000);
    const HandBookPanel& handbook = Find<HandBookPanel>();
    const auto stands = WeaponStand::GetOrderedStands();
    // An altar that can be repaired right now is needed, since otherwise the money would stay the
    // same for the wrong reason.
    const auto altar = std::ranges::find_if(stands, &WeaponStand::CanRepair);
    ASSERT_NE(altar, stands.end());
    PutPrincessAt(*this, (*altar)->Transform().Position().XY() + Vector2{0, 0.6f});
    // Keys that may have a fixed meaning of their own elsewhere. While the handbook has them, one
    // press must open it and the next close it, and the unchanged 1000 shows that the altar under
    // her took neither press.
    for (const std::int32_t code : {key::kF1, key::kReturn, key::kKeypadEnter}) {
        Bind(EKeyBoardType::HandBook, code);
        PressKey(code);
        Run(0.5);
        EXPECT_TRUE(handbook.IsOpen()) << KeyName(code);
        PressKey(code);
        Run(0.5);
        EXPECT_FALSE(handbook.IsOpen()) << KeyName(code);
        // A lock left behind by the closed handbook would keep the player from acting.
        EXPECT_FALSE(GameplayInputGate::IsLocked()) << KeyName(code);
        EXPECT_EQ(CurrencyManager::Instance()->Currency(), 1000) << KeyName(code);
    }
    // Nobody else has it now, so it mends the altar.
    Bind(EKeyBoardType::HandBook, key::kTab);
    PressKey(key::kReturn);
    EXPECT_LT(CurrencyManager::Instance()->Currency(), 1000);
}

// Enter and Space confirm in every window, and many a player also speaks to people with one of them.
TEST_F(BoundKeys, OpenAShopAndBuyNothingWhenPressedTwice) {
    StartInFullCamp(*this, true, 1000);
    Bind(EKeyBoardType::Interact, key::kReturn);
    // The second press comes 0.15 seconds after the first, when the window has only just been
    // asked for. It must neither close the window nor count as a purchase, so afterwards the
    // window is there and the money is untouched.
    const auto pressTwiceAt = [this](const Component& thing, Vector2 side) {
        PutPrincessAt(*this, thing.Transform().Position().XY() + side);
        PressKey(key::kReturn);
        Run(0.15);
        PressKey(key::kReturn);
        Run(0.5);
        EXPECT_NE(World().FindFirst<UnlockWindow>(), nullptr) << thing.Object().Name();
        EXPECT_EQ(CurrencyManager::Instance()->Currency(), 1000) << thing.Object().Name();
        // Closes the window, so that the next place is tried from the open camp and its check
        // can't find this one.
        PressKey(key::kEscape);
        Run(0.5);
    };
    pressTwiceAt(Find<OpenItemUnlocker>(), {0, -0.3f});
    pressTwiceAt(Find<CampWeaponSkillBox>(), {0, -0.3f});
    for (const char* npcId : {"AssistantRobot", "Mage", "AltarRestorer"})
        pressTwiceAt(*Ref(CampNpcController::Find(npcId)), {-0.7f, 0});
}

}  // namespace
}  // namespace game

// What the screen shows doesn't depend on the way there: a pointer that has rested while something changed
// beneath it sees what one sees that comes anew, and one that was interrupted leaves nothing behind.

#include "camp/grounds/area_trigger.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_item.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "skills/loot/skill_chest.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "ui/hud/hover_info_bubble_panel.h"

namespace game {
namespace {

class RestingPointer : public PlayFixture {
protected:
    // A fixed spot near the corner where the pointer waits between steps, so that whatever hangs
    // on hovering has a chance to go before the next look.
    const Aim kAside = Aim::OnScreen({1, 1});

    // The pointer goes aside before the look, so what is returned holds leftovers of earlier steps
    // and not what hovering brings up.
    std::set<std::string> SeenFromAside() {
        MoveTo(kAside);
        Run(1);
        return ThingsOnScreen(*this);
    }
    // Escape closes the window whichever key opened it. The wait is for the gate's lock to go,
    // since presses made while it holds may not reach the board. A failed ASSERT ends only this
    // helper; the calling test runs on with the failure recorded.
    void CloseWindow() {
        PressKey(key::kEscape);
        ASSERT_TRUE(RunUntil([] { return !GameplayInputGate::IsLocked(); }));
    }
};

TEST_F(RestingPointer, SeesWhatOneThatComesAnewDoes) {
    StartOnOpenBoard(*this);
    CoinManager::Instance()->SetCoin(100);
    // The shop needs each of these for a deed below, except T_ShotGun, which is dragged by none of
    // them.
    StockShop(*this, {"P_Spring", "P_ExplosiveGunpowder", "T_Pistol", "T_AK47", "T_ShotGun"});
    ShopController& shop = *ShopController::Instance();
    // Looks through the slots anew at each call, because earlier deeds empty some of them. An id
    // that isn't found throws, so a deed can't pass by doing nothing.
    const auto offer = [&](std::string_view id) -> const ShopItem& {
        for (const Ref<ShopSlot>& slot : shop.Slots())
            if (slot->ShopItem() && slot->ShopItem()->ID() == id) return *slot->ShopItem();
        ThrowInvalidOperation("It isn't on offer.");
    };
    // The deeds share this cell: the spring is bought onto it, the gunpowder and the pistol are
    // dropped there in turn, and the last deed sells from it.
    const Vector2Int cell{4, 3};
    // The gun would also stand on the dragon.
    const Aim cellsEdge = Aim::InWorld(Board().GridPosToWorldPos(cell) + Vector2{0.45f, 0});
    // The order counts, for each deed starts from the board and shop that the one before left:
    // there must be something in the cell to combine with, and a lock before it can be undone. The
    // lambdas resolve their targets when they run and not when the table is built.
    const std::pair<const char*, std::function<void()>> deeds[] = {
        {"buying", [&] { Drag(offer("P_Spring"), AimAtCell(cell)); }},
        {"a refusal", [&] { Drag(offer("T_AK47"), cellsEdge); }},
        {"combining", [&] { Drag(offer("P_ExplosiveGunpowder"), AimAtCell(cell)); }},
        {"pushing it away", [&] { Drag(offer("T_Pistol"), AimAtCell(cell)); }},
        {"storing", [&] { Drag(offer("T_AK47"), *StorageBoxController::Instance()->Slot()); }},
        {"locking", [&] { Click(*ShopSlotAt(4).costButton); }},
        {"a reroll", [&] { Click(*shop.RefreshBtn()); }},
        {"unlocking", [&] { Click(*ShopSlotAt(4).costButton); }},
        {"selling", [&] { Drag(AimAtCell(cell), *shop.SellSlot()); }},
    };
    for (const auto& [name, act] : deeds) {
        SCOPED_TRACE(name);
        act();
        // Gives the deed's own movement time to end, so that a difference found below comes from
        // the pointer and not from an animation cut off halfway.
        Run(2.5);
        // Drags and clicks end in different places, so the spot is read back from the gate after
        // each deed.
        const Aim place = Aim::OnScreen(GameplayInputGate::PointerScreenPosition().XY());
        const auto seen = ThingsOnScreen(*this);
        // Leaves and comes back to the very same point, which makes the second look that of a
        // fresh hover.
        MoveTo(kAside);
        Run(0.4);
        MoveTo(place);
        Run(1);
        // An empty description means that both looks found the same things.
        EXPECT_EQ(DescribeDifferences(seen, ThingsOnScreen(*this)), "");
    }
}

TEST_F(RestingPointer, SeesTheSameOnceAWindowOverItHasClosed) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {2, 3});
    PutUnit(*this, "P_Spring", {3, 3});
    const std::pair<const char*, Aim> places[] = {
        {"a gun", AimAtCell({2, 3})},
        {"a charm", AimAtCell({3, 3})},
        {"an offer", *ShopSlotAt(0).ShopItem()},
        {"the reroll", *ShopController::Instance()->RefreshBtn()},
    };
    // Four places with two keys give eight rounds on one board, so a round also meets whatever the
    // earlier ones left.
    for (const auto& [name, place] : places)
        for (const int key : {static_cast<int>(key::kEscape), static_cast<int>(key::kTab)}) {
            SCOPED_TRACE(Format("{0}, key {1}", name, key));
            MoveTo(kAside);
            Run(0.4);
            MoveTo(place);
            Run(1.5);
            const auto before = ThingsOnScreen(*this);
            PressKey(key);
            Run(0.6);
            // Without a lock no window has opened, and the comparison below would prove nothing.
            ASSERT_TRUE(GameplayInputGate::IsLocked());
            CloseWindow();
            // As long as the first hover lasted, so that hints which come with a delay get the
            // same time. The pointer hasn't moved since the first look.
            Run(1.5);
            EXPECT_EQ(DescribeDifferences(before, ThingsOnScreen(*this)), "");
        }
}

// Whatever is pressed and pulled when a window opens, and let go there.
TEST_F(RestingPointer, LeavesNothingBehindWhenAWindowOpensInItsDrag) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {2, 3});
    // The tray must hold something, because one of the places below is its first item.
    DropIntoTray(*this, "T_AK47");
    // Taken once, before the first drag. Each of the twelve rounds is compared with this same
    // look, so a leftover from any earlier round shows up too.
    const auto before = SeenFromAside();
    const std::pair<const char*, Aim> places[] = {
        {"a gun", AimAtCell({2, 3})},
        {"the dragon", DragonUnit()},
        {"an offer", *ShopSlotAt(0).ShopItem()},
        {"the tray", *StorageBoxController::Instance()->Items().front()},
        {"the sign", Find("FightSign/Fight")},
        {"the reroll", *ShopController::Instance()->RefreshBtn()},
    };
    for (const auto& [name, place] : places)
        for (const int key : {static_cast<int>(key::kEscape), static_cast<int>(key::kTab)}) {
            SCOPED_TRACE(Format("{0}, key {1}", name, key));
            // The button stays down from here until the window is open; the key comes in the
            // middle of the drag.
            BeginDrag(place);
            Run(0.2);
            PressKey(key);
            Run(0.6);
            ASSERT_TRUE(GameplayInputGate::IsLocked());
            // Let go while the gate is still locked. The drag has to end although its release
            // falls to the window.
            ReleaseKey(key::kMouse0);
            CloseWindow();
            EXPECT_EQ(DescribeDifferences(before, SeenFromAside()), "");
        }
}

// It rests on a button that explains itself, while the princess speaks to somebody or walks into a chest.
TEST_F(RestingPointer, LeavesNoHintOverAWindowThatOpensByItself) {
    // Each pair holds the way to a scene and the way a window opens there without the pointer's
    // help.
    const std::pair<std::function<void()>, std::function<void()>> places[] = {
        {[this] { StartInFullCamp(*this, true, 0); }, [this] { TalkTo(*this, "BlackSmith"); }},
        {[this] {
             StartAtFirstShop(*this);
             StartEmptyFight(*this);
             SkipToLoot(*this);
         },
         [this] {
             PlayerController::MainPlayer()->TeleportTo(Find<SkillChest>().Transform().Position().XY());
             Run(1.5);
         }},
    };
    for (const auto& [arrive, openWindow] : places) {
        // The number of buttons is known only after the first arrival, so the count starts at 1 to
        // let the loop begin. With three triggers, round 0 sets it to 3 and rounds 1 and 2 follow.
        std::size_t count = 1;
        for (std::size_t index = 0; index < count; ++index) {
            arrive();
            const std::vector<HoverInfoBubbleTrigger*> buttons = World().FindAll<HoverInfoBubbleTrigger>();
            count = buttons.size();
            // If the scene has no such button, at() throws, so an empty list can't pass as
            // success.
            SCOPED_TRACE(buttons.at(index)->Object().Path());
            MoveTo(*buttons[index]);
            Run(1.5);
            const auto& hint = Find<HoverInfoBubblePanel>();
            // The hint must have been up before the window opens, or its absence afterwards would
            // mean nothing.
            EXPECT_TRUE(hint.body->IsActive());
            openWindow();
            MoveTo(kAside);
            Run(0.5);
            EXPECT_TRUE(IsCampInteractionBlocked());
            EXPECT_FALSE(hint.body->IsActive());
        }
    }
}

// One thumb walks her into the chest while the other has tapped something to read.
TEST_F(RestingPointer, LeavesNoPinnedTipOverTheCards) {
    // Functions and not finished aims: each round builds its board anew, and the things to tap can
    // be looked up only once that has been done.
    const std::function<Aim()> tapped[] = {
        [] {
            return Aim::OnScreen({3, 3});
        },
        [] {
            return AimAtCell({2, 3});
        },
        [this] { return Aim(Find("Flags/Window/Row/Flag1")); },
        [this] { return Aim(Find("Skills/Hud/Active/ActiveSlot(Clone)")); },
    };
    std::set<std::string> clear;
    for (const auto& place : tapped) {
        StartOnOpenBoard(*this);
        PutUnit(*this, "T_Pistol", {2, 3});
        StartEmptyFight(*this);
        SkipToLoot(*this);
        Tap(place());
        Run(0.5);
        PlayerController::MainPlayer()->TeleportTo(Find<SkillChest>().Transform().Position().XY());
        Run(1.5);
        // The first round taps the corner and supplies the look that the other three are measured
        // by; its own comparison is with itself.
        if (clear.empty()) clear = ThingsOnScreen(*this);
        EXPECT_EQ(DescribeDifferences(clear, ThingsOnScreen(*this)), "");
    }
}

}  // namespace
}  // namespace game

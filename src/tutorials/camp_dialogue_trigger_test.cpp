/*
 * Brings the princess into the camp and checks when its guides play, when they come again and what
 * is kept of them. Arrive goes from the title to the camp and waits out the guide that starts
 * there; WalkInto then enters an area, and the input gate tells whether a guide holds her. A
 * second Arrive in the same test is a new visit with the same profile.
 */
#include "tutorials/camp_dialogue_trigger.h"

#include "camp/grounds/area_trigger.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "engine/bodies/collider.h"
#include "engine/ui/text/label.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_run.h"
#include "tutorials/dialogue/dialogue_manager.h"
#include "tutorials/guide_system_toggle_resolver.h"

namespace game {
namespace {

using Guide = CampDialogueTrigger;

class CampGuide : public PlayFixture {
protected:
    // With the guided run behind her, and no more than the save holds. On her first visit she hears of the
    // altars before she has taken a step.
    void Arrive(FunctionRef<void()> prepare = [] {}) {
        // The finished tutorial and whatever prepare saves must be in place before the click,
        // since the camp starts from them.
        StartAtTitle(*this, {}, true);
        GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
        prepare();
        Click(Find("Entries/Start"));
        WaitForScene(*this, TransitionManager::Instance()->campIndex);
        home_ = Place();
        HearItOut();
    }
    static Vector2 Place() { return PlayerController::MainPlayer()->Transform().Position().XY(); }
    void WalkInto(std::string_view triggerId) {
        // Where she arrives she already stands before the altars.
        PutPrincessAt(*this, home_ + Vector2{1.5f, 0});
        // She was moved aside first, so this move is an entrance even if she already stood in the
        // area. An id that no area has leaves her at the offset.
        for (AreaTrigger* area : World().FindAll<AreaTrigger>())
            if (area->TriggerID() == triggerId)
                PutPrincessAt(*this, area->Get<Collider>().Bounds().center.XY());
    }
    void HearItOut() {
        // Passes at once when nothing holds her, so it doesn't prove that a guide has played.
        ASSERT_TRUE(RunUntil([] { return !GameplayInputGate::IsLocked(); }, 30));
    }

private:
    Vector2 home_;
};

TEST_F(CampGuide, EachPlaceIsShownOnceForAProfile) {
    const std::pair<const char*, const char*> areas[] = {
        {"weapon", "WeaponGuide"}, {"item", "ItemUnlock"}, {"teleport", "TeleportGuide"}};
    Arrive();
    EXPECT_FALSE(Guide::IsItemUnlockInteractionReady());
    // Arrive has already used up the weapon guide; without this reset its area would stay silent
    // in the loop.
    ASSERT_TRUE(Guide::ResetAllAreas());
    for (const auto& [key, triggerId] : areas) {
        SCOPED_TRACE(key);
        WalkInto(triggerId);
        ASSERT_TRUE(GameplayInputGate::IsLocked());
        const Vector2 before = Place();
        // If the gate let the key through, 1.8 seconds of it would shift her y by more than the
        // 0.05 allowed below.
        HoldKey('s');
        Run(1.8);
        ReleaseKey('s');
        EXPECT_NEAR(Place().y, before.y, 0.05f);
        EXPECT_TRUE(Find<DialogueManager>().IsDialoguePlaying());
        SavePicture(Format("camp_guide_{0}", key));
        HearItOut();
        EXPECT_TRUE(Guide::HasTriggeredArea(key));
    }
    EXPECT_TRUE(InRunEventPersistence::LoadPermanentState().CampWeaponGuideCompleted);

    Arrive();
    EXPECT_TRUE(Guide::IsItemUnlockInteractionReady());
    for (const auto& [key, triggerId] : areas) {
        WalkInto(triggerId);
        EXPECT_FALSE(GameplayInputGate::IsLocked()) << key;
    }
}

// The smith waits for this guide, and everybody else for him.
TEST_F(CampGuide, WhoGoesStraightToTheGateHasHeardOfTheAltars) {
    Arrive();
    EXPECT_TRUE(InRunEventPersistence::LoadPermanentState().CampWeaponGuideCompleted);
}

TEST_F(CampGuide, AFlagThatTheRescuesKnowNothingOfDoesntCount) {
    // Sets the flag in the main progress alone, so the permanent state can only become complete
    // through the guide that plays on arrival.
    Arrive([] {
        MainProgressData patch;
        patch.SetWeaponDialogueTriggered(true);
        SaveManager::Instance()->SaveMainProgressFrom(patch, {MainProgressField::WeaponDialogueTriggered});
    });
    EXPECT_TRUE(InRunEventPersistence::LoadPermanentState().CampWeaponGuideCompleted);
}

TEST_F(CampGuide, OneThatWasCutShortComesAgain) {
    Arrive();
    WalkInto("ItemUnlock");
    Run(2);
    // Two seconds in, the area counts as triggered although its guide still runs. The next Arrive
    // shows that this mark wasn't kept.
    ASSERT_TRUE(Guide::HasTriggeredArea("item"));

    Arrive();
    EXPECT_FALSE(Guide::HasTriggeredArea("item"));
    WalkInto("ItemUnlock");
    EXPECT_FALSE(Guide::IsItemUnlockInteractionReady());
    HearItOut();
    EXPECT_TRUE(Guide::IsItemUnlockInteractionReady());
}

TEST_F(CampGuide, AnInterruptedShipGuideIsHeardAgainInTheSameVisit) {
    Arrive();
    WalkInto("ItemUnlock");
    Run(2);
    // Cancelling must free her within 0.1 seconds and leave the area able to trigger again.
    Find<DialogueManager>().CancelAll();
    Run(0.1);
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    WalkInto("ItemUnlock");
    HearItOut();
    EXPECT_TRUE(Guide::IsItemUnlockInteractionReady());
}

TEST_F(CampGuide, AResetOneNeedsNoNewVisit) {
    StartInCamp(*this);
    std::string message;
    EXPECT_FALSE(Guide::TryResetArea("kitchen", message));
    ASSERT_TRUE(Find<Guide>().TryRestartTutorialForDebug("item", message)) << message;
    EXPECT_FALSE(Guide::IsItemUnlockInteractionReady());
    // Refused because the restarted guide is still running; a reset succeeds once it has been
    // heard out.
    EXPECT_FALSE(Guide::TryResetAllAreas(message));
    HearItOut();
    EXPECT_TRUE(Guide::IsItemUnlockInteractionReady());
    EXPECT_TRUE(Guide::ResetAllAreas());
    EXPECT_FALSE(Guide::HasTriggeredArea("teleport"));
}

}  // namespace
}  // namespace game

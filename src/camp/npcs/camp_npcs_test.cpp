#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/food/camp_food_pickup.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_panel.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "economy/currency_manager.h"
#include "engine/bodies/collider.h"
#include "engine/input/input.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/achievement_panel.h"
#include "meta/item_unlocker_panel.h"
#include "meta/unlocks/collection_unlock_panel.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "skills/hud/skill_item_ui.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_run.h"
#include "testing/play_texts.h"
#include "tutorials/dialogue/dialogue_panel.h"
#include "ui/handbook/hand_book_panel.h"

#include <set>

namespace game {
namespace {

class CampPeople : public PlayFixture {
protected:
    void Escape() {
        PressKey(key::kEscape);
        Run(0.6);
    }

    static std::int32_t SavedCrystals() {
        return SaveManager::Instance()->TryReadMainSaveSnapshot()->CurrencyBalance();
    }

    WeaponStand& BrokenAltar() {
        return **std::ranges::find_if(altars_ = WeaponStand::GetOrderedStands(), &WeaponStand::IsBroken);
    }

private:
    std::vector<WeaponStand*> altars_;
};

TEST_F(CampPeople, IntroduceThemselvesThenAskForTheirFacility) {
    StartInFullCamp(*this, false, 150);
    TalkTo(*this, "AssistantRobot");
    EXPECT_EQ(InRunEventPersistence::GetPendingAssistantRobotDialogueStage(), 0);
    TalkTo(*this, "Cook");
    EXPECT_TRUE(InRunEventPersistence::IsCampIntroductionCompleted("Cook"));
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    TalkTo(*this, "Cook");
    auto& window = Find<CampNpcFunctionUnlockPanel>();
    EXPECT_FALSE(window.confirmButton->CanBeUsed());
    MoveTo(*window.confirmButton);
    Run(0.5);
    // The words of one line fill the middle of the label.
    const auto status = window.statusLabel->Transform().TryRect()->WorldCorners();
    EXPECT_LT(Find("ConfirmHoverBubble").Transform().TryRect()->WorldCorners()[2].y,
              status[0].y + (status[2].y - status[0].y) / 4)
        << "The hint covers what the window says.";
    SavePicture("camp_function");
    Escape();
    EXPECT_FALSE(GameplayInputGate::IsLocked());

    TalkTo(*this, "BlackSmith");
    const CampNpcController& smith = TalkTo(*this, "BlackSmith");
    const SceneObject& anvil = *smith.Object().FindChild("Blacksmith_Tools2");
    EXPECT_FALSE(anvil.IsActive());
    // Who spoke to him from the right stands where it comes, and must not be left between the two.
    PutPrincessAt(*this, smith.Transform().Position().XY() + Vector2{0.7f, 0});
    Click(*window.confirmButton);
    ASSERT_TRUE(RunUntil([] { return !GameplayInputGate::IsLocked(); }, 20));
    EXPECT_TRUE(anvil.IsActive());
    HoldKey('d');
    Run(0.5);
    ReleaseKey('d');
    EXPECT_GT(PlayerController::MainPlayer()->Transform().Position().x, anvil.Transform().Position().x);
    EXPECT_FALSE(smith.ShouldShowExclamation());
    EXPECT_EQ(SavedCrystals(), 50);
}

// The forge costs a third of a first purse, and alone arms nobody.
TEST_F(CampPeople, SellNoForgeWithoutAWordOfTheTokens) {
    const auto question = [this] {
        TalkTo(*this, "BlackSmith");
        const auto& window = Find<CampNpcFunctionUnlockPanel>();
        EXPECT_TRUE(window.IsOpen());
        EXPECT_EQ(DescribeTextFaults(*this), "");
        return window.descriptionLabel->Text();
    };
    for (const std::string language : {"en", "zh-Hans"}) {
        StartInCamp(*this, {.language = language}, [] {
            InRunEventPermanentState progress = InRunEventPersistence::LoadPermanentState();
            progress.RescuedNpcs = {{"BlackSmith", 1, true, false}};
            InRunEventPersistence::SavePermanentState(progress, false, true);
        });
        const std::string note = InRunEventLocalization::Get("UI_CampFunctionUnlockNeedsTokens");
        EXPECT_NE(question().find(note), std::string::npos) << language;

        StartInFullCamp(*this, false, 0, {.language = language});
        TalkTo(*this, "BlackSmith");
        EXPECT_EQ(question().find(note), std::string::npos) << language;
    }
}

// Many a player presses Space or clicks on to hurry a speech. The button lies where he clicked to begin it.
TEST_F(CampPeople, AreNotPaidByWhoHurriesTheirSpeech) {
    StartInFullCamp(*this, false, 1000);
    const auto window = [this] { return World().FindFirst<CampNpcFunctionUnlockPanel>(); };
    for (const auto& [npcId, press] :
         {std::pair{"BlackSmith", key::kSpace}, {"Antiquarian", key::kReturn}, {"Cook", key::kMouse0}}) {
        SCOPED_TRACE(npcId);
        TalkTo(*this, npcId);
        const std::int32_t before = SavedCrystals();
        Address(*this, npcId);
        MoveTo(Aim::OnScreen({640, 262}));
        // He sees the window, and stops.
        for (int presses = 0, seen = 0; seen < 4 && presses < 60; ++presses) {
            PressKey(press);
            Run(0.2);
            if (!window() || !window()->IsOpen()) continue;
            ++seen;
            EXPECT_FALSE(window()->confirmButton->CanBeUsed());
        }
        Run(0.5);
        ASSERT_TRUE(window() && window()->IsOpen());
        EXPECT_TRUE(window()->confirmButton->CanBeUsed());
        EXPECT_EQ(SavedCrystals(), before);
        PressKey(press);
        ASSERT_TRUE(RunUntil([] { return !GameplayInputGate::IsLocked(); }, 20));
        EXPECT_LT(SavedCrystals(), before);
    }
}

// The cook says the same before every run.
TEST_F(CampPeople, CanBeHurriedByWhoKnowsWhatTheySay) {
    StartInFullCamp(*this, true, 0);
    for (const int press : {int{key::kSpace}, int{key::kReturn}, int{'e'}, int{key::kMouse0}}) {
        SCOPED_TRACE(press);
        Run(1);
        const CampNpcController& cook = Address(*this, "Cook");
        MoveTo(Aim::OnScreen({640, 262}));
        const DialoguePanel& speech = Find<DialoguePanel>();
        ASSERT_TRUE(RunUntil([&] { return speech.HasActiveDialogue(); }, 1));
        // Twice in a row still leaves the words there to be read.
        PressKey(press);
        PressKey(press);
        const auto isWhole = [&](const Label* label) {
            const std::string* words = speech.WholeTextOf(*label);
            return words && !words->empty() && label->Text() == *words;
        };
        EXPECT_TRUE(std::ranges::any_of(World().FindAll<Label>(), isWhole));
        Run(0.5);
        EXPECT_TRUE(cook.IsBusy());
        PressKey(press);
        EXPECT_TRUE(RunUntil([&] { return !cook.IsBusy(); }, 0.5));
    }
}

TEST_F(CampPeople, TheSmithKnowsWhetherHisRobotWasMetFirst) {
    std::set<std::string> greetings;
    for (const bool metRobot : {false, true}) {
        StartInFullCamp(*this, false, 0);
        if (metRobot) TalkTo(*this, "AssistantRobot");
        Address(*this, "BlackSmith");
        const DialoguePanel& panel = Find<DialoguePanel>();
        ASSERT_TRUE(RunUntil([&] { return panel.HasActiveDialogue(); }));
        Run(2.5);
        EXPECT_EQ(DescribeTextFaults(panel.Object()), "");
        for (const Label* line : panel.Object().GetAllBelow<Label>()) greetings.insert(line->Text());
    }
    EXPECT_EQ(greetings.size(), 2u);
}

TEST_F(CampPeople, NothingOpensOverAWindowThatWouldStillHearTheKeys) {
    StartInFullCamp(*this, false, 150);
    const auto& handbook = Find<HandBookPanel>();
    const auto expectHandbookWaits = [&] {
        PressKey(key::kTab);
        Run(0.5);
        EXPECT_FALSE(handbook.IsOpen());
        Escape();
    };
    TalkTo(*this, "BlackSmith");
    TalkTo(*this, "BlackSmith");
    ASSERT_TRUE(Find<CampNpcFunctionUnlockPanel>().IsOpen());
    expectHandbookWaits();
    OpenTeleporter(*this);
    expectHandbookWaits();

    Use(*this, Find<OpenItemUnlocker>());
    ASSERT_TRUE(Find<OpenItemUnlocker>().panel->IsOpen());
    PressKey(key::kF1);
    const auto* achievements = World().FindFirst<AchievementPanel>(true);
    EXPECT_FALSE(achievements && achievements->IsOpen());
}

TEST_F(CampPeople, OpenTheirWindowsAndTheCookThrowsOneDish) {
    StartInFullCamp(*this, true, 0);
    SavePicture("camp_people");
    for (const char* npcId : {"BlackSmith", "Antiquarian", "AltarRestorer", "BookSpirit", "Mage",
                              "Illusionist", "AssistantRobot"}) {
        EXPECT_FALSE(TalkTo(*this, npcId).ShouldShowExclamation()) << npcId;
        ASSERT_TRUE(IsCampInteractionBlocked()) << npcId;
        Escape();
        ASSERT_FALSE(IsCampInteractionBlocked()) << npcId;
    }
    EXPECT_NE(World().FindFirst<CampWeaponSkillBox>(), nullptr);
    TalkTo(*this, "Cook");
    EXPECT_TRUE(CampFoodRunState::HasEatenThisVisit() || World().FindFirst<CampFoodPickup>());
    TalkTo(*this, "Cook");
    EXPECT_LE(World().FindAll<CampFoodPickup>().size(), 1u);
}

TEST_F(CampPeople, ADishSaysWhatItDoesOnceItIsEaten) {
    StartInFullCamp(*this, true, 0);
    TalkTo(*this, "Cook");
    Run(CampFoodPickup::ThrowDuration);
    PutPrincessAt(*this, Find<CampFoodPickup>().Transform().Position().XY());
    ASSERT_TRUE(CampFoodRunState::HasEatenThisVisit());
    MoveTo(Find<SkillItemUI>());
    Run(0.5);
    SavePicture("camp_meal");
    EXPECT_TRUE(std::ranges::any_of(World().FindAll<Label>(), [](const Label* label) {
        return label->Text().find("Fights left: ") != std::string::npos;
    }));
}

TEST_F(CampPeople, ADishOutlastsALookAtTheTitle) {
    StartInFullCamp(*this, true, 0);
    const auto lookAtTheTitle = [this] {
        ChangeScene(*this, TransitionManager::Instance()->menuIndex);
        ChangeScene(*this, TransitionManager::Instance()->campIndex);
    };
    const auto takeDish = [this] {
        TalkTo(*this, "Cook");
        Run(CampFoodPickup::ThrowDuration);
        return World().FindFirst<CampFoodPickup>();
    };
    ASSERT_TRUE(takeDish());
    lookAtTheTitle();
    const CampFoodPickup* dish = takeDish();
    ASSERT_TRUE(dish);
    PutPrincessAt(*this, dish->Transform().Position().XY());
    ASSERT_TRUE(CampFoodRunState::HasEatenThisVisit());
    lookAtTheTitle();
    EXPECT_TRUE(World().FindFirst<SkillItemUI>());
    EXPECT_FALSE(takeDish());
}

// The key serves everything in whose reach she stands, whichever of them shows the prompt.
TEST_F(CampPeople, StandSoThatOneKeyPressNeverServesTwo) {
    StartInFullCamp(*this, true, 0);
    std::vector<const Collider*> reaches;
    for (const Collider* area : World().FindAll<Collider>())
        if (area->IsTrigger() && (area->TryGet<InteractionSpot>() || area->TryGet<WeaponStand>()))
            reaches.push_back(area);
    ASSERT_GT(reaches.size(), WeaponStand::GetOrderedStands().size() + InRunEventCatalog::All().size());
    const float width = 2 * Find<PlayerController>().Get<CircleCollider>().Radius();
    // Of the altars, only the nearest answers.
    for (const Collider* one : reaches)
        for (const Collider* other : reaches)
            if (one != other && !one->TryGet<WeaponStand>())
                EXPECT_GT(one->DistanceTo(*other), width)
                    << one->Object().Name() << ", " << other->Object().Name();
}

TEST_F(CampPeople, ARepairIsPaidOnlyWhenItIsFinished) {
    StartInFullCamp(*this, true, 1000);
    WeaponStand& altar = BrokenAltar();
    auto& repair = altar.Get<CampAltarRepairPresentation>();
    ASSERT_TRUE(repair.TryPlay(&altar));
    EXPECT_EQ(SavedCrystals(), 1000 - altar.RepairCost());
    Run(1.5);
    repair.SetEnabled(false);
    EXPECT_EQ(SavedCrystals(), 1000);
    EXPECT_TRUE(altar.IsBroken());

    repair.SetEnabled(true);
    PutPrincessAt(*this, altar.Transform().Position().XY() + Vector2{0, 0.7f});
    PressKey('e');
    Run(0.2);
    ASSERT_TRUE(RunUntil([] { return !GameplayInputGate::IsLocked(); }, 20));
    EXPECT_TRUE(altar.IsRepaired());
    EXPECT_EQ(SavedCrystals(), 1000 - altar.RepairCost());
}

TEST_F(CampPeople, TheBlacksmithForgesAndThePrincessIsPutBack) {
    StartInFullCamp(*this, true, 1000);
    const CampNpcController& smith = TalkTo(*this, "BlackSmith");
    const Vector2 place = Find<PlayerController>().Transform().Position().XY();
    Find<CollectionUnlockPanel>().Select("Bow");
    Find<CollectionUnlockPanel>().UnlockSelected();
    ASSERT_TRUE(Find<CampWeaponUnlockPresentation>().IsPlaying());
    const engine::Transform& hammer = smith.Get<CampBlacksmithForgePresentation>().hammer->Transform();
    const Vector3 rest = hammer.LocalPosition();
    ASSERT_TRUE(RunUntil([&] { return hammer.LocalPosition().y > rest.y + 0.2f; }, 20));
    Run(0.35);
    SavePicture("camp_forge");
    ASSERT_TRUE(RunUntil([] { return !IsCampInteractionBlocked(); }, 20));
    EXPECT_LT(Distance(Find<PlayerController>().Transform().Position().XY(), place), 0.05f);
}

}  // namespace
}  // namespace game

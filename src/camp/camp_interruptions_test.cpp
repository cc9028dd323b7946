// Whatever cuts a scene or a window short, the player gets back the controls, the camera, the time and the
// picture.

#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/grounds/camp_vc_controller.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_panel.h"
#include "economy/currency_manager.h"
#include "engine/animation/animator.h"
#include "engine/base/test_mode.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/achievement_panel.h"
#include "meta/item_unlocker_panel.h"
#include "meta/unlocks/collection_unlock_panel.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_run.h"

namespace game {
namespace {

constexpr std::int32_t kCrystals = 9000;

class CampInterruptions : public PlayFixture {
protected:
    // CutScenes only describes the scenes; nothing plays until begin is called. The tests call
    // begin again for every cut, so it must first undo whatever saved progress would keep the
    // scene from starting a second time. A scene without a check of its own gets one that does
    // nothing.
    struct CutScene {
        const char* name;
        // Starts it, and answers who plays it.
        std::function<Component&()> begin;
        // What must hold afterwards, besides the controls.
        std::function<void()> check = [] {};
    };

    void SetUp() override { StartInFullCamp(*this, true, kCrystals); }

    static Vector2 Princess() { return PlayerController::MainPlayer()->Transform().Position().XY(); }
    static MainProgressData Stored() { return *SaveManager::Instance()->TryReadMainSaveSnapshot(); }

    // Loads the permanent progress, lets the caller change it and writes it back, so that a scene
    // which plays once can begin again. A failed save leaves only this helper, since the assertion
    // returns from the function it stands in.
    static void Forget(FunctionRef<void(InRunEventPermanentState&)> change) {
        InRunEventPermanentState progress = InRunEventPersistence::LoadPermanentState();
        change(progress);
        ASSERT_TRUE(InRunEventPersistence::SavePermanentState(progress, true, true));
    }

    // Needs no princess, so it also serves in the menu. One step must move the game clock by one
    // whole frame, which would show stopped or slowed time even when the TimeManager reports no
    // pause.
    void ExpectNothingHeld() {
        EXPECT_FALSE(GameplayInputGate::IsLocked());
        EXPECT_FALSE(TimeManager::TryGetExisting() && TimeManager::TryGetExisting()->IsPaused());
        const double before = World().Clock().Time();
        Step();
        EXPECT_NEAR(World().Clock().Time() - before, kFrameSeconds, 1e-4);
        const Animator& fade = *Ref(TransitionManager::Instance()->Object().TryGetBelow<Animator>());
        EXPECT_FALSE(fade.CurrentState().IsName("FadeIn")) << "The screen stays black.";
    }

    // The camera must follow the princess, and a held key must move her: from x = 2 she has to get
    // below 1.95 within six frames. The teleport changes where she stands, so whatever compares
    // her place with an earlier one has to run before this.
    void ExpectThePlayerInCharge() {
        ExpectNothingHeld();
        const CampVCController& cameras = Find<CampVCController>();
        const auto* live = cameras.cameraBrain->Current();
        EXPECT_TRUE(live && live->follow == &PlayerController::MainPlayer()->Transform());
        PlayerController::MainPlayer()->TeleportTo({2, -1.5f});
        HoldKey('a');
        Step(6);
        ReleaseKey('a');
        EXPECT_LT(Princess().x, 1.95f) << "She doesn't walk.";
    }

    // The order matters at the end of the list: the repair comes last, and the test that leaves
    // the camp takes it with back() and relies on the crystals_ it noted.
    std::vector<CutScene> CutScenes() {
        return {
            {"introduction",
             [this]() -> Component& {
                 Forget([](auto& progress) {
                     progress.TryGetRescueRecord("Mage")->CampIntroductionCompleted = false;
                 });
                 return Address(*this, "Mage");
             }},
            {"robot",
             [this]() -> Component& {
                 Forget([](auto& progress) { progress.AssistantRobotDialogueStage = 1; });
                 return Address(*this, "AssistantRobot");
             }},
            {"cook", [this]() -> Component& { return Address(*this, "Cook"); }},
            {"facility",
             [this]() -> Component& {
                 Forget([](auto& progress) {
                     progress.TryGetRescueRecord("Antiquarian")->CampFunctionUnlocked = false;
                 });
                 // The talk only brings up the window, and its confirm button starts the scene.
                 // Waiting until the keeper is busy makes sure that the cut hits the scene and not
                 // the window before it.
                 CampNpcController& keeper = TalkTo(*this, "Antiquarian");
                 Click(*Find<CampNpcFunctionUnlockPanel>().confirmButton);
                 EXPECT_TRUE(RunUntil([&] { return keeper.IsBusy(); }));
                 return keeper;
             },
             [] {
                 // However early the scene was cut, the facility must be there in full: no
                 // exclamation mark is left and each of its pieces is active.
                 const CampNpcController& keeper = *Ref(CampNpcController::Find("Antiquarian"));
                 EXPECT_FALSE(keeper.ShouldShowExclamation());
                 for (const Ref<Transform>& piece : keeper.PrefabRoot()->functionFacilityRoots)
                     EXPECT_TRUE(piece->Object().IsActive());
             }},
            {"forge",
             [this]() -> Component& {
                 Run(0.3);
                 // Noted before the scene starts, so that the check can tell whether the princess
                 // is back where she stood.
                 place_ = Princess();
                 auto* window = CollectionUnlockPanel::FindOrCreate(
                     CollectionUnlockPanel::CollectionMode::CharacterWeapon);
                 EXPECT_TRUE(CampWeaponUnlockPresentation::TryPlay("Gun", window));
                 return Find<CampWeaponUnlockPresentation>();
             },
             [this] {
                 EXPECT_LT(Distance(Princess(), place_), 0.05f);
                 EXPECT_TRUE(WeaponStand::FindByWeaponId("Gun")->weaponTransform->Object().IsActive());
             }},
            {"repair",
             [this]() -> Component& {
                 // The repair is undone first and the balance read next, both before TryPlay. Read
                 // any later, crystals_ might already lack the price, and ExpectRepairOrCrystals
                 // would compare against the wrong sum.
                 CampAltarRepairState::ClearRepaired();
                 crystals_ = Stored().CurrencyBalance();
                 place_ = Restorer();
                 WeaponStand& altar = Find("OrbAltar").Get<WeaponStand>();
                 EXPECT_TRUE(altar.repairPresentation->TryPlay(&altar));
                 return *altar.repairPresentation;
             },
             [this] {
                 EXPECT_EQ(Restorer(), place_);
                 ExpectRepairOrCrystals();
             }},
        };
    }

    static Vector2 Restorer() {
        return CampNpcController::Find("AltarRestorer")
            ->PrefabRoot()
            ->CharacterRoot()
            .Transform()
            .Position()
            .XY();
    }

    // Payment and repair go together or not at all. A lower balance with "Orb" in the list passes,
    // and so does an untouched balance without it; paying for nothing fails, and so does a repair
    // for free.
    void ExpectRepairOrCrystals() const {
        const MainProgressData stored = Stored();
        EXPECT_EQ(stored.CurrencyBalance() < crystals_, ListHolds(stored.RepairedWeaponIds(), "Orb"));
    }

    Vector2 place_;
    std::int32_t crystals_ = 0;
};

TEST_F(CampInterruptions, ASceneThatIsSwitchedOffAtAnyMomentGivesAllBack) {
    const UnwatchedTime wait(*this);
    // The stretches grow, so that the short way meets the fades, the words and the end of each.
    const double growth = LongTests() ? 1.05 : 1.8;
    for (const CutScene& scene : CutScenes()) {
        bool isOver = false;
        // Each round plays the scene afresh and cuts it later than the last: after 0.1, 0.33 and
        // 0.744 seconds with a growth of 1.8, or after 0.1, 0.255 and about 0.418 with 1.05. The
        // loop ends with the first round in which the scene gives the controls back by itself.
        for (double seconds = 0.1; !isOver; seconds = seconds * growth + 0.15) {
            SCOPED_TRACE(Format("{0} after {1} s", scene.name, seconds));
            Component& player = scene.begin();
            Step(2);
            // Without a lock the scene never began, and all the checks below would pass without
            // having tested a cut.
            ASSERT_TRUE(GameplayInputGate::IsLocked());
            isOver = RunUntil([] { return !GameplayInputGate::IsLocked(); }, seconds);
            player.SetEnabled(false);
            Step(2);
            player.SetEnabled(true);
            // Runs before ExpectThePlayerInCharge, which teleports the princess away from the
            // place that the forge's check compares.
            scene.check();
            ExpectThePlayerInCharge();
            // The next round would start from whatever this one left behind, so the first failure
            // ends the test.
            ASSERT_FALSE(HasFailure());
        }
    }
}

TEST_F(CampInterruptions, LeavingTheCampInTheMiddleOfASceneHoldsNothing) {
    const Ref<TransitionManager> scenes = TransitionManager::Instance();
    for (const CutScene& scene : CutScenes()) {
        SCOPED_TRACE(scene.name);
        scene.begin();
        Run(0.3);
        ChangeScene(*this, scenes->menuIndex);
        // In the menu only the lock, the time and the fade are checked; the camera and the walking
        // wait for the return to the camp.
        ExpectNothingHeld();
        ChangeScene(*this, scenes->campIndex);
        ExpectThePlayerInCharge();
    }
    // The repair was the last scene played, so crystals_ still holds the balance from just before
    // it.
    ExpectRepairOrCrystals();

    // And so does closing the game.
    CutScenes().back().begin();
    Run(0.3);
    // The camp starts anew 0.3 seconds into the repair, and the stored balance must be exactly the
    // one noted before it began.
    StartInCamp(*this);
    EXPECT_EQ(Stored().CurrencyBalance(), crystals_);
}

TEST_F(CampInterruptions, AWindowGivesAllBackHoweverAndWheneverItIsClosed) {
    // Some people play a scene before their window opens. The window is taken to be there once the
    // camp is blocked and the person is no longer busy, for which 20 seconds are allowed.
    const auto talk = [this](const char* npcId) {
        return [this, npcId] {
            Address(*this, npcId);
            EXPECT_TRUE(RunUntil(
                [&] { return IsCampInteractionBlocked() && !CampNpcController::Find(npcId)->IsBusy(); }, 20));
        };
    };
    const std::pair<const char*, std::function<void()>> windows[] = {
        {"weapons", talk("BlackSmith")},
        {"tokens", talk("Antiquarian")},
        {"lands", talk("AltarRestorer")},
        {"achievements", talk("BookSpirit")},
        {"bonds", talk("Mage")},
        {"skins", talk("Illusionist")},
        {"upgrades", talk("AssistantRobot")},
        {"facility", talk("Cook")},
        {"items", [this] { Find<OpenItemUnlocker>().TryOpenPanel(); }},
        {"weapon skills", [this] { Find<OpenWeaponSkillUnlocker>().TryOpenPanel(); }}};
    // Looks through the modal windows first and then the item unlocker panels, which are a type of
    // their own. It returns a reference, so finding none has to throw.
    const auto openWindow = [this]() -> SceneObject& {
        for (const ModalWindow* window : World().FindAll<ModalWindow>())
            if (window->IsOpen()) return window->Object();
        for (const ItemUnlockerPanel* frame : World().FindAll<ItemUnlockerPanel>())
            if (frame->IsOpen()) return frame->Object();
        ThrowInvalidOperation("No window is open.");
    };
    // The frame in between lets the game run once with the window off, before it is switched on
    // again for the next round.
    const auto switchOff = [this](SceneObject& window) {
        window.SetActive(false);
        Step();
        window.SetActive(true);
    };
    const std::pair<const char*, std::function<void(SceneObject&)>> ways[] = {
        {"Escape while it opens", [this](SceneObject&) { PressKey(key::kEscape); }},
        {"a click beside it",
         [this](SceneObject&) {
             // This click comes 0.4 seconds later, while the Escape and the first switching off
             // act one step after the window was asked for.
             Run(0.4);
             Click(Aim::OnScreen({8, 200}));
         }},
        {"switched off while it opens", switchOff},
        {"switched off while it closes", [&](SceneObject& window) {
             PressKey(key::kEscape);
             switchOff(window);
         }}};

    // With this flag off, talking to the cook brings up the facility window. None of the four ways
    // presses its confirm button, so the one reset serves all of them.
    Forget([](auto& progress) { progress.TryGetRescueRecord("Cook")->CampFunctionUnlocked = false; });
    // Ten windows times four ways make 40 rounds, each of which has to leave the camp fit for the
    // next.
    for (const auto& [name, open] : windows)
        for (const auto& [way, close] : ways) {
            SCOPED_TRACE(Format("{0}, {1}", name, way));
            open();
            Step();
            close(openWindow());
            Run(0.5);
            ExpectThePlayerInCharge();
            ASSERT_FALSE(HasFailure());
        }
}

}  // namespace
}  // namespace game

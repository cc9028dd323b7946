/*
 * Plays the camp as a player would, with keys, clicks, touches and placed positions, and then
 * reads scene objects, shared managers and the save to see what came of it. A test begins with
 * StartInCamp, directly or through StartAsVeteran, and its optional callback prepares the save.
 * Starting again inside a test builds a new camp over what was saved, which is how lasting choices
 * are checked. Run lets seconds pass and Step lets frames pass. A check that follows an action
 * without either demands that the effect is immediate.
 */
#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/grounds/camp_vc_controller.h"
#include "camp/grounds/teleport.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/black_board/game_black_board.h"
#include "economy/currency_manager.h"
#include "engine/input/input.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/token_unlock_state.h"
#include "player/weapon_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/setup/camp_difficulty_selection_panel.h"
#include "run/setup/custom_difficulty_selection_panel.h"
#include "run/setup/teleport_panel.h"
#include "save/save_manager.h"
#include "testing/finger_fixture.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_run.h"
#include "testing/play_texts.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/tooltips/tooltip_manager.h"
#include "ui/widgets/prompt/interact_btn_manager.h"
#include "ui/widgets/prompt/juicy_button.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using Field = MainProgressField;
using ::testing::ElementsAre;

class Camp : public PlayFixture {
protected:
    static SaveManager& Saves() { return *Ref(SaveManager::TryGetExisting()); }

    // All lands, modes and difficulties are open.
    void StartAsVeteran(std::int32_t crystals, const PlayOptions& options = {}) {
        // The asserts stand in a lambda, so a failed one leaves only the lambda: the failure is
        // recorded, but the test goes on. The field list names the balance alone, although the
        // patch is a whole progress record.
        StartInCamp(*this, options, [crystals] {
            MainProgressData patch;
            patch.SetCurrencyBalance(crystals);
            ASSERT_TRUE(Saves().SaveMainProgressFrom(patch, {Field::CurrencyBalance}));
            ASSERT_TRUE(Saves().SetTeleportUnlocksForDebug(1, 1));
            ASSERT_TRUE(Saves().SetDifficultyUnlockForDebug(16, true));
        });
    }
    // Empty forge altars are skipped, so the result gives the order of the weapons but doesn't
    // show a gap between them.
    static std::vector<std::string> ForgedWeaponsFromTheLeft() {
        std::vector<std::string> shown;
        for (const WeaponStand* stand : WeaponStand::GetOrderedStands())
            if (stand->IsForgeSlot() && stand->IsOccupied()) shown.push_back(stand->weaponName);
        return shown;
    }
    // The unlock is added to the loaded ones and saved before the weapon is given an altar.
    // Callers must check or dereference the result, which is the altar that took the weapon.
    static WeaponStand* Forge(const std::string& weaponId) {
        auto unlocked = CharacterWeaponUnlockState::LoadUnlocked();
        unlocked.insert(weaponId);
        CharacterWeaponUnlockState::Save(unlocked);
        return WeaponStand::RegisterForgedWeapon(weaponId);
    }
    // Half a unit below the altar's origin is near enough for its card to open.
    void StandAt(const WeaponStand& altar) {
        PutPrincessAt(*this, altar.Transform().Position().XY() - Vector2{0, 0.5f});
    }
    // This asks the button and not the save, so it tells what the window offers at this moment.
    bool CanSetOut() { return Find("ConfirmButton").Get<Button>().IsInteractable(); }
};

// The weapon is taken at an altar in the camp and read from the weapon manager in the run, so the
// choice has to survive the change between them.
TEST_F(Camp, ThePrincessWalksToTheTeleporterAndArrivesWithTheSword) {
    StartInCamp(*this);
    Run(2);
    SavePicture("camp");
    const WeaponStand& sword = *Ref(WeaponStand::FindByWeaponId("SwordAndShield"));
    StandAt(sword);
    EXPECT_TRUE(Find<WeaponTokenPanel>().IsShown());
    SavePicture("camp_altar");
    PressKey('e');
    EXPECT_TRUE(sword.IsTaken());
    EXPECT_FALSE(WeaponStand::FindByWeaponId("Gun")->IsTaken());

    // Moving her away must close the card. The rest of the way is walked by key, so that the
    // teleporter notices her coming into range by itself.
    PutPrincessAt(*this, {0, 0.6f});
    EXPECT_FALSE(Find<WeaponTokenPanel>().IsShown());
    HoldKey('w');
    ASSERT_TRUE(RunUntil([&] { return Find<TeleportHint>().IsPlayerInRange(); }));
    ReleaseKey('w');
    Run(0.5);
    PressKey('e');
    Run(0.5);
    SavePicture("run_setup");
    Click(Find("ConfirmButton"));

    // Nothing of her is left beside the beam when she vanishes in it.
    const SceneObject& princess = PlayerController::MainPlayer()->Object();
    float reach = 0;
    const auto hasVanished = [&] {
        if (!princess.IsActive()) return true;
        // The reach starts anew at each look, so what remains at the end is the last one before
        // she became inactive. If her right edge lay 0.5, 0.3 and then 0.1 from her position, the
        // result is 0.1 and passes; the greatest of them all would be 0.5 and fail.
        reach = 0;
        for (const SpriteRenderer* part : princess.GetAllBelow<SpriteRenderer>())
            reach = std::max(reach, part->Bounds().Max().x - princess.Transform().Position().x);
        return false;
    };
    ASSERT_TRUE(RunUntil(hasVanished));
    EXPECT_LT(reach, 0.2f);

    WaitForState(*this, LevelState::Shop, 20);
    EXPECT_EQ(WeaponManager::Instance()->CurrentWeaponID(), "SwordAndShield");
}

// Two forged weapons use up the forge altars that are whole at the start, so a third place can
// come only from a repair.
TEST_F(Camp, ForgedWeaponsFillTheMendedAltarsInTheOrderOfForging) {
    StartInCamp(*this);
    ASSERT_TRUE(Forge("Laser"));
    ASSERT_TRUE(Forge("Bow"));
    EXPECT_THAT(ForgedWeaponsFromTheLeft(), ElementsAre("Laser", "Bow"));
    EXPECT_FALSE(WeaponStand::HasFreeForgeAltar());

    const WeaponStand& broken = Find("SledgeHammerAltar").Get<WeaponStand>();
    StandAt(broken);
    SavePicture("camp_broken_altar");
    const WeaponTokenPanel& card = Find<WeaponTokenPanel>();
    EXPECT_EQ(card.WImage->Sprite(), broken.brokenAltarSprite);
    EXPECT_TRUE(card.WImage->IsActiveAndEnabled());
    // The mended altar stands left of the other two, so the weapons are dealt out again from
    // there: Laser, forged first, moves to it, Bow follows, and one altar is free. No frame passes
    // before the checks, so the stand must change during the call.
    CampAltarRepairState::MarkRepaired(broken.AltarId());
    EXPECT_EQ(broken.weaponName, "Laser") << "It is the first in the row.";
    EXPECT_TRUE(WeaponStand::HasFreeForgeAltar());

    // A new camp has to reach the same arrangement from the saved repair and the saved weapons.
    StartInCamp(*this);
    EXPECT_EQ(Find("SledgeHammerAltar").Get<WeaponStand>().weaponName, "Laser");
}

TEST_F(Camp, AnAltarNamesTheTokenThatItsWeaponWaitsFor) {
    StartInCamp(*this);
    StandAt(*Forge("Bow"));
    EXPECT_THAT(Find("WeaponCard/Pivot/Content/TInfo").TryGetBelow<Label>()->Text(),
                ::testing::HasSubstr("Blood Token"));
    EXPECT_TRUE(TryFind("Bow/Lock"));
    // The token is added to those already unlocked. The lock must go with the save itself, because
    // no frame runs before the next check.
    auto tokens = TokenUnlockState::LoadUnlocked();
    tokens.insert("S_BloodToken");
    TokenUnlockState::Save(tokens, {});
    EXPECT_FALSE(TryFind("Bow/Lock"));
}

// It stands between two rows of them.
TEST_F(Camp, TheKeyOfAnAltarHidesNoOtherWeapon) {
    StartInCamp(*this);
    // The repair comes first, so that the two weapons stand on altars one above the other.
    CampAltarRepairState::MarkRepaired(std::array<std::string, 1>{"SledgeHammer"});
    const WeaponStand &below = *Ref(Forge("SledgeHammer")), &above = *Ref(Forge("Bow"));
    // Bow waits for this token, and without it the altar would still be locked when she stands
    // there.
    TokenUnlockState::Save({"S_BloodToken"}, {});
    // Comparing heights proves something only if both altars share a column; otherwise the key
    // could never cover the lower weapon.
    ASSERT_EQ(below.Transform().Position().x, above.Transform().Position().x);
    StandAt(above);
    const InteractBtnManager& prompt = Find<InteractBtnManager>();
    ASSERT_TRUE(prompt.IsVisible());
    SavePicture("camp_altar_key");
    // It sways, and its picture has an empty edge.
    constexpr float kEdge = 0.2f;
    // The lower edge of the key may dip into the weapon's picture by less than kEdge: with the top
    // of the weapon at 3.0, it must stay above 2.8.
    EXPECT_GT(prompt.interactBtn->Transform().TryRect()->WorldCorners()[0].y,
              below.weaponTransform->Object().Get<SpriteRenderer>().Bounds().Max().y - kEdge);
}

TEST_F(Camp, EveryAltarsCardHasRoomForItsWords) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartInCamp(*this, {.language = language});
        // These two fill the whole forge altars, so their cards are read with a forged weapon and
        // not as empty places. The stands belong to the current camp and are fetched again for
        // each language.
        for (const char* weapon : {"Laser", "Bow"}) Forge(weapon);
        for (const WeaponStand* altar : WeaponStand::GetOrderedStands()) {
            StandAt(*altar);
            EXPECT_EQ(DescribeTextFaults(*this), "") << altar->weaponName;
        }
    }
}

// Whoever looks for her at once does so in vain.
TEST_F(Camp, ABrokenAltarSaysThatItsRestorerComesOnlyAfterSomeRuns) {
    // The altar is looked up on each call, since the second start replaces the scene and a kept
    // reference would point into the old one.
    const auto words = [this] {
        StandAt(Find("SledgeHammerAltar").Get<WeaponStand>());
        return Find("WeaponCard/Pivot/Content/TInfo").TryGetBelow<Label>()->Text();
    };
    StartInCamp(*this);
    EXPECT_THAT(words(), ::testing::HasSubstr("a few more runs"));
    SavePicture("camp_broken_altar_at_first");
    StartInCamp(*this, {}, [] {
        // The state is loaded, changed in one number and saved, which keeps the rest of it. Five
        // starts are enough for the hint to go; the exact limit isn't tested here.
        InRunEventPermanentState progress = InRunEventPersistence::LoadPermanentState();
        progress.TotalBattleStarts = 5;
        InRunEventPersistence::SavePermanentState(progress, false, true);
    });
    EXPECT_THAT(words(), ::testing::Not(::testing::HasSubstr("a few more runs")));
}

TEST_F(Camp, WhatIsLockedCanBeLookedAtButNotEntered) {
    StartInCamp(*this);
    OpenTeleporter(*this);
    const std::string tick = "Forest/SelectionMark";
    EXPECT_TRUE(TryFind(tick));
    // A locked land can be turned to, but it gets no tick, and the land chosen before loses its
    // own. So nothing is ticked and the button is off.
    Click(Find("SceneCards/Snow"));
    EXPECT_FALSE(CanSetOut());
    EXPECT_FALSE(TryFind("Snow/SelectionMark"));
    EXPECT_FALSE(TryFind(tick));
    // The key must be refused just like the button. If it set out, the clicks that follow would
    // find no window.
    PressKey(key::kReturn);
    Click(Find("DifficultyNextButton"));
    Click(Find("ModeButton2"));
    SavePicture("run_setup_locked");
    EXPECT_EQ(Find("Reward").Get<Label>().Text(), "X1.0");

    // Closing has to release the input, and the locked land that was looked at must not be kept as
    // the choice for the next opening.
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    OpenTeleporter(*this);
    EXPECT_TRUE(CanSetOut());
}

TEST_F(Camp, AClickOnALandThatIsStillAppearingDoesNotCloseTheTeleporter) {
    StartInCamp(*this);
    OpenTeleporter(*this);
    // The place is taken while the window stands fully open and is kept as a point on the screen.
    // The later click comes 0.1 seconds into the opening, when the card itself may still be
    // elsewhere.
    const Aim card = Aim::OnScreen(Aim(Find("SceneCards/Forest")).Pixel(World()));
    PressKey(key::kEscape);
    Run(1);
    PressKey('e');
    Run(0.1);
    Click(card);
    Run(0.5);
    EXPECT_TRUE(Find<TeleportPanel>().IsOpen());
}

// No open tier gives no mark, one gives a mark that the first step removes, and with two it must
// outlast the first step and go with the second.
TEST_F(Camp, ADifficultyThatAVictoryOpenedIsMarkedUntilSomebodyTurnsToIt) {
    const auto isMarked = [this] { return TryFind("DifficultyNextButton/NewMark") != nullptr; };
    for (const int tiers : {0, 1, 2}) {
        StartInCamp(*this, {}, [tiers] { ASSERT_TRUE(Saves().SetDifficultyUnlockForDebug(tiers, true)); });
        OpenTeleporter(*this);
        EXPECT_EQ(isMarked(), tiers > 0) << tiers;
        SavePicture(Format("run_setup_new_difficulty_{0}", tiers));
        // The mark is checked before each step, so it may not vanish early. With no tier open the
        // button has to be off from the start, since the loop would otherwise expect a mark that
        // was just ruled out.
        while (Find("DifficultyNextButton").Get<Button>().IsInteractable()) {
            EXPECT_TRUE(isMarked());
            Click(Find("DifficultyNextButton"));
        }
        EXPECT_FALSE(isMarked());
    }
}

// The hint over the arrow, on which the pointer rests, stands close above it.
TEST_F(Camp, EveryDifficultyCanBeRead) {
    // The words may reach this far above the lower edge of the hint's box, where only its tail is.
    // With that edge at 40, they must end below 64.
    constexpr float kTailHeight = 24;
    for (const char* language : {"en", "zh-Hans"}) {
        StartInCamp(*this, {.language = language},
                    [] { ASSERT_TRUE(Saves().SetDifficultyUnlockForDebug(16, true)); });
        OpenTeleporter(*this);
        int tiers = 0;
        for (; Find("DifficultyNextButton").Get<Button>().IsInteractable(); ++tiers) {
            Click(Find("DifficultyNextButton"));
            Run(0.3);
            // A step without a rule text ends the walk and isn't counted, while a step that merely
            // lacks the hint still counts.
            if (!TryFind("DifficultyText")) break;
            EXPECT_EQ(DescribeTextFaults(*this), "");
            Label& rule = Find("DifficultyText").Get<Label>();
            const SceneObject* hint = TryFind("ConfirmHoverBubble");
            if (!hint) continue;
            // The hint's box is brought into the label's own space, because the two have different
            // parents and the drawn text is measured from the label's box.
            const Rect place = BoundsIn(rule.Rect(), *hint->Transform().TryRect());
            EXPECT_LT(rule.Rect().LocalRect().y + rule.Layout().DrawnBounds().YMax(), place.y + kTailHeight)
                << rule.Text();
        }
        // Without this count the test would pass when the arrow is off at once and nothing has
        // been read.
        EXPECT_GT(tiers, 10);
    }
}

TEST_F(Camp, LandAndCustomDifficultyAreRememberedAndReachTheRun) {
    StartAsVeteran(0, {.language = "zh-Hans"});
    OpenTeleporter(*this);
    Click(Find("SceneCards/Desert"));
    // The custom difficulty lies one step before the one the window opens on.
    Click(Find("DifficultyPrevButton"));
    Run(0.3);
    Click(Find("CustomDifficultyButton"));
    Run(0.4);
    // The switch turns the rule on and the next click raises it by one, which the run reports
    // below as the 2.
    Click(Find("Control/Switch"));
    Run(0.4);
    Click(Find("Levels/More"));
    Run(0.4);
    SavePicture("run_setup_custom");
    Click(Find("Panel/Confirm"));
    Run(0.4);
    SavePicture("run_setup_chinese");
    EXPECT_EQ(Find("Reward").Get<Label>().Text(), "X1.2");

    // The second start uses other options than the first, language included, and nothing is
    // clicked in the window. The return key alone has to set out with the remembered land and
    // rule.
    StartInCamp(*this);
    OpenTeleporter(*this);
    PressKey(key::kReturn);
    WaitForState(*this, LevelState::Shop, 20);
    EXPECT_EQ(GameplayMapThemeController::Instance()->CurrentMapId(), "Desert");
    EXPECT_THAT(
        GameBlackBoard::Instance()->GetDifficultySelectionState().SelectedModifiers,
        ElementsAre(DifficultyModifierSelection{"Enemy_Damage_Resist_Add", "Enemy_Damage_Resist_Add", 2}));
}

// Without a rule it is the normal one, and nobody who has turned to it wants that unasked.
TEST_F(Camp, WhoeverSetsOutWithoutACustomRuleIsAskedOnce) {
    const auto areRulesOpen = [this] { return Find<CustomDifficultySelectionPanel>().IsOpen(); };
    enum class Way { Key, Middle, LowerEdge };
    for (const Way way : {Way::Key, Way::Middle, Way::LowerEdge}) {
        SCOPED_TRACE(static_cast<int>(way));
        StartAsVeteran(0);
        // This makes the window open on the custom difficulty with no rule chosen. It must be
        // saved after the start and before the window reads it.
        TeleportPanel::SaveDifficultyPreference(1, 0);
        OpenTeleporter(*this);
        const Vector2 middle = Aim(Find("ConfirmButton")).Pixel(World());
        // The point is fixed on the screen, since the window with the rules later lies over the
        // button. The lower edge is tried 30 pixels below the middle.
        const Aim there = Aim::OnScreen(middle - Vector2{0, way == Way::LowerEdge ? 30.0f : 0});
        const auto press = [&] { way == Way::Key ? PressKey(key::kReturn) : Click(there); };
        // Whoever hurries on, in the same place, still sees them.
        for (int presses = 0; presses < 2; ++presses) {
            press();
            Run(0.5);
            EXPECT_TRUE(areRulesOpen());
        }
        PressKey(key::kEscape);
        Run(0.5);
        EXPECT_FALSE(areRulesOpen());
        EXPECT_TRUE(Find<TeleportPanel>().IsOpen());
        // Once the rules have been dismissed, the same press sets out and doesn't ask again. Both
        // windows must be closed at once, for no time passes before the check.
        press();
        EXPECT_FALSE(areRulesOpen() || Find<TeleportPanel>().IsOpen());
    }
}
ALSO_BY_FINGER(Camp, WhoeverSetsOutWithoutACustomRuleIsAskedOnce);

TEST_F(Camp, TheCustomDifficultyHasItsWordsAndLeavesTheArrowsFree) {
    StartAsVeteran(0);
    OpenTeleporter(*this);
    Click(Find("DifficultyPrevButton"));
    Run(0.5);
    // Both boxes are expressed in the space of one common object, otherwise parts with different
    // parents couldn't be compared.
    const auto boxOf = [this](const char* part) {
        return BoundsIn(Find("Difficulty").Transform().MakeRect(), Find(part).Transform().MakeRect());
    };
    EXPECT_FALSE(boxOf("DifficultyLock").Overlaps(boxOf("DifficultyNextButton")));
    Click(Find("CustomDifficultyButton"));
    Run(0.6);
    EXPECT_EQ(DescribeTextFaults(Find("CustomDifficulty")), "");
}

TEST_F(Camp, APaidModeShowsItsPriceWhetherItCanBePaidOrNot) {
    // The price is asked of the panel, so the test holds when it changes, as long as 500 crystals
    // can pay it.
    const std::string fee = ToText(TeleportPanel::GetModeEntryCost(EGameMode::Survivor));
    for (const std::int32_t crystals : {0, 500}) {
        StartAsVeteran(crystals);
        OpenTeleporter(*this);
        EXPECT_EQ(TryFind("ConfirmButton/Price"), nullptr);
        Click(Find("ModeButton3"));
        // With nothing in the purse the price still shows, but the button is off.
        EXPECT_EQ(CanSetOut(), crystals > 0);
        EXPECT_EQ(Find("Price/Number").Get<Label>().Text(), fee);
        Run(0.5);
        SavePicture(Format("run_setup_price_{0}", crystals));
        Click(Find("ModeButton2"));
        EXPECT_EQ(TryFind("ConfirmButton/Price"), nullptr);
    }
}

TEST_F(Camp, APaidEntryIsDeliveredOnceHoweverTheWindowCloses) {
    const std::int32_t fee = TeleportPanel::GetModeEntryCost(EGameMode::Survivor);
    // This pays for two entries and is one short of a third: with a fee of 100, 299 becomes 199
    // and then 99.
    StartAsVeteran(2 * fee + fee - 1);
    int runs = 0, cancels = 0;
    // The counters tell how often the window delivered a run or a refusal. They outlive each
    // opening, so the expected numbers add up over the test.
    const auto open = [&]() -> TeleportPanel& {
        TeleportPanel& window = *TeleportPanel::ShowPanel(
            nullptr, [&](const auto&) { ++runs; }, [&] { ++cancels; });
        Run(0.5);
        Click(Find("ModeButton3"));
        return window;
    };
    open().OnConfirmClicked();
    // The window can't finish its closing animation now, yet the paid run must still arrive.
    KillAllTweens();
    EXPECT_EQ(runs, 1);
    TeleportPanel& window = open();
    window.OnConfirmClicked();
    // The second confirmation must neither charge nor deliver again, and switching the object off
    // right after it must not count as a cancel.
    window.OnConfirmClicked();
    window.Object().SetActive(false);
    EXPECT_EQ(runs, 2);
    EXPECT_EQ(cancels, 0);
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), fee - 1);

    open();
    EXPECT_FALSE(CanSetOut());
    // Despite its name, this call adds one crystal, which lifts the balance from one short to the
    // exact fee. The open window has to notice within a frame.
    CurrencyManager::Instance()->GetCurrency(1);
    Step();
    EXPECT_TRUE(CanSetOut());
    window.CloseSilently();
}

TEST_F(Camp, APureRunTakesSixToTwelvePicksWhichAreRemembered) {
    const std::int32_t fee = TeleportPanel::GetModeEntryCost(EGameMode::Pure);
    const auto openPicks = [&] {
        Click(Find("ModeButton4"));
        PressKey(key::kReturn);
        Run(1);
    };
    // The range leaves out its end, so 0 to 5 clicks five units. The units are looked up for every
    // click.
    const auto pick = [&](std::size_t from, std::size_t to) {
        for (; from < to; ++from) Click(*Find<HandbookScript>().PlacedUnits()[from]);
    };
    const auto canConfirm = [&] { return Find("Layout/Confirm").Get<Button>().IsInteractable(); };
    StartAsVeteran(fee + 7);
    OpenTeleporter(*this);
    openPicks();
    pick(0, 5);
    EXPECT_FALSE(canConfirm());
    // Eight more make thirteen clicks. The last one has to be refused, so the count stays at
    // twelve.
    pick(5, 13);
    EXPECT_EQ(Find("SelectedItems/Count").Get<Label>().Text(), "Picked: 12/12");
    Run(1);
    SavePicture("run_setup_pure");
    // While the handbook is open over the window, the tips must be drawn above that window; after
    // it closes they go back to their usual canvas.
    const Canvas& tips = TooltipManager::Instance()->Get<Canvas>();
    const Canvas& window = TeleportPanel::Instance()->Get<Canvas>();
    EXPECT_TRUE(tips.IsOverlay() && tips.SortingOrder() > window.SortingOrder());
    // One pick is taken back, leaving the eleven that the run reports at the end. Escape then
    // closes only the handbook, and the reduced choice must be kept.
    Click(Find("Slot_3"));
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_TRUE(TeleportPanel::Instance()->IsOpen());
    EXPECT_FALSE(Find<HandBookPanel>().IsOpen());
    EXPECT_FALSE(tips.IsOverlay());

    // The game ends while the handbook is lent out.
    openPicks();
    StartInCamp(*this);
    OpenTeleporter(*this);
    openPicks();
    // The remembered eleven are within the limits, so nothing has to be picked again.
    EXPECT_TRUE(canConfirm());
    PressKey(key::kReturn);
    // However the second press is received, the fee may be taken only once: the purse began with
    // the fee and 7, and 7 must be left.
    PressKey(key::kReturn);
    // It is paid for, so the run begins even though the sheet never finishes fading.
    KillAllTweens();
    WaitForState(*this, LevelState::Shop, 20);
    EXPECT_EQ(GameBlackBoard::Instance()->GetPureModeSelectedItemIds().size(), 11u);
    EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), 7);
    Run(3);
    SavePicture("run_pure_shop");
}

TEST_F(Camp, ASecondClickOnSetOutLeavesThePicksOfAPureRunOpen) {
    StartAsVeteran(TeleportPanel::GetModeEntryCost(EGameMode::Pure));
    OpenTeleporter(*this);
    Click(Find("ModeButton4"));
    // The handbook comes to lie over the button, so both clicks go to a fixed point on the screen.
    const Aim setOut = Aim::OnScreen(Aim(Find("ConfirmButton")).Pixel(World()));
    // The pauses place the second click at different moments of the handbook's opening. Each round
    // ends with Escape, which must leave the teleporter open for the next.
    for (const double pause : {0.15, 0.3, 0.6, 1.0}) {
        Click(setOut);
        Run(pause);
        Click(setOut);
        Run(1);
        EXPECT_TRUE(Find<HandBookPanel>().IsOpen()) << pause << " s apart";
        PressKey(key::kEscape);
        Run(1);
    }
}

TEST_F(Camp, ThePlainWindowGivesBackOnlyTiersThatAreOpen) {
    StartInCamp(*this, {}, [] { ASSERT_TRUE(Saves().SetDifficultyUnlockForDebug(3, true)); });
    // Tier 7 lies above the three that are open, and the mode and the modifier don't belong in the
    // plain window, so none of this may come back.
    const DifficultySelectionState custom{DifficultyMode::Custom, 7, {{"Enemy_HP_Add", "Enemy_HP_Add", 1}}};
    DifficultySelectionState chosen;
    // Confirming on the summary brings tier 7 down to 3, the highest open one, while the row gives
    // its own tier 1.
    for (const auto& [row, tier] : {std::pair("ModeSummary", 3), {"Row_1", 1}}) {
        CampDifficultySelectionPanel::Instance().Show(DifficultyProfile::LoadRuntimeProfile(), &custom,
                                                      [&](auto state) { chosen = state; });
        Step();
        Click(Find(row));
        // The teleporter has a button of the same name, so this one is looked up below its own
        // panel.
        Click(*CampDifficultySelectionPanel::Instance().Object().FindBelow("ConfirmButton"));
        // The whole state is compared, so the mode and the modifiers must be back at their
        // defaults too.
        EXPECT_EQ(chosen, DifficultySelectionState{.SelectedLinearTierIndex = tier});
        EXPECT_FALSE(GameplayInputGate::IsLocked());
    }
}

TEST_F(Camp, TheGuidesShotHoldsTheCameraUntilItEnds) {
    StartInCamp(*this);
    CampVCController& cameras = Find<CampVCController>();
    ASSERT_TRUE(cameras.BeginTutorialFocus("teleport", &PlayerController::MainPlayer()->Transform()));
    // Standing here would normally bring the camera for weapon stands, which must wait while the
    // guide holds the shot.
    StandAt(*WeaponStand::FindByWeaponId("Gun"));
    EXPECT_EQ(cameras.cameraBrain->Current(), cameras.tutorialVC.Get());
    cameras.EndTutorialFocus();
    // She hasn't moved, so the camera has to catch up with where she stands once it is released.
    Step(2);
    EXPECT_EQ(cameras.cameraBrain->Current(), cameras.NearWeaponStandVC.Get());
}

TEST_F(Camp, AFingerOnThePromptUsesTheThingAndDoesNotWalkHer) {
    StartInCamp(*this);
    PutPrincessAt(*this, Find<Teleport>().Transform().Position().XY());
    const PlayerController& her = *Ref(PlayerController::MainPlayer());
    const Vector2 place = her.BodyPosition(), prompt = Aim(Find<JuicyButton>()).Pixel(World());
    // Beginning and end carry the same id and point, so they make one touch. It is held for 0.4
    // seconds, long enough for her to walk visibly if it also steered her.
    Input::Shared().Push(TouchInput{1, TouchInput::Kind::Begin, prompt});
    Run(0.4);
    EXPECT_LT(Distance(her.BodyPosition(), place), 0.01f);
    Input::Shared().Push(TouchInput{1, TouchInput::Kind::End, prompt});
    Run(0.5);
    EXPECT_TRUE(Find<TeleportPanel>().IsOpen());
}

}  // namespace
}  // namespace game

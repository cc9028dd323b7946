/*
 * Plays the game with simulated clicks, taps and keys and checks what the settings window does to
 * it: what Escape closes, what the texts say about leaving, and which choices take effect and
 * last. Escape both opens and closes the window, so the calls come in pairs, and one too many
 * turns all later ones round. A second start within a test stands for a new launch of the game,
 * which has only the stored preferences to go by. The last two tests call the preferences and the
 * choice of resolutions directly, without a window.
 */
#include "camp/in_run_event_manager.h"
#include "core/events/events_manager.h"
#include "core/language/localization_kit.h"
#include "engine/language/language.h"
#include "engine/storage/preferences.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/dropdown.h"
#include "engine/ui/widgets/slider.h"
#include "engine/ui/widgets/toggle.h"
#include "engine/window/screen.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_stats.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_btn.h"
#include "field/grid/input/key_board_manager.h"
#include "meta/achievement_panel.h"
#include "meta/skin_selection_panel.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "run/setup/teleport_panel.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_texts.h"
#include "ui/front_end/settings/audio_setting.h"
#include "ui/front_end/settings/credits.h"
#include "ui/front_end/settings/display_controls.h"
#include "ui/front_end/settings/language_dropdown.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/settlement/ranking_panel.h"

namespace game {
namespace {

class Settings : public PlayFixture {
protected:
    SettingPanel& Panel() { return Find<SettingPanel>(); }
    void Escape() {
        PressKey(key::kEscape);
        // Longer than the window's default animation of 0.35 seconds, so a check that follows sees
        // the window fully open or fully shut.
        Run(0.5);
    }
    void Press(std::string_view path) {
        Click(Find(path));
        Run(0.5);
    }
};

TEST_F(Settings, EscapeClosesOneThingAtATime) {
    StartAtFirstShop(*this);
    Find<RankingPanel>().ShowRanking(true);
    Escape();
    EXPECT_FALSE(Find<RankingPanel>().IsOpen());
    // The same key press that closed the ranking must not go on to open the settings.
    EXPECT_FALSE(Panel().IsOpen());

    Press("SettingsButton");
    EXPECT_TRUE(TimeManager::Instance()->IsPaused());
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    SavePicture("settings_general");
    const auto& languages = Find<InitializeDropdownWithLanguage>().Get<Dropdown>();
    Click(languages);
    Run(0.3);
    EXPECT_TRUE(languages.IsExpanded());
    Escape();
    // The list alone is gone after this Escape; the window behind it has to wait for another.
    EXPECT_FALSE(languages.IsExpanded());
    EXPECT_TRUE(Panel().IsOpen());
    Press("Content/Buttons/Quit");
    SavePicture("settings_question");
    Escape();
    EXPECT_FALSE(Panel().IsEnsurePanelOpen());

    Press("KeysTab");
    SavePicture("settings_keys");
    // After this click the button listens for a new key. The first Escape then belongs to it and
    // must leave the window open; only the second closes the window.
    Click(*Find("Pages/Keys/Up").TryGetBelow<KeyBoardBtn>());
    Step(2);
    Escape();
    EXPECT_TRUE(Panel().IsOpen());
    Escape();
    EXPECT_FALSE(Panel().IsOpen());
    // Time and input were both taken when the window opened, and both have to be given back.
    EXPECT_FALSE(TimeManager::Instance()->IsPaused());
    EXPECT_FALSE(GameplayInputGate::IsLocked());
}

TEST_F(Settings, AFingerMayTouchASmallButtonBesideItsPicture) {
    StartAtFirstShop(*this);
    // Of 1280 pixels, each of which is one and a half units wide.
    constexpr float kPixelsAside = 40 / 1.5f;
    for (const char* button : {"SettingsButton", "Settings/Content/Close"}) {
        // The first button opens the window and the second closes it, so what counts is that the
        // state has changed, not which state it is.
        const bool wasOpen = Panel().IsOpen();
        Tap(Aim::OnScreen(Aim(Find(button)).Pixel(World()) - Vector2{0, kPixelsAside}));
        Run(0.5);
        EXPECT_NE(Panel().IsOpen(), wasOpen) << button;
    }
}

TEST_F(Settings, KeysDontPressTheButtonThatLiesBeneathThem) {
    StartAtTitle(*this);
    Press("OpenSettings");
    // The button clicked last still lies under the window. If Return pressed it, the settings
    // would be toggled shut.
    PressKey(key::kReturn);
    EXPECT_TRUE(Panel().IsOpen());
}

TEST_F(Settings, TheyStayShutOnceTheRunIsOver) {
    StartAtFirstShop(*this);
    // The defeat begins the settlement, during which ToggleSettings refuses to open.
    LevelManager::Instance()->Defeat();
    Step(2);
    Escape();
    EXPECT_FALSE(Panel().IsOpen());
}

TEST_F(Settings, TheQuestionSaysWhatIsLostHere) {
    // Opens the settings, raises the question, reads it, and closes both again, so each call
    // leaves the game as it found it.
    const auto expectQuestion = [this](const char* key) {
        Escape();
        Press("Content/Buttons/Quit");
        EXPECT_EQ(Find("Question/Text").Get<Label>().Text(),
                  LocalizationKit::GetLocalizedText("UI_Setting", key));
        EXPECT_EQ(DescribeTextFaults(Panel().Object()), "");
        Escape();
        Escape();
    };
    StartInCamp(*this);
    expectQuestion("EnsureContentInCamp");
    StartAtFirstShop(*this);
    std::string message;
    // Schedules an event ahead of time, so that the run has an Event phase to reach at the end of
    // the test.
    ASSERT_TRUE(Find<InRunEventManager>().DebugForceSchedule("RescueBlackSmith", 2, message));
    expectQuestion("EnsureContent");
    StartFight(*this);
    // A fight keeps the checkpoint of the shop before it, hence the same text as in the shop.
    expectQuestion("EnsureContent");
    WinFight(*this);
    Run(3);
    expectQuestion("EnsureContentAtChest");
    PlayToState(*this, LevelState::OpenChunk);
    expectQuestion("EnsureContentAtTiles");
    PlayToState(*this, LevelState::Event);
    // Event has no ending of its own in KeyForReturn and falls to the general one.
    expectQuestion("EnsureContentAtThisMoment");
}

TEST_F(Settings, QuittingLeadsToATitleThatRuns) {
    StartAtFirstShop(*this);
    Escape();
    Press("Content/Buttons/Quit");
    Press("Question/Buttons/Confirm");
    WaitForScene(*this, TransitionManager::Instance()->menuIndex);
    Press("Panel/Agree");
    WaitForMenu(*this);
    Press("OpenSettings");
    // In the title scene both buttons switch themselves off as they are created.
    EXPECT_EQ(TryFind("Content/Buttons/Quit"), nullptr);
    EXPECT_EQ(TryFind("Content/Buttons/Restart"), nullptr);

    Press("CreditsTab");
    Run(2);
    SavePicture("settings_credits");
    // Nobody has scrolled: after two seconds the list must have moved upwards on its own.
    EXPECT_GT(Find<ProducerListScroller>().content->Transform().LocalPosition().y, 0);
}

TEST_F(Settings, ChoicesTakeEffectAndOutliveTheProcess) {
    StartAtFirstShop(*this, {.width = 1024, .height = 768});
    Escape();
    // A click lands on the middle of the slider, which sets it to about 0.5, the value expected
    // after the second start.
    Click(Find("BGMVolume/Slider"));
    Press("FrameRate/Dropdown");
    Press("Item 1: 30");
    EXPECT_EQ(World().Module<Screen>().Window().TargetFrameRate(), 30);
    Press("VSync/Switch");
    // With VSync on, no target rate is set, and -1 stands for that. Switching it off again brings
    // back the 30 chosen before, which is also the rate expected after the new start.
    EXPECT_EQ(World().Module<Screen>().Window().TargetFrameRate(), -1);
    Press("VSync/Switch");
    Press("LanguageChoice/Dropdown");
    Press("Item 1: 简体中文");
    EXPECT_EQ(Language::Shared().Selected()->code, "zh-Hans");
    // Simplified Chinese comes before Japanese in ELanguage, so it is chosen without the notice
    // about translations.
    EXPECT_FALSE(Panel().IsEnsurePanelOpen());
    Press("ScreenMode/Dropdown");
    // The language has changed by now, so the entry goes by its Chinese name.
    MoveTo(Find("Item 2: 窗口"));
    Step(2);
    SavePicture("settings_list");
    Press("Item 2: 窗口");

    // The second start gives no window size, and whatever it shows of the earlier choices has to
    // come from the stored preferences.
    StartAtFirstShop(*this);
    EXPECT_EQ(World().Module<Screen>().Window().TargetFrameRate(), 30);
    EXPECT_EQ(DisplayPreferences::GetScreenMode(), ScreenMode::Windowed);
    Escape();
    EXPECT_NEAR(Find("BGMVolume/Slider").Get<Slider>().Value(), 0.5f, 0.02f);
}

// It lies no farther from there than a hand that clicks twice may slip.
TEST_F(Settings, TheFirstEntryOfAListCanBeChosenAtOnceAndADoubleClickChoosesNone) {
    StartAtFirstShop(*this);
    Escape();
    const SceneObject& bar = Find("ScreenMode/Dropdown");
    const auto& choice = bar.Get<Dropdown>();
    // The test chooses entry 0 at the end, which would prove nothing if that were the value from
    // the start.
    ASSERT_EQ(choice.Value(), 1);
    // 20 pixels below the middle of the bar, close to where the first entry of the unfolded list
    // lies.
    const Vector2 lowerPart = Aim(bar).Pixel(World()) - Vector2{0, 20};
    // Two clicks 0.1 seconds apart, the second 3 pixels to the right and 2 lower, like a double
    // click by an unsteady hand. The first opens the list; the second must neither choose an entry
    // nor close it.
    for (const Vector2 place : {lowerPart, lowerPart + Vector2{3, -2}}) {
        Click(Aim::OnScreen(place));
        Run(0.1);
    }
    EXPECT_TRUE(choice.IsExpanded());
    Run(0.5);
    // A click beside the list folds it, so that the next part starts from a closed dropdown.
    Click(Aim::OnScreen({640, 60}));
    Run(0.5);
    Click(Aim::OnScreen(lowerPart));
    Run(0.1);
    // After a single click the entry can be chosen 0.1 seconds later, so the guard against double
    // clicks may not simply block the list for a while.
    Press("Item 0: Full screen");
    EXPECT_EQ(choice.Value(), 0);
}

TEST_F(Settings, AListThatAFingerOpensLightsNoRowUnderTheUnseenMouse) {
    StartAtFirstShop(*this);
    Escape();
    // Looked up at each use, because the list is built anew whenever it opens and an earlier row
    // no longer exists.
    const auto row = [this]() -> const SceneObject& { return Find("Item 1: 简体中文"); };
    const auto look = [&] {
        return dynamic_cast<Image&>(*row().Get<Toggle>().TargetGraphic()).ShownSprite();
    };
    Press("LanguageChoice/Dropdown");
    const auto plain = look();
    // Kept as a point on the screen rather than as the row itself, since it is used again after
    // the list has closed.
    const Aim place = Aim::OnScreen(Aim(row()).Pixel(World()));
    MoveTo(place);
    Step(2);
    // Shows first that a mouse does light the row; without this the last check could pass for the
    // wrong reason.
    EXPECT_NE(look(), plain);
    Click(Aim::OnScreen({640, 60}));
    Run(0.5);
    // The mouse rests where the row is about to appear, but a finger opens the list, so the row
    // must keep its plain picture.
    MoveTo(place);
    Tap(Find("LanguageChoice/Dropdown"));
    Run(0.5);
    EXPECT_EQ(look(), plain);
}

TEST_F(Settings, VolumesResolutionAndKeysWorkAtOnceAndAfterARestart) {
    // Run twice, right after the choices and again after a new start, so both have to lead to the
    // same sound, window and key.
    const auto expectChoices = [&] {
        const SoundBuses& buses = SoundSystem::Shared().Buses();
        EXPECT_NEAR(buses.MixOf("bus:/").volume, 0.5f, 0.02f);
        // The effects slider is clicked in its middle like the master slider, yet its bus is
        // expected at 0.25, while the music, whose slider isn't touched, stays at 0.5.
        EXPECT_NEAR(buses.MixOf("bus:/SFX").volume, 0.25f, 0.02f);
        EXPECT_NEAR(buses.MixOf("bus:/BGM").volume, 0.5f, 0.02f);
        EXPECT_EQ(World().Module<Screen>().Window().Mode(), WindowMode::Windowed);
        EXPECT_EQ(World().Module<Screen>().Size(), Vector2(1440, 900));
        const float before = PlayerController::MainPlayer()->Transform().Position().y;
        // The key chosen for moving up is held for 0.2 seconds, and the player must have risen by
        // more than 0.1 in that time.
        HoldKey('i');
        Run(0.2);
        ReleaseKey('i');
        EXPECT_GT(PlayerController::MainPlayer()->Transform().Position().y, before + 0.1f);
    };
    StartInCamp(*this);
    Escape();
    Click(Find("MasterVolume/Slider"));
    Click(Find("SFXVolume/Slider"));
    Press("ScreenMode/Dropdown");
    Press("Item 2: Windowed");
    // A window without a display offers no sizes to click on.
    Find<DisplaySetting>().SetResolution({1440, 900, 60});
    Step(3);
    Press("KeysTab");
    Click(*Find("Pages/Keys/Up").TryGetBelow<KeyBoardBtn>());
    // The button needs a moment to begin listening, or the key that follows would not be taken as
    // its new one.
    Step(2);
    PressKey('i');
    Step(2);
    // The player can't walk while the window pauses the game and locks the input, so it is closed
    // before the checks.
    Escape();
    Run(1);
    expectChoices();

    StartInCamp(*this);
    expectChoices();
}

TEST_F(Settings, InTheCampEscapeClosesEachWindowBeforeItOpensTheSettings) {
    StartInCamp(*this);
    // Each window has to close at a single Escape without the settings opening in its stead, and
    // it may leave neither the input lock nor the muffled sound behind.
    const auto expectClosedAlone = [&](const auto& window) {
        Run(0.6);
        ASSERT_TRUE(window.IsOpen());
        Escape();
        EXPECT_FALSE(window.IsOpen() || Panel().IsOpen());
        EXPECT_FALSE(GameplayInputGate::IsLocked());
        EXPECT_FALSE(Audio::AudioManager::Instance().IsSnapshotActive("snapshot:/UI_Open_Filter"));
    };
    Find<HandBookPanel>().Open();
    expectClosedAlone(Find<HandBookPanel>());
    Find<AchievementPanel>().Open();
    expectClosedAlone(Find<AchievementPanel>());
    Find<SkinSelectionPanel>().Open();
    expectClosedAlone(Find<SkinSelectionPanel>());
    OpenTeleporter(*this);
    expectClosedAlone(Find<TeleportPanel>());
    // Nothing is left to close, so now the same key opens the settings.
    Escape();
    EXPECT_TRUE(Panel().IsOpen());
}

TEST_F(Settings, UntilAResolutionIsChosenTheWindowsOwnIsNamed) {
    StartInCamp(*this, {.width = 1600, .height = 900});
    const auto expectInUse = [this](std::int32_t width, std::int32_t height) {
        const DisplayMode inUse = Find<DisplaySetting>().GetResolutionInUse();
        EXPECT_EQ(Vector2Int(inUse.width, inUse.height), Vector2Int(width, height));
    };
    // No resolution has been chosen yet, so the size with which the window was started is the
    // answer.
    expectInUse(1600, 900);
    Find<DisplaySetting>().SetResolution({1440, 900, 60});
    expectInUse(1440, 900);
}

// A display may offer one size only, or none that fits the window.
TEST_F(Settings, TheListNamesTheSizeOfTheWindowWhateverTheDisplayOffers) {
    StartInCamp(*this, {.width = 1600, .height = 900});
    Escape();
    Press("ScreenMode/Dropdown");
    Press("Item 2: Windowed");
    // The first size equals the one at the start; the second, 1000 by 700, is an unusual one that
    // the caption must still name, as "1000x700".
    for (const Vector2Int size : {Vector2Int{1600, 900}, {1000, 700}}) {
        // As if somebody had dragged its edge.
        World().Module<Screen>().Window().SetMode(WindowMode::Windowed, size, 0);
        Step(3);
        EXPECT_EQ(Find("Resolution/Dropdown/Caption").Get<Label>().Text(), Format("{0}x{1}", size.x, size.y));
    }
}

// After a fight there is no way back to the shop before it.
TEST_F(Settings, TheButtonThatGoesBackSaysWhereItLeads) {
    StartAtFirstShop(*this);
    // Opens the window to read the button and closes it again; the text is chosen each time the
    // button is enabled.
    const auto expectOffer = [this](const char* key) {
        Escape();
        EXPECT_EQ(Find("Content/Buttons/Restart/Text").Get<Label>().Text(),
                  LocalizationKit::GetLocalizedText("UI_Setting", key));
        Escape();
    };
    expectOffer("Restart");
    StartFight(*this);
    // Still the shop's text, since restarting during a fight leads back to the shop before it.
    expectOffer("Restart");
    WinFight(*this);
    Run(3);
    expectOffer("RestartAtChest");
    PlayToState(*this, LevelState::OpenChunk);
    expectOffer("RestartAtTiles");
    PlayToNextShop(*this);
    // A new shop makes a new checkpoint, and the text loses its ending again.
    expectOffer("Restart");
}

TEST_F(Settings, RestartingAFightLeadsBackToItsShopWithTimeAndSoundRunning) {
    StartAtTitle(*this);
    Click(Find("Entries/Start"));
    WaitForScene(*this, TransitionManager::Instance()->campIndex);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    // The run has begun but not reached its first shop, the one phase in which RestartButton can't
    // be used.
    ASSERT_EQ(LevelManager::CurrentState(), LevelState::Standby);
    Escape();
    EXPECT_FALSE(Find("Content/Buttons/Restart").Get<Button>().CanBeUsed()) << "Nothing is saved yet.";
    Escape();
    WaitForState(*this, LevelState::Shop);
    Run(3);
    StartFight(*this);
    // Becomes null once the old scene's manager is destroyed. Waiting for that makes sure that the
    // shop seen below is the restarted one.
    const Ref<LevelManager> left = LevelManager::Instance();
    Escape();
    Press("Content/Buttons/Restart");
    ASSERT_TRUE(RunUntil([&] { return !left && !TransitionManager::Instance()->IsTransition(); }));
    WaitForState(*this, LevelState::Shop);
    Run(3);
    // The restart is chosen inside the open window and nobody closes it by hand, so the pause and
    // the lock it took must have been given back on the way.
    EXPECT_FALSE(Panel().IsOpen() || TimeManager::Instance()->IsPaused() || GameplayInputGate::IsLocked());
    EXPECT_FALSE(Audio::AudioManager::Instance().IsSnapshotActive("snapshot:/UI_Open_Filter"));
}

// What has been bought and fought since the shop opened would be gone, and nothing asks first.
TEST_F(Settings, AClickThatMissesContinueDoesNotRestartTheRound) {
    StartAtTitle(*this);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    const Ref<LevelManager> run = LevelManager::Instance();
    // Once to the left of the Continue button and once to the right, each time 260 pixels from its
    // middle.
    for (const float side : {-1.0f, 1.0f}) {
        Escape();
        constexpr float kOneButtonFarther = 260;
        const Vector2 middle = Aim(Find("Content/Buttons/Continue")).Pixel(World());
        Click(Aim::OnScreen(middle + Vector2{side * kOneButtonFarther, 0}));
        Run(2);
        // The reference still points to the same run and no change of scene is under way, so the
        // click has restarted nothing.
        ASSERT_TRUE(run && !TransitionManager::Instance()->IsTransition());
        // The click may have hit Quit, which merely asks; that question takes an Escape of its own
        // before the window's.
        if (Panel().IsEnsurePanelOpen()) Escape();
        Escape();
    }
}

TEST_F(Settings, QuittingDuringAFadeLeavesTheRunItsListeners) {
    StartAtTitle(*this);
    TransitionManager& scenes = *TransitionManager::Instance();
    scenes.TransByIndex(scenes.gameplayIndex);
    // Waits for the moment when the new scene is there but the fade is still going on, in which a
    // request for another scene is turned down.
    ASSERT_TRUE(RunUntil([&] { return LevelManager::TryGetExisting() && scenes.sceneLoaded; }));
    ASSERT_TRUE(scenes.IsTransition());
    Panel().OpenEnsurePanel(EnsurePanelType::BackToMenu);
    // The button's handlers are run directly, without a click on the screen. As TransByIndex
    // refuses, EnsureQuitButton must not clear the events.
    Panel().ensurePanel->button1->Get<Button>().clicked.Run();
    Panel().CloseEnsurePanel();
    WaitForState(*this, LevelState::Shop);
    Run(3);
    StartEmptyFight(*this);
    PutEnemy(*this, "Common", NearestPlaceToStand(*this, {2, 0}, {1, 0}));
    // A kill shows up in the statistics only if the run's listeners are still in place.
    EXPECT_TRUE(RunUntil([&] {
        return std::ranges::any_of(Find<TowerStats>().GetAllTowerStat(),
                                   [](const auto& entry) { return entry.second.KillCount > 0; });
    }));
}

TEST_F(Settings, ADamagedVolumeIsNoLouderThanTheSlider) {
    // Far above the full volume of 1, to which it has to be limited when it is read.
    Preferences::Shared().SetFloat(AudioSetting::SFXVolumeKey, 85);
    StartInCamp(*this);
    EXPECT_EQ(SoundSystem::Shared().Buses().MixOf("bus:/SFX").volume, 1);
}

TEST_F(Settings, OldAndOddPreferencesAreRead) {
    Preferences& stored = Preferences::Shared();
    stored.SetInt("FullScreenMode", 3);
    stored.SetInt("FrameRate", 144);
    EXPECT_EQ(DisplayPreferences::GetScreenMode(), ScreenMode::Windowed);
    // A stored 144 is read as Fps60, and a stored 1 further down as Fps30.
    EXPECT_EQ(DisplayPreferences::GetFrameType(), FrameType::Fps60);
    stored.SetInt("FrameRate", 1);
    EXPECT_EQ(DisplayPreferences::GetFrameType(), FrameType::Fps30);
    DisplayPreferences::SetFullScreenMode(WindowMode::Maximized);
    // Maximized is not among the modes read back here: it returns as FullScreenWindow.
    EXPECT_EQ(DisplayPreferences::GetScreenMode(), ScreenMode::FullScreenWindow);
}

TEST(Resolutions, EachSizeIsOfferedOnceAtItsBestRate) {
    const DisplayMode supported[] = {{1280, 720, 60}, {1920, 1080, 60}, {1600, 1200, 60}, {1920, 1080, 144}};
    // The size 1920 by 1080 occurs twice and only its 144 Hz entry stays; the rest follow from the
    // widest to the narrowest.
    EXPECT_EQ(DisplaySetting::SelectResolutions(supported, std::nullopt),
              (std::vector{supported[3], supported[2], supported[0]}));
    // With 16:9, about 1.78, asked for, 1600 by 1200 drops out, its ratio being about 1.33.
    EXPECT_EQ(DisplaySetting::SelectResolutions(supported, 16.0f / 9),
              (std::vector{supported[3], supported[0]}));
}

}  // namespace
}  // namespace game

#include "engine/language/language.h"
#include "engine/storage/preferences.h"
#include "engine/ui/widgets/slider.h"
#include "engine/window/screen.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_btn.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "ui/front_end/settings/credits.h"
#include "ui/front_end/settings/display_controls.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/settlement/ranking_panel.h"

namespace game {
namespace {

class Settings : public PlayFixture {
protected:
    SettingPanel& Panel() { return Find<SettingPanel>(); }
    void Escape() {
        PressKey(key::kEscape);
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
    EXPECT_FALSE(Panel().IsOpen());

    Press("SettingsButton");
    EXPECT_TRUE(TimeManager::Instance()->IsPaused());
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    SavePicture("settings_general");
    Press("Content/Buttons/Quit");
    SavePicture("settings_question");
    Escape();
    EXPECT_FALSE(Panel().IsEnsurePanelOpen());

    Press("KeysTab");
    SavePicture("settings_keys");
    Click(*Find("Pages/Keys/Up").TryGetBelow<KeyBoardBtn>());
    Step(2);
    Escape();
    EXPECT_TRUE(Panel().IsOpen());
    Escape();
    EXPECT_FALSE(Panel().IsOpen());
    EXPECT_FALSE(TimeManager::Instance()->IsPaused());
    EXPECT_FALSE(GameplayInputGate::IsLocked());
}

TEST_F(Settings, TheyStayShutOnceTheRunIsOver) {
    StartAtFirstShop(*this);
    LevelManager::Instance()->Defeat();
    Step(2);
    Escape();
    EXPECT_FALSE(Panel().IsOpen());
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
    EXPECT_EQ(TryFind("Content/Buttons/Quit"), nullptr);
    EXPECT_EQ(TryFind("Content/Buttons/Restart"), nullptr);

    Press("CreditsTab");
    Run(2);
    SavePicture("settings_credits");
    EXPECT_GT(Find<ProducerListScroller>().content->Transform().LocalPosition().y, 0);
}

TEST_F(Settings, ChoicesTakeEffectAndOutliveTheProcess) {
    StartAtFirstShop(*this, {.width = 1024, .height = 768});
    Escape();
    Click(Find("BGMVolume/Slider"));
    Press("FrameRate/Dropdown");
    Press("Item 1: 30");
    EXPECT_EQ(World().Module<Screen>().Window().TargetFrameRate(), 30);
    Press("VSync/Switch");
    EXPECT_EQ(World().Module<Screen>().Window().TargetFrameRate(), -1);
    Press("VSync/Switch");
    Press("LanguageChoice/Dropdown");
    Press("Item 1: 简体中文");
    EXPECT_EQ(Language::Shared().Selected()->code, "zh-Hans");
    EXPECT_FALSE(Panel().IsEnsurePanelOpen());
    Press("ScreenMode/Dropdown");
    MoveTo(Find("Item 2: 窗口"));
    Step(2);
    SavePicture("settings_list");
    Press("Item 2: 窗口");

    StartAtFirstShop(*this);
    EXPECT_EQ(World().Module<Screen>().Window().TargetFrameRate(), 30);
    EXPECT_EQ(DisplayPreferences::GetScreenMode(), ScreenMode::Windowed);
    Escape();
    EXPECT_NEAR(Find("BGMVolume/Slider").Get<Slider>().Value(), 0.5f, 0.02f);
}

TEST_F(Settings, OldAndOddPreferencesAreRead) {
    Preferences& stored = Preferences::Shared();
    stored.SetInt("FullScreenMode", 3);
    stored.SetInt("FrameRate", 144);
    EXPECT_EQ(DisplayPreferences::GetScreenMode(), ScreenMode::Windowed);
    EXPECT_EQ(DisplayPreferences::GetFrameType(), FrameType::Fps60);
    DisplayPreferences::SetFullScreenMode(WindowMode::Maximized);
    EXPECT_EQ(DisplayPreferences::GetScreenMode(), ScreenMode::FullScreenWindow);
}

TEST(Resolutions, EachSizeIsOfferedOnceAtItsBestRate) {
    const DisplayMode supported[] = {{1280, 720, 60}, {1920, 1080, 60}, {1600, 1200, 60}, {1920, 1080, 144}};
    EXPECT_EQ(DisplaySetting::SelectResolutions(supported, std::nullopt),
              (std::vector{supported[3], supported[2], supported[0]}));
    EXPECT_EQ(DisplaySetting::SelectResolutions(supported, 16.0f / 9),
              (std::vector{supported[3], supported[0]}));
}

}  // namespace
}  // namespace game

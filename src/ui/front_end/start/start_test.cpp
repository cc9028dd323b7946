#include "engine/base/log.h"
#include "engine/platform/platform.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/storage/persistent_directory.h"
#include "engine/storage/preferences.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "testing/out_of_reach.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_windows.h"
#include "ui/front_end/start/healthy_gaming_splash.h"
#include "ui/front_end/start/main_menu_new_game_confirm_panel.h"
#include "ui/front_end/start/main_menu_panel.h"
#include "ui/front_end/start/platform_login.h"
#include "ui/front_end/start/privacy_agreement_panel.h"
#include "ui/front_end/title/logo_sequence_controller.h"
#include "ui/widgets/messages/message_pip_panel.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using ::testing::HasSubstr;

// A platform that answers only when the test does.
struct SlowAccounts final : AccountService {
    void Initialize(const AccountOptions&, const ComplianceOptions&) override { ++initializations; }
    Task<Account> LogIn(std::vector<std::string>) override {
        ++logins;
        login = {};
        return login.GetTask();
    }
    Task<std::optional<Account>> CurrentAccount() override {
        return TaskFromResult(std::optional<Account>());
    }
    void LogOut() override {}
    void SetComplianceCallback(ComplianceCallback callback) override { answer = std::move(callback); }
    void StartCompliance(const std::string&) override {}
    void ExitCompliance() override {}

    int initializations = 0, logins = 0;
    TaskSource<Account> login;
    ComplianceCallback answer;
};

class GameStart : public PlayFixture {
protected:
    static TransitionManager& Scenes() { return *TransitionManager::Instance(); }
    // The first of the column, and only that.
    void ExpectTheFirstButtonToStandOut() {
        const SceneObject* first = TryFind("Entries/Continue");
        if (!first) first = &Find("Entries/Start");
        for (const Button* button : Find("Entries").GetAllBelow<Button>()) {
            const bool isFirst = &button->Object() == first;
            EXPECT_EQ(button->Get<Image>().Sprite()->Name(), isFirst ? "HotButton" : "Button")
                << button->Name();
            EXPECT_EQ(button->Transform().TryRect()->Size().y, isFirst ? 112 : 88) << button->Name();
        }
    }
    bool IsMenuShown() { return Find<MainMenuPanel>().CurrentState() == MainMenuPanel::PanelState::Shown; }

    SlowAccounts& StartAtConsent() {
        Start({.scene = ""});
        auto accounts = std::make_unique<SlowAccounts>();
        SlowAccounts& slow = *accounts;
        World().Module<Platform>().SetAccounts(std::move(accounts));
        WaitForScene(*this, Scenes().menuIndex);
        return slow;
    }
};

TEST_F(GameStart, SplashConsentAndLogoLeadToARun) {
    Start({.scene = ""});
    Run(2);
    EXPECT_NE(World().FindFirst<HealthyGamingSplash>(), nullptr);
    SavePicture("start_splash");
    WaitForScene(*this, Scenes().menuIndex);
    Run(4);
    EXPECT_EQ(World().FindAll<PrivacyAgreementPanel>().size(), 1u);
    EXPECT_FALSE(Find<LogoSequenceController>().HasShownMenu());
    SavePicture("start_consent");

    Click(Find("Panel/Agree"));
    WaitForMenu(*this);
    EXPECT_EQ(TryFind("Entries/Continue"), nullptr);
    Click(Find("Entries/Start"));
    WaitForScene(*this, Scenes().gameplayIndex);

    // The answer is remembered.
    Start({.scene = ""});
    WaitForMenu(*this);
}

TEST_F(GameStart, ThePlatformHearsNothingOfAPlayerWhoDisagrees) {
    const SlowAccounts& accounts = StartAtConsent();
    EXPECT_THROW(PlatformLogin::InitSDK(), Error);
    Click(Find("Panel/Disagree"));
    EXPECT_TRUE(World().WantsToQuit());
    EXPECT_EQ(accounts.initializations, 0);
    EXPECT_TRUE(PrivacyAgreementPanel::RequiresConsent());
}

TEST_F(GameStart, TheMenuWaitsForTheLoginAndTheCheck) {
    SlowAccounts& accounts = StartAtConsent();
    Click(Find("Panel/Agree"));
    Run(5);
    EXPECT_FALSE(IsMenuShown());
    Click(Find("Menu/Login"));
    Find<PlatformLogin>().Login();
    EXPECT_EQ(accounts.logins, 1);
    accounts.login.TrySetCancelled();
    Step();

    Click(Find("Menu/Login"));
    accounts.login.TrySetResult({"player"});
    Run(1);
    EXPECT_FALSE(IsMenuShown());
    accounts.answer(500, "");
    Run(1.5);
    EXPECT_TRUE(IsMenuShown());

    // Another account is asked for; a late "let in" then counts for nothing.
    accounts.answer(1001, "");
    accounts.answer(500, "");
    Run(1.5);
    EXPECT_FALSE(IsMenuShown());
    EXPECT_NE(TryFind("Menu/Login"), nullptr);
    EXPECT_EQ(accounts.initializations, 1);
}

TEST_F(GameStart, PlayingTimeThatRunsOutDuringARunEndsTheGame) {
    SlowAccounts& accounts = StartAtConsent();
    Click(Find("Panel/Agree"));
    Run(1);
    Click(Find("Menu/Login"));
    accounts.login.TrySetResult({"player"});
    accounts.answer(500, "");
    ChangeScene(*this, Scenes().gameplayIndex);
    accounts.answer(1050, "");
    EXPECT_TRUE(World().WantsToQuit());
}

TEST_F(GameStart, ANewGameAsksBeforeItEndsTheSavedRun) {
    StartAtTitle(*this);
    // Nobody who has a camp should think that it begins anew.
    EXPECT_EQ(Find("Entries/Start").TryGetBelow<Label>()->Text(), "Play");
    ExpectTheFirstButtonToStandOut();
    SavePicture("start_with_camp");
    Click(Find("Entries/Start"));
    WaitForScene(*this, Scenes().campIndex);
    ChangeScene(*this, Scenes().gameplayIndex);
    WaitForState(*this, LevelState::Shop);
    Run(2);
    ChangeScene(*this, Scenes().menuIndex);
    WaitForMenu(*this);
    ASSERT_NE(TryFind("Entries/Continue"), nullptr);
    ExpectTheFirstButtonToStandOut();
    SavePicture("start_continue");

    Click(Find("Entries/Start"));
    Run(0.5);
    SavePicture("start_question");
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_EQ(TryFind("NewGameQuestion/EnsureContent"), nullptr);
    EXPECT_TRUE(SaveManager::Instance()->CheckCanContinue());

    Click(Find("Entries/Continue"));
    WaitForScene(*this, Scenes().gameplayIndex);
    WaitForState(*this, LevelState::Shop);
    ChangeScene(*this, Scenes().menuIndex);
    WaitForMenu(*this);

    Click(Find("Entries/Start"));
    Run(0.5);
    Click(Find("NewGameQuestion/EnsureContent/Buttons/Confirm"));
    Run(0.5);
    EXPECT_FALSE(SaveManager::Instance()->CheckCanContinue());
    WaitForScene(*this, Scenes().campIndex);
}

TEST_F(GameStart, EscapeClosesWhateverTheMenuOpens) {
    StartInCamp(*this);
    SetOut(*this, {});
    Run(1);
    ChangeScene(*this, Scenes().menuIndex);
    WaitForMenu(*this);
    std::vector<std::string> buttons;
    for (const Button* button : World().FindAll<Button>()) buttons.push_back(button->Object().Path());
    int windows = 0;
    for (const std::string& path : buttons) {
        const SceneObject* button = TryFind(path);
        if (!button) continue;
        Click(*button);
        Run(1);
        windows += TryCloseByEscape(*this);
        if (!Scenes().IsTransition()) continue;
        // This one leads out of the menu.
        ChangeScene(*this, Scenes().menuIndex);
        WaitForMenu(*this);
    }
    EXPECT_GE(windows, 2);
}

class BadSector : public GameStart {
protected:
    // A profile with some crystals and its backup, and a run in its first shop.
    void PlayAndQuit() {
        StartInCamp(*this, {}, [] {
            MainProgressData patch;
            patch.SetCurrencyBalance(7);
            SaveManager::Instance()->SaveMainProgressFrom(patch, {MainProgressField::CurrencyBalance});
        });
        SetOut(*this, {});
        Run(1);
        Quit();
    }
    std::string Notice() const {
        const SceneObject* notice = TryFind("SaveTroubleNotice/Message");
        return notice ? notice->Get<MessagePipPanel>().messageText->Text() : "";
    }
    std::string Question() const {
        const SceneObject* text = TryFind("LostProfileQuestion/EnsureContent/Text");
        return text ? text->Get<Label>().Text() : "";
    }
    void Confirm() {
        Click(Find("LostProfileQuestion/EnsureContent/Buttons/Confirm"));
        Run(0.5);
    }
    static std::int32_t Crystals() {
        return SaveManager::Instance()->TryReadMainSaveSnapshot()->CurrencyBalance();
    }
};

TEST_F(BadSector, UnderTheProfileLeavesAWayOn) {
    PlayAndQuit();
    const OutOfReach file("mainsave");
    LogCapture log;
    Start({.scene = ""});
    WaitForMenu(*this);
    EXPECT_THAT(Notice(), HasSubstr("Your progress is there"));
    EXPECT_EQ(TryFind("Entries/Continue"), nullptr);
    SavePicture("start_out_of_reach");

    Click(Find("Entries/Start"));
    Run(0.5);
    EXPECT_THAT(Question(), HasSubstr("backup"));
    SavePicture("start_out_of_reach_question");
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_EQ(Question(), "");
    EXPECT_FALSE(file.IsKeptAside());

    Click(Find("Entries/Start"));
    Run(0.5);
    Confirm();
    EXPECT_TRUE(file.IsKeptAside());
    EXPECT_EQ(Crystals(), 7);
    // The run belongs to the same profile.
    Click(Find("Entries/Continue"));
    WaitForScene(*this, Scenes().gameplayIndex);
}

TEST_F(BadSector, UnderTheRunIsToldAndContinueComesBack) {
    PlayAndQuit();
    LogCapture log;
    {
        const OutOfReach file("autosave");
        Start({.scene = ""});
        WaitForMenu(*this);
        EXPECT_THAT(Notice(), HasSubstr("Your last run is there"));
        EXPECT_EQ(TryFind("Entries/Continue"), nullptr);
        ExpectTheFirstButtonToStandOut();
    }
    ASSERT_TRUE(RunUntil([&] { return TryFind("Entries/Continue") != nullptr; }, 20));
    ExpectTheFirstButtonToStandOut();
    Run(1);
    Quit();

    const OutOfReach file("autosave");
    Start({.scene = ""});
    WaitForMenu(*this);
    Click(Find("Entries/Start"));
    Run(0.5);
    EXPECT_THAT(Question(), HasSubstr("without this run"));
    Confirm();
    WaitForScene(*this, Scenes().campIndex);
    EXPECT_TRUE(file.IsKeptAside());
}

TEST_F(BadSector, SettingsThatBeginAnewAreTold) {
    StartAtTitle(*this);
    Quit();
    {
        // Whoever opens them next reads the file anew.
        const TemporaryDataFolder other;
        Preferences::Shared();
    }
    WriteFile(PersistentDirectory() / "preferences.json", R"({"volume)");
    LogCapture log;
    Start({.scene = ""});
    ASSERT_TRUE(RunUntil([&] { return !Notice().empty(); }));
    EXPECT_THAT(Notice(), HasSubstr("Your settings were damaged"));
}

TEST(HealthFooter, ItKeepsToTheNarrowestOfViewportAndSafeArea) {
    const Rect parent{-960, -540, 1920, 1080};
    EXPECT_EQ(MainMenuHealthAdvice::CalculateFooterRect(parent, parent, {-860, -500, 1820, 1040}),
              (Rect{-836, -488, 1672, 36}));
    EXPECT_EQ(MainMenuHealthAdvice::CalculateFooterRect(parent, {-10, -540, 20, 1080}, parent).width, 1);
}

}  // namespace
}  // namespace game

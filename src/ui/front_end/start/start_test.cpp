#include "engine/platform/platform.h"
#include "engine/ui/text/label.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "ui/front_end/start/healthy_gaming_splash.h"
#include "ui/front_end/start/main_menu_new_game_confirm_panel.h"
#include "ui/front_end/start/main_menu_panel.h"
#include "ui/front_end/start/platform_login.h"
#include "ui/front_end/start/privacy_agreement_panel.h"
#include "ui/front_end/title/logo_sequence_controller.h"

namespace game {
namespace {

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
    SavePicture("start_with_camp");
    Click(Find("Entries/Start"));
    WaitForScene(*this, Scenes().campIndex);
    ChangeScene(*this, Scenes().gameplayIndex);
    WaitForState(*this, LevelState::Shop);
    Run(2);
    ChangeScene(*this, Scenes().menuIndex);
    WaitForMenu(*this);
    ASSERT_NE(TryFind("Entries/Continue"), nullptr);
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

TEST(HealthFooter, ItKeepsToTheNarrowestOfViewportAndSafeArea) {
    const Rect parent{-960, -540, 1920, 1080};
    EXPECT_EQ(MainMenuHealthAdvice::CalculateFooterRect(parent, parent, {-860, -500, 1820, 1040}),
              (Rect{-836, -488, 1672, 36}));
    EXPECT_EQ(MainMenuHealthAdvice::CalculateFooterRect(parent, {-10, -540, 20, 1080}, parent).width, 1);
}

}  // namespace
}  // namespace game

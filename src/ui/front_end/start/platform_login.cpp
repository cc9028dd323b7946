/*
 * Leads the player from the privacy agreement through login and the platform's check to the main
 * menu. Once consent is there, the SDK is set up and an account is taken from the process,
 * restored from the platform or, after a press on the button, logged in. Each of these ways goes
 * through StartCompliance, and its answer arrives in OnComplianceCallback, which opens the menu,
 * returns to the login button or quits. The account and the SDK flag belong to the process, while
 * the flags for a running login or check belong to the component.
 */
#include "ui/front_end/start/platform_login.h"

#include "engine/platform/platform.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "ui/front_end/start/main_menu_panel.h"
#include "ui/front_end/start/privacy_agreement_panel.h"
#include "ui/front_end/start/publisher_settings.h"

namespace game {

REGISTER_TYPE(PlatformLogin)
    .Field("platformLoginBtn", &PlatformLogin::platformLoginBtn)
    .Field("mainMenuEntryGroup", &PlatformLogin::mainMenuEntryGroup)
    .Operation("Login", &PlatformLogin::Login)
    .Operation("Logout", &PlatformLogin::Logout);

std::optional<Account> PlatformLogin::CurrentUser;

namespace {

// The codes of the platform's check.
constexpr std::int32_t kLetIn = 500, kCheckFailed = 1200;

bool DemandsExit(std::int32_t code) {
    return code == 1000 || code == 1030 || code == 1050 || code == 1100;
}

bool AsksForOtherAccount(std::int32_t code) {
    return code == 1001 || code == 9002;
}

bool sdkInitialized = false;

// Both outlive any scene, so they have to be cleared here for a reset process to set up the SDK
// and find its account again.
REGISTER_HOOK(ProcessStage::Reset, "PlatformLogin", [] {
    sdkInitialized = false;
    PlatformLogin::CurrentUser.reset();
});

AccountService& Accounts() {
    return World::Current().Module<Platform>().Accounts();
}

void Inform(const std::string& text) {
    GameLog::Log("[PlatformLogin] " + text);
}

void Warn(const std::string& text) {
    GameLog::LogWarning("[PlatformLogin] " + text);
}

}  // namespace

void PlatformLogin::InitSDK() {
    // Checked before the flag, so a call without consent fails even if the SDK is already set up.
    if (PrivacyAgreementPanel::RequiresConsent())
        throw Error(ErrorKind::InvalidOperation, "用户尚未同意隐私协议，不能初始化登录 SDK。");
    if (sdkInitialized) return;
    const PublisherSettings& settings = PublisherSettings::Get();
    Accounts().Initialize({.clientId = settings.clientId,
                           .clientToken = settings.clientToken,
                           .clientPublicKey = settings.clientPublicKey,
                           .isLogging = Platform::IsDevelopmentBuild()},
                          {.showsSwitchAccount = true, .usesAgeRange = false});
    // Set only after Initialize has returned. If that throws, the next login tries again.
    sdkInitialized = true;
    Inform("SDK 与合规模块初始化完成");
}

Routine PlatformLogin::WaitForConsent() {
    co_await PrivacyAgreementPanel::EnsureAccepted();
    InitializeLogin(this).Detach();
}

Task<> PlatformLogin::InitializeLogin(Ref<PlatformLogin> self) {
    try {
        InitSDK();
        // No wait has happened yet, so self is still the component that started this.
        if (CurrentUser)
            self->StartCompliance(*CurrentUser);
        else
            co_await Restore(self);
    } catch (const std::exception& failure) {
        // A refusal or failure in InitSDK lands here too, and the player still gets the login
        // button.
        Warn(std::string("初始化/恢复登录失败: ") + failure.what());
        if (self) self->ShowLogin();
    }
}

Task<> PlatformLogin::Restore(Ref<PlatformLogin> self) {
    try {
        const std::optional<Account> account = co_await Accounts().CurrentAccount();
        // The title may have been left during the wait; then the account isn't taken over either.
        if (!self) co_return;
        if (!account) co_return self->ShowLogin();
        // Must be set before the check starts, because OnComplianceCallback lets nobody in without
        // a current user.
        CurrentUser = account;
        Inform("已恢复账号，等待合规检查");
        self->StartCompliance(*account);
    } catch (const std::exception& failure) {
        Inform(std::string("无已有登录态: ") + failure.what());
        if (self) self->ShowLogin();
    }
}

Task<> PlatformLogin::LogIn(Ref<PlatformLogin> self) {
    // A second press does nothing while a login is under way or its check is still unanswered.
    if (PrivacyAgreementPanel::RequiresConsent() || PrivacyAgreementPanel::IsOpen() || self->isLoggingIn_ ||
        self->isCompliancePending_)
        co_return;
    // Set before the first wait, so the next press already meets the guard above.
    self->isLoggingIn_ = true;
    try {
        InitSDK();
        self->compliancePassed_ = false;
        self->HideAllEntryButtons();
        std::vector<std::string> scopes{"public_profile"};
        const Account account = co_await Accounts().LogIn(std::move(scopes));
        if (!self) co_return;
        // Caught just below, so an account without an id ends like any failed login: logged, with
        // the button back.
        if (account.unionId.empty()) throw Error(ErrorKind::InvalidOperation, "登录未返回有效账号");
        CurrentUser = account;
        Inform("登录成功，等待合规检查");
        self->StartCompliance(account);
    } catch (const std::exception& failure) {
        // Giving up is the player's choice and is only noted, not warned about.
        if (ToError(std::current_exception()).Kind() == ErrorKind::Cancelled)
            Inform("用户取消登录");
        else
            Warn(std::string("登录失败: ") + failure.what());
        if (self) self->ShowLogin();
    }
    // Reached after success and failure alike. After a success isCompliancePending_ goes on
    // blocking further logins until the check is answered.
    if (self) self->isLoggingIn_ = false;
}

void PlatformLogin::StartCompliance(const Account& account) {
    if (account.unionId.empty()) throw Error(ErrorKind::InvalidOperation, "无法为无效账号启动合规检查");
    // Set before the platform is asked, since a let-in counts only while a check is pending.
    isCompliancePending_ = true;
    compliancePassed_ = false;
    HideAllEntryButtons();
    // The check goes on after the title is left: a playing time that runs out during a run still ends the
    // game.
    Accounts().SetComplianceCallback([self = Ref<PlatformLogin>(this)](int code, const std::string& message) {
        if (self) return self->OnComplianceCallback(code, message);
        // Without the component there is no menu or button to change, so only the codes that end
        // the game still matter.
        if (!DemandsExit(code)) return;
        CurrentUser.reset();
        engine::World::Current().Quit();
    });
    // The reference may point into CurrentUser, which the callback can clear, so the id is handed
    // over as a string of its own.
    Accounts().StartCompliance(std::string(account.unionId));
    Inform("已启动合规检查");
}

void PlatformLogin::OnComplianceCallback(std::int32_t code, const std::string& message) {
    // Logout talks to the platform, and answers that arrive meanwhile must not change the login
    // screen it has just restored.
    if (endingSession_) return;
    Inform(Format("Compliance callback: code={0}, msg={1}", code, message));
    if (code == kLetIn) {
        // A repeated let-in, or one that comes after a logout, finds no pending check and opens
        // nothing.
        if (!isCompliancePending_ || !CurrentUser) return;
        isCompliancePending_ = false;
        compliancePassed_ = true;
        Inform("合规认证通过，允许显示主菜单入口");
        ShowMainMenuEntryGroup();
    } else if (DemandsExit(code)) {
        Inform("合规要求退出游戏");
        HandleComplianceExit();
    } else if (AsksForOtherAccount(code)) {
        Inform("用户请求切换账号");
        Logout();
    } else if (code == kCheckFailed) {
        // This also ends the pending check; otherwise LogIn would refuse the next press.
        ShowLogin();
    } else {
        Warn(Format("未处理的合规回调: code={0}", code));
    }
}

void PlatformLogin::HandleComplianceExit() {
    CurrentUser.reset();
    isCompliancePending_ = compliancePassed_ = false;
    HideAllEntryButtons();
    World().Quit();
}

void PlatformLogin::Logout() {
    // A logout that is asked for again from within this one returns at once.
    if (std::exchange(endingSession_, true)) return;
    CurrentUser.reset();
    // The screen goes back before the platform is called, so the player can log in again even if
    // one of those calls throws.
    ShowLogin();
    try {
        Accounts().ExitCompliance();
        Accounts().LogOut();
        Inform("已登出");
    } catch (const std::exception& failure) {
        Warn(std::string("登出失败: ") + failure.what());
    }
    endingSession_ = false;
}

void PlatformLogin::ShowLogin() {
    isCompliancePending_ = compliancePassed_ = false;
    if (platformLoginBtn) platformLoginBtn->SetActive(true);
    HideMainMenuEntryGroup();
}

void PlatformLogin::HideAllEntryButtons() {
    if (platformLoginBtn) platformLoginBtn->SetActive(false);
    HideMainMenuEntryGroup();
}

void PlatformLogin::HideMainMenuEntryGroup() {
    if (!mainMenuEntryGroup) return;
    // The panel sits above the group and isn't switched off with it. Left in Shown, it would
    // ignore the next PlayShowAnimation.
    if (auto* menu = mainMenuEntryGroup->TryGetAbove<MainMenuPanel>()) menu->HideImmediate();
    mainMenuEntryGroup->SetActive(false);
}

void PlatformLogin::ShowMainMenuEntryGroup() {
    if (!compliancePassed_ || !CurrentUser) return;
    if (platformLoginBtn) platformLoginBtn->SetActive(false);
    if (!mainMenuEntryGroup) return;
    // Comes before the animation, because PlayShowAnimation only hides the column while its button
    // group is inactive.
    mainMenuEntryGroup->SetActive(true);
    if (auto* menu = mainMenuEntryGroup->TryGetAbove<MainMenuPanel>()) menu->PlayShowAnimation();
}

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "engine/platform/accounts.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

namespace game {

// Keeps the menu's buttons hidden until the player is logged in and the platform's check of age and playing
// time has let them in. Nothing reaches the platform before the privacy agreement is accepted.
class PlatformLogin : public Component {
public:
    // Lasts for the process: on a later visit only the check runs again.
    static std::optional<Account> CurrentUser;

    Ref<SceneObject> platformLoginBtn, mainMenuEntryGroup;

    // Once in a process. Throws while consent is missing.
    static void InitSDK();
    void Login() { LogIn(this).Detach(); }
    void Logout();
    void HandleSwitchAccount() { Logout(); }
    Task<> TryRestoreLogin() { return Restore(this); }
    // Throws for an account without an id.
    void StartCompliance(const Account& account);
    void OnComplianceCallback(std::int32_t code, const std::string& message);
    // The platform wants the game to end.
    void HandleComplianceExit();

    void ShowLogin();
    void ShowMainMenuEntryGroup();
    void HideMainMenuEntryGroup();
    void HideAllEntryButtons();

    void OnCreate() override { HideAllEntryButtons(); }
    void OnStart() override { StartRoutine(WaitForConsent()); }

private:
    Routine WaitForConsent();
    // These may outlive the component.
    static Task<> InitializeLogin(Ref<PlatformLogin> self);
    static Task<> Restore(Ref<PlatformLogin> self);
    static Task<> LogIn(Ref<PlatformLogin> self);

    bool isLoggingIn_ = false, isCompliancePending_ = false, compliancePassed_ = false,
         endingSession_ = false;
};

}  // namespace game

/*
 * Connects the buttons of the settings window, and the one that opens it, to SettingPanel. Each
 * component adds a handler to the Button on its own object when it is created, and the handler
 * looks for the window at the moment of the click. Buttons that have no use in a scene switch
 * their object off, which they tell by comparing the scene's build index with those of the
 * TransitionManager.
 */
#include "ui/front_end/settings/setting_buttons.h"

#include "core/events/events_manager.h"
#include "engine/language/localized_text.h"
#include "engine/registry/register.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "ui/front_end/settings/setting_panel.h"

namespace game {

REGISTER_TYPE(SettingButton);
REGISTER_TYPE(ContinueButton);
REGISTER_TYPE(QuitButton);
REGISTER_TYPE(RestartButton);
REGISTER_TYPE(EnsureContinueButton);
REGISTER_TYPE(EnsureQuitButton);

namespace {

// By the button's own scene: while that is being loaded, the transition manager still names the one before.
bool IsIn(const Component& button, std::int32_t TransitionManager::*scene) {
    // Without a transition manager the answer is no for any scene, which leaves the quit button
    // visible and hides the restart button.
    const TransitionManager* scenes = TransitionManager::TryGetExisting();
    return scenes && button.Object().Scene()->BuildIndex() == scenes->*scene;
}

// A plain function pointer can't capture anything, so an action works only with the window it is
// handed. In a scene without that window a click does nothing.
void OnClick(Component& button, void (*act)(SettingPanel&)) {
    button.Get<Button>().clicked.listeners.Add(&button, [act] {
        if (SettingPanel* window = SettingPanel::Find()) act(*window);
    });
}

}  // namespace

void SettingButton::OnCreate() {
    OnClick(*this, [](SettingPanel& window) {
        // Asked again at the click, because OnUpdate greys the button out only when its turn comes
        // in a frame.
        if (!LevelManager::IsRunBeingSettled()) window.ToggleSettingsFromBaseInfo();
    });
}

void SettingButton::OnUpdate() {
    if (LevelManager::TryGetExisting()) Get<Button>().SetInteractable(!LevelManager::IsRunBeingSettled());
}

void SettingButton::OnPointerEnter(PointerEvent*) {
    if (Get<Button>().CanBeUsed())
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
}

void ContinueButton::OnCreate() {
    OnClick(*this, [](SettingPanel& window) { window.Close(); });
}

void QuitButton::OnCreate() {
    // Returning here also means that no click handler is added.
    if (IsIn(*this, &TransitionManager::menuIndex)) return Object().SetActive(false);
    OnClick(*this, [](SettingPanel& window) { window.OpenEnsurePanel(EnsurePanelType::BackToMenu); });
}

void RestartButton::OnCreate() {
    if (!IsIn(*this, &TransitionManager::gameplayIndex)) return Object().SetActive(false);
    OnClick(*this, [](SettingPanel&) {
        SaveManager* saves = SaveManager::TryGetExisting();
        if (saves && saves->CheckCanContinue())
            saves->ContinueGame();
        else
            GameLog::LogError("无法继续游戏");
    });
}

void RestartButton::OnEnable() {
    // Chosen anew at each enabling, as the checkpoint may have moved since: in the Loot phase the
    // key is "RestartAtChest", in a shop plain "Restart".
    if (auto* label = Object().TryGetBelow<LocalizedText>(true))
        label->SetKey(SettingPanel::KeyForReturn("Restart"));
}

// Before its first shop, a run has no checkpoint to go back to.
void RestartButton::OnUpdate() {
    Get<Button>().SetInteractable(LevelManager::CurrentState() != LevelState::Standby);
}

void EnsureContinueButton::OnCreate() {
    OnClick(*this, [](SettingPanel& window) { window.CloseEnsurePanel(); });
}

void EnsureQuitButton::OnCreate() {
    OnClick(*this, [](SettingPanel& window) {
        TransitionManager* scenes = TransitionManager::TryGetExisting();
        // The same panel also shows the notice about languages, and confirming that must never
        // leave the scene.
        if (!scenes || window.CurrentEnsurePanelType() != EnsurePanelType::BackToMenu) return;
        // A run that isn't left must keep its listeners.
        if (scenes->TransByIndex(scenes->menuIndex)) EventsManager::ClearAllEvents();
    });
}

void EnsureQuitButton::OnEnable() {
    // OpenEnsurePanel stores the type before it shows the panel, so the type read here is already
    // that of the question coming up.
    const SettingPanel* window = SettingPanel::Find();
    if (IsIn(*this, &TransitionManager::menuIndex) ||
        (window && window->CurrentEnsurePanelType() != EnsurePanelType::BackToMenu))
        Object().SetActive(false);
}

}  // namespace game

/*
 * Lets the player bind a key anew by clicking its button. KeyBind hands its action to its two
 * buttons through Init; a click then starts ListenKeyAsync, which waits on the shared
 * KeyBoardListener, and TakeKey passes the result to KeyBoardManager. The label isn't set from the
 * pressed key but read back from the manager, whose change event also refreshes a button that lost
 * its key to another. Clicks do nothing before Init, which makes the subscriptions.
 */
#include "field/grid/input/key_board_btn.h"

#include "core/logging/game_log.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "engine/time/waits.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/binding_tip.h"
#include "field/grid/input/key_board_listener.h"
#include "field/grid/input/key_board_manager.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(KeyBoardBtn).Field("replaceConflict", &KeyBoardBtn::replaceConflict);

REGISTER_TYPE(KeyBind)
    .Field("keyBoardType", &KeyBind::keyBoardType)
    .Field("text", &KeyBind::text)
    .Field("primaryKeyBtn", &KeyBind::primaryKeyBtn)
    .Field("secondaryKeyBtn", &KeyBind::secondaryKeyBtn);

namespace {

// The press that ends a wait must not count as a click on the button under it when it is released.
constexpr double ClickCooldownSeconds = 0.3;
// In unscaled time and shared by all key buttons, since the press that ends a wait may lie over a
// different one. A wait that ends at 10.0 sets 10.3, and clicks before that are dropped.
double globalClickCooldownUntilTime = 0;
REGISTER_HOOK(ProcessStage::Reset, "Key buttons", [] { globalClickCooldownUntilTime = 0; });

void Play(AudioKey sound) {
    Audio::AudioManager::Instance().PlayOneShotSFX(sound);
}

BindingTip* Tip() {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    return keys ? keys->BindingTip.Get() : nullptr;
}

}  // namespace

void KeyBind::OnStart() {
    if (primaryKeyBtn) primaryKeyBtn->Init(keyBoardType, EKeySlot::Primary);
    if (secondaryKeyBtn) secondaryKeyBtn->Init(keyBoardType, EKeySlot::Secondary);
}

void KeyBoardBtn::Init(EKeyBoardType action, EKeySlot slot) {
    keyBoardListener = Object().TryGetAbove<KeyBoardListener>();
    btn = TryGet<Button>();
    text = Object().TryGetBelow<Label>(true);
    keyBoardType = action;
    keySlot = slot;
    // Lets Init run again without doubling the handlers.
    subscriptions_.Clear();
    if (btn) subscriptions_ += btn->clicked.listeners.Subscribe(this, &KeyBoardBtn::OnButtonClick);
    subscriptions_ += KeyBoardManager::OnKeyBindingChanged.Subscribe(this, &KeyBoardBtn::OnKeyBindingChanged);
    RefreshDisplay();
}

void KeyBoardBtn::RefreshDisplay() {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (keys && text && btn && btn->InteractableSelf())
        text->SetText(KeyBoardData::GetKeyDisplayName(keys->GetKeyCode(keyBoardType, keySlot)));
}

// While listening the label shows dots, and a change from elsewhere must not overwrite them; the
// wait refreshes the label at its end.
void KeyBoardBtn::OnKeyBindingChanged(EKeyBoardType action, EKeySlot slot, std::int32_t) {
    if (action == keyBoardType && slot == keySlot && !isListening) RefreshDisplay();
}

void KeyBoardBtn::OnPointerEnter(PointerEvent*) {
    if (btn && btn->IsInteractable()) Play(AudioKey::_SFX_Interact_MouseHover);
}

void KeyBoardBtn::OnDisable() {
    if (isListening) CancelListening();
    RefreshDisplay();
}

void KeyBoardBtn::OnButtonClick() {
    if (Clock().UnscaledTime() < globalClickCooldownUntilTime || !keyBoardListener) return;
    if (isListening) {
        CancelListening();
        RefreshDisplay();
        return;
    }
    Play(AudioKey::_SFX_Interact_Setting_ClickChangeKey);
    ListenKeyAsync().Detach();
}

// This doesn't stop the coroutine in ListenKeyAsync: its wait returns kNone, and it runs on to its
// end without changing the binding.
void KeyBoardBtn::CancelListening() {
    if (keyBoardListener) keyBoardListener->CancelListenFirstAvailableKey();
    EndListening();
}

void KeyBoardBtn::EndListening() {
    isListening = false;
    StartCooldown();
}

void KeyBoardBtn::StartCooldown() const {
    globalClickCooldownUntilTime = Clock().UnscaledTime() + ClickCooldownSeconds;
}

Task<> KeyBoardBtn::ListenKeyAsync() {
    // The button can be destroyed while the coroutine waits, so self is tested after each wait
    // before a member is touched.
    const Ref<KeyBoardBtn> self = this;
    isListening = true;
    if (text) text->SetText("...");
    if (BindingTip* tip = Tip()) tip->Show();
    // Space and Enter would press a selected button again instead of being bound.
    Deselect();

    const std::int32_t code = co_await keyBoardListener->ListenFirstAvailableKeyAsync();
    // Another button may have taken over the listener, and with it the hint.
    const bool isTakenOver = self && keyBoardListener && keyBoardListener->IsListening();
    if (BindingTip* tip = Tip(); tip && !isTakenOver) tip->Hide();
    GameLog::LogInfo("ListenKeyAsync: " + KeyName(code));
    // A very short click is released before the next frame's wait is over.
    if (self) StartCooldown();

    // The new key is stored a frame after the press, so the same press can't already trigger the
    // action it is being bound to.
    co_await NextFrame();
    if (!self) co_return;
    EndListening();
    TakeKey(code);
    RefreshDisplay();
    Deselect();
}

void KeyBoardBtn::Deselect() {
    if (btn && btn->IsSelected()) World().Module<PointerEvents>().Select(nullptr);
}

// If 'q' is pressed for Interact while DragonSkill holds it, replaceConflict empties DragonSkill's
// slot and stores 'q' here; without it both stay as they are and the refusal is only logged. kNone
// comes from a cancelled wait.
void KeyBoardBtn::TakeKey(std::int32_t keyCode) {
    KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (keyCode == key::kNone || !keys) return;
    if (keyCode >= key::kMouse0 && keyCode <= key::kMouse2) {
        Play(AudioKey::_SFX_Interact_Setting_CancelChangeKey);
    } else if (keyCode == key::kEscape) {
        // No slot counts as the holder of kNone, so the last argument plays no part here.
        keys->SetKeyBinding(keyBoardType, keySlot, key::kNone, false);
        Play(AudioKey::_SFX_Interact_Setting_CancelChangeKey);
    } else if (keys->SetKeyBinding(keyBoardType, keySlot, keyCode, replaceConflict)) {
        Play(AudioKey::_SFX_Interact_Setting_FinishChangeKey);
    } else {
        GameLog::LogInfo("SetKeyBinding failed: " + KeyName(keyCode));
    }
}

}  // namespace game

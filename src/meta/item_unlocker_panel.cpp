#include "meta/item_unlocker_panel.h"

#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/time_manager.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {

REGISTER_TYPE(ItemUnlockerPanel)
    .Field("content", &ItemUnlockerPanel::content)
    .Field("bg", &ItemUnlockerPanel::bg)
    .Field("animationDuration", &ItemUnlockerPanel::animationDuration)
    .Field("openEase", &ItemUnlockerPanel::openEase)
    .Field("closeEase", &ItemUnlockerPanel::closeEase)
    .Operation("Open", &ItemUnlockerPanel::Open)
    .Operation("Close", &ItemUnlockerPanel::Close)
    .Operation("Toggle", &ItemUnlockerPanel::Toggle);

void ItemUnlockerPanel::OnCreate() {
    EnsureRootVisibleScale();
    BindOutsideClickClose();
}

void ItemUnlockerPanel::BindOutsideClickClose() {
    if (!bg) bg = Object().FindPath("Canvas/BG_Main");
    if (Button* outside = bg ? bg->TryGet<Button>() : nullptr)
        outside->clicked.listeners.Add(this, [this] {
            // While it grows, a click on the window itself still meets what lies behind it.
            if (!scaleTween_.IsActive()) Close();
        });
}

void ItemUnlockerPanel::OnStart() {
    if (!IsOpen()) SetShown(false);
}

// Switched off while open, it must not leave the game standing still.
void ItemUnlockerPanel::OnDisable() {
    scaleTween_.Kill();
    TimeManager* time = TimeManager::TryGetExisting();
    if (place_.Leave() && time) time->ResumeGame();
    SetShown(false);
}

void ItemUnlockerPanel::Open() {
    if (IsOpen() || !IsActiveAndEnabled() || TimeManager::Instance()->IsPaused()) return;
    EnsureRootVisibleScale();
    place_.Enter();
    TimeManager::Instance()->PauseGame();
    scaleTween_.Kill();
    content->Transform().SetLocalScale({});
    content->GetOrAdd<CanvasGroup>().SetBlocksPointer(true);
    SetShown(true);
    scaleTween_ = ScaleTo(content->Transform(), 1, animationDuration).SetEase(openEase).SetUnscaled();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_ItemUnlocker_Open);
}

void ItemUnlockerPanel::Close() {
    if (!place_.Leave()) return;
    TimeManager::Instance()->ResumeGame();
    // Whoever still holds a button of it, or clicks on it while it shrinks, buys nothing any more.
    content->GetOrAdd<CanvasGroup>().SetBlocksPointer(false);
    scaleTween_.Kill();
    scaleTween_ = ScaleTo(content->Transform(), 0, animationDuration)
                      .SetEase(closeEase)
                      .SetUnscaled()
                      .OnComplete([this] {
                          if (TooltipManager* tooltips = TooltipManager::TryGetExisting())
                              tooltips->ForceHide();
                          SetShown(false);
                      });
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_ItemUnlocker_Close);
}

void ItemUnlockerPanel::EnsureRootVisibleScale() {
    const Vector3 scale = Transform().LocalScale();
    if (Approximately(scale.x, 0.0f) || Approximately(scale.y, 0.0f) || Approximately(scale.z, 0.0f))
        Transform().SetLocalScale({1, 1, 1});
}

void ItemUnlockerPanel::SetShown(bool isShown) const {
    for (const Ref<SceneObject>& part : {bg, content})
        if (part) part->SetActive(isShown);
}

}  // namespace game

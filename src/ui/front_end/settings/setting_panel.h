#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

namespace engine {
class CanvasGroup;
class LocalizedText;
}  // namespace engine

namespace game {

class HandBookPanel;

enum class EnsurePanelType : std::int32_t { BackToMenu, ChangeLanguage };

// The settings window's question or notice.
class EnsurePanel : public Component {
public:
    Ref<SceneObject> content, bg;
    Ref<LocalizedText> titleText, contentText;
    // Back to the settings, and out to the title.
    Ref<SceneObject> button0, button1;

    bool IsOpen() const;
    void Open(EnsurePanelType type);
    void Close();
    void ApplyType(EnsurePanelType type);
};

// The settings window, which pauses the game. It also decides what Escape closes first.
class SettingPanel : public Component {
public:
    // Its pages are created with the scene, so that they apply what is stored; they start when they are first
    // seen.
    static constexpr int kOrder = -10;

    // Whether it is open now.
    static Event<bool> OnGamePaused;

    Ref<SceneObject> content, bg;
    Ref<CanvasGroup> ContentCanvasGroup, BgCanvasGroup;
    Ref<EnsurePanel> ensurePanel;
    float animationDuration = 0.35f;
    Ease openEase = Ease::OutBack, closeEase = Ease::InBack;

    // The scene's own; null when it has none.
    static SettingPanel* Find();

    bool IsOpen() const { return isShowed_; }
    // It never opens while a run is being settled.
    void ToggleSettings(bool allowOpenWhilePaused = false);
    // For the settings button, which takes the place of an open unlocker or wardrobe.
    void ToggleSettingsFromBaseInfo();
    void Close();

    EnsurePanelType CurrentEnsurePanelType() const { return currentEnsurePanelType_; }
    void OpenEnsurePanel(EnsurePanelType type);
    bool IsEnsurePanelOpen() const { return ensurePanel && ensurePanel->IsOpen(); }
    void CloseEnsurePanel();

    void OnStart() override { SetShown(false); }
    void OnUpdate() override;
    void OnLateUpdate() override { wasHandbookOpenLastFrame_ = IsHandbookOpen(); }
    void OnDestroy() override;

private:
    void PlayOpen();
    void PlayClose();
    void SetShown(bool isShown);
    void SetUsable(bool isUsable);
    bool IsRebindingKey() const;
    bool IsHandbookOpen();
    void CloseHandbook();
    void HandleEscape(bool closesHandbook);

    bool isShowed_ = false;
    bool wasHandbookOpenLastFrame_ = false;
    EnsurePanelType currentEnsurePanelType_ = EnsurePanelType::BackToMenu;
    Tween scaleTween_;
    Ref<HandBookPanel> handBookPanel_;
};

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "ui/widgets/windows/open_window.h"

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

    bool IsOpen() const { return place_.IsOpen(); }
    void Open(EnsurePanelType type);
    void Close();
    void ApplyType(EnsurePanelType type);

private:
    OpenWindow place_{[this] { Close(); }};
};

// The settings window, which pauses the game. Its key, Escape, first closes what is open.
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
    // Of the text about where whoever leaves the run, or restarts it, goes on.
    static std::string KeyForReturn(const std::string& key);

    bool IsOpen() const { return place_.IsOpen(); }
    // It never opens while a run is being settled.
    void ToggleSettings();
    // For the settings button: windows that give way make room.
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
    // False when none was unfolded.
    bool FoldLists();

    OpenWindow place_{[this] { Close(); }};
    bool wasHandbookOpenLastFrame_ = false;
    EnsurePanelType currentEnsurePanelType_ = EnsurePanelType::BackToMenu;
    Tween scaleTween_;
    Ref<HandBookPanel> handBookPanel_;
};

}  // namespace game

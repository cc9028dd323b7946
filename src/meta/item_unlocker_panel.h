#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "ui/widgets/windows/open_window.h"

namespace game {

// The frame of every camp window in which crystals buy something. It grows, shrinks and holds the pause, and
// knows nothing of what it shows.
class ItemUnlockerPanel : public Component {
public:
    Ref<SceneObject> content;
    // A click on it closes the window. Left open, it is "Canvas/BG_Main".
    Ref<SceneObject> bg;
    float animationDuration = 0.35f;
    Ease openEase = Ease::OutBack, closeEase = Ease::InBack;

    // Refused while anything else holds the pause: ask IsOpen afterwards.
    void Open();
    void Close();
    void Toggle() { IsOpen() ? Close() : Open(); }
    static bool CloseAllOpenPanels() { return CloseAllOf<ItemUnlockerPanel>(); }
    bool IsOpen() const { return place_.IsOpen(); }
    RectTransform* TooltipAnchor() const { return content ? content->Transform().TryRect() : nullptr; }

    void OnCreate() override;
    void OnStart() override;
    void OnDisable() override;

private:
    void EnsureRootVisibleScale();
    void BindOutsideClickClose();
    void SetShown(bool isShown) const;

    OpenWindow place_{[this] { Close(); }, OpenWindow::Manner::GivesWay};
    Tween scaleTween_;
};

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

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
    void Toggle() { isOpen_ ? Close() : Open(); }
    // True when there was any.
    static bool CloseAllOpenPanels();
    bool IsOpen() const { return isOpen_; }
    RectTransform* TooltipAnchor() const { return content ? content->Transform().TryRect() : nullptr; }

    void OnCreate() override;
    void OnStart() override;
    void OnDisable() override;

private:
    void EnsureRootVisibleScale();
    void BindOutsideClickClose();
    void SetShown(bool isShown) const;

    Tween scaleTween_;
    bool isOpen_ = false;
};

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "ui/hud/hover_highlight.h"

namespace engine {
class Label;
}

namespace game {

// Lights up the button that leads into endless play, and explains it, while the pointer is over it.
class ContinueEndlessHoverBubble : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    Color highlightColor{1, 0.95f, 0.6f, 1};
    // Of the label, and of the button's picture.
    float highlightScale = 1.08f, highlightVisualScale = 1;
    bool playHoverAudio = true;
    // Both are looked for below when they aren't set. Without a bubble of its own it uses the shared one.
    Ref<SceneObject> bubble;
    Ref<Label> label;

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnCreate() override;
    void OnDisable() override { OnPointerExit(nullptr); }

private:
    void ShowBubble();
    void HideBubble();
    void SetHighlighted(bool isHighlighted);

    HoverHighlight highlight_;
};

}  // namespace game

#pragma once

#include "core/scene/singleton.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "engine/ui/layout/layout_group.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "ui/hud/hover_highlight.h"

namespace engine {
class CanvasGroup;
class Label;
}  // namespace engine

namespace game {

// The scene's one hint bubble. It shows a text of "UI_Gameplay" at a corner of an interface element, and
// reaches towards the middle of the screen.
class HoverInfoBubblePanel : public Singleton<HoverInfoBubblePanel> {
public:
    Ref<CanvasGroup> canvasGroup;
    // What is moved, and the bubble in it. Without a bubble the body's first child is taken.
    Ref<SceneObject> body, bubbleRoot;
    float maxTextWidth = 360;
    Vector2 panelOffset;
    // Unscaled seconds.
    float fadeDuration = 0.15f;

    // Null when its template can't be loaded.
    static HoverInfoBubblePanel* GetOrCreateInstance(SceneObject* target);
    // With `overrideScaleX` the sign of `bubbleScaleX` decides the side: positive reaches to the right.
    bool ShowBubble(std::string_view contentKey, SceneObject* target, Vector2 offset = {},
                    bool overrideScaleX = false, float bubbleScaleX = -1, bool aboveTarget = false);
    // Only when the bubble is that target's.
    void HideBubble(const SceneObject* target);
    void HideBubble();

    void OnCreate() override;
    void OnEnable() override;
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    void AttachToCanvasOf(SceneObject* target);
    void ApplyFacing();
    void RefreshLayout();
    void Place();
    void SetBubbleActive(bool isActive) const;
    void HideAtOnce();

    Ref<Label> bubbleText_;
    Vector3 defaultBubbleScale_, defaultTextScale_;
    LayoutPadding defaultBubblePadding_;
    Ref<SceneObject> currentTarget_;
    Vector2 currentOffset_;
    Tween fadeTween_;
    SubscriptionBag subscriptions_;
    bool isFacingRight_ = false;
    bool isAboveTarget_ = false;
};

// Shows the scene's hint bubble when the pointer has rested on its element.
class HoverInfoBubbleTrigger : public Component,
                               public PointerEnterHandler,
                               public PointerExitHandler,
                               public PointerClickHandler {
public:
    // Unscaled seconds.
    float displayDelay = 1;
    bool playHoverAudio = false;
    bool suppressBubble = false;
    bool hideOnMobile = false;
    Vector2 bubbleOffset;
    bool aboveTarget = false;
    std::string bubbleContentKey;
    bool overrideBubbleScaleX = false;
    float bubbleScaleX = -1;

    void SetBubbleContent(std::string content, float delay);

    void OnCreate() override;
    void OnDisable() override { Leave(); }
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* /*event*/) override { Leave(); }

private:
    bool CanShow() const;
    void StartShow();
    Routine ShowAfterDelay();
    void Leave();

    RoutineHandle pendingShow_;
    bool isPointerInside_ = false;
};

// A button with a bubble of its own. Under the pointer its label lights up, and after a delay the bubble
// shows.
class DelayedHoverInfoBubble : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    Color highlightColor{1, 0.95f, 0.6f, 1};
    float highlightScale = 1.08f, highlightVisualScale = 1;
    // Unscaled seconds.
    float displayDelay = 1;
    bool playHoverAudio = false;
    // Those that are left open are found by their names: "Bubble", "Text".
    Ref<SceneObject> bubble;
    Ref<Label> label, bubbleText;
    std::string bubbleContent;

    void OnCreate() override;
    void OnDisable() override { Leave(); }
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;

private:
    void FindParts();
    Routine ShowAfterDelay();
    void SetHighlighted(bool isHighlighted);
    void Leave();

    HoverHighlight highlight_;
    RoutineHandle pendingShow_;
};

}  // namespace game

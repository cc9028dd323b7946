#pragma once

#include "engine/ui/canvas/canvas.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "ui/handbook/handbook_script.h"
#include "ui/widgets/windows/open_window.h"

namespace game {

// The handbook's window. By itself it pauses the game; another window can also take it in as a list to pick
// items from.
class HandBookPanel : public Component {
public:
    // Whether it is open now; not raised for a pick list.
    static Event<bool> OnHandbookStateChanged;

    // The content is inactive until it is shown.
    Ref<HandbookScript> content;
    Ref<SceneObject> bg, closeButton;
    float animationDuration = 0.35f;
    Ease openEase = Ease::OutBack, closeEase = Ease::InBack;

    bool IsOpen() const { return place_.IsOpen(); }
    bool WasClosedThisFrame() const;
    // Not while the game is paused, or a run is being settled.
    void Open();
    // A pick list only tells its host, which ends it.
    void Close();
    void CloseByKey();
    void Toggle() { IsOpen() ? Close() : Open(); }

    // Moves the content into the host's rectangle, as large as fits. False while the window is in use.
    bool BeginSelection(SceneObject& host, HandbookScript::Selection selection, std::function<void()> cancel);
    void EndSelection();

    // Two frames from now the content prepares what it will open with.
    void RequestCachePrewarm();

    void OnStart() override;
    void OnDestroy() override;

private:
    Routine PrewarmHandbookCache();
    void ReleaseGame();
    void Hide();
    // The host may lie over every camera, and then over the tooltips too.
    void RaiseTooltipsAbove(const SceneObject& host);
    void LowerTooltips();

    // Where the tooltips' canvas belongs.
    struct CanvasPlace {
        Ref<Canvas> canvas;
        CanvasMode mode;
        std::int32_t layer, order;
    };
    std::optional<CanvasPlace> tooltipPlace_;
    OpenWindow place_{[this] { CloseByKey(); }};
    bool embeddedSelection_ = false;
    std::function<void()> embeddedCancel_;
    std::int64_t closedFrame_ = -1;
    Tween scaleTween_;
    RoutineHandle cachePrewarmRoutine_;
    Subscription tokenChanges_;
};

// Opens the handbook, by a click or by its key. Its child "UnlockNotice" shows while the book spirit's new
// pages have not been looked at.
class HandbookBtn : public Component, public PointerEnterHandler {
public:
    void Toggle();
    void RefreshUnlockNotice();

    void OnPointerEnter(PointerEvent* event) override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    SubscriptionBag subscriptions_;
};

}  // namespace game

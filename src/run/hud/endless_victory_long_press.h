#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/scene/component.h"
#include "engine/ui/layout/layout_group.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <limits>
#include <optional>

namespace game {

class SpriteAlphaProgressOutline;

// Whether the player has sent the hint away in this round.
struct EndlessTipDismissalState {
    std::int32_t round = std::numeric_limits<std::int32_t>::min();
    bool Dismissed = false;

    void ObserveRound(std::int32_t current) {
        if (std::exchange(round, current) != current) Dismissed = false;
    }
    void Dismiss() { Dismissed = true; }
};

// Ends an endless run as a victory when the button on its object is held down. A short press is still the
// button's own click. All of it counts real time, but a window that opens over the button ends the hold.
class EndlessVictoryLongPress : public Component,
                                public PointerDownHandler,
                                public PointerUpHandler,
                                public PointerEnterHandler,
                                public PointerExitHandler {
public:
    float holdDuration = 4;
    float normalClickMaxDuration = 0.25f;
    // For a full stroke to run back.
    float progressReturnDuration = 0.5f;
    float outlinePadding = 0;
    float outlineWidth = 8;
    Color progressColor;
    // Shows the hint whatever the rules say, for work on the layout.
    bool previewBubble = false;
    Vector2 bubbleOffset{0, 20};
    LayoutPadding bubblePadding{10, 32, 15, 40};

    bool CanFinishEndlessRun() const;

    void OnPointerDown(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    enum class Hold { Idle, Holding, Returning };

    void CreateOwnedTipBubble();
    void CreateProgressVisual();
    void SyncProgressSprite();
    bool IsUnderPointer(const PointerEvent& event) const;

    void UpdateTip();
    void RefreshTipRound();
    void ShowTipIfAvailable(bool ignoreAvailability);
    void HideTip();

    void UpdateHold();
    float HeldSeconds() const;
    void BeginProgressReturn();
    void UpdateReturningProgress();
    void ResetHold();
    void CompleteHold();

    Ref<SpriteAlphaProgressOutline> progressOutline_;
    Ref<SceneObject> tipBubble_;
    EndlessTipDismissalState tipState_;
    Hold hold_ = Hold::Idle;
    float holdElapsed_ = 0;
    // Whose press it is; none when the run couldn't be ended at the time.
    std::optional<int> pressedBy_;
    bool isPointerInside_ = false;
    bool isTipDisplayed_ = false;
};

}  // namespace game

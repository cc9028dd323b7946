#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace engine {
class Button;
class Label;
}  // namespace engine

namespace game {

class ShopSlot;

// The tips of a price tag: that a press locks the offer, or why it can't, and that it is discounted.
class ShopCostLabel : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    // A faint lock that shows what a press would do.
    Ref<SceneObject> lockMark;
    Ref<SceneObject> tipLock;
    Ref<SceneObject> tipDiscount;

    void OnClickLockButton();
    void RefreshLockTipText();
    void ResetTip();
    // `share` is what the price has lost of itself.
    void ShowDiscountTip(float share);
    void HideDiscountTip();

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnDisable() override { SetPointedAt(false); }

private:
    ShopSlot& Slot() const;
    void SetPointedAt(bool isPointedAt);
    void RefreshLockTip();

    // By the pointer, or by a finger that has pinned the tip.
    bool isPointedAt_ = false;
};

// Rerolls the unlocked offers for the price that it shows.
class ShopRefreshBtn : public Component, public PointerEnterHandler, public PointerDownHandler {
public:
    Ref<Button> refreshBtn;
    Ref<Label> coinLabel;

    std::int32_t Cost() const { return cost_; }
    void SetCost(std::int32_t cost);
    void RefreshCostFromShopRules();
    void Reset() { RefreshCostFromShopRules(); }

    bool CanRefresh() const { return CanRefreshByState(); }
    bool CanRefreshByState() const;
    bool IsRefreshBlockedByDrag() const;
    void Refresh();
    void CheckInteractable();

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerDown(PointerEvent* event) override;
    void OnEnable() override;
    void OnStart() override { RefreshCostFromShopRules(); }
    void OnUpdate() override;
    // After the routines: one of them sets down what was only for a moment in the hand.
    void OnLateUpdate() override { CheckInteractable(); }
    void OnDisable() override;

private:
    std::int32_t cost_ = 0;
    bool isDraggingGridUnit_ = false;
    SubscriptionBag subscriptions_;
};

}  // namespace game

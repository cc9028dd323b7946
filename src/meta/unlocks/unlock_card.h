#pragma once

#include <string>

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "meta/sliding_knob.h"

namespace engine {
class CanvasGroup;
class Image;
class Label;
class Sprite;
}  // namespace engine

namespace game {

// Switches what a card sells on and off.
class MetaProgressEnableSwitch : public SlidingKnob, public PointerClickHandler {
public:
    // May be left open.
    Ref<Label> stateText;
    bool isOn = true;
    float revealDuration = 0.24f, revealStartScale = 0.72f;
    Ease revealEase = Ease::OutBack;

    bool IsOn() const { return isOn; }
    void Bind(std::function<void(bool)> onValueChanged) { onValueChanged_ = std::move(onValueChanged); }
    void SetState(bool value, bool animate, bool notify);
    void SetInteractable(bool isInteractable);
    void PlayRevealAnimation(float delay);

    void OnEnable() override { Show(false); }
    void OnDisable() override;
    void OnPointerClick(PointerEvent* event) override;

private:
    void Show(bool animate);

    std::function<void(bool)> onValueChanged_;
    Tween reveal_;
    bool interactable_ = true;
};

// Hides from the window above it what is owned already.
class OnlyLockedSwitch : public SlidingKnob, public PointerClickHandler {
public:
    bool isOn = false;

    void OnClick();
    void SetState(bool value, bool animate);

    void OnEnable() override { SetState(isOn, false); }
    void OnPointerClick(PointerEvent* event) override;
};

// One line of a purchase window: a picture, a name, and while it isn't owned a lock and a price.
class UnlockCard : public Component,
                   public PointerEnterHandler,
                   public PointerExitHandler,
                   public PointerClickHandler {
public:
    static constexpr float UnlockVisualDuration = 0.5f;

    Ref<Image> Background, Icon, Lock;
    Ref<Label> NameText, DescriptionText, CurrencyText, LevelText;
    Ref<CanvasGroup> CurrencyCanvasGroup, WarningLine;
    Ref<SceneObject> HighlightMark, LevelRoot;
    // Dims it while it is locked and not chosen. May be left open.
    Ref<SceneObject> greyMask;
    Ref<MetaProgressEnableSwitch> EnableSwitch;
    Ref<Sprite> openLockSprite;
    Color highlightedCardColor{1.25f, 1.25f, 1.25f, 1}, lockedIconColor{0.55f, 0.55f, 0.55f, 1};
    // Of a price that the crystals don't suffice for, as in the shop.
    Color tooDearColor{1, 0.35f, 0.35f, 1};
    Color levelFilledColor{1, 0.85f, 0.54f, 1}, levelEmptyColor{0.11f, 0.07f, 0.13f, 1};

    float levelSegmentSpacing = 4;
    // A paid price slides out to the first, and the next one comes in from the second.
    Vector2 unlockPriceTagMoveOffset{48, 0}, unlockPriceTagEnterOffset{-24, 0};
    float unlockPriceTagEnterDuration = 0.22f;
    Vector2 unlockWarningLineMoveOffset{0, -100};
    float unlockWarningLineMoveDuration = 1;
    bool playsHoverSound = false;

    // Of what it sells.
    std::string Id;
    Event<> Clicked;

    void SetSelectedState(bool isSelected);
    // An empty price shows no tag. While the card unlocks, the change waits for the end of that.
    void ShowState(bool isLocked, std::string price);
    // Level 0 shows nothing.
    void RefreshLevelVisual(std::int32_t level, std::int32_t maximum);
    // From what it shows now to the state that it is given next.
    void PlayUnlockFeedback();
    bool IsUnlockAnimating() const { return feedback_.IsActive(); }
    // From a purchase on, until the price of the next level stands there.
    float SecondsToNextPrice() const { return UnlockVisualDuration + unlockPriceTagEnterDuration; }

    void OnCreate() override;
    void OnDisable() override;
    void OnPointerEnter(PointerEvent*) override { SetCardHovered(true); }
    void OnPointerExit(PointerEvent*) override { SetCardHovered(false); }
    void OnPointerClick(PointerEvent* event) override;

private:
    void SetCardHovered(bool isHovered);
    void RefreshCardHighlight();
    void ApplyState();
    // The window shows its cards anew whenever the balance changes.
    void ShowPrice();
    bool ShouldShowCardCost() const { return !price_.empty(); }
    void EnsureLevelSegments(std::int32_t count) const;
    void PlayUnlockAnimationCostTag(Sequence& steps);
    void PlayUnlockAnimationWarningLine(Sequence& steps) const;
    void SetCardCostText();

    Tween feedback_;
    Ref<Sprite> lockedSprite_;
    Vector2 currencyInitialLocalPosition_, warningLineInitialLocalPosition_;
    std::string price_;
    Color payableColor_;
    bool isLocked_ = true, isSelected_ = false, isHovered_ = false;
};

}  // namespace game

/*
 * Draws a card's lock, price, level and highlight, plays its unlocking, and runs the two sliding
 * switches. ShowState stores lock and price at once, while ApplyState, which writes them onto the
 * parts, waits for a running unlock animation to end; the stored state may thus be ahead of the
 * look. PlayUnlockFeedback reads the stored lock, so it has to run before ShowState reports the
 * card as unlocked. Of the switches, one tells a listener, which may undo the change, and the
 * other sets the filter of the window above it.
 */
#include "meta/unlocks/unlock_card.h"

#include "core/language/localization_kit.h"
#include "economy/currency_manager.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "meta/unlocks/unlock_window.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(MetaProgressEnableSwitch)
    .Base<SlidingKnob>()
    .Field("stateText", &MetaProgressEnableSwitch::stateText)
    .Field("isOn", &MetaProgressEnableSwitch::isOn)
    .Field("revealDuration", &MetaProgressEnableSwitch::revealDuration)
    .Field("revealStartScale", &MetaProgressEnableSwitch::revealStartScale)
    .Field("revealEase", &MetaProgressEnableSwitch::revealEase);
// Show checks for the label, so a switch without one just slides.
MAY_STAY_EMPTY(MetaProgressEnableSwitch, "stateText");

REGISTER_TYPE(OnlyLockedSwitch).Base<SlidingKnob>().Field("isOn", &OnlyLockedSwitch::isOn);

REGISTER_TYPE(UnlockCard)
    .Field("Background", &UnlockCard::Background)
    .Field("Icon", &UnlockCard::Icon)
    .Field("Lock", &UnlockCard::Lock)
    .Field("NameText", &UnlockCard::NameText)
    .Field("DescriptionText", &UnlockCard::DescriptionText)
    .Field("CurrencyText", &UnlockCard::CurrencyText)
    .Field("LevelText", &UnlockCard::LevelText)
    .Field("CurrencyCanvasGroup", &UnlockCard::CurrencyCanvasGroup)
    .Field("WarningLine", &UnlockCard::WarningLine)
    .Field("HighlightMark", &UnlockCard::HighlightMark)
    .Field("LevelRoot", &UnlockCard::LevelRoot)
    .Field("greyMask", &UnlockCard::greyMask)
    .Field("EnableSwitch", &UnlockCard::EnableSwitch)
    .Field("openLockSprite", &UnlockCard::openLockSprite)
    .Field("highlightedCardColor", &UnlockCard::highlightedCardColor)
    .Field("lockedIconColor", &UnlockCard::lockedIconColor)
    .Field("tooDearColor", &UnlockCard::tooDearColor)
    .Field("levelFilledColor", &UnlockCard::levelFilledColor)
    .Field("levelEmptyColor", &UnlockCard::levelEmptyColor)
    .Field("levelSegmentSpacing", &UnlockCard::levelSegmentSpacing)
    .Field("unlockPriceTagMoveOffset", &UnlockCard::unlockPriceTagMoveOffset)
    .Field("unlockPriceTagEnterOffset", &UnlockCard::unlockPriceTagEnterOffset)
    .Field("unlockPriceTagEnterDuration", &UnlockCard::unlockPriceTagEnterDuration)
    .Field("unlockWarningLineMoveOffset", &UnlockCard::unlockWarningLineMoveOffset)
    .Field("unlockWarningLineMoveDuration", &UnlockCard::unlockWarningLineMoveDuration)
    .Field("playsHoverSound", &UnlockCard::playsHoverSound);

namespace {

constexpr float kSwitchRevealDelay = 0.12f;

RectTransform& RectOf(const Component& part) {
    return part.Transform().MakeRect();
}

bool IsLeftButton(const PointerEvent* event) {
    // A click passed on without an event counts as one with the left button.
    return !event || event->button == PointerButton::Left;
}

}  // namespace

// ---- the switch

void MetaProgressEnableSwitch::SetState(bool value, bool animate, bool notify) {
    // An unchanged value neither redraws nor notifies; Show draws the present state regardless.
    if (std::exchange(isOn, value) == value) return;
    Show(animate);
    // Comes last, when value and look are already new, so a listener can call SetState to take the
    // change back.
    if (notify && onValueChanged_) onValueChanged_(value);
}

void MetaProgressEnableSwitch::Show(bool animate) {
    ApplyVisualState(isOn, animate);
    if (stateText)
        LocalizationKit::SetLocalization(stateText.Get(), "UI_Unlock",
                                         isOn ? "MetaProgress_Enabled" : "MetaProgress_Disabled");
}

void MetaProgressEnableSwitch::SetInteractable(bool isInteractable) {
    interactable_ = isInteractable;
}

void MetaProgressEnableSwitch::PlayRevealAnimation(float delay) {
    reveal_.Kill();
    // The small scale is set at once, not after the delay, so the switch doesn't stand at full
    // size while it waits.
    Transform().SetLocalScale({revealStartScale, revealStartScale, 1});
    reveal_ = ScaleTo(Transform(), 1, revealDuration).SetEase(revealEase).SetDelay(delay).SetUnscaled();
}

void MetaProgressEnableSwitch::OnDisable() {
    SlidingKnob::OnDisable();
    reveal_.Kill();
    // A reveal broken off midway would leave the switch small.
    Transform().SetLocalScale({1, 1, 1});
}

void MetaProgressEnableSwitch::OnPointerClick(PointerEvent* event) {
    if (!interactable_ || !IsLeftButton(event)) return;
    // Whoever listens may refuse, and put the switch back.
    const bool wanted = !isOn;
    SetState(wanted, true, true);
    // If the listener has put the switch back, isOn no longer equals wanted and no sound is
    // played.
    if (isOn == wanted) Audio::AudioManager::Instance().PlayCheckBoxSFX(isOn);
}

// ---- the filter

void OnlyLockedSwitch::OnPointerClick(PointerEvent* event) {
    if (IsLeftButton(event)) OnClick();
}

void OnlyLockedSwitch::OnClick() {
    SetState(!isOn, true);
    Audio::AudioManager::Instance().PlayCheckBoxSFX(isOn);
}

void OnlyLockedSwitch::SetState(bool value, bool animate) {
    isOn = value;
    ApplyVisualState(isOn, animate);
    // The window is told even when the value is unchanged, unlike with the switch above, so this
    // call can also bring the window into step.
    if (auto* window = Object().TryGetAbove<UnlockWindow>()) window->SetOnlyLocked(isOn);
}

// ---- the card

void UnlockCard::OnCreate() {
    // Remembers the look as designed, which the animation and ShowPrice overwrite and ApplyState
    // puts back. A set lockedSprite_ also tells ApplyState that this has happened.
    lockedSprite_ = Lock->Sprite();
    payableColor_ = CurrencyText->Color();
    currencyInitialLocalPosition_ = RectOf(*CurrencyCanvasGroup).AnchoredPosition();
    warningLineInitialLocalPosition_ = RectOf(*WarningLine).AnchoredPosition();
    // It may have been given its state while its window was closed.
    ApplyState();
}

void UnlockCard::OnDisable() {
    // Breaking off the animation may leave parts faded, moved or scaled; ApplyState below brings
    // them to the stored state.
    feedback_.Kill();
    // Cleared here so that the card doesn't come back still highlighted.
    isHovered_ = false;
    RefreshCardHighlight();
    ApplyState();
}

void UnlockCard::OnPointerClick(PointerEvent* event) {
    if (IsLeftButton(event)) Clicked.Raise();
}

void UnlockCard::SetSelectedState(bool isSelected) {
    isSelected_ = isSelected;
    RefreshCardHighlight();
}

void UnlockCard::SetCardHovered(bool isHovered) {
    // Only the change from not hovered to hovered sounds; repeated calls with true stay silent.
    if (!std::exchange(isHovered_, isHovered) && isHovered && playsHoverSound)
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
    RefreshCardHighlight();
}

void UnlockCard::RefreshCardHighlight() {
    if (HighlightMark) HighlightMark->SetActive(isSelected_);
    // Selecting a locked card lifts its mask, so a change of either flag has to come through here.
    if (greyMask) greyMask->SetActive(isLocked_ && !isSelected_);
    if (Background) Background->SetColor(isSelected_ || isHovered_ ? highlightedCardColor : Color::White());
}

void UnlockCard::ShowState(bool isLocked, std::string price) {
    isLocked_ = isLocked;
    price_ = std::move(price);
    RefreshCardHighlight();
    // Applying the state during the animation would hide the lock and reset the parts midway. The
    // animation's end applies what is stored here.
    if (!IsUnlockAnimating()) ApplyState();
}

void UnlockCard::ApplyState() {
    // Before OnCreate there is no lockedSprite_, so an early ShowState only stores its values and
    // OnCreate draws them.
    if (!lockedSprite_ || !Icon || !Lock || !WarningLine || !CurrencyCanvasGroup || !CurrencyText) return;
    Icon->SetColor(isLocked_ ? lockedIconColor : Color::White());
    // Undoes what the animation does to sprite, scale, alpha and position, also on parts about to
    // be hidden, so that they are right when next shown.
    Lock->SetSprite(lockedSprite_);
    Lock->Transform().SetLocalScale({1, 1, 1});
    Lock->Object().SetActive(isLocked_);
    WarningLine->SetAlpha(1);
    RectOf(*WarningLine).SetAnchoredPosition(warningLineInitialLocalPosition_);
    WarningLine->Object().SetActive(isLocked_);
    ShowPrice();
    CurrencyCanvasGroup->SetAlpha(1);
    RectOf(*CurrencyCanvasGroup).SetAnchoredPosition(currencyInitialLocalPosition_);
    CurrencyCanvasGroup->Object().SetActive(ShouldShowCardCost());
}

void UnlockCard::ShowPrice() {
    CurrencyText->SetText(price_);
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    std::int32_t price = 0;
    // Only a price that can be read as a number and that the wallet doesn't cover is too dear.
    // Without a wallet, or with a text that is no number, the usual colour stays.
    const bool isTooDear = wallet && TryParseInt32(price_, price) && !wallet->CheckCurrency(price);
    CurrencyText->SetColor(isTooDear ? tooDearColor : payableColor_);
}

void UnlockCard::RefreshLevelVisual(std::int32_t level, std::int32_t maximum) {
    LevelRoot->SetActive(level > 0);
    LevelText->Object().SetActive(level > 0);
    // Level 3 of 5 reads Lv.3 with three filled segments, level 5 of 5 reads Max with all five
    // filled.
    LevelText->SetText(level >= maximum ? "Max" : Format("Lv.{0}", level));
    EnsureLevelSegments(maximum);
    for (std::int32_t index = 0; index < maximum; ++index)
        LevelRoot->Child(index).Get<Image>().SetColor(index < level ? levelFilledColor : levelEmptyColor);
}

// The level's first child is its first segment, and the model of the others.
void UnlockCard::EnsureLevelSegments(std::int32_t count) const {
    while (LevelRoot->ChildCount() < count) Instantiate(LevelRoot->Child(0), *LevelRoot);
    // Existing segments are laid out again too, since their share shrinks when others join. Of
    // four, index 1 spans 0.25 to 0.5 of the row; the negative size then leaves the gap between
    // neighbours.
    for (std::int32_t index = 0; index < count; ++index) {
        RectTransform& rect = LevelRoot->Child(index).Transform().MakeRect();
        rect.SetAnchorMin({static_cast<float>(index) / static_cast<float>(count), 0});
        rect.SetAnchorMax({static_cast<float>(index + 1) / static_cast<float>(count), 1});
        rect.SetSizeDelta({-levelSegmentSpacing, 0});
    }
}

void UnlockCard::PlayUnlockFeedback() {
    feedback_.Kill();
    // Starts from the stored state and not from where an earlier animation was broken off.
    ApplyState();
    Sequence steps;
    PlayUnlockAnimationCostTag(steps);
    // Holds for the first purchase only. When an owned card gains a level, just the price tag
    // moves.
    if (isLocked_) {
        Lock->SetSprite(openLockSprite);
        steps.Insert(0, PunchScale(Lock->Transform(), {0.5f, 0.5f, 0}, UnlockVisualDuration, 4))
            .Insert(0, ColorTo(*Icon, Color::White(), UnlockVisualDuration));
        PlayUnlockAnimationWarningLine(steps);
        // This animation is the switch's own and no part of the sequence, so killing feedback_
        // doesn't stop it.
        EnableSwitch->PlayRevealAnimation(kSwitchRevealDelay);
    }
    // The final ApplyState shows whatever ShowState has stored while the sequence ran.
    feedback_ = steps.SetUnscaled().LinkTo(Object()).OnComplete([this] { ApplyState(); });
}

void UnlockCard::PlayUnlockAnimationCostTag(Sequence& steps) {
    // The share runs from 0 to 1: at 0 the tag is invisible and the full offset away, at 0.25
    // three quarters of it remain, at 1 it is in place.
    const auto enter = [this](float share) {
        CurrencyCanvasGroup->SetAlpha(share);
        RectOf(*CurrencyCanvasGroup)
            .SetAnchoredPosition(currencyInitialLocalPosition_ + unlockPriceTagEnterOffset * (1 - share));
    };
    // The old price fades while it moves off. The text is exchanged when the fade has ended, so
    // the change isn't seen, and the new price enters from there.
    steps.Insert(0, FadeTo(*CurrencyCanvasGroup, 0, UnlockVisualDuration))
        .Insert(
            0, AnchoredMoveTo(CurrencyCanvasGroup->Transform(),
                              currencyInitialLocalPosition_ + unlockPriceTagMoveOffset, UnlockVisualDuration))
        .InsertCall(UnlockVisualDuration, [this] { SetCardCostText(); })
        .Insert(UnlockVisualDuration, Progress(unlockPriceTagEnterDuration, enter));
}

void UnlockCard::PlayUnlockAnimationWarningLine(Sequence& steps) const {
    // Runs beside the other steps with a duration of its own; ApplyState later restores the line's
    // alpha and place.
    steps.Insert(0, FadeTo(*WarningLine, 0, unlockWarningLineMoveDuration))
        .Insert(0, AnchoredMoveTo(WarningLine->Transform(),
                                  warningLineInitialLocalPosition_ + unlockWarningLineMoveOffset,
                                  unlockWarningLineMoveDuration));
}

void UnlockCard::SetCardCostText() {
    // The lock's shaking lasts just as long as the old price's fading, so it can go now, before
    // the new price has entered.
    Lock->Object().SetActive(false);
    // Reads price_ at this moment, so a price that ShowState delivered since the start is the one
    // that enters.
    ShowPrice();
    CurrencyCanvasGroup->Object().SetActive(ShouldShowCardCost());
}

}  // namespace game

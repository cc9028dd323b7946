/*
 * Bobs a warning mark with a looping tween and has the shared dialogue panel explain it in a
 * bubble. SetWarningVisible stores the flag and the follow target that the hover methods read
 * later, so it comes before them. Two optionals hold what has to be undone: the mark's resting
 * position while it floats, and the flip of the bubble that was asked for.
 */
#include "ui/hud/item_status_bar_warning_view.h"

#include "core/language/localization_kit.h"
#include "engine/base/format.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "ui/hud/item_warning_dialogue_panel.h"

namespace game {

REGISTER_TYPE(ItemStatusBarWarningView)
    .Field("warningRoot", &ItemStatusBarWarningView::warningRoot)
    .Field("floatDistance", &ItemStatusBarWarningView::floatDistance)
    .Field("floatDuration", &ItemStatusBarWarningView::floatDuration);

namespace {

constexpr std::string_view WarningLocalizationTable = "UI_Gameplay",
                           WarningLocalizationKey = "ItemStatusBar_AttackAtOrBelowZero";

}  // namespace

RectTransform& ItemStatusBarWarningView::WarningRect() {
    return (warningRoot ? *warningRoot : Object()).Transform().MakeRect();
}

// The instance id gives this view a track of its own in the panel, so hiding here leaves the
// bubbles of other views alone.
std::string ItemStatusBarWarningView::DialogueChannelKey() const {
    return Format("ItemStatusBarWarning_{0}", InstanceId());
}

void ItemStatusBarWarningView::SetWarningVisible(bool isVisible, engine::Transform* followTarget) {
    isWarningVisible_ = isVisible;
    dialogueFollowTarget_ = followTarget;
    RectTransform& mark = WarningRect();
    mark.Owner().Object().SetActive(isVisible);
    if (!isVisible) {
        StopFloating();
        HideDialogue();
    } else if (!floatTween_.IsActive()) {
        // A tween that still runs doesn't get here, so a raised position isn't taken for the base.
        // If one ended otherwise, this puts the mark back before it is measured.
        StopFloating();
        warningBaseAnchoredPosition_ = mark.AnchoredPosition();
        floatTween_ =
            AnchoredMoveYTo(mark.Owner(), warningBaseAnchoredPosition_->y + floatDistance, floatDuration)
                .SetEase(Ease::InOutSine)
                .SetLoops(-1, LoopKind::BackAndForth);
    }
}

void ItemStatusBarWarningView::StopFloating() {
    if (!warningBaseAnchoredPosition_) return;
    floatTween_.Kill();
    WarningRect().SetAnchoredPosition(*std::exchange(warningBaseAnchoredPosition_, std::nullopt));
}

void ItemStatusBarWarningView::ShowHoverHint(bool flipHorizontally) {
    // An empty shownFlip_ differs from both false and true, so the first hover opens the bubble;
    // the same side again doesn't restart the typing.
    if (isWarningVisible_ && shownFlip_ != flipHorizontally) ShowDialogue(flipHorizontally);
}

void ItemStatusBarWarningView::ShowDialogue(bool flipHorizontally) {
    ItemWarningDialoguePanel* panel =
        dialogueFollowTarget_ ? ItemWarningDialoguePanel::GetOrCreateInstance() : nullptr;
    if (!panel) return;
    const std::string text =
        LocalizationKit::GetLocalizedText(WarningLocalizationTable, WarningLocalizationKey);
    panel->ShowWarningDialogue(DialogueChannelKey(), text, dialogueFollowTarget_.Get(), flipHorizontally);
    shownFlip_ = flipHorizontally;
}

void ItemStatusBarWarningView::HideDialogue() {
    // Asks whether a flip was stored, not what it was: a bubble shown with false is hidden too.
    if (!std::exchange(shownFlip_, std::nullopt)) return;
    if (ItemWarningDialoguePanel* panel = ItemWarningDialoguePanel::TryGetExisting())
        panel->HideWarningDialogue(DialogueChannelKey());
}

void ItemStatusBarWarningView::OnDisable() {
    StopFloating();
    HideDialogue();
}

}  // namespace game

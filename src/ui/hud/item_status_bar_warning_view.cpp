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

RectTransform& ItemStatusBarWarningView::MarkRect() {
    return (warningRoot ? *warningRoot : Object()).Transform().MakeRect();
}

std::string ItemStatusBarWarningView::ChannelKey() const {
    return Format("ItemStatusBarWarning_{0}", InstanceId());
}

void ItemStatusBarWarningView::SetWarningVisible(bool isVisible, engine::Transform* followTarget) {
    isWarningVisible_ = isVisible;
    dialogueFollowTarget_ = followTarget;
    RectTransform& mark = MarkRect();
    mark.Owner().Object().SetActive(isVisible);
    if (!isVisible) {
        StopFloating();
        HideDialogue();
    } else if (!floatTween_.IsActive()) {
        StopFloating();
        restPosition_ = mark.AnchoredPosition();
        floatTween_ = AnchoredMoveYTo(mark.Owner(), restPosition_->y + floatDistance, floatDuration)
                          .SetEase(Ease::InOutSine)
                          .SetLoops(-1, LoopKind::BackAndForth);
    }
}

void ItemStatusBarWarningView::StopFloating() {
    if (!restPosition_) return;
    floatTween_.Kill();
    MarkRect().SetAnchoredPosition(*std::exchange(restPosition_, std::nullopt));
}

void ItemStatusBarWarningView::ShowHoverHint(bool flipHorizontally) {
    if (isWarningVisible_ && shownFlip_ != flipHorizontally) ShowDialogue(flipHorizontally);
}

void ItemStatusBarWarningView::ShowDialogue(bool flipHorizontally) {
    ItemWarningDialoguePanel* panel =
        dialogueFollowTarget_ ? ItemWarningDialoguePanel::GetOrCreateInstance() : nullptr;
    if (!panel) return;
    const std::string text =
        LocalizationKit::GetLocalizedText("UI_Gameplay", "ItemStatusBar_AttackAtOrBelowZero");
    panel->ShowWarningDialogue(ChannelKey(), text, dialogueFollowTarget_.Get(), flipHorizontally);
    shownFlip_ = flipHorizontally;
}

void ItemStatusBarWarningView::HideDialogue() {
    if (!std::exchange(shownFlip_, std::nullopt)) return;
    if (ItemWarningDialoguePanel* panel = ItemWarningDialoguePanel::TryGetExisting())
        panel->HideWarningDialogue(ChannelKey());
}

void ItemStatusBarWarningView::OnDisable() {
    StopFloating();
    HideDialogue();
}

}  // namespace game

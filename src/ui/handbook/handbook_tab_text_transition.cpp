/*
 * Shrinks a set of scene objects to nothing and later grows them back, three tweens each in one
 * sequence, while the given lists are disabled. Prepare records the scales and enabled states,
 * Play uses up the pending mark and animates, and Reset puts back whatever is recorded. Reset also
 * opens each Prepare, ends the sequence and stands in for the pop when the duration is zero, so it
 * has to work on empty records.
 */
#include "ui/handbook/handbook_tab_text_transition.h"

#include "engine/ui/layout/layouts.h"
#include "engine/ui/widgets/scroll_view.h"

namespace game {

using Transition = HandbookTabTextTransition;

namespace {

// Shares of the pop: growing, dipping and coming back.
constexpr float kGrow = 0.72f, kDip = 0.13f, kSettle = 0.15f;
constexpr float kDipScale = 0.97f;

}  // namespace

void Transition::Prepare(const std::vector<SceneObject*>& targets,
                         const std::vector<ScrollView*>& scrollRects) {
    // Without this a second Prepare would record the zero scale as the original one.
    Reset();
    for (ScrollView* list : scrollRects) {
        if (std::ranges::any_of(scrollStates_, [&](const auto& state) { return state.first == list; }))
            continue;
        scrollStates_.emplace_back(list, list->IsEnabled());
        list->StopMovement();
        list->SetEnabled(false);
    }
    for (SceneObject* target : targets) {
        // Scales multiply down the tree, so a nested target would shrink and dip twice over.
        const auto holdsIt = [&](const SceneObject* other) {
            return other != target && target->IsBelow(*other);
        };
        const auto isIt = [&](const auto& scale) { return scale.first == target; };
        if (std::ranges::any_of(targets, holdsIt) || std::ranges::any_of(scales_, isIt)) continue;
        scales_.emplace_back(target, target->Transform().LocalScale());
        target->Transform().SetLocalScale({});
    }
    pending_ = true;
}

void Transition::RestoreScales() const {
    for (const auto& [target, scale] : scales_)
        if (target) target->Transform().SetLocalScale(scale);
}

void Transition::RestoreForLayout() const {
    if (pending_) RestoreScales();
}

void Transition::Play(float duration) {
    if (!std::exchange(pending_, false)) return;
    if (duration <= 0) return Reset();
    // The lists are laid out at full scale; only then do the targets go back to zero.
    RestoreScales();
    ResetScrollPositions();
    Sequence pop;
    for (const auto& [target, scale] : scales_) {
        if (!target || !target->IsActive()) continue;
        Transform& node = target->Transform();
        node.SetLocalScale({});
        // With a duration of 1 it is full at 0.72, at 0.97 of its size at 0.85, and full again at
        // 1.
        pop.Insert(0, ScaleTo(node, scale, kGrow * duration).SetEase(Ease::OutCubic))
            .Insert(kGrow * duration,
                    ScaleTo(node, scale * kDipScale, kDip * duration).SetEase(Ease::InOutSine))
            .Insert((kGrow + kDip) * duration,
                    ScaleTo(node, scale, kSettle * duration).SetEase(Ease::InOutSine));
    }
    sequence_ = pop.SetUnscaled().OnComplete([this] { Reset(); });
}

void Transition::Reset() {
    pending_ = false;
    // Killed before the scales are restored, so that no tween writes over them.
    std::exchange(sequence_, {}).Kill();
    RestoreScales();
    scales_.clear();
    for (const auto& [list, wasEnabled] : scrollStates_)
        if (list) list->SetEnabled(wasEnabled);
    ResetScrollPositions();
    scrollStates_.clear();
}

void Transition::ResetScrollPositions() const {
    for (const auto& [list, wasEnabled] : scrollStates_) {
        if (!list || !list->Content() || !list->Object().IsActive()) continue;
        Layouts::RebuildNow(*list->Content());
        list->RebuildBeforeLayout();
        list->StopMovement();
        list->SetVerticalPosition(1);
        list->RebuildAfterLayout();
    }
}

}  // namespace game

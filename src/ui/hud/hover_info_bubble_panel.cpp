/*
 * Shows explanatory bubbles after the pointer has rested on an element, in two ways. A trigger
 * waits out its delay, then has one shared panel move to the element's canvas, take the text, turn
 * towards the free side and fade in; the panel follows its target each late update until it is
 * hidden. The other kind of element switches on a bubble of its own and highlights itself
 * meanwhile. In both, entering restarts the pending wait, and leaving stops it before hiding the
 * bubble.
 */
#include "ui/hud/hover_info_bubble_panel.h"

#include "core/language/localization_kit.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/selectable.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/audio/audio_manager.h"
#include "tutorials/dialogue/dialogue_panel.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/settlement/ranking_panel.h"
#include "ui/settlement/settlement_panel.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

namespace game {

REGISTER_TYPE(HoverInfoBubblePanel)
    .Field("canvasGroup", &HoverInfoBubblePanel::canvasGroup)
    .Field("body", &HoverInfoBubblePanel::body)
    .Field("bubbleRoot", &HoverInfoBubblePanel::bubbleRoot)
    .Field("maxTextWidth", &HoverInfoBubblePanel::maxTextWidth)
    .Field("panelOffset", &HoverInfoBubblePanel::panelOffset)
    .Field("fadeDuration", &HoverInfoBubblePanel::fadeDuration);
// OnCreate falls back to the first child of the body.
MAY_STAY_EMPTY(HoverInfoBubblePanel, "bubbleRoot");
REGISTER_TYPE(HoverInfoBubbleTrigger)
    .Field("displayDelay", &HoverInfoBubbleTrigger::displayDelay)
    .Field("playHoverAudio", &HoverInfoBubbleTrigger::playHoverAudio)
    .Field("suppressBubble", &HoverInfoBubbleTrigger::suppressBubble)
    .Field("hideOnMobile", &HoverInfoBubbleTrigger::hideOnMobile)
    .Field("bubbleOffset", &HoverInfoBubbleTrigger::bubbleOffset)
    .Field("aboveTarget", &HoverInfoBubbleTrigger::aboveTarget)
    .Field("bubbleContentKey", &HoverInfoBubbleTrigger::bubbleContentKey)
    .Field("overrideBubbleScaleX", &HoverInfoBubbleTrigger::overrideBubbleScaleX)
    .Field("bubbleScaleX", &HoverInfoBubbleTrigger::bubbleScaleX);
REGISTER_TYPE(DelayedHoverInfoBubble)
    .Field("highlightColor", &DelayedHoverInfoBubble::highlightColor)
    .Field("highlightScale", &DelayedHoverInfoBubble::highlightScale)
    .Field("highlightVisualScale", &DelayedHoverInfoBubble::highlightVisualScale)
    .Field("displayDelay", &DelayedHoverInfoBubble::displayDelay)
    .Field("playHoverAudio", &DelayedHoverInfoBubble::playHoverAudio)
    .Field("bubble", &DelayedHoverInfoBubble::bubble)
    .Field("label", &DelayedHoverInfoBubble::label)
    .Field("bubbleText", &DelayedHoverInfoBubble::bubbleText)
    .Field("bubbleContent", &DelayedHoverInfoBubble::bubbleContent);

namespace {

constexpr std::string_view kPanelTemplatePath = "Prefabs/UI/BaseInfo/HoverInfoBubblePanel";

// The parent of a dialogue panel comes first, whatever the target. Otherwise it is the target's
// root canvas, or its topmost object when it has no canvas. Null is left for a missing target
// without a dialogue.
SceneObject* GameplayParentOf(SceneObject* target) {
    const auto* dialogue = World::Current().FindFirst<DialoguePanel>(true);
    if (dialogue && dialogue->Object().Parent()) return dialogue->Object().Parent();
    if (!target) return nullptr;
    const Canvas* canvas = target->TryGetAbove<Canvas>();
    return canvas ? &canvas->Root().Object() : &target->Root();
}

// A screen's canvas has the screen's middle at its own.
bool IsOnLeftHalf(const SceneObject& element) {
    const Canvas* canvas = element.TryGetAbove<Canvas>();
    return canvas && canvas->Root().Transform().PointToLocal(element.Transform().Position()).x < 0;
}

// An element without a Selectable counts as usable.
bool IsUsable(const Component& element) {
    const auto* selectable = element.TryGet<Selectable>();
    return !selectable || selectable->IsInteractable();
}

void PlayHoverSound() {
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
}

}  // namespace

// ---- the shared bubble

HoverInfoBubblePanel* HoverInfoBubblePanel::GetOrCreateInstance(SceneObject* target) {
    // The template is loaded only when no panel exists yet. The result is null if it cannot be
    // loaded or carries no panel component, so callers must check it.
    HoverInfoBubblePanel* panel = TryGetExisting();
    if (!panel)
        if (const Ref<SceneObject> model = Load<SceneObject>(kPanelTemplatePath))
            panel = Instantiate(*model, {.parent = GameplayParentOf(target)}).TryGet<HoverInfoBubblePanel>();
    if (panel) panel->AttachToCanvasOf(target);
    return panel;
}

// Runs at every show, because targets may lie on different canvases. Rect and scale are set anew
// so that nothing from the former parent carries over, and the panel goes last among its siblings.
void HoverInfoBubblePanel::AttachToCanvasOf(SceneObject* target) {
    if (!target) return;
    if (SceneObject* parent = GameplayParentOf(target); parent != Object().Parent())
        Object().SetParent(parent, false);
    Transform().MakeRect().SetAll({}, Vector2::One(), {0.5f, 0.5f}, {}, {});
    Transform().SetLocalScale(Vector3::One());
    Object().MoveToEnd();
}

void HoverInfoBubblePanel::OnCreate() {
    Singleton::OnCreate();
    if (!bubbleRoot && body && body->ChildCount() > 0) bubbleRoot = body->Child(0);
    if (bubbleRoot) {
        // Scales and padding are recorded before ApplyFacing first changes them. Each later turn
        // starts from these records, so turns do not build on one another.
        bubbleText_ = bubbleRoot->TryGetBelow<Label>(true);
        defaultBubbleScale_ = bubbleRoot->Transform().LocalScale();
        if (const auto* layout = bubbleRoot->TryGet<LayoutGroup>()) defaultBubblePadding_ = layout->Padding();
    }
    if (bubbleText_) defaultTextScale_ = bubbleText_->Transform().LocalScale();
    HideAtOnce();
}

void HoverInfoBubblePanel::OnEnable() {
    for (Event<bool>* opened :
         {&SettingPanel::OnGamePaused, &RankingPanel::OnGamePaused, &HandBookPanel::OnHandbookStateChanged})
        subscriptions_ += opened->Subscribe([this](bool isOpen) {
            if (isOpen) HideBubble();
        });
    subscriptions_ += SettlementPanel::OnSettlementShown.Subscribe([this] { HideBubble(); });
}

void HoverInfoBubblePanel::OnDisable() {
    subscriptions_.Clear();
    HideAtOnce();
}

bool HoverInfoBubblePanel::ShowBubble(std::string_view contentKey, SceneObject* target, Vector2 offset,
                                      bool overrideScaleX, float bubbleScaleX, bool aboveTarget) {
    // A refusal comes before anything is changed, so a bubble already open for another target
    // stays as it is.
    if (contentKey.empty() || !target || !bubbleRoot || !bubbleText_ || !body || !canvasGroup) return false;
    AttachToCanvasOf(target);
    currentTarget_ = target;
    currentOffset_ = offset;
    // With the override, a positive scale faces right, and zero or a negative one faces left.
    // Without it, a target on the left half gets a bubble that faces right, towards the middle.
    isFacingRight_ = overrideScaleX ? bubbleScaleX > 0 : IsOnLeftHalf(*target);
    isAboveTarget_ = aboveTarget;
    SetBubbleActive(true);
    ApplyFacing();
    // Text and padding both affect the size, so they are set before the layout is rebuilt. Placing
    // at once spares the bubble a moment at its former position.
    bubbleText_->SetText(LocalizationKit::GetLocalizedTextOrOriginal("UI_Gameplay", contentKey));
    RefreshLayout();
    Place();

    // A fade-out still running would switch off the bubble just shown when it completes.
    fadeTween_.Kill();
    canvasGroup->SetAlpha(fadeDuration > 0 ? 0 : 1);
    if (fadeDuration > 0) fadeTween_ = FadeTo(*canvasGroup, 1, fadeDuration).SetUnscaled();
    return true;
}

// The text is mirrored with the bubble, and so reads the right way round.
void HoverInfoBubblePanel::ApplyFacing() {
    // Only the sign of x depends on the side: a default of 1.2 or -1.2 becomes 1.2 facing right
    // and -1.2 facing left. Above the target, y is made positive; otherwise it keeps its default
    // sign.
    const auto facing = [&](Vector3 scale) {
        return Vector3{std::abs(scale.x) * (isFacingRight_ ? 1.0f : -1.0f),
                       isAboveTarget_ ? std::abs(scale.y) : scale.y, scale.z};
    };
    bubbleRoot->Transform().SetLocalScale(facing(defaultBubbleScale_));
    bubbleText_->Transform().SetLocalScale(facing(defaultTextScale_));
    LayoutPadding padding = defaultBubblePadding_;
    // A mirrored bubble shows its left padding on the right. With 30 left and 10 right, the swap
    // gives 10 and 30, so on screen each side keeps its width.
    if (isFacingRight_ != (defaultBubbleScale_.x > 0)) std::swap(padding.left, padding.right);
    if (auto* layout = bubbleRoot->TryGet<LayoutGroup>()) layout->SetPadding(padding);
}

void HoverInfoBubblePanel::RefreshLayout() {
    // With a limit of 300, a text 420 wide gets 300 and one 180 wide gets -1. Writing the -1
    // matters, as the limit from an earlier long text would otherwise remain.
    if (auto* element = bubbleText_->TryGet<LayoutElement>())
        element->SetPreferredWidth(bubbleText_->PreferredSize().x > maxTextWidth ? maxTextWidth : -1);
    Layouts::RebuildNow(*bubbleRoot);
}

void HoverInfoBubblePanel::OnLateUpdate() {
    // The id stays set when the target has gone but the reference was not cleared, so Place still
    // runs once and hides the bubble. After that the id is 0 and nothing is done.
    if (currentTarget_.Id() != 0) Place();
}

void HoverInfoBubblePanel::Place() {
    if (!currentTarget_ || !body) return HideAtOnce();
    engine::Transform& target = currentTarget_->Transform();
    const Rect area = target.MakeRect().LocalRect();
    // For a target reaching from -50 to 50 across and -20 to 20 up, facing right and not above
    // gives (50, -20), and facing left and above gives (-50, 20). The offsets are added in the
    // target's own units, so they scale with it.
    const Vector2 corner{isFacingRight_ ? area.XMax() : area.x, isAboveTarget_ ? area.YMax() : area.y};
    body->Transform().SetPosition(target.PointToWorld(corner + currentOffset_ + panelOffset));
}

void HoverInfoBubblePanel::HideBubble(const SceneObject* target) {
    // The panel is shared: an element that is left after another has taken the panel must not
    // close the other's bubble.
    if (currentTarget_ && currentTarget_ == target) HideBubble();
}

void HoverInfoBubblePanel::HideBubble() {
    if (!canvasGroup || !body || !body->IsActive() || fadeDuration <= 0) return HideAtOnce();
    // With the target cleared, OnLateUpdate stops placing the bubble, and it fades out where it
    // stands. The parts stay active until the fade completes.
    currentTarget_ = nullptr;
    fadeTween_.Kill();
    fadeTween_ =
        FadeTo(*canvasGroup, 0, fadeDuration).SetUnscaled().OnComplete([this] { SetBubbleActive(false); });
}

void HoverInfoBubblePanel::HideAtOnce() {
    fadeTween_.Kill();
    currentTarget_ = nullptr;
    if (canvasGroup) canvasGroup->SetAlpha(0);
    SetBubbleActive(false);
}

void HoverInfoBubblePanel::SetBubbleActive(bool isActive) const {
    for (SceneObject* part : {body.Get(), bubbleRoot.Get()})
        if (part) part->SetActive(isActive);
}

// ---- its trigger

void HoverInfoBubbleTrigger::OnCreate() {
    HoverHighlight::LetOnlyElementTakePointer(Object());
}

// Asked on entry and again after the delay, since the input gate, the button or the content may
// change in between.
bool HoverInfoBubbleTrigger::CanShow() const {
    return IsActiveAndEnabled() && !suppressBubble &&
           !(hideOnMobile && MobileTooltipInteraction::Enabled()) && Transform().TryRect() &&
           !bubbleContentKey.empty() && GameplayInputGate::CanHandleGameplayHover() && IsUsable(*this);
}

void HoverInfoBubbleTrigger::SetBubbleContent(std::string content, float delay) {
    bubbleContentKey = std::move(content);
    displayDelay = std::max(0.0f, delay);
    // Under the pointer, the wait starts over with the new content and delay. A negative delay has
    // become 0, which shows without waiting.
    if (isPointerInside_) StartShow();
}

void HoverInfoBubbleTrigger::OnPointerEnter(PointerEvent* /*event*/) {
    if (!CanShow()) return;
    isPointerInside_ = true;
    if (playHoverAudio) PlayHoverSound();
    StartShow();
}

void HoverInfoBubbleTrigger::StartShow() {
    // Stopping the earlier wait keeps a single one pending, however often the content is set.
    pendingShow_.Stop();
    pendingShow_ = StartRoutine(ShowAfterDelay());
}

Routine HoverInfoBubbleTrigger::ShowAfterDelay() {
    if (displayDelay > 0) co_await RealDelay(displayDelay);
    if (!CanShow()) co_return;
    if (HoverInfoBubblePanel* panel = HoverInfoBubblePanel::GetOrCreateInstance(&Object()))
        panel->ShowBubble(bubbleContentKey, &Object(), bubbleOffset, overrideBubbleScaleX, bubbleScaleX,
                          aboveTarget);
}

void HoverInfoBubbleTrigger::OnPointerExit(PointerEvent* event) {
    if (!HoverHighlight::IsPointerStillInside(*this, event)) Leave();
}

void HoverInfoBubbleTrigger::Leave() {
    isPointerInside_ = false;
    pendingShow_.Stop();
    // Leaving asks for an existing panel, so it does not create one just to hide it.
    if (HoverInfoBubblePanel* panel = HoverInfoBubblePanel::TryGetExisting()) panel->HideBubble(&Object());
}

// ---- a bubble of its own

void DelayedHoverInfoBubble::OnCreate() {
    // The parts must be found first: the highlight needs the label, and the loop below needs the
    // bubble.
    FindParts();
    HoverHighlight::LetOnlyElementTakePointer(Object());
    highlight_.Attach(Object(), label.Get());
    if (bubble) {
        // A bubble that took the pointer could end the hover that opened it. This covers what the
        // call above leaves out: a bubble assigned from elsewhere, or an element without a graphic
        // of its own.
        for (Graphic* graphic : bubble->GetAllBelow<Graphic>(true)) graphic->SetPointerTarget(false);
        bubble->SetActive(false);
    }
}

// Parts already assigned are kept. The bubble's label is sought below its child "Text", or below
// the whole bubble if there is no such child.
void DelayedHoverInfoBubble::FindParts() {
    if (!bubble) bubble = Object().FindChild("Bubble");
    if (const SceneObject* text = HoverHighlight::FindPart(Object(), "Text"); text && !label)
        label = text->TryGetBelow<Label>(true);
    if (bubble && !bubbleText) {
        const SceneObject* text = bubble->FindChild("Text");
        bubbleText = (text ? *text : *bubble).TryGetBelow<Label>(true);
    }
}

void DelayedHoverInfoBubble::OnPointerEnter(PointerEvent* /*event*/) {
    if (!IsUsable(*this)) return;
    if (playHoverAudio) PlayHoverSound();
    pendingShow_.Stop();
    pendingShow_ = StartRoutine(ShowAfterDelay());
    // The highlight comes at once, while the bubble waits for its delay.
    SetHighlighted(true);
}

Routine DelayedHoverInfoBubble::ShowAfterDelay() {
    if (displayDelay > 0) co_await RealDelay(displayDelay);
    if (!bubble) co_return;
    // Empty content leaves the label with the text it already has.
    if (bubbleText && !bubbleContent.empty()) bubbleText->SetText(bubbleContent);
    bubble->SetActive(true);
    // The new text may change the size, so the layout is rebuilt after it is set and the bubble is
    // active.
    Layouts::RebuildNow(*bubble);
}

void DelayedHoverInfoBubble::SetHighlighted(bool isHighlighted) {
    highlight_.Set(isHighlighted, {highlightColor, highlightScale, highlightVisualScale});
}

void DelayedHoverInfoBubble::OnPointerExit(PointerEvent* event) {
    if (!HoverHighlight::IsPointerStillInside(*this, event)) Leave();
}

void DelayedHoverInfoBubble::Leave() {
    // Without this, a wait begun before the pointer left would still open the bubble.
    pendingShow_.Stop();
    if (bubble) bubble->SetActive(false);
    SetHighlighted(false);
}

}  // namespace game

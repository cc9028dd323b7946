/*
 * Ends an endless run when the button on this object is held long enough, and tells the player of
 * it in a hint bubble. The pointer handlers start and stop the hold, and OnUpdate carries it on:
 * Holding fills the stroke from the time the pointer events report, until the run is won, and
 * Returning drains it back to Idle. Both share holdElapsed_. The bubble comes up in Idle alone,
 * and tipState_ keeps it away for the rest of a round once it was dismissed. OnCreate has to build
 * the stroke first, as no press starts a hold without it.
 */
#include "run/hud/endless_victory_long_press.h"

#include "core/language/localization_kit.h"
#include "engine/base/numbers.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "run/hud/sprite_alpha_progress_outline.h"
#include "run/loop/level_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(EndlessVictoryLongPress)
    .Field("holdDuration", &EndlessVictoryLongPress::holdDuration)
    .Field("normalClickMaxDuration", &EndlessVictoryLongPress::normalClickMaxDuration)
    .Field("progressReturnDuration", &EndlessVictoryLongPress::progressReturnDuration)
    .Field("outlinePadding", &EndlessVictoryLongPress::outlinePadding)
    .Field("outlineWidth", &EndlessVictoryLongPress::outlineWidth)
    .Field("progressColor", &EndlessVictoryLongPress::progressColor)
    .Field("previewBubble", &EndlessVictoryLongPress::previewBubble)
    .Field("bubbleOffset", &EndlessVictoryLongPress::bubbleOffset)
    .Field("bubblePadding", &EndlessVictoryLongPress::bubblePadding);

namespace {

constexpr std::string_view kBubbleTemplate = "Prefabs/UI/BaseInfo/HoverInfoBubble";
constexpr const char* kBubbleName = "EndlessVictoryHoverTip";
constexpr const char* kStrokeName = "EndlessVictoryHoldProgress";
// A floor for progressReturnDuration, which the speed of the return is divided by: with 0 set
// there, a full stroke still takes 0.05 s.
constexpr float kLeastReturnSeconds = 0.05f;
constexpr int kBubbleOrderAboveCanvas = 100;

// Asks the input itself and not the button's handlers, so a press elsewhere on the screen sends
// the hint away too.
bool WasPressedAnywhere() {
    const Input& input = Input::Shared();
    return input.MouseWentDown(0) || std::ranges::any_of(input.Touches(), [](const Touch& touch) {
               return touch.phase == TouchPhase::Began;
           });
}

// The bubble lies over the rest of its canvas, and the pointer passes through it.
void ConfigureTipBubbleCanvas(SceneObject& bubble, const Canvas* root) {
    for (Graphic* graphic : bubble.GetAllBelow<Graphic>(true)) graphic->SetPointerTarget(false);
    Canvas& canvas = bubble.GetOrAdd<Canvas>();
    canvas.SetOverridesSorting(true);
    if (root) canvas.SetSortingLayer(root->SortingLayer());
    canvas.SetSortingOrder(root ? root->SortingOrder() + kBubbleOrderAboveCanvas : 1000);
    CanvasGroup& group = bubble.GetOrAdd<CanvasGroup>();
    group.SetAlpha(1);
    group.SetInteractable(false);
    group.SetBlocksPointer(false);
}

}  // namespace

void EndlessVictoryLongPress::OnCreate() {
    CreateOwnedTipBubble();
    CreateProgressVisual();
}

void EndlessVictoryLongPress::CreateOwnedTipBubble() {
    tipBubble_ = Object().FindChild(kBubbleName);
    if (!tipBubble_) {
        const Ref<SceneObject> bubbleTemplate = Load<SceneObject>(kBubbleTemplate);
        // Holding works without the bubble; ShowTipIfAvailable then finds no label and returns.
        if (!bubbleTemplate) return;
        tipBubble_ = Instantiate(*bubbleTemplate, Object());
        tipBubble_->SetName(kBubbleName);
    }
    RectTransform& rect = tipBubble_->Transform().MakeRect();
    rect.SetAnchors({}, {});
    rect.SetAnchoredPosition(bubbleOffset);
    if (auto* layout = tipBubble_->TryGet<HorizontalLayout>()) layout->SetPadding(bubblePadding);
    const Canvas* canvas = Object().TryGetAbove<Canvas>();
    ConfigureTipBubbleCanvas(*tipBubble_, canvas ? &canvas->Root() : nullptr);
    HideTip();
}

void EndlessVictoryLongPress::CreateProgressVisual() {
    const SceneObject* existing = Object().FindChild(kStrokeName);
    progressOutline_ = existing ? existing->TryGet<SpriteAlphaProgressOutline>() : nullptr;
    if (!progressOutline_) {
        SceneObject& stroke = Object().AddChild(kStrokeName);
        stroke.SetLayer(Object().Layer());
        progressOutline_ = stroke.Add<SpriteAlphaProgressOutline>();
        // Stretched over the button, with the padding counted once for each side: 3 makes the
        // stroke 6 wider and higher.
        progressOutline_->Rect().SetAll({0, 0}, {1, 1}, {0.5f, 0.5f}, {},
                                        Vector2::One() * (2 * outlinePadding));
        progressOutline_->SetPointerTarget(false);
        progressOutline_->SetColor(progressColor);
    }
    ResetHold();
}

// Runs at each press that starts a hold, so the stroke follows the picture the button shows at
// that time.
void EndlessVictoryLongPress::SyncProgressSprite() {
    const Button* button = TryGet<Button>();
    if (const auto* image = button ? dynamic_cast<const Image*>(button->TargetGraphic()) : nullptr)
        progressOutline_->Configure(image->Sprite(), outlineWidth);
}

bool EndlessVictoryLongPress::CanFinishEndlessRun() const {
    const Button* button = TryGet<Button>();
    const LevelManager* level = LevelManager::TryGetExisting();
    // CompleteHold switches the button off, so this also keeps a run from being won twice.
    return button && level && level->CanFinishEndlessRun() && button->IsInteractable();
}

bool EndlessVictoryLongPress::IsUnderPointer(const PointerEvent& event) const {
    return ContainsScreenPoint(Transform().MakeRect(), event.position, CameraOf(Transform()));
}

// The hint goes first and sees the hold as the last frame left it. A hold that UpdateHold breaks
// off starts to run back in the next frame.
void EndlessVictoryLongPress::OnUpdate() {
    UpdateTip();
    if (hold_ == Hold::Returning)
        UpdateReturningProgress();
    else if (hold_ == Hold::Holding)
        UpdateHold();
}

void EndlessVictoryLongPress::OnDisable() {
    isPointerInside_ = false;
    ResetHold();
    HideTip();
}

// ---- the pointer

void EndlessVictoryLongPress::OnPointerDown(PointerEvent* event) {
    // A press turned down here sets no pressedBy_, so its release passes OnPointerUp untouched and
    // stays a plain click.
    if ((event && event->button != PointerButton::Left) || !CanFinishEndlessRun() || !progressOutline_)
        return;
    hold_ = Hold::Holding;
    holdElapsed_ = 0;
    pressedBy_ = event ? event->pointerId : PointerEvent::kMouseLeft;
    // The round is noted before the dismissal; otherwise a new round seen later would lift it at
    // once.
    RefreshTipRound();
    tipState_.Dismiss();
    HideTip();
    SyncProgressSprite();
    progressOutline_->SetProgress(0);
    progressOutline_->Object().SetActive(true);
}

void EndlessVictoryLongPress::OnPointerUp(PointerEvent* event) {
    // Also after a window has ended the hold: a long press is no click.
    const float held = HeldSeconds();
    // held was read before this empties pressedBy_; afterwards HeldSeconds gives 0, and a long
    // press would pass for a click.
    if (!std::exchange(pressedBy_, std::nullopt)) return;
    // With the default limit, 0.2 s over the button stays a click; 0.3 s, or a release beside it,
    // doesn't.
    if (event && (held > normalClickMaxDuration || !IsUnderPointer(*event))) event->isClickEligible = false;
    if (hold_ == Hold::Holding) BeginProgressReturn();
}

void EndlessVictoryLongPress::OnPointerEnter(PointerEvent*) {
    isPointerInside_ = true;
    if (hold_ == Hold::Idle && !isTipDisplayed_) ShowTipIfAvailable(false);
}

void EndlessVictoryLongPress::OnPointerExit(PointerEvent* event) {
    // An exit that isn't complete, or with the pointer still over the rectangle, leaves the hold
    // running.
    if (event && (!event->hasFullyExited || IsUnderPointer(*event))) return;
    isPointerInside_ = false;
    if (hold_ == Hold::Holding) {
        if (event) event->isClickEligible = false;
        BeginProgressReturn();
    }
    HideTip();
}

// ---- the hint

void EndlessVictoryLongPress::RefreshTipRound() {
    if (const LevelManager* level = LevelManager::TryGetExisting()) tipState_.ObserveRound(level->Round());
}

void EndlessVictoryLongPress::UpdateTip() {
    RefreshTipRound();
    if (isTipDisplayed_ && WasPressedAnywhere()) {
        tipState_.Dismiss();
        HideTip();
    }
    // No exit is told when the sign is pulled up from under a resting pointer.
    if (!ContainsScreenPoint(Transform().MakeRect(), InputHelper::InputPosition().XY(),
                             CameraOf(Transform())))
        isPointerInside_ = false;
    // A finger can't rest on the button without pressing it, so it gets the hint unasked.
    const bool isWanted =
        previewBubble || ((isPointerInside_ || InputHelper::IsTouchInUse()) && CanFinishEndlessRun());
    if (isWanted && !isTipDisplayed_ && hold_ == Hold::Idle) ShowTipIfAvailable(previewBubble);
    if (!isWanted && isTipDisplayed_) HideTip();
}

void EndlessVictoryLongPress::ShowTipIfAvailable(bool ignoreAvailability) {
    // OnPointerEnter comes here without UpdateTip, so the round is noted here too, before
    // Dismissed is read.
    RefreshTipRound();
    Label* label = tipBubble_ ? tipBubble_->TryGetBelow<Label>(true) : nullptr;
    // A preview skips the question whether the run can be ended, but a dismissal holds for it as
    // well.
    if (tipState_.Dismissed || !label || (!ignoreAvailability && !CanFinishEndlessRun())) return;
    const std::string text = LocalizationKit::GetLocalizedText("UI_Gameplay", "EndlessVictoryLongPressTip");
    label->SetText(text.find_first_not_of(" \t\n") == std::string::npos ? "长按可胜利并返回营地" : text);
    tipBubble_->SetActive(true);
    tipBubble_->MoveToEnd();
    // Laid out at once, so the bubble doesn't show the new text in the size of the old.
    Layouts::RebuildNow(*tipBubble_);
    isTipDisplayed_ = true;
}

void EndlessVictoryLongPress::HideTip() {
    isTipDisplayed_ = false;
    if (tipBubble_) tipBubble_->SetActive(false);
}

// ---- the hold

void EndlessVictoryLongPress::UpdateHold() {
    // A run that can't be ended any more drops the stroke at once; a lock on the input lets it run
    // back.
    if (!CanFinishEndlessRun()) return ResetHold();
    if (GameplayInputGate::IsLocked()) return BeginProgressReturn();
    // Read whole from the pointer events rather than summed from frames here. One second of four
    // gives a progress of 0.25.
    holdElapsed_ = HeldSeconds();
    progressOutline_->SetProgress(holdElapsed_ / holdDuration);
    if (holdElapsed_ >= holdDuration) CompleteHold();
}

float EndlessVictoryLongPress::HeldSeconds() const {
    return pressedBy_ ? static_cast<float>(World().Module<PointerEvents>().HeldSeconds(*pressedBy_)) : 0;
}

void EndlessVictoryLongPress::BeginProgressReturn() {
    // A press let go before the first UpdateHold has nothing to run back.
    if (!progressOutline_ || holdElapsed_ <= 0) return ResetHold();
    hold_ = Hold::Returning;
}

void EndlessVictoryLongPress::UpdateReturningProgress() {
    // Held seconds given back for each real second: 4 / 0.5 is 8, so a half-filled stroke, 2 s, is
    // gone after 0.25 s.
    const float speed = holdDuration / std::max(progressReturnDuration, kLeastReturnSeconds);
    holdElapsed_ = MoveTowards(holdElapsed_, 0, speed * Clock().UnscaledDelta());
    progressOutline_->SetProgress(holdElapsed_ / holdDuration);
    if (holdElapsed_ <= 0) ResetHold();
}

void EndlessVictoryLongPress::ResetHold() {
    hold_ = Hold::Idle;
    holdElapsed_ = 0;
    if (!progressOutline_) return;
    progressOutline_->SetProgress(0);
    progressOutline_->Object().SetActive(false);
}

// The button is switched off before Victory, so whatever that sets off finds CanFinishEndlessRun
// false. UpdateHold has just had the same method confirm button and level, hence no check of
// either here.
void EndlessVictoryLongPress::CompleteHold() {
    ResetHold();
    HideTip();
    Get<Button>().SetInteractable(false);
    LevelManager::TryGetExisting()->Victory();
}

}  // namespace game

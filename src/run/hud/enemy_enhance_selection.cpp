/*
 * Plays the card's life as tween sequences: Show() measures the layout, then unrolls it, and
 * Hide() shrinks the card and sends it along a curve to a flag, or just shrinks it when there is
 * no flag. One sequence runs at a time, held in currentSequence_, and each new one kills the last.
 * During the unrolling the layouts are switched off, which layoutStateOverridden_ records so that
 * they are restored once. Gameplay input is locked from Show() until FinishHide() or destruction.
 * SetEnemyEnhanceData() should fill the card before Show(), because the height is measured from
 * its content.
 */
#include "run/hud/enemy_enhance_selection.h"

#include "catalog/records/enemy_tag.h"
#include "core/language/localization_kit.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/language/localized_text.h"
#include "engine/registry/register.h"
#include "engine/render/trail_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "run/hud/enemy_enhance_manager.h"
#include "run/hud/enemy_enhance_progress_system.h"

namespace game {

REGISTER_TYPE(EnemyEnhanceSelection)
    .Field("MainRect", &EnemyEnhanceSelection::MainRect)
    .Field("BgRect", &EnemyEnhanceSelection::BgRect)
    .Field("container", &EnemyEnhanceSelection::container)
    .Field("icon", &EnemyEnhanceSelection::icon)
    .Field("enhanceName", &EnemyEnhanceSelection::enhanceName)
    .Field("enhanceDescription", &EnemyEnhanceSelection::enhanceDescription)
    .Field("waveNumber", &EnemyEnhanceSelection::waveNumber)
    .Field("TitleRect", &EnemyEnhanceSelection::TitleRect)
    .Field("HangingScrollLayoutGroup", &EnemyEnhanceSelection::HangingScrollLayoutGroup)
    .Field("ScrollBodyLayoutGroup", &EnemyEnhanceSelection::ScrollBodyLayoutGroup)
    .Operation("Hide", &EnemyEnhanceSelection::Hide);

namespace {

constexpr float kShowSeconds = 0.45f;
// A hide with a flight lasts 0.7 seconds, shrinking and then flying; the plain one takes
// kPlainHideSeconds alone.
constexpr float kShrinkSeconds = 0.2f;
constexpr float kFlightSeconds = 0.5f;
constexpr float kPlainHideSeconds = 0.25f;
// World units by which the flight swings out to the right.
constexpr float kCurveHeight = 5;
// The share of the remaining turn taken per second, not degrees.
constexpr float kTurnPerSecond = 10;
// A shorter step (squared) says too little about the heading.
constexpr float kLeastStep = 0.001f;

RectTransform& RectOf(const Component& component) {
    return component.Transform().MakeRect();
}

}  // namespace

void EnemyEnhanceSelection::OnCreate() {
    // Show() animates this width from zero, so the full value has to be read beforehand.
    titleWidth_ = TitleRect->Transform().MakeRect().Size().x;
    SceneObject* tail = Object().FindBelow("EnemyEnhanceHideTail");
    if (!tail) return;
    hideTail_ = tail->TryGet<TrailRenderer>();
    // It must not shrink with the card.
    if (tail->IsBelow(container->Object())) tail->SetParent(&Object());
}

void EnemyEnhanceSelection::OnDestroy() {
    // A card destroyed while it shows never reaches FinishHide(), and its lock would otherwise
    // remain.
    GameplayInputGate::UnlockAll(this);
}

// An unknown tag, or a missing manager, leaves the card's earlier content in place.
void EnemyEnhanceSelection::SetEnemyEnhanceData(std::string_view enemyTagID, std::int32_t round) {
    const auto* manager = EnemyEnhanceManager::TryGetExisting();
    const EnemyTagSO* tag = manager ? manager->GetEnemyTagByID(enemyTagID) : nullptr;
    if (!tag) return;
    const EnemyTagTexts texts(*tag);
    icon->SetSprite(tag->Icon);
    enhanceName->binding.Set(EnemyTagTexts::kTable, texts.nameKey);
    enhanceDescription->binding.Set(EnemyTagTexts::kTable, texts.descriptionKey, texts.descriptionArguments);
    // Players count rounds from 1: round 4 is shown as 5.
    waveNumber->binding.SetArguments({round + 1});
}

void EnemyEnhanceSelection::Show() {
    // Killed before anything is set up, so that the old sequence's kill callback acts on the old
    // state and not on the new one.
    currentSequence_.Kill();
    isShown_ = true;
    GameplayInputGate::LockAll(this);
    MainRect->SetActive(true);
    BgRect->SetEnabled(true);
    container->Object().SetActive(true);
    StopHideTail();

    // The sizes must be taken while the objects are active and before title and body are set to
    // zero below.
    const Vector2 target = PrepareShowLayoutState();
    RectTransform& title = TitleRect->Transform().MakeRect();
    RectTransform& body = RectOf(*ScrollBodyLayoutGroup);
    container->SetAlpha(0);
    title.SetWidth(0);
    body.SetHeight(0);

    Sequence unroll;
    unroll.Append(FadeTo(*container, 1, kShowSeconds));
    // One progress value drives both sizes. It runs linearly because the easing is applied inside:
    // OutBack goes a little beyond 1 before it settles, so the scroll opens slightly too far and
    // springs back.
    unroll.Join(Progress(kShowSeconds, [&title, &body, target](float part) {
                    const float grown = Evaluate(Ease::OutBack, part);
                    title.SetWidth(target.x * grown);
                    body.SetHeight(target.y * grown);
                }).SetEase(Ease::Linear));
    // Used for both completion and kill, so it may run twice; the flag in RestoreShowLayoutState()
    // makes the second call do nothing. The Ref guards against the card being gone by then.
    const auto restore = [self = Ref(this)] {
        if (self) self->RestoreShowLayoutState();
    };
    currentSequence_ = unroll.SetUnscaled().SetTarget(*this).OnComplete(restore).OnKill(restore);
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_EnemyEnhance_Enter);
}

// Measures the title's width and the body's height, then keeps the layouts from undoing the unrolling.
Vector2 EnemyEnhanceSelection::PrepareShowLayoutState() {
    // A flight leaves the container moved, turned and scaled to zero, so it is reset before
    // measuring.
    container->Transform().SetLocalScale({1, 1, 1});
    container->Transform().SetLocalPosition({});
    container->Transform().SetLocalAngle(0);
    ScrollBodyLayoutGroup->SetEnabled(true);
    Layouts::RebuildNow(container->Object());
    // If the layout reports no preferred height, the body's present height is used.
    const float preferred = Layouts::PreferredSize(ScrollBodyLayoutGroup->Object(), LayoutAxis::Vertical);
    const float height = preferred > 0 ? preferred : RectOf(*ScrollBodyLayoutGroup).Size().y;
    // With these two still at work, a layout pass would overwrite the width and height that the
    // tween sets.
    HangingScrollLayoutGroup->SetControlsHeight(false);
    ScrollBodyLayoutGroup->SetEnabled(false);
    layoutStateOverridden_ = true;
    return {titleWidth_, height};
}

void EnemyEnhanceSelection::RestoreShowLayoutState() {
    // Clearing the flag first makes repeated calls harmless. The title may already be gone when a
    // kill callback comes late.
    if (!std::exchange(layoutStateOverridden_, false) || !TitleRect) return;
    TitleRect->Transform().MakeRect().SetWidth(titleWidth_);
    HangingScrollLayoutGroup->SetControlsHeight(true);
    ScrollBodyLayoutGroup->SetEnabled(true);
}

void EnemyEnhanceSelection::Hide() {
    // A second click would otherwise start the flight anew, or end the state twice.
    if (!std::exchange(isShown_, false)) return;
    // Hiding may interrupt the unrolling, so the layouts are put back at full size before the card
    // shrinks.
    currentSequence_.Kill();
    RestoreShowLayoutState();
    BgRect->SetEnabled(false);
    const auto* row = EnemyEnhanceProgressSystem::TryGetExisting();
    const EnemyEnhanceProgressFlag* flag = row ? row->GetNextWaveFlag() : nullptr;
    // Without a row, or a waiting flag in it, there is nowhere to fly to.
    if (!flag) return SimpleHide();

    const Vector3 start = container->Transform().Position();
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnChestOpen, start.XY());
    Sequence flight;
    // The card is at scale zero before the flight starts, so what is seen travelling is the tail.
    // That is why OnCreate() moves the tail out of the container.
    flight.Append(ScaleTo(container->Transform(), 0.0f, kShrinkSeconds).SetEase(Ease::InQuad));
    flight.AppendCall([this, start] { StartHideTail(start); });
    flight.Append(CreateCurveMoveTween(start, flag->Transform().Position(), kFlightSeconds));
    flight.Join(FadeTo(*container, 0, kFlightSeconds).SetEase(Ease::InQuad));
    PlayHide(flight);
}

void EnemyEnhanceSelection::SimpleHide() {
    // Cleared here too, since callers may come straight to this method; a later Hide() then
    // returns at once.
    isShown_ = false;
    currentSequence_.Kill();
    RestoreShowLayoutState();
    Sequence shrink;
    shrink.Append(ScaleTo(container->Transform(), 0.0f, kPlainHideSeconds).SetEase(Ease::InQuad));
    shrink.Join(FadeTo(*container, 0, kPlainHideSeconds));
    PlayHide(shrink);
}

// Completion leads to FinishHide(), which ends the state and unlocks the input. A kill merely
// stops the tail, so a Show() that interrupts a hide keeps its own lock and state.
void EnemyEnhanceSelection::PlayHide(Sequence sequence) {
    currentSequence_ = sequence.SetUnscaled()
                           .SetTarget(*this)
                           .OnComplete([this] { FinishHide(); })
                           .OnKill([self = Ref(this)] {
                               if (self) self->StopHideTail();
                           });
}

void EnemyEnhanceSelection::FinishHide() {
    StopHideTail();
    MainRect->SetActive(false);
    container->Object().SetActive(false);
    // The look is reset while hidden, so nothing of the shrinking or turning is left for the next
    // time.
    container->Transform().SetLocalScale({1, 1, 1});
    container->Transform().SetLocalAngle(0);
    container->SetAlpha(1);
    if (auto* manager = EnemyEnhanceManager::TryGetExisting()) manager->ExitEnemyEnhanceState();
    GameplayInputGate::UnlockAll(this);
}

// At t = 0 this is p0 and at t = 1 it is p2. At 0.5 it is a quarter of each end plus half of p1,
// so the curve is drawn towards p1 without reaching it.
Vector3 EnemyEnhanceSelection::QuadraticBezier(Vector3 p0, Vector3 p1, Vector3 p2, float t) {
    return p0 * ((1 - t) * (1 - t)) + p1 * (2 * (1 - t) * t) + p2 * (t * t);
}

Tween EnemyEnhanceSelection::CreateCurveMoveTween(Vector3 start, Vector3 end, float seconds) {
    // The control point lies 5 units right of the midpoint, so the curve itself passes 2.5 units
    // right of it at t = 0.5.
    const Vector3 control = (start + end) * 0.5f + Vector3{kCurveHeight, 0, 0};
    // The lambda keeps `last` and `angle` from frame to frame, which is why it is mutable.
    auto move = [this, start, control, end, last = start,
                 angle = container->Transform().Angle()](float t) mutable {
        const Vector3 position = QuadraticBezier(start, control, end, t);
        container->Transform().SetPosition(position);
        const Vector3 step = position - std::exchange(last, position);
        if (step.x * step.x + step.y * step.y > kLeastStep) {
            // The quarter turn makes the container's up side face the way it moves: straight up
            // gives 0 degrees, to the right gives −90.
            const float heading = exact::Atan2(step.y, step.x) * kRadiansToDegrees - 90;
            // Turns the shorter way round by part of what is left: a frame of 0.02 seconds takes a
            // fifth of it. The clamp keeps a long frame from turning past the heading. Unscaled
            // time matches the sequence.
            angle += DeltaAngle(angle, heading) * Clamp01(kTurnPerSecond * Clock().UnscaledDelta());
            container->Transform().SetAngle(angle);
        }
        UpdateHideTail(position);
    };
    return Progress(seconds, move).SetEase(Ease::InQuad);
}

void EnemyEnhanceSelection::StartHideTail(Vector3 position) {
    if (!hideTail_) return;
    // Moved before it is cleared and starts emitting, or a streak would run from its old place to
    // the new one.
    UpdateHideTail(position);
    hideTail_->Clear();
    hideTail_->SetEnabled(true);
    hideTail_->isEmitting = true;
}

void EnemyEnhanceSelection::UpdateHideTail(Vector3 position) {
    if (hideTail_) hideTail_->Transform().SetPosition(position);
}

void EnemyEnhanceSelection::StopHideTail() {
    // Ends the emitting without clearing what has already been drawn.
    if (hideTail_) hideTail_->isEmitting = false;
}

}  // namespace game

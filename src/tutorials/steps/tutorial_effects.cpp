/*
 * Moves, scales and fades a view over time. PlayOn binds each enabled effect to the view and
 * starts it, and the list it returns is for the caller to update and at last to hand to StopAll.
 * EffectBase keeps the clock and the playing flag, and calls the hooks of the concrete effect.
 * Floating writes the position, pulse the scale and the graphic's alpha, and the fades the canvas
 * group's alpha, so they can run side by side.
 */
#include "tutorials/steps/tutorial_effects.h"

#include "engine/base/exact_math.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/graphic.h"

namespace game {

REGISTER_TYPE(FadeInEffect)
    .Field("duration", &FadeInEffect::duration)
    .Field("startAlpha", &FadeInEffect::startAlpha)
    .Field("endAlpha", &FadeInEffect::endAlpha);
REGISTER_TYPE(FadeOutEffect).Base<FadeInEffect>();
REGISTER_TYPE(FloatingEffect)
    .Field("amplitude", &FloatingEffect::amplitude)
    .Field("speed", &FloatingEffect::speed)
    .Field("direction", &FloatingEffect::direction);
REGISTER_TYPE(PulseEffect)
    .Field("speed", &PulseEffect::speed)
    .Field("scaleAmplitude", &PulseEffect::scaleAmplitude)
    .Field("alphaAmplitude", &PulseEffect::alphaAmplitude)
    .Field("baseAlpha", &PulseEffect::baseAlpha);
REGISTER_TYPE(EffectSettings)
    .Field("floatingEnabled", &EffectSettings::floatingEnabled)
    .Field("floatingEffect", &EffectSettings::floatingEffect)
    .Field("fadeInEnabled", &EffectSettings::fadeInEnabled)
    .Field("fadeInEffect", &EffectSettings::fadeInEffect)
    .Field("pulseEnabled", &EffectSettings::pulseEnabled)
    .Field("pulseEffect", &EffectSettings::pulseEffect)
    .Field("fadeOutEnabled", &EffectSettings::fadeOutEnabled)
    .Field("fadeOutEffect", &EffectSettings::fadeOutEffect);

namespace {

EffectSettings::Effects PlayOn(SceneObject& view, EffectSettings::Effects effects) {
    for (IEffect* effect : effects) {
        effect->Initialize(view);
        effect->Play();
    }
    return effects;
}

}  // namespace

void EffectBase::Initialize(SceneObject& view) {
    target_ = view;
    isPlaying_ = false;
}

void EffectBase::Play() {
    if (!target_) return;
    isPlaying_ = true;
    time_ = 0;
    OnPlay();
}

void EffectBase::Stop() {
    // Cleared before OnStop, because FloatingEffect then gets a zero offset and puts the view back
    // at its base.
    isPlaying_ = false;
    if (target_) OnStop();
}

void EffectBase::Update() {
    // A module waits for its exit effects, so one that has lost its view must end.
    isPlaying_ = isPlaying_ && target_;
    if (!isPlaying_) return;
    // Unscaled, so effects go on while a step has set the time scale to 0.
    time_ += target_->World().Clock().UnscaledDelta();
    OnUpdate();
}

void EffectBase::Reset() {
    isPlaying_ = false;
    time_ = 0;
    if (target_) OnReset();
}

void FadeInEffect::SetAlpha(float alpha) const {
    if (auto* group = target_->TryGet<CanvasGroup>()) group->SetAlpha(alpha);
}

void FadeInEffect::OnUpdate() {
    // Decided before the division, so a duration of 0 ends at once at endAlpha. With the defaults,
    // 0.15 s of 0.3 s gives alpha 0.5.
    isPlaying_ = time_ < duration;
    SetAlpha(isPlaying_ ? Lerp(startAlpha, endAlpha, time_ / duration) : endAlpha);
}

FadeOutEffect::FadeOutEffect() {
    duration = 0.1f;
    std::swap(startAlpha, endAlpha);
}

Vector2 FloatingEffect::GetCurrentOffset() const {
    // The direction is normalised, so its length does not change the swing. With the defaults the
    // offset first peaks at (0, 10) after about 0.79 s, when time_ * 2 reaches pi / 2.
    return isPlaying_ ? direction.Normalized() * (exact::Sin(time_ * speed) * amplitude) : Vector2{};
}

void FloatingEffect::OnPlay() {
    // A position already held is kept, so playing again in mid-swing does not take the displaced
    // place for the base.
    if (!basePosition_) basePosition_ = target_->Transform().MakeRect().AnchoredPosition();
}

void FloatingEffect::OnUpdate() {
    if (basePosition_)
        target_->Transform().MakeRect().SetAnchoredPosition(*basePosition_ + GetCurrentOffset());
}

void PulseEffect::Initialize(SceneObject& view) {
    EffectBase::Initialize(view);
    originalScale_ = view.Transform().LocalScale();
}

void PulseEffect::Swing(float amount) const {
    // The amount runs from -1 to 1: by default the scale goes from 0.9 to 1.1 times the original
    // and the alpha from 0.1 to 0.5.
    target_->Transform().SetLocalScale(originalScale_ * (1 + amount * scaleAmplitude));
    if (auto* graphic = target_->TryGet<Graphic>()) graphic->SetAlpha(baseAlpha + amount * alphaAmplitude);
}

EffectSettings::Effects EffectSettings::GetEnabledEffects() {
    Effects effects;
    if (floatingEnabled) effects.push_back(&floatingEffect);
    if (fadeInEnabled) effects.push_back(&fadeInEffect);
    if (pulseEnabled) effects.push_back(&pulseEffect);
    return effects;
}

EffectSettings::Effects EffectSettings::GetEnabledExitEffects() {
    return fadeOutEnabled ? Effects{&fadeOutEffect} : Effects{};
}

EffectSettings::Effects EffectSettings::InitializeAndPlay(SceneObject& view) {
    return PlayOn(view, GetEnabledEffects());
}

EffectSettings::Effects EffectSettings::InitializeAndPlayExit(SceneObject& view) {
    return PlayOn(view, GetEnabledExitEffects());
}

void EffectSettings::StopAll(Effects& running) {
    for (IEffect* effect : std::exchange(running, {})) {
        // Stop has to come first, as it needs the base position that Reset drops. A fade ends up
        // back at its startAlpha.
        effect->Stop();
        effect->Reset();
    }
}

}  // namespace game

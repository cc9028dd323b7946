#include "field/grid/input/binding_tip.h"

#include "engine/base/exact_math.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace game {

REGISTER_TYPE(BindingTip)
    .Field("tipText", &BindingTip::tipText)
    .Field("floatAmplitude", &BindingTip::floatAmplitude)
    .Field("floatSpeed", &BindingTip::floatSpeed)
    .Field("waveAmplitude", &BindingTip::waveAmplitude)
    .Field("waveDuration", &BindingTip::waveDuration)
    .Field("wavePauseDuration", &BindingTip::wavePauseDuration)
    .Field("waveWidth", &BindingTip::waveWidth)
    .Field("fadeDuration", &BindingTip::fadeDuration);
MAY_STAY_EMPTY(BindingTip, "tipText");

void BindingTip::Initialize() {
    if (std::exchange(isInitialized, true)) return;
    originalAnchoredPosition = Transform().MakeRect().AnchoredPosition();
    canvasGroup = TryGet<CanvasGroup>();
    if (!canvasGroup) canvasGroup = Object().Add<CanvasGroup>();
    if (!tipText) tipText = Object().TryGetBelow<Label>(true);
    canvasGroup->SetAlpha(0);
}

void BindingTip::Show() {
    if (IsShowing()) return;
    Object().SetActive(true);
    Initialize();
    Begin(Phase::FadingIn);
}

void BindingTip::Show(const std::string& text) {
    SetText(text);
    Show();
}

void BindingTip::Show(const std::string& text, Vector2 anchoredPosition) {
    SetAnchoredPosition(anchoredPosition);
    Show(text);
}

void BindingTip::Hide() {
    if (IsShowing()) Begin(Phase::FadingOut);
}

void BindingTip::SetText(const std::string& text) {
    Initialize();
    if (tipText) tipText->SetText(text);
}

void BindingTip::SetAnchoredPosition(Vector2 position) {
    Initialize();
    originalAnchoredPosition = position;
    Transform().MakeRect().SetAnchoredPosition(position);
}

void BindingTip::Begin(Phase phase) {
    phase_ = phase;
    phaseSeconds_ = 0;
    fadeStart_ = canvasGroup->Alpha();
}

void BindingTip::OnUpdate() {
    const float seconds = Clock().UnscaledDelta();
    phaseSeconds_ += seconds;
    switch (phase_) {
        case Phase::Hidden: break;
        case Phase::FadingIn: StepShow(); break;
        case Phase::Floating: StepAnimationLoop(seconds); break;
        case Phase::FadingOut: StepHide(); break;
    }
}

float BindingTip::FadeProgress() const {
    return phaseSeconds_ >= fadeDuration ? 1 : phaseSeconds_ / fadeDuration;
}

void BindingTip::StepShow() {
    canvasGroup->SetAlpha(FadeProgress());
    if (FadeProgress() < 1) return;
    Begin(Phase::Floating);
    waveTimer = 0;
    waveIsPaused = false;
}

void BindingTip::StepAnimationLoop(float seconds) {
    ApplyFloatEffect(phaseSeconds_);
    waveTimer += seconds;
    const bool wasPaused = waveIsPaused;
    if (waveTimer >= (wasPaused ? wavePauseDuration : waveDuration)) {
        waveTimer = 0;
        waveIsPaused = !wasPaused;
    }
    ApplyWaveEffect(wasPaused || waveDuration <= 0 ? -1 : waveTimer / waveDuration);
}

void BindingTip::StepHide() {
    canvasGroup->SetAlpha(fadeStart_ * (1 - FadeProgress()));
    if (FadeProgress() < 1) return;
    phase_ = Phase::Hidden;
    ResetTextMesh();
    Transform().MakeRect().SetAnchoredPosition(originalAnchoredPosition);
    Object().SetActive(false);
}

void BindingTip::ApplyFloatEffect(float time) {
    Transform().MakeRect().SetAnchoredPosition(originalAnchoredPosition +
                                               Vector2{0, floatAmplitude * exact::Sin(floatSpeed * time)});
}

void BindingTip::ApplyWaveEffect(float progress) {
    if (!tipText) return;
    const auto& letters = tipText->RebuildLetters();
    const auto visible = static_cast<float>(std::ranges::count(letters, true, &Label::Letter::isVisible));
    const float centre = (2 * waveWidth + visible) * progress - waveWidth;
    auto& vertices = tipText->Mesh().Vertices();
    float index = 0;
    for (const Label::Letter& letter : letters) {
        if (!letter.isVisible) continue;
        const float distance = std::abs(index++ - centre);
        if (progress < 0 || distance >= waveWidth) continue;
        const float lift =
            (exact::Cos(std::numbers::pi_v<float> * distance / waveWidth) + 1) / 2 * waveAmplitude;
        for (std::uint32_t corner = 0; corner < 4; ++corner)
            vertices[letter.firstVertex + corner].position.y += lift;
    }
    tipText->UploadMesh();
}

void BindingTip::ResetTextMesh() {
    ApplyWaveEffect(-1);
}

}  // namespace game

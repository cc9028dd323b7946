#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <string>

namespace engine {
class CanvasGroup;
class Label;
}  // namespace engine

namespace game {

// A floating hint: it fades in, bobs and runs a wave along its letters until it is hidden. It moves in real
// time, so also while the game is paused.
class BindingTip : public Component {
public:
    // The first label below when left open.
    Ref<Label> tipText;
    float floatAmplitude = 10;
    // Radians a second.
    float floatSpeed = 2;
    float waveAmplitude = 8;
    float waveDuration = 0.6f;
    float wavePauseDuration = 0.5f;
    // Half the wave's length, in letters.
    float waveWidth = 2;
    float fadeDuration = 0.3f;

    // Does nothing more than change text and place while the hint is showing or fading out.
    void Show();
    void Show(const std::string& text);
    void Show(const std::string& text, Vector2 anchoredPosition);
    void Hide();
    // True until it has faded out.
    bool IsShowing() const { return phase_ != Phase::Hidden; }
    void SetText(const std::string& text);
    // The place round which it bobs.
    void SetAnchoredPosition(Vector2 position);

    void OnCreate() override { Initialize(); }
    void OnUpdate() override;

private:
    enum class Phase { Hidden, FadingIn, Floating, FadingOut };

    void Initialize();
    void Begin(Phase phase);
    void StepShow();
    void StepAnimationLoop(float seconds);
    void StepHide();
    float FadeProgress() const;
    void ApplyFloatEffect(float time);
    // From 0 to 1 the wave crosses the text; below 0 the text lies flat.
    void ApplyWaveEffect(float progress);
    void ResetTextMesh();

    Ref<CanvasGroup> canvasGroup;
    Vector2 originalAnchoredPosition;
    bool isInitialized = false;
    Phase phase_ = Phase::Hidden;
    float phaseSeconds_ = 0;
    float fadeStart_ = 0;
    float waveTimer = 0;
    bool waveIsPaused = false;
};

}  // namespace game

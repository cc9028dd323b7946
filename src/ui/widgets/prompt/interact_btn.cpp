/*
 * Runs three phases of scale on one transform: an endless breath, a shrink while pressed, and a
 * punch on release that leads back to the breath. Two tweens write the same scale, so a press
 * kills both before it starts its own. They run on unscaled time and go on while the game's time
 * stands still.
 */
#include "ui/widgets/prompt/interact_btn.h"

#include "engine/registry/register.h"
#include "engine/scene/transform.h"

namespace game {

REGISTER_TYPE(InteractBtn)
    .Field("breathScale", &InteractBtn::breathScale)
    .Field("breathDuration", &InteractBtn::breathDuration)
    .Field("pressScale", &InteractBtn::pressScale)
    .Field("pressDuration", &InteractBtn::pressDuration)
    .Field("punchScale", &InteractBtn::punchScale)
    .Field("punchDuration", &InteractBtn::punchDuration)
    .Field("punchVibrato", &InteractBtn::punchVibrato)
    .Field("punchElasticity", &InteractBtn::punchElasticity);

void InteractBtn::Breathe() {
    _breathTween.Kill();
    Transform().SetLocalScale({1, 1, 1});
    _breathTween = ScaleTo(Transform(), breathScale, breathDuration)
                       .SetEase(Ease::InOutSine)
                       .SetLoops(-1, LoopKind::BackAndForth)
                       .SetUnscaled();
}

void InteractBtn::Punch() {
    // The punch swings around the scale it starts from, so the pressed scale is undone first.
    Transform().SetLocalScale({1, 1, 1});
    _pressTween = PunchScale(Transform(), punchScale, punchDuration, punchVibrato, punchElasticity)
                      .SetUnscaled()
                      .OnComplete([this] {
                          _pressTween = {};
                          if (IsActiveAndEnabled()) Breathe();
                      });
}

void InteractBtn::OnPointerDown(PointerEvent*) {
    _isPressed = true;
    _breathTween.Kill();
    _pressTween.Kill();
    _pressTween = ScaleTo(Transform(), pressScale, pressDuration).SetEase(Ease::OutQuad).SetUnscaled();
}

void InteractBtn::OnPointerUp(PointerEvent*) {
    // After a disable in mid-press the late release must not punch a button that breathes again.
    if (!_isPressed) return;
    _isPressed = false;
    _pressTween.Kill();
    Punch();
}

void InteractBtn::OnEnable() {
    _isPressed = false;
    Breathe();
}

void InteractBtn::OnDisable() {
    _breathTween.Kill();
    _pressTween.Kill();
    // A killed tween leaves the scale wherever it was.
    Transform().SetLocalScale({1, 1, 1});
}

}  // namespace game

/*
 * Animates a floating body and its shadow in layers that do not disturb each other: the root
 * object carries the orbit, the body's local position carries the bobbing, and tweens drive the
 * scale and alpha of entrance and exit. OnEnable records the resting pose and colours that the
 * later steps start from, so it has to run before an entrance is played. OnUpdate works out orbit
 * and bob afresh from the clock, while isDespawning hands the shadow's scale over to the closing
 * tween.
 */
#include "skills/companions/compound_eye_temporary_view.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/tween/tween.h"
#include "field/entities/player_controller.h"

#include <numbers>

namespace game {

REGISTER_TYPE(CompoundEyeTemporaryView)
    .Field("bodyRenderer", &CompoundEyeTemporaryView::bodyRenderer)
    .Field("shadowRenderer", &CompoundEyeTemporaryView::shadowRenderer)
    .Field("floatAmplitude", &CompoundEyeTemporaryView::floatAmplitude)
    .Field("cycleDuration", &CompoundEyeTemporaryView::cycleDuration)
    .Field("shadowScalePulse", &CompoundEyeTemporaryView::shadowScalePulse)
    .Field("orbitRadius", &CompoundEyeTemporaryView::orbitRadius);

// Both renderers must be set by now. The values read here count as the resting look, so nothing
// may have scaled or faded the sprites beforehand.
void CompoundEyeTemporaryView::OnEnable() {
    bodyBaseLocalPosition = bodyRenderer->Transform().LocalPosition();
    bodyBaseLocalScale = bodyRenderer->Transform().LocalScale();
    shadowBaseLocalScale = shadowRenderer->Transform().LocalScale();
    bodyBaseColor = bodyRenderer->Color();
    shadowBaseColor = shadowRenderer->Color();
    enableTime = static_cast<float>(Clock().Time());
}

void CompoundEyeTemporaryView::OnDisable() {
    // The tweens stop before the resting values are written back, or they could overwrite them.
    // Without this reset, a view disabled in mid-fade would record the faded look as its base when
    // enabled again.
    orbitEnterTween.Kill();
    despawnSequence.Kill();
    ClearOrbit();
    isDespawning = false;
    if (!bodyRenderer || !shadowRenderer) return;
    bodyRenderer->Transform().SetLocalPosition(bodyBaseLocalPosition);
    bodyRenderer->Transform().SetLocalScale(bodyBaseLocalScale);
    shadowRenderer->Transform().SetLocalScale(shadowBaseLocalScale);
    bodyRenderer->SetColor(bodyBaseColor);
    shadowRenderer->SetColor(shadowBaseColor);
}

void CompoundEyeTemporaryView::ConfigureOrbit(PlayerController* player, float speed, float phaseRadians,
                                              float startTime) {
    orbitPlayer = player;
    orbitSpeed = std::max(0.0f, speed);
    orbitPhaseRadians = phaseRadians;
    orbitStartTime = startTime;
    // Places the view at once, so it is not seen at its old position until the next update.
    UpdateOrbitPosition();
}

void CompoundEyeTemporaryView::UpdateOrbitPosition() {
    if (!orbitPlayer) return;
    const float radius = std::max(0.01f, orbitRadius);
    // The speed is a distance per second along the circle, so dividing by the radius gives
    // radians: speed 2 at radius 0.5 turns 4 radians a second. The angle comes from the time since
    // the start and not from summed steps, so views sharing speed and start time cannot drift
    // apart.
    const float angle =
        orbitPhaseRadians + orbitSpeed / radius * (static_cast<float>(Clock().Time()) - orbitStartTime);
    Transform().SetPosition(orbitPlayer->VisualCenterPosition() +
                            Vector3{exact::Cos(angle), exact::Sin(angle), 0} * radius);
}

void CompoundEyeTemporaryView::OnUpdate() {
    UpdateOrbitPosition();
    const auto now = static_cast<float>(Clock().Time());
    // The shadow shrinks as the body rises.
    const float wave =
        exact::Sin(2 * std::numbers::pi_v<float> * (now - enableTime) / std::max(0.01f, cycleDuration));
    bodyRenderer->Transform().SetLocalPosition(bodyBaseLocalPosition + Vector3{0, floatAmplitude * wave, 0});
    // With the default pulse of 0.08 the shadow is at full size when the body is lowest and at
    // 0.92 when it is highest. Once the despawn has begun, its tween owns this scale, and writing
    // it here would undo the shrinking.
    if (!isDespawning)
        shadowRenderer->Transform().SetLocalScale(shadowBaseLocalScale *
                                                  (1 - (wave + 1) / 2 * shadowScalePulse));
}

// Pops the body up from 65% of its size while both sprites fade in. The shadow gets no scale
// tween, since OnUpdate sets its scale.
void CompoundEyeTemporaryView::PlayOrbitEnterAnimation() {
    if (isDespawning) return;
    orbitEnterTween.Kill();
    bodyRenderer->Transform().SetLocalScale(bodyBaseLocalScale * 0.65f);
    bodyRenderer->SetColor(bodyBaseColor.WithAlpha(0));
    shadowRenderer->SetColor(shadowBaseColor.WithAlpha(0));
    orbitEnterTween =
        Sequence()
            .Append(ScaleTo(bodyRenderer->Transform(), bodyBaseLocalScale, 0.24).SetEase(Ease::OutBack))
            .Join(FadeTo(*bodyRenderer, bodyBaseColor.a, 0.16).SetEase(Ease::OutQuad))
            .Join(FadeTo(*shadowRenderer, shadowBaseColor.a, 0.18).SetEase(Ease::OutQuad))
            .SetUnscaled();
}

void CompoundEyeTemporaryView::ScheduleAnimatedDespawn(float lifetime) {
    // The shrinking takes the last 0.2 seconds of the lifetime: a lifetime of 1 waits 0.8 and then
    // shrinks. A lifetime of 0.1 shrinks from the start, and one of 0 still takes 0.05 seconds.
    const float seconds = Clamp(lifetime, 0.05f, 0.2f), wait = std::max(0.0f, lifetime - seconds);
    despawnSequence.Kill();
    despawnSequence =
        Sequence()
            .InsertCall(wait,
                        [this] {
                            isDespawning = true;
                            // A running entrance would pull the body's scale and alpha back up
                            // against the exit tweens.
                            orbitEnterTween.Kill();
                        })
            .Insert(wait, ScaleTo(bodyRenderer->Transform(), 0.0f, seconds).SetEase(Ease::InBack))
            .Insert(wait, FadeTo(*bodyRenderer, 0, seconds).SetEase(Ease::InQuad))
            .Insert(wait, ScaleTo(shadowRenderer->Transform(), 0.0f, seconds).SetEase(Ease::InQuad))
            .Insert(wait, FadeTo(*shadowRenderer, 0, seconds).SetEase(Ease::InQuad))
            .SetUnscaled()
            .OnComplete([this] { World().Destroy(Object()); });
}

}  // namespace game

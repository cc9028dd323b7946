#include "skills/companions/compound_eye_temporary_view.h"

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

void CompoundEyeTemporaryView::OnEnable() {
    bodyBaseLocalPosition = bodyRenderer->Transform().LocalPosition();
    bodyBaseLocalScale = bodyRenderer->Transform().LocalScale();
    shadowBaseLocalScale = shadowRenderer->Transform().LocalScale();
    enableTime = static_cast<float>(Clock().Time());
}

void CompoundEyeTemporaryView::ConfigureOrbit(PlayerController* player, float speed, float phaseRadians,
                                              float startTime) {
    orbitPlayer = player;
    orbitSpeed = std::max(0.0f, speed);
    orbitPhaseRadians = phaseRadians;
    orbitStartTime = startTime;
}

void CompoundEyeTemporaryView::OnUpdate() {
    const auto now = static_cast<float>(Clock().Time());
    if (orbitPlayer) {
        const float radius = std::max(0.01f, orbitRadius);
        const float angle = orbitPhaseRadians + orbitSpeed / radius * (now - orbitStartTime);
        Transform().SetPosition(orbitPlayer->VisualCenterPosition() +
                                Vector3{std::cos(angle), std::sin(angle), 0} * radius);
    }
    // The shadow shrinks as the body rises.
    const float wave =
        std::sin(2 * std::numbers::pi_v<float> * (now - enableTime) / std::max(0.01f, cycleDuration));
    bodyRenderer->Transform().SetLocalPosition(bodyBaseLocalPosition + Vector3{0, floatAmplitude * wave, 0});
    if (!isDespawning)
        shadowRenderer->Transform().SetLocalScale(shadowBaseLocalScale *
                                                  (1 - (wave + 1) / 2 * shadowScalePulse));
}

void CompoundEyeTemporaryView::PlayOrbitEnterAnimation() {
    if (isDespawning) return;
    bodyRenderer->Transform().SetLocalScale(bodyBaseLocalScale * 0.65f);
    ScaleTo(bodyRenderer->Transform(), bodyBaseLocalScale, 0.24).SetEase(Ease::OutBack).SetUnscaled();
    for (SpriteRenderer* part : {bodyRenderer.Get(), shadowRenderer.Get()}) {
        const Color color = part->Color();
        part->SetColor(color.WithAlpha(0));
        FadeTo(*part, color.a, 0.17).SetEase(Ease::OutQuad).SetUnscaled();
    }
}

// It waits in game time, as the eye's work would otherwise run out during a pause.
void CompoundEyeTemporaryView::ScheduleAnimatedDespawn(float lifetime) {
    const float seconds = Clamp(lifetime, 0.05f, 0.2f);
    DelayedCall(*this, "Despawn", std::max(0.0f, lifetime - seconds), [this, seconds] {
        isDespawning = true;
        KillTweensBelow(bodyRenderer->Object());
        FadeTo(*bodyRenderer, 0, seconds).SetEase(Ease::InQuad);
        FadeTo(*shadowRenderer, 0, seconds).SetEase(Ease::InQuad);
        ScaleTo(shadowRenderer->Transform(), 0.0f, seconds).SetEase(Ease::InQuad);
        ScaleTo(bodyRenderer->Transform(), 0.0f, seconds).SetEase(Ease::InBack).OnComplete([this] {
            World().Destroy(Object());
        });
    });
}

}  // namespace game

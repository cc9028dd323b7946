#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

class PlayerController;

// The look of a compound eye: it floats, may circle the princess, and shrinks away at its end.
class CompoundEyeTemporaryView : public Component {
public:
    Ref<SpriteRenderer> bodyRenderer, shadowRenderer;
    float floatAmplitude = 0.08f, cycleDuration = 1.35f, shadowScalePulse = 0.08f, orbitRadius = 1;

    // Views with the same start time keep their spacing. Without a player the orbit ends.
    void ConfigureOrbit(PlayerController* player, float speed, float phaseRadians, float startTime);
    void ClearOrbit() { orbitPlayer = nullptr; }
    bool IsOrbiting() const { return orbitPlayer.Get() != nullptr; }
    bool IsOrbitDistributionActive() const { return IsActiveAndEnabled() && !isDespawning; }
    void PlayOrbitEnterAnimation();
    // In real time, so a pause does not hold it up.
    void ScheduleAnimatedDespawn(float lifetime);

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    void UpdateOrbitPosition();

    Color bodyBaseColor, shadowBaseColor;
    Tween orbitEnterTween, despawnSequence;
    Vector3 bodyBaseLocalPosition, bodyBaseLocalScale, shadowBaseLocalScale;
    float enableTime = 0;
    Ref<PlayerController> orbitPlayer;
    float orbitSpeed = 0, orbitPhaseRadians = 0, orbitStartTime = 0;
    bool isDespawning = false;
};

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/quaternion.h"
#include "engine/scene/component.h"

#include <optional>

namespace engine {
class Material;
class ParticleSystem;
class Sprite;
class SpriteRenderer;
class TrailRenderer;
}  // namespace engine

namespace game {

class EnemyBase;

// How a body looked at one moment, in the world.
struct BodySnapshot {
    double time = 0;
    Vector3 position;
    Quaternion rotation;
    // Never negative; mirroring is in the flips.
    Vector3 scale;
    Ref<Sprite> sprite;
    bool flipX = false, flipY = false;
};

// A tinted copy of a body. It goes back to the pool by itself once it has faded, so its owner asks before
// each use.
class HeatPowerAfterimageVisual : public Component {
public:
    Ref<SpriteRenderer> spriteRenderer;

    void Configure(std::int32_t ownerId, std::int32_t sortingLayer, std::int32_t sortingOrder,
                   const Color& color);
    void SetSnapshot(const BodySnapshot& snapshot);
    void Show(float fadeDuration) { FadeTowards(1, fadeDuration); }
    void Hide(float fadeDuration) { FadeTowards(0, fadeDuration); }
    bool IsOwnedBy(std::int32_t ownerId) const { return ownerId_ == ownerId; }
    void Release(std::int32_t ownerId);
    void Recycle();

    void OnUpdate() override;

private:
    void FadeTowards(float opacity, float duration);

    std::int32_t ownerId_ = 0;
    Color baseColor_;
    float opacity_ = 0, targetOpacity_ = 0, fadeDuration_ = 0;
};

// The trail and flames of an enemy that fire makes faster, and the two afterimages of its dash.
class EnemyHeatPowerVisual : public Component {
public:
    static constexpr float BoostParticleReverseForce = 0.75f;

    std::vector<Ref<ParticleSystem>> boostParticles;
    Ref<TrailRenderer> moveTrail;
    Ref<Material> normalTrailMaterial, boostTrailMaterial;
    // At rest and at `fullTrailSpeed`.
    float minTrailTime = 0.8f, maxTrailTime = 2;
    float minTrailWidth = 0.7f, maxTrailWidth = 0.98f;
    float boostTrailTimeBonus = 0.44f, boostTrailWidthBonus = 0.2f;
    float fullTrailSpeed = 4;
    Ref<SceneObject> afterimageTemplate;
    Color nearAfterimageColor{1, 0.24f, 0.03f, 0.58f}, farAfterimageColor{1, 0.24f, 0.03f, 0.3f};
    float nearAfterimageDelay = 0.2f, farAfterimageDelay = 0.4f;
    float afterimageDisplayDuration = 0.35f;
    float afterimageFadeInDuration = 0.05f, afterimageFadeOutDuration = 0.08f;

    void TriggerAbilityBurst() { afterimageBurstEndTime_ = Clock().Time() + afterimageDisplayDuration; }
    bool IsAfterimageBurstPlaying() const { return Clock().Time() < afterimageBurstEndTime_; }

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    float MeasureSpeed();
    void UpdateTrail(float speed, bool isBoosting) const;
    void UpdateFlames() const;
    void CaptureSnapshot();
    BodySnapshot SampleHistory(float delay) const;
    void ShowAfterimage(Ref<HeatPowerAfterimageVisual>& image, float delay, const Color& color);
    void HideAfterimages() const;

    Ref<EnemyBase> owner_;
    Ref<SpriteRenderer> bodyRenderer_;
    // Oldest first.
    std::vector<BodySnapshot> bodySnapshots_;
    Ref<HeatPowerAfterimageVisual> nearAfterimage_, farAfterimage_;
    double afterimageBurstEndTime_ = 0;
    std::optional<Vector3> lastTrailPosition_;
    bool wasBoosting_ = false;
};

}  // namespace game

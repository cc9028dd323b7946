#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/curve.h"
#include "engine/base/quaternion.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

namespace engine {
class ParticleSystem;
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class EnemyBase;

// How an animated part rests. Visuals are pooled, so each puts its parts back when it is disabled.
struct RestingLook {
    RestingLook() = default;
    // Either may be null. Without a renderer the part's own is taken.
    explicit RestingLook(engine::Transform* part, SpriteRenderer* renderer = nullptr);

    void Restore() const;
    // Both are factors of the resting values.
    void Apply(Vector3 offset, float scaleFactor, float alphaFactor) const;
    void SetAlphaFactor(float factor) const;

    Ref<engine::Transform> part;
    Ref<SpriteRenderer> renderer;
    Vector3 position, scale;
    Quaternion rotation;
    Color color;
};

// Swells and tilts along a curve.
class AngryEffect : public Component {
public:
    Curve scaleCurve = Curve::EaseInOut(0, 1, 1, 2);
    float duration = 2;
    bool playOnStart = true, loop = true, useUnscaledTime = false;
    // Zero means the scale that it starts with.
    Vector3 baseScale{1, 1, 1};

    virtual void Play() { Restart(); }
    virtual void Stop();
    void Pause() { isPlaying_ = false; }
    void Resume() { isPlaying_ = true; }
    void Restart();

    void OnStart() override;
    void OnUpdate() override;

protected:
    float FrameSeconds() const;

private:
    void ApplySwell(float swell);

    float timer_ = 0;
    bool isPlaying_ = false;
};

// Pulses until the enemy has flashed, and then fades.
class FlashEffect final : public AngryEffect {
public:
    bool fadeOutAfterConsumed = true;
    float fadeOutDuration = 0.2f;
    bool destroyOnFadeOutComplete = false;

    void Play() override;
    void Stop() override;
    void Consume();
    float GetFadeOutDuration() const { return fadeOutAfterConsumed ? std::max(fadeOutDuration, 0.0f) : 0; }

    void OnEnable() override { Play(); }
    void OnUpdate() override;

private:
    void EndFade(float alphaFactor);

    std::vector<RestingLook> cachedRenderers_;
    float fadeTimer_ = 0;
    bool isFadingOut_ = false;
};

class DebridementVisual : public Component {
public:
    Ref<ParticleSystem> recoveryParticles;

    void OnEnable() override;
    void OnDisable() override;
};

// Beats the wings, which are its child "Body".
class EnemyFlyTraitVisual : public Component {
public:
    void OnCreate() override;
    void OnEnable() override { elapsedTime_ = 0; }
    void OnUpdate() override;
    void OnDisable() override { body_.Restore(); }

private:
    RestingLook body_;
    float elapsedTime_ = 0;
};

// A gentle bob, for traits without a motion of their own.
class EnemyTagPulseVisual : public Component {
public:
    float pulseSpeed = 1.8f;
    float scaleAmplitude = 0.05f, alphaAmplitude = 0.08f, verticalAmplitude = 0.02f;
    // Degrees.
    float rotationAmplitude = 2;

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override { base_.Restore(); }

private:
    RestingLook base_;
    float elapsedTime_ = 0;
};

// Shows a commander's mark in its own way: one picture gives way to the other.
class FrenzyMarkVisual : public Component {
public:
    Ref<SpriteRenderer> frenzyRenderer, activeMarkRenderer;

    void SetRuntimeMarked(bool isMarked) { SetMarked(isMarked); }
    void SetMarked(bool isMarked);
    void Restore();
    bool HasCommanderMark() const;

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void PlayTransition(const RestingLook& leaving, const RestingLook& coming);

    RestingLook frenzy_, activeMark_;
    Ref<EnemyBase> owner_;
    Ref<SpriteRenderer> commanderMarkRenderer_;
    Tween markTransition_;
    bool marked_ = false;
};

class IronCuttingEffect : public Component {
public:
    // Degrees a second.
    float rotationSpeed = 180;
    bool useUnscaledTime = false;

    void OnUpdate() override;
};

// Its children are flies that circle it.
class PestsVisual : public Component {
public:
    // Degrees a second.
    float orbitSpeed = 150;
    float verticalAmplitude = 0.08f;
    float wingFrameRate = 12;
    std::vector<Ref<Sprite>> wingFrames;

    void OnCreate() override;
    void OnEnable() override { elapsedTime_ = 0; }
    void OnUpdate() override;
    void OnDisable() override;

private:
    std::vector<RestingLook> pests_;
    std::vector<Ref<Sprite>> baseSprites_;
    float elapsedTime_ = 0;
};

// Holds the mirror towards the dragon. The picture's size is that of the box which turns bullets.
class RefractionVisual : public Component {
public:
    static constexpr float DefaultMaterialWidth = 0.875f, DefaultMaterialHeight = 1.5625f;

    float referenceRadius = 1;
    float pulseSpeed = 2.6f, pulseScaleAmplitude = 0.06f, pulseAlphaAmplitude = 0.16f;

    bool TryGetCollisionBox(Vector2& center, Vector2& halfExtents) const;
    static Vector2 GetDefaultHalfExtents(float shieldRadius);

    void OnEnable() override;
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    RestingLook base_;
    Ref<EnemyBase> owner_;
    float elapsedTime_ = 0;
};

// A ghost that wanders over the enemy.
class ShadowPurgeVisual : public Component {
public:
    Ref<engine::Transform> ghost;
    Ref<SpriteRenderer> ghostRenderer;
    float horizontalWanderRange = 0.28f, horizontalWanderFrequency = 0.28f;
    float verticalFloatAmplitude = 0.18f, verticalFloatPeriod = 2.8f;
    float scaleAmplitude = 0.06f, scaleFrequency = 0.22f;
    float alphaAmplitude = 0.1f, alphaFrequency = 0.18f;

    static float ToSignedNoise(float noise) { return 2 * noise - 1; }

    void OnCreate() override { base_ = RestingLook(ghost.Get(), ghostRenderer.Get()); }
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override { base_.Restore(); }

private:
    RestingLook base_;
    float elapsedTime_ = 0, noiseSeed_ = 0;
};

// Two brackets that swell outwards and fade, again and again.
class ShockwaveVisual : public Component {
public:
    Ref<engine::Transform> leftBracket, rightBracket;
    Ref<SpriteRenderer> leftRenderer, rightRenderer;
    float cycleDuration = 1.2f;
    float startScale = 0.55f, endScale = 1.35f;
    float outwardDistance = 0.5f;
    float fadeStartRatio = 0.55f;

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    void ApplyPose(float progress) const;

    RestingLook left_, right_;
    float elapsedTime_ = 0;
};

// Its children are stones that float, each a little behind the last.
class StoneSkinEffect : public Component {
public:
    float floatAmplitude = 0.055f, floatSpeed = 1.4f, phaseStep = 1.6f;
    bool useUnscaledTime = false;

    void OnCreate() override;
    void OnEnable() override { elapsedTime_ = 0; }
    void OnUpdate() override;
    void OnDisable() override;

private:
    std::vector<RestingLook> fragments_;
    float elapsedTime_ = 0;
};

// Dead leaves that rise around the enemy, grow and fade.
class WiltEffect : public Component {
public:
    std::vector<Ref<Sprite>> particleSprites;
    float spawnRadius = 0.45f, spawnInnerRadiusRatio = 0.55f;
    float spawnInterval = 0.35f;
    std::int32_t maxParticles = 5;
    float particleLifetime = 1.6f;
    float floatSpeed = 0.16f, horizontalDrift = 0.05f;
    Vector2 startScaleRange{0.25f, 0.4f}, endScaleRange{0.75f, 0.95f};
    float growthDurationRatio = 0.32f, fadeStartRatio = 0.45f;
    float startAlpha = 0.85f;
    bool useUnscaledTime = false;

    void OnUpdate() override;
    void OnDisable() override;

private:
    struct ParticleData {
        Ref<SpriteRenderer> Renderer;
        Vector3 StartLocalPosition;
        float StartScale = 0, EndScale = 0;
        float Lifetime = 0, Elapsed = 0;
        float FloatSpeed = 0, HorizontalDrift = 0, DriftPhase = 0;
    };

    // False once it is gone.
    bool Age(ParticleData& particle, float seconds) const;
    void CreateParticle();

    std::vector<ParticleData> particles_;
    float spawnTimer_ = 0;
};

}  // namespace game

#pragma once

#include "engine/base/color.h"
#include "engine/base/curve.h"
#include "presentation/effects/life_span.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

// How the ripples of a wave follow each other, grow and fade.
struct ForceWaveSettings {
    static constexpr std::int32_t DefaultProceduralSegmentCount = 720;

    std::int32_t rippleCount = 3;
    float rippleDelay = 0.14f;  // A share of the life span for each ripple.
    float rippleScaleStep = 0.22f;
    float rippleAlphaFalloff = 0.75f;
    Color rippleTint{1, 0.95f, 0.82f, 1};  // The last ripple's colour; the first has its sprite's.
    std::int32_t sortingOrderStep = -1;
    float alphaMultiplier = 1.05f;
    Vector2 startScaleMultiplier{0.18f, 0.18f}, endScaleMultiplier{1, 1};
    Curve scaleCurve{
        {{0, 0, 0, 4.2f}, {0.08f, 0.28f, 1.4f, 1.4f}, {0.55f, 0.86f, 0.35f, 0.35f}, {1, 1, 0, 0}}};
    Curve alphaCurve{
        {{0, 0.92f, 0, 0.5f}, {0.15f, 1, 0.15f, -1.3f}, {0.6f, 0.22f, -0.65f, -0.45f}, {1, 0, -0.2f, 0}}};
    float pulseAmplitude = 0.08f, pulseFrequency = 3.2f;
    float rotationOverLifetime = 0;
    // Ripples are copies of the sprites, not rings of their size.
    bool forceLegacySpriteWave = false;
    std::int32_t proceduralSegmentCount = DefaultProceduralSegmentCount;
};

// Each time it is enabled it sends out a wave of ripples in the size and colour of its sprites. The wave
// starts late in that frame, stands on its own and cleans itself up; this object is never recycled by it.
class ForceWaveEffect : public LifeSpan, public ForceWaveSettings {
public:
    Ref<SceneObject> visualRoot;  // Left open it is this object, or its first child when it has no sprite.
    bool includeChildrenRenderers = true;
    bool hideSourceWhilePlaying = true;

    Color RuntimeRippleTint() const { return rippleTint; }
    void SetRuntimeRippleTint(const Color& tint) { rippleTint = tint; }
    void SpawnVisualProxy();

    void OnEnable() override;
    void OnUpdate() override { curLifeTime += Clock().Delta(); }
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    void AutoAssignVisualRoot();
    void CacheTargets();
    void SetSourceVisible(bool isVisible);

    std::vector<Ref<SpriteRenderer>> sourceRenderers_;
    bool sourceHidden_ = false;
    bool spawnPending_ = false;
};

}  // namespace game

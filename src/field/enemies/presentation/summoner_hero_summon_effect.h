#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <vector>

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

// How far from their caster summons appear, and how many seconds after their marker.
struct SummonBand {
    float minRadius = 0.75f, maxRadius = 1.35f;
    float minDelay = 0.15f, maxDelay = 0.25f;
};

// Sits on a summoner: its orb glows while it casts, and a marker shows where each summon will land.
class SummonerHeroSummonEffectSource : public Component {
public:
    Ref<Sprite> summonPointSprite;
    Ref<SpriteRenderer> summonOrbRenderer, summonOrbGlowRenderer;
    Color summonOrbFlashColor{3.2f, 2.45f, 1.1f, 1};
    float summonOrbFlashPeakAlpha = 0.95f;
    float summonMinRadius = SummonBand().minRadius, summonMaxRadius = SummonBand().maxRadius;
    float summonPreviewMinDelay = SummonBand().minDelay, summonPreviewMaxDelay = SummonBand().maxDelay;
    Vector3 groundOffset{0, -0.08f, 0};
    Color markerColor{0.95f, 0.25f, 0.28f, 0.92f};
    Color flashColor{1, 0.82f, 0.52f, 0.88f};
    float markerAppearDuration = 0.1f, markerDisappearDuration = 0.18f;

    // Nothing in it is negative, and no maximum is below its minimum.
    SummonBand Band() const;
    // The effect is an object of its own, and outlives the summoner.
    void PlaySummonEffect(Vector3 position, Vector2 forward, float summonDelay) const;

    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override { SetOrbGlow(0); }

private:
    void SetOrbGlow(float progress);
};

// A turning marker on the ground, and four shards that burst from it when the summon lands.
class SummonerHeroSummonEffectRuntime : public Component {
public:
    void Initialize(Sprite* sprite, Vector2 direction, float summonDelay, const Color& markerColor,
                    const Color& flashColor, float appearDuration, float disappearDuration);
    void OnUpdate() override;

private:
    struct Shard {
        Ref<SpriteRenderer> renderer;
        Vector2 direction;
    };

    SpriteRenderer& CreateSprite(std::string name, Sprite* sprite, const Color& color, std::int32_t order);
    void UpdateMarker();
    void UpdateShards();

    Ref<SpriteRenderer> marker_;
    std::vector<Shard> shards_;
    float markerStartRotation_ = 0, markerPeakAlpha_ = 0;
    float summonDelay_ = 0, growDuration_ = 0, fadeDuration_ = 0;
    float elapsed_ = 0;
};

}  // namespace game

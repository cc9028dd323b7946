/*
 * Draws the signs of a summon: a glow on the caster's orb and, for each summon, a separate object
 * with a ground marker and a fan of shards. The source copies the orb's look to its glow once,
 * then sets the glow's alpha from the cast progress in its updates. PlaySummonEffect creates the
 * effect object and calls Initialize on it at once, because the times and sprites set there are
 * what the updates read. From then on the runtime adds up one elapsed time, derives each pose from
 * it and destroys its own object at the end.
 */
#include "field/enemies/presentation/summoner_hero_summon_effect.h"

#include "engine/base/format.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/layers.h"
#include "engine/scene/world.h"
#include "field/enemies/presentation/enemy_weapon_view.h"

namespace game {

REGISTER_TYPE(SummonerHeroSummonEffectSource)
    .Field("summonPointSprite", &SummonerHeroSummonEffectSource::summonPointSprite)
    .Field("summonOrbRenderer", &SummonerHeroSummonEffectSource::summonOrbRenderer)
    .Field("summonOrbGlowRenderer", &SummonerHeroSummonEffectSource::summonOrbGlowRenderer)
    .Field("summonOrbFlashColor", &SummonerHeroSummonEffectSource::summonOrbFlashColor)
    .Field("summonOrbFlashPeakAlpha", &SummonerHeroSummonEffectSource::summonOrbFlashPeakAlpha)
    .Field("summonMinRadius", &SummonerHeroSummonEffectSource::summonMinRadius)
    .Field("summonMaxRadius", &SummonerHeroSummonEffectSource::summonMaxRadius)
    .Field("summonPreviewMinDelay", &SummonerHeroSummonEffectSource::summonPreviewMinDelay)
    .Field("summonPreviewMaxDelay", &SummonerHeroSummonEffectSource::summonPreviewMaxDelay)
    .Field("groundOffset", &SummonerHeroSummonEffectSource::groundOffset)
    .Field("markerColor", &SummonerHeroSummonEffectSource::markerColor)
    .Field("flashColor", &SummonerHeroSummonEffectSource::flashColor)
    .Field("markerAppearDuration", &SummonerHeroSummonEffectSource::markerAppearDuration)
    .Field("markerDisappearDuration", &SummonerHeroSummonEffectSource::markerDisappearDuration);
REGISTER_TYPE(SummonerHeroSummonEffectRuntime);

namespace {

constexpr std::int32_t kGroundMarkerSortingOrder = 100, kSpawnShardSortingOrder = 101;
constexpr float kMarkerRotationDegreesPerSecond = 180;
constexpr float kMarkerStartScale = 0.16f, kMarkerEndScale = 0.95f;
constexpr int kShardCount = 4;
constexpr float kShardSeconds = 0.26f, kShardAlpha = 0.78f, kShardFlashShare = 0.45f;
constexpr float kShardStartScale = 0.18f, kShardEndScale = 0.05f;

// A stretch of no length is over as soon as it begins.
float ShareOf(float seconds, float duration) {
    // Negative seconds give 0 in both branches, so UpdateMarker can ask for the fade's share
    // before the fade has begun.
    return duration > 0 ? Clamp01(seconds / duration) : (seconds >= 0 ? 1 : 0);
}

// Only the alpha is replaced, so the red, green and blue given in CreateSprite last for the whole
// effect.
void Pose(SpriteRenderer& sprite, float scale, float degrees, float alpha) {
    sprite.Transform().SetLocalScale({scale, scale, 1});
    sprite.Transform().SetLocalAngle(degrees);
    sprite.SetColor(sprite.Color().WithAlpha(alpha));
}

}  // namespace

SummonBand SummonerHeroSummonEffectSource::Band() const {
    // The minimums are raised to zero first, because the maximums are then measured against them:
    // radii of -1 and -2 become 0 and 0, radii of 2 and 1 become 2 and 2.
    const float minRadius = std::max(0.0f, summonMinRadius), minDelay = std::max(0.0f, summonPreviewMinDelay);
    return {minRadius, std::max(minRadius, summonMaxRadius), minDelay,
            std::max(minDelay, summonPreviewMaxDelay)};
}

void SummonerHeroSummonEffectSource::OnCreate() {
    if (summonOrbRenderer && summonOrbGlowRenderer) {
        summonOrbGlowRenderer->SetSprite(summonOrbRenderer->Sprite());
        summonOrbGlowRenderer->SetFlipX(summonOrbRenderer->FlipX());
        summonOrbGlowRenderer->SetFlipY(summonOrbRenderer->FlipY());
        summonOrbGlowRenderer->SetDrawMode(summonOrbRenderer->DrawMode());
        summonOrbGlowRenderer->SetSize(summonOrbRenderer->Size());
    }
    SetOrbGlow(0);
}

void SummonerHeroSummonEffectSource::OnUpdate() {
    // With no weapon view the glow keeps the zero that OnCreate gave it.
    if (const auto* weapon = TryGet<EnemyWeaponView>()) SetOrbGlow(weapon->SummonCastProgress());
}

void SummonerHeroSummonEffectSource::SetOrbGlow(float progress) {
    // Progress 0.5 with a peak of 0.95 gives an alpha of 0.475; progress outside 0 to 1 is
    // clamped, so the peak is not exceeded.
    if (summonOrbGlowRenderer)
        summonOrbGlowRenderer->SetColor(
            summonOrbFlashColor.WithAlpha(summonOrbFlashPeakAlpha * Clamp01(progress)));
}

void SummonerHeroSummonEffectSource::PlaySummonEffect(Vector3 position, Vector2 forward,
                                                      float summonDelay) const {
    if (!summonPointSprite) return;
    SceneObject& effect = World().Create("SummonerHeroSummonEffect");
    effect.SetLayer(Layers::kGroundedBullet);
    effect.Transform().SetPosition(position + groundOffset);
    // The limit is on the squared length, so a forward shorter than 0.01 counts as no direction
    // and the shards burst along positive x.
    const Vector2 direction = forward.SquaredLength() > 0.0001f ? forward.Normalized() : Vector2{1, 0};
    effect.Add<SummonerHeroSummonEffectRuntime>().Initialize(summonPointSprite.Get(), direction, summonDelay,
                                                             markerColor, flashColor, markerAppearDuration,
                                                             markerDisappearDuration);
}

void SummonerHeroSummonEffectRuntime::Initialize(Sprite* sprite, Vector2 direction, float summonDelay,
                                                 const Color& markerColor, const Color& flashColor,
                                                 float appearDuration, float disappearDuration) {
    // The delay must be set before the growth, which it limits: an appear time of 0.1 with a delay
    // of 0.06 grows in 0.06, so the marker is at full size when the summon lands.
    summonDelay_ = std::max(0.0f, summonDelay);
    growDuration_ = Clamp(appearDuration, 0.0f, summonDelay_);
    fadeDuration_ = std::max(0.0f, disappearDuration);
    markerStartRotation_ = Random::Shared().Range(0.0f, 360.0f);
    markerPeakAlpha_ = markerColor.a;
    marker_ = CreateSprite("GroundMarker", sprite, markerColor, kGroundMarkerSortingOrder);

    const Color shardColor = LerpUnclamped(markerColor, flashColor, kShardFlashShare);
    const Vector2 side{-direction.y, direction.x};
    for (int i = 0; i < kShardCount; ++i) {
        // For four shards this runs -1.5, -0.5, 0.5, 1.5. With 0.45 forward and 0.55 sideways for
        // each unit, they leave at about 61 and 31 degrees to either side of the direction.
        const float fromMiddle = static_cast<float>(i) - (kShardCount - 1) / 2.0f;
        shards_.push_back(
            {CreateSprite(Format("SpawnShard{0}", i), sprite, shardColor, kSpawnShardSortingOrder),
             (direction * 0.45f + side * (0.55f * fromMiddle)).Normalized()});
    }
}

SpriteRenderer& SummonerHeroSummonEffectRuntime::CreateSprite(std::string name, Sprite* sprite,
                                                              const Color& color, std::int32_t order) {
    SceneObject& child = Object().AddChild(std::move(name));
    child.SetLayer(Object().Layer());
    auto& renderer = child.Add<SpriteRenderer>();
    renderer.SetSprite(sprite);
    // Sprites start invisible, whatever alpha the colour has. The marker gets its alpha from the
    // first update, the shards only from the landing on.
    renderer.SetColor(color.WithAlpha(0));
    renderer.SetSortingLayerName("GroundedBullet");
    renderer.SetSortingOrder(order);
    return renderer;
}

void SummonerHeroSummonEffectRuntime::OnUpdate() {
    elapsed_ += Clock().Delta();
    UpdateMarker();
    UpdateShards();
    // The longer of the two endings decides: a delay of 0.2 and a fade of 0.18 end at 0.46,
    // because the shards need 0.26.
    if (elapsed_ >= summonDelay_ + std::max(fadeDuration_, kShardSeconds)) World().Destroy(Object());
}

// It turns one way while it grows, holds, and turns back while it fades.
void SummonerHeroSummonEffectRuntime::UpdateMarker() {
    if (!marker_) return;
    const float grown = ShareOf(elapsed_, growDuration_),
                faded = ShareOf(elapsed_ - summonDelay_, fadeDuration_);
    // A delay of 0.2 gives a turn of 36 degrees: the angle goes from the random start to 36 below
    // it, and is back at the start when the fade ends.
    const float turn = kMarkerRotationDegreesPerSecond * summonDelay_;
    Pose(*marker_, Lerp(kMarkerStartScale, kMarkerEndScale, grown),
         markerStartRotation_ + (faded - grown) * turn, markerPeakAlpha_ * grown * (1 - faded));
}

// Each next shard is a little faster and spins a little slower.
void SummonerHeroSummonEffectRuntime::UpdateShards() {
    const float age = elapsed_ - summonDelay_;
    // Until the summon lands the shards stay unposed, and so invisible.
    if (age < 0) return;
    const float share = ShareOf(age, kShardSeconds);
    float rank = 0;
    for (const Shard& shard : shards_) {
        // The distance grows from 0.04 at a steady speed, 0.42 for the first shard and 0.66 for
        // the last, which therefore ends about 0.21 from the centre.
        shard.renderer->Transform().SetLocalPosition(shard.direction *
                                                     (0.04f + (0.42f + 0.08f * rank) * age));
        Pose(*shard.renderer, Lerp(kShardStartScale, kShardEndScale, share),
             18 * rank - 25 + (220 - 40 * rank) * age, kShardAlpha * (1 - share));
        ++rank;
    }
}

}  // namespace game

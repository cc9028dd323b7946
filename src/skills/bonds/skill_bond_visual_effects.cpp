/*
 * Shows the bonds' effects and moves them from frame to frame. Thorn orbits and toxic clouds are
 * records in file-level lists: a Start call adds one, the matching Update call ages it and erases
 * it once its time or its bond is over. The wall is a single object that is placed anew on each
 * update and hidden between uses. Frost verdict hands its sprites to a player component that
 * destroys its own object at the end. ResetTransientState drops the orbits, the clouds and the
 * wall at once.
 */
#include "skills/bonds/skill_bond_visual_effects.h"

#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/base/smoothing.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/tween/tween.h"
#include "field/bullets/bullet_trail_visual.h"
#include "field/bullets/explosion.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/effects/sprite_glow_controller.h"
#include "skills/bonds/bond_kit.h"

#include <numbers>

namespace game {

using namespace skill_kit;
using Thorns = SkillBondThornRushGeometry;

REGISTER_TYPE(SkillBondSpriteSequencePlayer);

namespace {

constexpr std::string_view ThornRushOrbitEffectPath = "Prefabs/Effect/SkillBond/FX_SkillBond_ThornRushOrbit";
constexpr std::string_view ToxicAirEffectPath = "Prefabs/Effect/SkillBond/FX_SkillBond_ToxicAir";
constexpr std::string_view InvisibleWallEffectPath = "Prefabs/Effect/SkillBond/FX_SkillBond_InvisibleWall";
constexpr std::string_view kFrostVerdictEffectPath = "Prefabs/Effect/SpikeHavoc";
constexpr float kFullTurn = 2 * std::numbers::pi_v<float>;
// The seed scale is both the size a thorn grows from and the size it shrinks back to.
constexpr float ThornRushAppearDuration = 0.2f, ThornRushDisappearDuration = 0.16f, kThornSeedScale = 0.15f;
constexpr float ThornRushVisualScale = 1;
constexpr float InvisibleWallForwardOffset = 0.45f, InvisibleWallRotationSmoothTime = 0.08f;
constexpr float ToxicAirFadeInDuration = 0.2f, ToxicAirBaseAlpha = 0.82f;
// Each puff draws its own start within this range, so the cloud thins out gradually.
constexpr float ToxicAirFadeOutStartProgressMin = 0.62f, ToxicAirFadeOutStartProgressMax = 0.72f;
constexpr std::size_t ToxicAirPuffCount = 42;

// A thorn's place in Instances is its index in the orbit geometry, so a lost thorn must keep its
// slot.
struct ThornRushOrbitVisual {
    Ref<PlayerController> Player;
    std::vector<Ref<SceneObject>> Instances;
    float RemainingDuration = 0;
};

// Drawn once when the cloud starts. Pose and alpha are worked out afresh from these and the
// elapsed time, so nothing adds up over frames.
struct ToxicAirPuff {
    Ref<SpriteRenderer> Renderer;
    float BaseAngle = 0, StartRadius = 0, TravelFactor = 0, BaseScale = 0, ExpandedScale = 0;
    float DecelerationPower = 0, SlowDriftRatio = 0, FadeOutStartProgress = 0;
};

// Duration must be above zero, because progress is divided by it; StartToxicAir sees to that.
struct ToxicAirVisual {
    Vector3 Origin;
    float Duration = 0, Elapsed = 0;
    std::vector<ToxicAirPuff> Puffs;
};

std::vector<ThornRushOrbitVisual> thornRushOrbitVisuals;
std::vector<ToxicAirVisual> toxicAirVisuals;
Ref<SceneObject> wallInstance;
// The angle is in degrees. The velocity is the smoothing's own state and has to survive from one
// frame to the next.
float wallAngle = 0, wallAngularVelocity = 0;

SceneObject* LoadEffect(std::string_view path) {
    const Ref<SceneObject> effect = Load<SceneObject>(path);
    if (!effect) GameLog::LogError("[SkillBond] 未找到羁绊特效预制体：Resources/" + std::string(path));
    return effect.Get();
}

Vector3 Toward(float radians) {
    return {exact::Cos(radians), exact::Sin(radians), 0};
}

float Between(float low, float high) {
    return low + (high - low) * Random::Shared().Unit();
}

// With animates set, the objects outlive their record: they fade and shrink first, and the tween
// destroys them. Without it they go at once.
void DestroyThornRushOrbitVisual(const ThornRushOrbitVisual& orbit, bool animates) {
    for (const Ref<SceneObject>& thorn : orbit.Instances) {
        if (!thorn) continue;
        if (!animates) {
            World::Current().Destroy(*thorn);
            continue;
        }
        if (auto* renderer = thorn->TryGetBelow<SpriteRenderer>())
            FadeTo(*renderer, 0, ThornRushDisappearDuration).SetEase(Ease::InQuad);
        // The callback holds its own copy of the reference, since the orbit's entry is erased
        // before the tween ends. Fade and shrink take equally long, so the thorn is transparent
        // when it is destroyed.
        ScaleTo(thorn->Transform(), kThornSeedScale, ThornRushDisappearDuration)
            .SetEase(Ease::InQuad)
            .OnComplete([thorn] { World::Current().Destroy(*thorn); });
    }
}

// The caller must have checked that the player still exists.
void UpdateThornRushOrbitVisual(const ThornRushOrbitVisual& orbit) {
    const float angle = Thorns::CurrentAngle();
    for (std::int32_t i = 0; const Ref<SceneObject>& thorn : orbit.Instances) {
        if (thorn)
            thorn->Transform().SetPositionAndRotation(Thorns::GetThornPosition(*orbit.Player, angle, i),
                                                      Quaternion::FromZ(Thorns::GetThornRotation(angle, i)));
        // Counts missing thorns too, so the others keep their spacing.
        ++i;
    }
}

void UpdateToxicAirVisual(const ToxicAirVisual& cloud) {
    const float progress = Clamp01(cloud.Elapsed / cloud.Duration);
    const float fadeIn = Clamp01(cloud.Elapsed / ToxicAirFadeInDuration);
    for (const ToxicAirPuff& puff : cloud.Puffs) {
        if (!puff.Renderer) continue;
        // Mostly a fast start that slows down, with some steady drift mixed in so that a puff
        // never quite stops. At progress 0.5, power 3 and drift 0.2, the eased part is 1 - 0.125 =
        // 0.875, and the blend with 0.5 gives 0.8.
        const float travel =
            std::lerp(1 - exact::Pow(1 - progress, puff.DecelerationPower), progress, puff.SlowDriftRatio);
        // The part of the fade-out that has passed: with a start of 0.7, progress 0.85 is halfway.
        // Starts stay at or below 0.72, so the divisor cannot reach zero.
        const float out =
            SmoothStep((progress - puff.FadeOutStartProgress) / (1 - puff.FadeOutStartProgress));
        engine::Transform& pose = puff.Renderer->Transform();
        // The way grows with the duration, so longer clouds spread wider. With travel 0.8, 4
        // seconds and factor 1, a puff is 3.2 units beyond its start radius.
        pose.SetPosition(cloud.Origin + Toward(puff.BaseAngle) *
                                            (puff.StartRadius + travel * cloud.Duration * puff.TravelFactor));
        pose.SetLocalScale(Vector3::One() * std::lerp(puff.BaseScale, puff.ExpandedScale, travel));
        // Taking the smaller of the two fades lets a very short cloud start to vanish before it
        // has fully appeared.
        puff.Renderer->SetColor(
            puff.Renderer->Color().WithAlpha(std::min(fadeIn, 1 - out) * ToxicAirBaseAlpha));
    }
}

void DestroyToxicAirVisual(const ToxicAirVisual& cloud) {
    for (const ToxicAirPuff& puff : cloud.Puffs)
        if (puff.Renderer) World::Current().Destroy(puff.Renderer->Object());
}

}  // namespace

// ---- thorns

float Thorns::CurrentAngle() {
    // Depends on the clock alone, so pictures and hits agree without sharing state, and all orbits
    // turn in phase. One turn takes about 2.24 seconds.
    return Helpers::Now() * AngularSpeed;
}

float Thorns::GetThornAngle(float orbitAngle, std::int32_t thornIndex) {
    // Spreads the thorns evenly: with three, they stand 120 degrees apart.
    return static_cast<float>(thornIndex) * kFullTurn / ThornCount + orbitAngle;
}

Vector3 Thorns::GetThornPosition(const PlayerController& player, float orbitAngle, std::int32_t thornIndex) {
    return player.VisualCenterPosition() + Toward(GetThornAngle(orbitAngle, thornIndex)) * OrbitRadius;
}

float Thorns::GetThornRotation(float orbitAngle, std::int32_t thornIndex) {
    // The added 270 degrees point the thorn's local up axis away from the player. At orbit angle
    // 0, thorn 0 gets 270 and thorn 1 gets 120 + 270 = 390, which is the same as 30.
    return GetThornAngle(orbitAngle, thornIndex) * 360 / kFullTurn + 270;
}

void SkillBondVisualEffects::StartThornRushOrbit(PlayerController* player, float duration) {
    if (!player || duration <= 0) return;
    for (ThornRushOrbitVisual& orbit : thornRushOrbitVisuals)
        if (orbit.Player.Get() == player) {
            // The longer time wins and the two are not added: 2 seconds left and a new rush of 3
            // give 3, while 5 left stay 5. The thorns do not appear anew.
            orbit.RemainingDuration = std::max(orbit.RemainingDuration, duration);
            return;
        }
    const SceneObject* effect = LoadEffect(ThornRushOrbitEffectPath);
    if (!effect) return;
    ThornRushOrbitVisual orbit{player, {}, duration};
    for (std::int32_t i = 0; i < Thorns::ThornCount; ++i) {
        SceneObject& thorn = Instantiate(*effect);
        thorn.SetName("SkillBond_ThornRushOrbit");
        thorn.Transform().SetLocalScale(Vector3::One() * kThornSeedScale);
        // The tween owns the scale, and the orbit update sets only position and rotation, so the
        // two do not disturb each other.
        ScaleTo(thorn.Transform(), ThornRushVisualScale, ThornRushAppearDuration).SetEase(Ease::OutBack);
        if (auto* renderer = thorn.TryGetBelow<SpriteRenderer>()) {
            // The prefab's alpha is read before it is set to zero, because the fade has to end
            // there.
            const Color color = renderer->Color();
            renderer->SetColor(color.WithAlpha(0));
            FadeTo(*renderer, color.a, 0.14).SetEase(Ease::OutQuad);
        }
        orbit.Instances.emplace_back(&thorn);
    }
    // Places the thorns right away, so they are not seen where the prefab would put them.
    UpdateThornRushOrbitVisual(thornRushOrbitVisuals.emplace_back(std::move(orbit)));
}

void SkillBondVisualEffects::UpdateThornRushOrbit(float deltaTime) {
    std::erase_if(thornRushOrbitVisuals, [&](ThornRushOrbitVisual& orbit) {
        // Kept apart from the time check because it also picks the ending: an orbit that runs out
        // shrinks away, while one whose player or bond is gone vanishes at once.
        const bool isWanted = orbit.Player && Bonds::IsActive("B_ThornRush");
        orbit.RemainingDuration -= deltaTime;
        const bool isOver = !isWanted || orbit.RemainingDuration <= 0;
        if (isOver)
            DestroyThornRushOrbitVisual(orbit, isWanted);
        else
            UpdateThornRushOrbitVisual(orbit);
        return isOver;
    });
}

// ---- the cloud

void SkillBondVisualEffects::StartToxicAir(Vector3 origin, float duration) {
    // A duration of zero or less shows nothing and also keeps the division by Duration valid.
    const SceneObject* effect = duration > 0 ? LoadEffect(ToxicAirEffectPath) : nullptr;
    if (!effect) return;
    const auto* pictures = effect->TryGet<VenomSprayerBulletSpriteVariants>();
    ToxicAirVisual cloud{origin, duration, 0, {}};
    for (std::size_t i = 0; i < ToxicAirPuffCount; ++i) {
        auto& renderer = Instantiate(*effect).Get<SpriteRenderer>();
        renderer.Object().SetName("SkillBond_ToxicAirPuff");
        // Puffs take the variants in turn: with four, puffs 0, 4 and 8 look alike. Without
        // variants the prefab's own sprite stays.
        if (pictures && !pictures->variants.empty())
            renderer.SetSprite(pictures->variants[i % pictures->variants.size()].Get());
        renderer.SetFlipX(i % 2 == 1);
        // The larger a puff, the less it travels.
        const float size = Random::Shared().Unit(), scale = std::lerp(0.78f, 1.18f, size);
        // The square root spreads puffs evenly over the disc's area; a plain random radius would
        // crowd the middle. The travel factor is multiplied by 1.3 for the smallest puff and by
        // 0.65 for the largest.
        cloud.Puffs.push_back({.Renderer = &renderer,
                               .BaseAngle = Between(0, kFullTurn),
                               .StartRadius = std::sqrt(Random::Shared().Unit()) * ToxicAirInitialRadius,
                               .TravelFactor = Between(0.65f, 1.45f) * (1.3f - 0.65f * size),
                               .BaseScale = scale,
                               .ExpandedScale = scale * Between(1.4f, 1.9f),
                               .DecelerationPower = Between(2.4f, 3.6f),
                               .SlowDriftRatio = Between(0.12f, 0.22f),
                               .FadeOutStartProgress = Between(ToxicAirFadeOutStartProgressMin,
                                                               ToxicAirFadeOutStartProgressMax)});
    }
    // Sets the first pose at once, with alpha zero because no time has passed.
    UpdateToxicAirVisual(toxicAirVisuals.emplace_back(std::move(cloud)));
}

void SkillBondVisualEffects::UpdateToxicAir(float deltaTime) {
    std::erase_if(toxicAirVisuals, [&](ToxicAirVisual& cloud) {
        cloud.Elapsed += deltaTime;
        // A cloud that runs its full time has already faded out by then; one whose bond ends is
        // cut off where it is.
        const bool isOver = cloud.Elapsed >= cloud.Duration || !Bonds::IsActive("B_ToxicAir");
        if (isOver)
            DestroyToxicAirVisual(cloud);
        else
            UpdateToxicAirVisual(cloud);
        return isOver;
    });
}

// ---- the wall

SkillBondVisualEffects::Wall SkillBondVisualEffects::UpdateInvisibleWall(PlayerController& player,
                                                                         Vector2 direction, float width) {
    const Vector2 anchor = player.VisualCenterPosition().XY();
    // Read before the wall is created or activated below, since it decides whether this call is a
    // first appearance.
    const bool wasShown = wallInstance && wallInstance->IsActive();
    if (!wallInstance)
        if (const SceneObject* effect = LoadEffect(InvisibleWallEffectPath)) {
            wallInstance = &Instantiate(*effect);
            wallInstance->SetName("SkillBond_InvisibleWall");
        }
    if (!wasShown) wallAngularVelocity = 0;
    // A wall that appears takes the wanted direction directly; smoothing from the angle it had
    // when last shown would make it swing into place.
    wallAngle = wasShown ? SmoothDampAngle(wallAngle, DegreesOf(direction), wallAngularVelocity,
                                           InvisibleWallRotationSmoothTime, FrameSeconds())
                         : DegreesOf(direction);
    // Built from the smoothed angle and not from the direction asked for, so the returned wall
    // matches the picture.
    const Vector2 facing = Toward(wallAngle * kFullTurn / 360).XY();
    Wall wall{anchor + facing * InvisibleWallForwardOffset, facing};
    // Without a prefab the caller still gets a usable wall, with the default half depth. Nothing
    // counts as shown then, so it turns without delay.
    if (!wallInstance) return wall;

    wallInstance->SetActive(true);
    // The extra 90 degrees lay the picture's x axis across the facing, which makes x the wall's
    // width and y its depth.
    wallInstance->Transform().SetPositionAndRotation({wall.center, 0}, Quaternion::FromZ(wallAngle + 90));
    if (const auto* renderer = wallInstance->TryGetBelow<SpriteRenderer>(); renderer && renderer->Sprite()) {
        const Vector3 size = renderer->Sprite()->Bounds().Size();
        // Stretches the width only: a width of 3 over a sprite 1.5 wide gives a scale of 2. Depth
        // stays unscaled, so half of the sprite's height is the half depth.
        wallInstance->Transform().SetLocalScale({width / size.x, 1, 1});
        wall.halfDepth = size.y / 2;
    }
    // Only on appearing; otherwise the glow would start over on each update.
    if (auto* glow = wallInstance->TryGet<SpriteGlowController>(); glow && !wasShown) {
        glow->Initialize();
        glow->ShowGlow();
    }
    return wall;
}

void SkillBondVisualEffects::HideInvisibleWall() {
    // The object is kept for the next use. Being inactive is what makes the next update treat it
    // as newly shown.
    if (wallInstance) wallInstance->SetActive(false);
}

void SkillBondVisualEffects::ResetTransientState() {
    // Each holder is emptied before its objects are destroyed, and the thorns skip their closing
    // animation so that no tween is left to finish after the reset.
    if (const Ref<SceneObject> wall = std::exchange(wallInstance, nullptr)) World::Current().Destroy(*wall);
    for (const auto& orbit : std::exchange(thornRushOrbitVisuals, {}))
        DestroyThornRushOrbitVisual(orbit, false);
    for (const auto& cloud : std::exchange(toxicAirVisuals, {})) DestroyToxicAirVisual(cloud);
}

// ---- single effects

void SkillBondVisualEffects::PlayMoltenCollapse(Vector3 position) {
    Explosion::Show(position, 1);
}

void SkillBondVisualEffects::PlayFrostVerdict(Vector3 position) {
    const std::span<const Ref<Sprite>> sprites = Bonds::GetRuntimeEffectSprites("B_FrostVerdict");
    // With no sprites, as when the bond is not active, nothing is created.
    const SceneObject* effect = sprites.empty() ? nullptr : LoadEffect(kFrostVerdictEffectPath);
    if (!effect) return;
    SceneObject& shown = Instantiate(*effect, Placement{.position = position});
    // The player destroys the whole object after the last picture, so nobody has to keep track of
    // it.
    shown.Add<SkillBondSpriteSequencePlayer>().Play(shown.TryGetBelow<SpriteRenderer>(true), sprites, 12,
                                                    true);
}

void SkillBondVisualEffects::PlayTrashBomb(Vector3 position) {
    // Particles are skipped when no manager exists; the sound plays either way.
    if (ParticleManager* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnTowerDie, position.XY());
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Level_Item_Destroy);
}

void SkillBondSpriteSequencePlayer::Play(SpriteRenderer* renderer, std::span<const Ref<Sprite>> sprites,
                                         float rate, bool destroysAtEnd) {
    targetRenderer = renderer;
    // Copies the references, so the caller's span need not last. Calling Play again replaces the
    // row and starts from its first picture.
    frames.assign(sprites.begin(), sprites.end());
    // A rate of zero or less would never get past the first picture, and playback would never end.
    framesPerSecond = std::max(1.0f, rate);
    elapsed = 0;
    destroyOnComplete = destroysAtEnd;
    if (renderer) renderer->SetEnabled(true);
    ShowFrame();
}

void SkillBondSpriteSequencePlayer::OnUpdate() {
    if (frames.empty()) return;
    elapsed += Clock().Delta();
    ShowFrame();
}

void SkillBondSpriteSequencePlayer::ShowFrame() {
    // Rounds down: at 12 per second, 0.1 seconds gives 1.2 and so picture 1. Five pictures end
    // after about 0.42 seconds. A slow frame may skip pictures, and an empty row or a missing
    // renderer ends playback at once.
    const auto index = static_cast<std::size_t>(elapsed * framesPerSecond);
    if (!targetRenderer || index >= frames.size()) return CompletePlayback();
    targetRenderer->SetSprite(frames[index].Get());
}

void SkillBondSpriteSequencePlayer::CompletePlayback() {
    // Cleared first because an empty row is what stops OnUpdate when the object is kept. The
    // renderer stays disabled until the next Play.
    frames.clear();
    if (targetRenderer) {
        targetRenderer->SetSprite(nullptr);
        targetRenderer->SetEnabled(false);
    }
    if (destroyOnComplete) World().Destroy(Object());
}

}  // namespace game

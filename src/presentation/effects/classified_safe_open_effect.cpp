/*
 * Throws a burst of sprite pieces that fly, turn, fade and then remove themselves. Play loads the
 * tier's strip, cut into frames and cached, creates a burst object and hands it a config that says
 * how the pieces move. Init spawns all pieces at once, and OnUpdate ages and moves them until the
 * last is gone and the burst destroys itself. Random numbers are drawn only while spawning, which
 * PlayWaveClear relies on.
 */
#include "presentation/effects/classified_safe_open_effect.h"

#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/layers.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"

#include <map>

namespace game {

using Tier = ClassifiedSafeEffectTier;
using Config = ClassifiedSafeOpenEffectConfig;

REGISTER_ENUM(ClassifiedSafeEffectTier).All();

namespace {

using Frames = std::vector<std::unique_ptr<Sprite>>;

constexpr float kParticleScaleMultiplier = 1.5f;
constexpr std::int32_t kSortingOrderOffset = 80;
constexpr std::int32_t kFallbackSortingOrder = 160;

constexpr Config kSmoke{.IsSmoke = true,
                        .Count = 16,
                        .HorizontalSpeedMin = 0.8f,
                        .HorizontalSpeedMax = 2,
                        .VerticalSpeedMin = 0.02f,
                        .VerticalSpeedMax = 0.28f,
                        .LifetimeMin = 1.45f,
                        .LifetimeMax = 2.25f,
                        .ScaleMin = 1.05f,
                        .ScaleMax = 1.65f,
                        .Drag = 1.05f,
                        .FadeStart = 0.15f,
                        .RotationSpeedMin = 20,
                        .RotationSpeedMax = 100};
// Gravity has to be negative here, since a confetti piece's lifetime is worked out by dividing by
// it.
constexpr Config kWaveClear{.IsFallingConfetti = true,
                            .Count = 63,
                            .HorizontalSpeedMin = 0.5f,
                            .HorizontalSpeedMax = 3.8f,
                            .VerticalSpeedMin = 5.4f,
                            .VerticalSpeedMax = 9,
                            .LifetimeMin = 1.08f,
                            .LifetimeMax = 1.55f,
                            .ScaleMin = 0.92f,
                            .ScaleMax = 1.28f,
                            .Gravity = -8,
                            .Drag = 0.3f,
                            .FadeStart = 0.65f,
                            .RotationSpeedMin = 90,
                            .RotationSpeedMax = 420};

// Each pair is a range.
constexpr Config Prize(std::int32_t count, Vector2 horizontal, Vector2 vertical, Vector2 lifetime,
                       Vector2 scale) {
    return {.Count = count,
            .HorizontalSpeedMin = horizontal.x,
            .HorizontalSpeedMax = horizontal.y,
            .VerticalSpeedMin = vertical.x,
            .VerticalSpeedMax = vertical.y,
            .LifetimeMin = lifetime.x,
            .LifetimeMax = lifetime.y,
            .ScaleMin = scale.x,
            .ScaleMax = scale.y,
            .Drag = 0.55f,
            .FadeStart = 0.48f,
            .RotationSpeedMin = 180,
            .RotationSpeedMax = 720};
}

// The cache owns the sliced sprites, while the pieces' renderers are only handed references to
// them.
std::map<Tier, Frames> spriteCache;
REGISTER_HOOK(ProcessStage::Reset, "SafeEffectSprites", [] { spriteCache.clear(); });

// A value outside the enum becomes its number, so it still yields a usable path and object name.
std::string NameOf(Tier tier) {
    return tier >= Tier::None && tier <= Tier::Rank5 ? std::string(EnumName(tier))
                                                     : ToText(static_cast<std::int32_t>(tier));
}

const Frames& LoadSprites(Tier tier) {
    // The empty entry goes in before loading, so a missing strip is looked up and warned about
    // once, and later calls get the empty list. References into a map survive later insertions, so
    // the result may be returned by reference.
    const auto [entry, isNew] = spriteCache.try_emplace(tier);
    if (!isNew) return entry->second;
    const std::string path = "Sprites/SafeEffect/" + NameOf(tier);
    if (const Ref<Sprite> strip = Load<Sprite>(path))
        entry->second = ClassifiedSafeOpenEffect::SliceHorizontalStrip(*strip);
    else
        GameLog::LogWarning("[ClassifiedSafeOpenEffect] Missing sprite resource: " + path);
    return entry->second;
}

float Between(float least, float most) {
    return Random::Shared().Range(least, most);
}

// Picks a sign and a size separately, so slow values near zero are left out on both sides: 0.8 to
// 2 gives -2 to -0.8 or 0.8 to 2.
float EitherWay(float least, float most) {
    const float sign = Random::Shared().Unit() < 0.5f ? -1.0f : 1.0f;
    return sign * Between(least, most);
}

class ClassifiedSafeOpenEffectInstance : public Component {
public:
    // The sprites must not be empty, as each piece picks one of them; Play returns early in that
    // case.
    void Init(const Frames& sprites, const Config& config, std::int32_t sortingLayerId,
              std::int32_t baseSortingOrder) {
        // Copied, because the caller's config may be a temporary and the updates need it later. It
        // is set before the loop since SpawnParticle reads it.
        config_ = config;
        for (std::int32_t i = 0; i < config.Count; ++i) {
            SpriteRenderer& piece = SpawnParticle(*Random::Shared().Pick(sprites));
            piece.SetSortingLayer(sortingLayerId);
            // A reference at order 100 puts the pieces at 180. One at 0 would give 80, so they are
            // raised to 160.
            piece.SetSortingOrder(std::max(baseSortingOrder + kSortingOrderOffset, kFallbackSortingOrder));
        }
    }

    void OnUpdate() override {
        // Expired pieces are destroyed and dropped before any are moved, so UpdateParticle sees
        // only living ones.
        std::erase_if(particles_, [&](ParticleState& piece) {
            piece.age += Clock().Delta();
            if (piece.age < piece.lifetime) return false;
            World().Destroy(piece.renderer->Object());
            return true;
        });
        for (ParticleState& piece : particles_) UpdateParticle(piece, Clock().Delta());
        if (particles_.empty()) World().Destroy(Object());
    }

private:
    struct ParticleState {
        Ref<SpriteRenderer> renderer;
        Vector2 velocity;
        float angularVelocity = 0;
        float age = 0, lifetime = 0;
        float startScale = 0, endScale = 0;
        float gravity = 0;
        float flutterPhase = 0, flutterFrequency = 0;
    };

    SpriteRenderer& SpawnParticle(Sprite& sprite) {
        SceneObject& object = Object().AddChild("SafeEffect_Particle");
        object.SetLayer(config_.IsSmoke ? Layers::kEnvironment : Layers::kForeground);
        // Smoke starts in a flat ellipse, about a third as high as wide, and the other pieces in a
        // small circle.
        const Vector2 spread = config_.IsSmoke ? Vector2{0.18f, 0.18f * 0.35f} : Vector2{0.08f, 0.08f};
        object.Transform().SetLocalPosition(Random::Shared().InsideUnitCircle() * spread);
        object.Transform().SetLocalAngle(Between(0, 360));
        // This reference points into the vector and holds only until the next piece is added. The
        // renderer returned at the end is a component of its own and isn't affected by that.
        ParticleState& piece = particles_.emplace_back(ParticleState{object.Add<SpriteRenderer>()});
        piece.renderer->SetSprite(sprite);

        piece.lifetime = Between(config_.LifetimeMin, config_.LifetimeMax);
        piece.startScale =
            Between(config_.ScaleMin, config_.ScaleMax) * (config_.IsSmoke ? 1 : kParticleScaleMultiplier);
        // Smoke swells to about twice its size, while prizes and confetti shrink to roughly half.
        piece.endScale = piece.startScale * (config_.IsSmoke ? Between(1.75f, 2.35f) : Between(0.42f, 0.7f));
        // The velocity has to be known before the confetti's lifetime is set below.
        piece.velocity = CreateVelocity();
        piece.gravity = config_.Gravity;
        if (config_.IsFallingConfetti) {
            // It lives for its rise and fall, and a little longer.
            piece.gravity *= Between(0.85f, 1.15f);
            // Replaces the lifetime drawn above. With a speed of 7.2 and a gravity of -8, rise and
            // fall take 2 * 7.2 / 8 = 1.8 seconds without drag, so the piece lives 2.05 to 2.3.
            piece.lifetime = Between(0.25f, 0.5f) - 2 * piece.velocity.y / piece.gravity;
        }
        piece.angularVelocity = EitherWay(config_.RotationSpeedMin, config_.RotationSpeedMax);
        if (config_.IsFallingConfetti) {
            // Each piece gets its own phase and frequency, so the confetti doesn't sway in step.
            piece.flutterPhase = Between(0, 2 * kPi);
            piece.flutterFrequency = Between(3, 6);
        }
        object.Transform().SetLocalScale(Vector3::One() * piece.startScale);
        return *piece.renderer;
    }

    Vector2 CreateVelocity() const {
        if (config_.IsSmoke || config_.IsFallingConfetti) {
            const float across = EitherWay(config_.HorizontalSpeedMin, config_.HorizontalSpeedMax);
            // Smoke may drift down as well as up, from -0.28 to 0.28, while confetti is always
            // thrown upwards.
            return {across, Between(config_.IsSmoke ? -config_.VerticalSpeedMax : config_.VerticalSpeedMin,
                                    config_.VerticalSpeedMax)};
        }
        // Prizes leave in a fan of 36 degrees to either side of straight up. The vertical range
        // gives the speed along that angle, and the horizontal one only a slight drift: at most
        // 0.756 for Rank2, which is 4.2 * 0.18.
        const float angle = Between(54, 126) * kDegreesToRadians;
        const float speed = Between(config_.VerticalSpeedMin, config_.VerticalSpeedMax);
        const float drift = Between(-config_.HorizontalSpeedMax, config_.HorizontalSpeedMax) * 0.18f;
        return {std::cos(angle) * speed + drift, std::sin(angle) * speed};
    }

    void UpdateParticle(ParticleState& piece, float deltaTime) const {
        // The lower bound keeps a lifetime of zero from dividing by zero.
        const float progress = Clamp01(piece.age / std::max(piece.lifetime, 0.01f));
        piece.velocity.y += piece.gravity * deltaTime;
        if (config_.IsFallingConfetti)
            piece.velocity.x +=
                std::sin(piece.flutterPhase + piece.age * piece.flutterFrequency) * 1.8f * deltaTime;
        // The exponential damps by the same amount however the time is split into frames. A drag
        // of 1.05 leaves about 35% of the speed after a second.
        piece.velocity *= std::exp(-config_.Drag * deltaTime);
        engine::Transform& place = piece.renderer->Transform();
        place.Translate(piece.velocity * deltaTime);
        place.Rotate(piece.angularVelocity * deltaTime);
        place.SetLocalScale(Vector3::One() * Lerp(piece.startScale, piece.endScale,
                                                  config_.IsSmoke ? SmoothStep(progress) : progress));
        // Fading begins at FadeStart. For a prize with 0.48, a progress of 0.74 is halfway through
        // the fade and gives an opacity of 0.5.
        const float opacity = 1 - SmoothStep(InverseLerp(config_.FadeStart, 1, progress));
        piece.renderer->SetColor(Color::White().WithAlpha(opacity * (config_.IsSmoke ? 0.82f : 1)));
    }

    Config config_;
    std::vector<ParticleState> particles_;
};

}  // namespace

// None and values outside the enum end up with the smoke.
Config ClassifiedSafeOpenEffect::CreateConfig(Tier tier) {
    switch (tier) {
        case Tier::Rank2: return Prize(18, {2.6f, 4.2f}, {4.1f, 6.2f}, {0.9f, 1.2f}, {0.72f, 1.02f});
        case Tier::Rank3: return Prize(24, {3, 4.9f}, {4.8f, 7.1f}, {0.95f, 1.28f}, {0.78f, 1.1f});
        case Tier::Rank4: return Prize(32, {3.5f, 5.8f}, {5.4f, 8.1f}, {1, 1.38f}, {0.85f, 1.18f});
        case Tier::Rank5: return Prize(42, {4, 6.8f}, {6, 9}, {1.08f, 1.55f}, {0.92f, 1.28f});
        case Tier::None: break;
    }
    return kSmoke;
}

Frames ClassifiedSafeOpenEffect::SliceHorizontalStrip(const Sprite& strip) {
    const Rect whole = strip.PixelRect();
    // At least 1, so that a strip without height doesn't divide by zero below.
    const float side = std::max(1.0f, whole.height);
    Frames frames;
    // The count is rounded: a strip of 90 by 32 gives three frames, the last 26 wide, and one of
    // 100 by 32 also gives three, leaving out the last 4 columns. There is always at least one
    // frame.
    for (std::int32_t i = 0; i < std::max(1, RoundToInt(whole.width / side)); ++i) {
        const float left = side * static_cast<float>(i);
        frames.push_back(std::make_unique<Sprite>(
            Format("{0}_{1}", strip.Name(), i), strip.Texture(),
            SpriteInfo{.rect = {whole.x + left, whole.y, std::min(side, whole.width - left), side},
                       .pixelsPerUnit = strip.PixelsPerUnit()}));
    }
    return frames;
}

// Without a reference, layer and order are 0, and the minimum order set in Init applies.
void ClassifiedSafeOpenEffect::Play(Vector3 worldPosition, Tier tier,
                                    const SpriteRenderer* sortingReference) {
    Play(worldPosition, tier, CreateConfig(tier), sortingReference ? sortingReference->SortingLayer() : 0,
         sortingReference ? sortingReference->SortingOrder() : 0);
}

void ClassifiedSafeOpenEffect::Play(Vector3 worldPosition, Tier tier, const Config& config,
                                    std::int32_t sortingLayerId, std::int32_t sortingOrder) {
    const Frames& sprites = LoadSprites(tier);
    if (sprites.empty()) return;
    SceneObject& burst = World::Current().Create("VFX_ClassifiedSafe_" + NameOf(tier));
    burst.Transform().SetPosition(worldPosition + Vector3{0, 0.25f});
    burst.Add<ClassifiedSafeOpenEffectInstance>().Init(sprites, config, sortingLayerId, sortingOrder);
}

void ClassifiedSafeOpenEffect::PlayWaveClear(Vector3 worldPosition, std::int32_t sortingLayerId,
                                             std::int32_t sortingOrder) {
    // It lives on between calls, so successive bursts get different seeds.
    static Random waveClearVisualRandom;
    // The shared generator is copied before it is replaced, and put back on every way out, even by
    // an exception. This suffices because Play makes all its draws before it returns.
    const ScopeExit restore([before = Random::Shared()] { Random::Shared() = before; });
    Random::Shared() = Random(waveClearVisualRandom.Next());
    Play(worldPosition, Tier::Rank5, kWaveClear, sortingLayerId, sortingOrder);
}

}  // namespace game

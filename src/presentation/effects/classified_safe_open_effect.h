#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <memory>
#include <vector>

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

enum class ClassifiedSafeEffectTier : std::int32_t { None, Rank2, Rank3, Rank4, Rank5 };

// How the pieces of one burst fly. Speeds are units a second, rotations degrees a second.
struct ClassifiedSafeOpenEffectConfig {
    bool IsSmoke = false;
    bool IsFallingConfetti = false;
    std::int32_t Count = 0;
    float HorizontalSpeedMin = 0, HorizontalSpeedMax = 0;
    float VerticalSpeedMin = 0, VerticalSpeedMax = 0;
    float LifetimeMin = 0, LifetimeMax = 0;
    float ScaleMin = 0, ScaleMax = 0;
    float Gravity = 0;
    float Drag = 0;
    float FadeStart = 0;  // A share of a piece's life.
    float RotationSpeedMin = 0, RotationSpeedMax = 0;
};

// The prizes, or the puff of smoke, that fly out of a safe; and the confetti of a cleared wave. It cleans
// itself up.
class ClassifiedSafeOpenEffect {
public:
    // It is drawn well in front of the reference.
    static void Play(Vector3 worldPosition, ClassifiedSafeEffectTier tier,
                     const SpriteRenderer* sortingReference);
    static void Play(Vector3 worldPosition, ClassifiedSafeEffectTier tier,
                     const ClassifiedSafeOpenEffectConfig& config, std::int32_t sortingLayerId,
                     std::int32_t sortingOrder);
    // Leaves the game's random generator as it finds it.
    static void PlayWaveClear(Vector3 worldPosition, std::int32_t sortingLayerId, std::int32_t sortingOrder);

    static ClassifiedSafeOpenEffectConfig CreateConfig(ClassifiedSafeEffectTier tier);
    // Square frames as tall as the strip; the last may be narrower.
    static std::vector<std::unique_ptr<Sprite>> SliceHorizontalStrip(const Sprite& strip);
};

}  // namespace game

#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace engine {
class Material;
class SpriteRenderer;
}  // namespace engine

namespace game {

// The scorch that creeps over a unit's picture as it loses health. Every call accepts null.
struct UnitDamageMaskUtility {
    static constexpr const char* MaskIntensityProperty = "_MaskIntensity";
    static constexpr const char* MaskMaxHeightProperty = "_MaskMaxHeight";
    static constexpr float NoDamageMaskIntensity = -1;
    static constexpr float DisabledDamageMaskMaxHeight = 9999;

    static float CalculateMaskIntensity(float health, float maximumHealth);
    static void ApplyDamageMask(Material* material, std::int64_t health, std::int64_t maximumHealth);
    static void ApplyDamageMask(SpriteRenderer* renderer, std::int64_t health, std::int64_t maximumHealth);
    static void DisableDamageMask(Material* material);
    static void DisableDamageMask(SpriteRenderer* renderer);
    static void CopyDamageMask(const Material* source, Material* target);
};

}  // namespace game

#pragma once

#include "combat/ability_system/definitions/projectile_effects.h"
#include "core/prelude.h"

namespace game {

// Sources of one status on one shot add up in a single spec. The caller's writer may still be null: the first
// spec rents one.
struct ProjectileStatusSpecRules {
    using Writer = ProjectileEffectSpecWriter;

    // Of the same effect, configuration and source; −1 for none.
    static std::int32_t FindEquivalent(const Writer* writer, const GameplayEffectSpec& candidate);
    static void AppendSpec(Writer*& writer, const GameplayEffectSpec& spec);

    static void AppendOrMergeFrozen(Writer*& writer, const GameplayEffectSpec& spec);
    static void AppendOrMergeSlowDown(Writer*& writer, const GameplayEffectSpec& spec);
    static void AppendOrMergeWound(Writer*& writer, const GameplayEffectSpec& spec);
    static void AppendOrMergeAcidGrounded(Writer*& writer, const GameplayEffectSpec& spec);
    static void AppendOrMergeAcidPoison(Writer*& writer, const GameplayEffectSpec& spec);

    // Values below 0 count as 0.
    static std::int32_t SaturatingAddPositive(std::int32_t left, std::int32_t right);
};

}  // namespace game

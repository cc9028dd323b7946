#pragma once

#include <cstdint>

namespace game {

// The kinds of attack an enemy may have, several at once.
enum class EnemyAttackType : std::int32_t {
    Melee,
    Ranged,
    Suicide,
    Aura,
    DisableProjectile,
    Summon,
    Build,
    Charge
};

// How an enemy finds its way.
enum class EnemyMovementType : std::int32_t { FlowField, Direct, DirectThenFlowField };

// What an aura gives to the allies in its reach.
enum class EnemyAuraEffectType : std::int32_t { None, Regen, AttackBuff, DebuffImmune, KnockbackImmune };

}  // namespace game

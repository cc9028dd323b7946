#pragma once

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/effects/status_hosts.h"

// What enemies give to themselves and to each other, and the acid that they step in.
namespace game {

class GameplayCatalogSet;

// Gaining debuff immunity also takes away the debuffs that are there.
struct ControlImmunityStatusContent {
    ControlImmunityStatusContent(GameplayCatalogSet& catalogs, GameplayTagId debuffImmunity,
                                 GameplayTagId forcedMovementImmunity, IControlImmunityStatusHost& host);

    GameplayEffectSpec CreateDebuffImmunitySpec(const GameplaySource& source, float duration) const;
    GameplayEffectSpec CreateKnockbackImmunitySpec(const GameplaySource& source, float duration) const;
    // Against debuffs and forced movement, until it is removed.
    GameplayEffectSpec CreateRiderChargeImmunitySpec(const GameplaySource& source) const;

    EffectRuntimeId DebuffImmunity;
    EffectRuntimeId RiderChargeImmunity;
    EffectRuntimeId KnockbackImmunity;
};

enum class EnemyAttackBonusKind : std::int32_t { BaseValue, Additive, TotalPercent };

struct EnemyStatusContent {
    EnemyStatusContent(GameplayCatalogSet& catalogs, IEnemyStatusHost& host, GameplayAttributeId attack,
                       GameplayTagId debuffImmunity);

    GameplayEffectSpec CreateAcidGroundedSpec(
        const GameplaySource& source, float duration,
        GameplayEffectSpecFlags flags = GameplayEffectSpecFlags::None) const;
    GameplayEffectSpec CreateRegenerationPulseSpec(const GameplaySource& source, float amount,
                                                   bool maximumHealthPercent) const;
    // For TotalPercent, 20 is +20 %.
    GameplayEffectSpec CreateAttackBuffSpec(const GameplaySource& source, float value,
                                            EnemyAttackBonusKind kind, float duration) const;

    EffectRuntimeId AcidGrounded;
    EffectRuntimeId RegenerationPulse;
    EffectRuntimeId AttackBuff;
    GameplayTagId AcidGroundedTag;
};

// A short dash.
struct HeatPowerStatusContent {
    HeatPowerStatusContent(GameplayCatalogSet& catalogs, GameplayAttributeId moveSpeed,
                           IHeatPowerStatusHost& host);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, float bonusSpeed, float duration) const;

    EffectRuntimeId SpeedBoost;
};

}  // namespace game

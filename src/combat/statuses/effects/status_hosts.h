/*
 * Declares the calls through which status logics ask about and change the units that carry them,
 * split by status so that a logic depends on no more than it uses. Units are named by handle.
 * Where an effect handle comes along, the host can tie a start and an end to one effect; where
 * there is just a flag, it learns only the unit's new state. Radar tracking and puff spikes show
 * the usual path: a CanApply question first, then Add when the effect starts or is restored, and
 * Remove when it ends or is rolled back.
 */
#pragma once

#include <cstdint>

#include "combat/ability_system/values/handles.h"

// What the rules of each status need of the unit that carries it. A host outlives the world whose effects
// call it.
namespace game {

class IFrozenStatusHost {
public:
    virtual ~IFrozenStatusHost() = default;
    virtual bool CanApplyFrozen(EntityHandle target) = 0;
    virtual void AddFrozen(EntityHandle target, EffectHandle effect, float massFactor, EntityHandle source,
                           bool fromWaterPuddlePropagation) = 0;
    // No mass factor is passed here, so a host that still needs it after a merge must keep the one
    // from AddFrozen.
    virtual void MergeFrozen(EntityHandle target, EffectHandle effect, EntityHandle source,
                             bool fromWaterPuddlePropagation) = 0;
    virtual void RemoveFrozen(EntityHandle target, EffectHandle effect) = 0;
};

class ISlowStatusHost {
public:
    virtual ~ISlowStatusHost() = default;
    virtual bool CanApplySlowDown(EntityHandle target) = 0;
    virtual void AddSlowDown(EntityHandle target, EffectHandle effect, std::int32_t stacks) = 0;
    virtual void SetSlowDownStacks(EntityHandle target, EffectHandle effect, std::int32_t stacks) = 0;
    // No stack count comes with the removal; a host that has to undo its stacks must remember them
    // by handle.
    virtual void RemoveSlowDown(EntityHandle target, EffectHandle effect) = 0;
};

// Has the same shape as the slow host, and the same need to remember stacks until removal.
class IWoundStatusHost {
public:
    virtual ~IWoundStatusHost() = default;
    virtual bool CanApplyWound(EntityHandle target) = 0;
    virtual void AddWound(EntityHandle target, EffectHandle effect, std::int32_t stacks) = 0;
    virtual void SetWoundStacks(EntityHandle target, EffectHandle effect, std::int32_t stacks) = 0;
    virtual void RemoveWound(EntityHandle target, EffectHandle effect) = 0;
};

class IPlaguedStatusHost {
public:
    virtual ~IPlaguedStatusHost() = default;
    virtual bool CanApplyPlagued(EntityHandle target) = 0;
    virtual void SetPlaguedActive(EntityHandle target, bool active) = 0;
};

class IColdVenomStatusHost {
public:
    virtual ~IColdVenomStatusHost() = default;
    virtual bool CanApplyColdVenom(EntityHandle target) = 0;
    // Takes a base duration and returns the one for this unit. The poison has a call of its own,
    // so the two times can differ.
    virtual float ResolveColdVenomFrozenDuration(EntityHandle target, float baseDuration) = 0;
    virtual float ResolveColdVenomPoisonDuration(EntityHandle target, float baseDuration) = 0;
};

class IMagicProtectionStatusHost {
public:
    virtual ~IMagicProtectionStatusHost() = default;
    virtual void CleanseMagicProtectionDebuffs(EntityHandle target) = 0;
    // `depleted` tells the hit that took the last charge from those before it: with 3 charges, the
    // third.
    virtual void NotifyMagicProtectionConsumed(EntityHandle target, bool depleted) = 0;
};

class IInvincibleStatusHost {
public:
    virtual ~IInvincibleStatusHost() = default;
    // One flag for each unit is enough, because a further application lengthens the running effect
    // instead of adding a second.
    virtual void SetInvincibleActive(EntityHandle target, bool active) = 0;
};

class IDebridementStatusHost {
public:
    virtual ~IDebridementStatusHost() = default;
    virtual std::int64_t GetMaximumHealth(EntityHandle target) = 0;
};

class IEnemyStatusHost {
public:
    virtual ~IEnemyStatusHost() = default;
    virtual std::int64_t GetMaximumHealth(EntityHandle target) = 0;
};

class ICorrosionStatusHost {
public:
    virtual ~ICorrosionStatusHost() = default;
    // Other hosts here declare this same signature, so a class that implements several of them can
    // answer all with one override.
    virtual std::int64_t GetMaximumHealth(EntityHandle target) = 0;
    virtual void SetCorrosionActive(EntityHandle target, bool active) = 0;
};

class IHeatPowerStatusHost {
public:
    virtual ~IHeatPowerStatusHost() = default;
    virtual void ApplyHeatPowerBoost(EntityHandle target, float bonusSpeed) = 0;
    // The speed isn't passed again, so the host must know what it added.
    virtual void RemoveHeatPowerBoost(EntityHandle target) = 0;
};

class IControlImmunityStatusHost {
public:
    virtual ~IControlImmunityStatusHost() = default;
    // Cleansing is a single act, while the two immunities below are switched on and off
    // separately.
    virtual void CleanseDebuffStatuses(EntityHandle target) = 0;
    virtual void SetForcedMovementImmunityActive(EntityHandle target, bool active) = 0;
    virtual void SetKnockbackImmunityActive(EntityHandle target, bool active) = 0;
};

class IItemDisruptionStatusHost {
public:
    virtual ~IItemDisruptionStatusHost() = default;
    virtual bool CanDisableAutomaticAttacks(EntityHandle target) = 0;
    virtual void SetAutomaticAttacksDisabled(EntityHandle target, bool active) = 0;
    virtual bool CanApplyCrippling(EntityHandle target) = 0;
    virtual void SetCripplingChance(EntityHandle target, float blockChance) = 0;
    virtual void RemoveCrippling(EntityHandle target) = 0;
};

class IArmorStatusHost {
public:
    virtual ~IArmorStatusHost() = default;
    virtual std::int64_t GetArmor(EntityHandle target) = 0;
    virtual void SetArmor(EntityHandle target, std::int64_t armor) = 0;
    virtual void AddArmor(EntityHandle target, std::int64_t armor) = 0;
};

// The skills implement this one.
class ITimedSkillStatusHost {
public:
    virtual ~ITimedSkillStatusHost() = default;
    virtual bool CanApplyRadarTracking(EntityHandle target) = 0;
    virtual void AddRadarTracking(EntityHandle target, EffectHandle effect) = 0;
    virtual void RemoveRadarTracking(EntityHandle target, EffectHandle effect) = 0;
    // Gets the count so that the host can refuse by size; the puff spikes logic asks only with 1
    // or more.
    virtual bool CanApplyPuffSpikes(EntityHandle target, std::int32_t stack) = 0;
    virtual void AddPuffSpikes(EntityHandle target, EffectHandle effect, std::int32_t stack) = 0;
    virtual void RemovePuffSpikes(EntityHandle target, EffectHandle effect) = 0;
};

}  // namespace game

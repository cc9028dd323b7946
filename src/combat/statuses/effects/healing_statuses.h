#pragma once

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/effects/status_hosts.h"

// The statuses that heal again and again.
namespace game {

class AbilitySystemComponent;
class GameplayCatalogSet;

// The healing of linked genes: the sum of their amounts, at the first one's period, during fights only.
struct RegenerationStatusContent {
    RegenerationStatusContent(GameplayCatalogSet& catalogs, GameplayTagId combatPhase);

    GameplayEffectSpec CreatePeriodicSpec(const GameplaySource& source, float period, float amount) const;

    EffectRuntimeId PeriodicHealing;
};

// An enemy's trait: acid doesn't hurt it, and it heals each second while it stands in some.
struct CorrosionStatusContent {
    CorrosionStatusContent(GameplayCatalogSet& catalogs, ICorrosionStatusHost& host,
                           EffectRuntimeId acidGroundedEffect, GameplayTagId acidGroundedTag);

    // Values up to 1 are fractions, larger ones percentages: 0.3 and 30 are the same.
    GameplayEffectSpec CreateSpec(const GameplaySource& source, float healPercent) const;
    bool IsActive(const AbilitySystemComponent& system) const;

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
};

// An enemy's trait: each period it heals and sheds wounds.
struct DebridementStatusContent {
    DebridementStatusContent(GameplayCatalogSet& catalogs, IDebridementStatusHost& host,
                             EffectRuntimeId woundState);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, float period, float maximumHealthFraction,
                                  std::int32_t woundStacksPerPeriod) const;

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
};

}  // namespace game

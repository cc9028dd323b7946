#pragma once

#include <memory>

#include "combat/ability_system/definitions/active_effect.h"
#include "combat/statuses/effects/status_hosts.h"

// The statuses that act on poison or through it.
namespace game {

class GameplayCatalogSet;
struct PoisonStatusContent;

// A plagued enemy takes more poison damage. The percentage only rises while the status lasts.
struct PlaguedStatusContent {
    PlaguedStatusContent(GameplayCatalogSet& catalogs, IPlaguedStatusHost& host);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, float duration,
                                  float damageMultiplierPercent) const;
    // 0 for any other effect.
    static float GetDamageMultiplierPercent(const ActiveGameplayEffect& effect);

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
};

// Every six poison stacks freeze the enemy. Under the greater form every new freeze adds a stack, too.
struct ColdVenomStatusContent {
    ColdVenomStatusContent(GameplayCatalogSet& catalogs,
                           const std::shared_ptr<const PoisonStatusContent>& poison,
                           EffectRuntimeId frozenEffect, IColdVenomStatusHost& host);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, bool greater) const;

    EffectRuntimeId Effect;
    EffectRuntimeId GreaterEffect;
    GameplayTagId StateTag;
    GameplayTagId GreaterStateTag;
};

// An enemy's trait: it sheds a part of its poison again and again.
struct PoisonResistanceStatusContent {
    explicit PoisonResistanceStatusContent(GameplayCatalogSet& catalogs);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, float cleansePeriod,
                                  float cleansePercent) const;

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
};

}  // namespace game

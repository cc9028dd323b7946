#pragma once

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/effects/status_hosts.h"

namespace game {

class GameplayCatalogSet;

// Each wound stack adds damage to the direct weapon hits that the enemy takes. Wounds of all sources add up,
// and last until they are healed; stone skin swallows the first so many.
struct WoundStatusContent {
    static constexpr std::int32_t BaseDamagePerStack = 5;

    WoundStatusContent(GameplayCatalogSet& catalogs, IWoundStatusHost& host, GameplayTagId debuffImmunity);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, std::int32_t stacks,
                                  GameplayEffectSpecFlags flags = GameplayEffectSpecFlags::None,
                                  std::int64_t rootCauseId = 0) const;
    GameplayEffectSpec CreateStoneSkinSpec(const GameplaySource& source,
                                           std::int32_t immuneWoundStacks) const;

    // What callers apply, and what then carries the stacks.
    EffectRuntimeId Application;
    EffectRuntimeId State;
    EffectRuntimeId StoneSkin;
    GameplayTagId StateTag;
    GameplayTagId ImmunityTag;
    GameplayTagId StoneSkinTag;
};

}  // namespace game

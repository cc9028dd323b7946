#pragma once

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/effects/status_hosts.h"

namespace game {

class AbilitySystemComponent;
class GameplayCatalogSet;

// What enemies do to towers and genes: no mana, no automatic attacks, or healing and armor that may fail.
struct ItemDisruptionStatusContent {
    ItemDisruptionStatusContent(GameplayCatalogSet& catalogs, GameplayTagId combatPhase,
                                IItemDisruptionStatusHost& host);

    GameplayEffectSpec CreateManaGainLockSpec(const GameplaySource& source, float duration) const;
    GameplayEffectSpec CreateDisabledItemSpec(const GameplaySource& source, float duration) const;
    // Until the fight ends. The chance runs from 0 to 1.
    GameplayEffectSpec CreateCripplingSpec(const GameplaySource& source, float blockChance) const;
    bool BlocksManaGain(const AbilitySystemComponent* target) const;

    EffectRuntimeId ManaGainLock;
    EffectRuntimeId DisabledItem;
    EffectRuntimeId Crippling;
    GameplayTagId ManaGainLockTag;
    GameplayTagId DisabledItemTag;
};

}  // namespace game

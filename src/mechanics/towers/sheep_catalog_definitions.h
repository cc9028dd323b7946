#pragma once

#include "combat/ability_system/values/handles.h"

namespace game {

class GameplayCatalogSet;

// The ids of the sheep weapon's ability, and of what marks an enemy that is about to be a sheep.
struct SheepCatalogDefinitions {
    AbilityRuntimeId SheepWeaponAbilityId;
    EffectRuntimeId PendingTransformEffectId;
    GameplayTagId PendingTransformTag;

    static SheepCatalogDefinitions Register(GameplayCatalogSet& catalogs);
};

}  // namespace game

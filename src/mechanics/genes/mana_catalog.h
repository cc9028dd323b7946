#pragma once

#include "combat/ability_system/values/handles.h"

namespace game {

class CombatAttributeSchema;
class GameplayCatalogSet;

// The ids of mana and of the passive abilities that spend it.
struct ManaCatalog {
    IntegerAttributeId ManaResourceId;
    AbilityRuntimeId ManaWeaponAbilityId, ManaMechanicAbilityId;

    static ManaCatalog Register(GameplayCatalogSet& catalogs, const CombatAttributeSchema& attributes);
};

struct ManaGeneRuntimeDefinitions {
    AbilityRuntimeId ProjectileAbilityId;
};

}  // namespace game

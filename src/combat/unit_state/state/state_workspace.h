#pragma once

#include "combat/ability_system/attributes/modifier.h"
#include "combat/unit_state/state/keyed_list.h"
#include "combat/unit_state/state/unit_resource.h"

namespace game {

// How one bonus acts on the unit's component: as an effect, or as a modifier of a whole number.
struct MaterializedSource {
    EffectHandle effect;
    IntegerAttributeId integer;
    GameplayModifierOrderKey modifier;
};

// The tables and buffers of one unit. Units come and go all the time, so the memory passes from one to the
// next.
struct StateWorkspace {
    // By stable id. Every bonus, and those among them that act in the unit's present context.
    KeyedList<UnitAttributeSourcePtr> sources;
    KeyedList<MaterializedSource> materialized;

    // Each property once, in the order in which they changed.
    std::vector<EUnitProperty> pendingProperties;
    std::vector<UnitResourceChange> pendingResources;
    struct Completion {
        UnitResourceCallback callback;
        UnitResourceChange change;
    };
    std::vector<Completion> completions;
    // What is being told now; exchanged with the three above.
    std::vector<EUnitProperty> announcedProperties;
    std::vector<UnitResourceChange> announcedResources;
    std::vector<Completion> announcedCompletions;

    // Reasons and identities that rules ask for again and again.
    std::vector<AttributeSourceIdentityPtr> resourceReasons;
    std::vector<AttributeSourceIdentityPtr> persistentIdentities;
    // For one read.
    std::vector<EffectHandle> excludedEffects;

    static std::unique_ptr<StateWorkspace> Rent();
    // Clears it.
    static void Return(std::unique_ptr<StateWorkspace> workspace);
    void Clear();
};

}  // namespace game

#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

namespace game {

struct SheepWeaponConfiguration;

// The chance of each sheep weapon to transform what it hits.
class SheepWeaponRuleService {
public:
    // UNBUILT: must store the chance.
    void Set(EntityHandle, const SheepWeaponConfiguration&) {}
    // UNBUILT: must drop it.
    void Remove(EntityHandle) {}
};

}  // namespace game

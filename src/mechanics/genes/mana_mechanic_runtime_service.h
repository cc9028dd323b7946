#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

namespace game {

class TowerBase;
struct GameplayEvent;
struct ManaMechanicConfiguration;

// Towers whose mechanism runs on mana.
class ManaMechanicRuntimeService {
public:
    // UNBUILT: must store it and reconfigure the tower.
    void SetManaMechanicPassiveConfig(EntityHandle, const ManaMechanicConfiguration&) {}
    // UNBUILT: must drop it.
    void RemoveManaMechanicPassiveConfig(EntityHandle) {}
    // UNBUILT: must add the tower's rules to a shot that is being built.
    void AppendManaMechanicProjectileRules(EntityHandle, GameplayEvent&) {}
    // UNBUILT: must apply the changes of weight.
    void FlushWeightConsumers() {}
    // UNBUILT: these three must reach the tower's binding.
    void SetManaMechanicTagIntegerBonus(TowerBase*, std::int32_t) {}
    void SetHeavyManaTagDamageFactor(TowerBase*, float) {}
    std::int32_t GetCurrentLifestealStack(const TowerBase*) const { return 0; }
};

}  // namespace game

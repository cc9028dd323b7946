#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

namespace game {

class EnemyBase;
class TowerBase;

class IProjectileRuleWriter;
struct ManaWeaponConfiguration;

// Weapons that spend mana on their shots.
class ManaWeaponRuntimeService {
public:
    // UNBUILT: must store it and reconfigure the weapon.
    void SetManaWeaponPassiveConfig(EntityHandle, const ManaWeaponConfiguration&) {}
    // UNBUILT: must drop it.
    void RemoveManaWeaponPassiveConfig(EntityHandle) {}
    // UNBUILT: must add the weapon's hit rules to a shot.
    void AppendManaWeaponRules(IProjectileRuleWriter&, EntityHandle) {}
    // UNBUILT: must give the tower and its neighbours mana for hitting a sheep.
    void ApplyManaOnSheepHit(EnemyBase*, TowerBase*, std::int32_t /*amount*/) {}
    // UNBUILT: must raise the limit of the weapon's bonus.
    void SetManaThresholdMaximumBonus(TowerBase*, float) {}
};

}  // namespace game

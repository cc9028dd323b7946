#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <string>

namespace game {

class PlayerController;
class GridUnit;
class TowerBase;
class TowerDataSO;

// In survivor mode the princess carries one tower as her weapon.
class SurvivorWeaponSlot : public Component {
public:
    // UNBUILT: must say whether the run is played in survivor mode.
    static bool IsSurvivorMode() { return false; }
    // UNBUILT: must give the slot of the running scene.
    static SurvivorWeaponSlot* Current() { return nullptr; }
    // UNBUILT: must say whether the object is the tower in the current slot.
    static bool IsHeld(const SceneObject* /*object*/) { return false; }

    // UNBUILT: must say whether a tower of this kind can be carried at all.
    static bool IsEquippable(const TowerDataSO*) { return false; }
    // UNBUILT: must say whether the slot takes this tower.
    bool CanEquip(const std::string& /*id*/) const { return false; }
    // UNBUILT: must buy or take the dragged unit into the slot.
    bool TryEquip(GridUnit* /*unit*/) { return false; }
    // UNBUILT: must store the tower held so far, and make this one follow the princess.
    void Attach(TowerBase* /*tower*/) {}
    // UNBUILT: must say whether the pointer is on the princess or her hint.
    bool IsPointerOverPlayer() const { return false; }
    // UNBUILT: must lock the held tower onto the target, or let go of it.
    void SetTarget(SceneObject* /*target*/) {}
    // UNBUILT: must say whether the held tower may be locked onto the target.
    bool CanManuallyLockTarget(SceneObject* /*target*/) const { return false; }
    // UNBUILT: must give the tower in her hands.
    TowerBase* HeldTower() const { return nullptr; }
    // UNBUILT: must cut the damage to a fifth.
    static std::int32_t ResolveObstacleDamage(std::int32_t damage) { return damage; }
    // UNBUILT: must aim the held tower before its shot.
    void PrepareHeldWeaponShot(TowerBase*) {}
    // UNBUILT: must give the princess a slot and take her first weapon away.
    static SurvivorWeaponSlot* Ensure(PlayerController*) { return nullptr; }
};

// How a tower looks in the princess's hands.
class SurvivorHeldWeaponView : public Component {
public:
    // UNBUILT: must give the distance to the muzzle.
    float AttackRangePadding() const { return 0; }
    // UNBUILT: must give the place of the muzzle.
    Vector3 MuzzlePosition() const { return {}; }
    // UNBUILT: must give the factor that widens a range by the padding.
    static float ResolveAttackRangeScale(float /*worldRadius*/, float /*muzzleOffset*/) { return 1; }
};

}  // namespace game

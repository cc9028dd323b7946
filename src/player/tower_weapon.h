#pragma once

#include "player/weapon_base.h"

namespace game {

// A weapon that is a tower in the hands of the princess.
class TowerWeapon : public WeaponBase {
public:
    // UNBUILT: must empty the tower's links.
    void ClearLinkTopology() {}
    // UNBUILT: must clear the tower's link effects.
    void ClearLinkEffects() {}
};

}  // namespace game

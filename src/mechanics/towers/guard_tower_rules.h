#pragma once

#include "core/prelude.h"

#include <string_view>

namespace game {

// Says which towers are guards.
struct GuardTowerRules {
    // UNBUILT: must know the ids of the guard family.
    static bool IsGuardFamilyTowerId(std::string_view /*id*/) { return false; }
    // UNBUILT: must say whether the tower's id is of that family.
    static bool IsGuardFamilyTower(const class TowerBase* /*tower*/) { return false; }
    // UNBUILT: must say whether the tower is a live gun that links can reach.
    static bool IsLinkableWeaponTower(const class TowerBase* /*tower*/) { return false; }
};

}  // namespace game

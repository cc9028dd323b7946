#pragma once

#include "core/prelude.h"

#include <string_view>

namespace game {

class GridUnit;
class ILinkable;
class TowerBase;

// Says which towers are guards: those that leave their cell in combat and follow the princess.
struct GuardTowerRules {
    static bool IsGuardFamilyTowerId(std::string_view id);
    static bool IsGuardFamilyTower(const TowerBase* tower);
    // The two share an edge.
    static bool IsAdjacentLink(const GridUnit* towerGridUnit, const ILinkable* link);
    static std::int32_t CountAdjacentGuardFamilyItems(const TowerBase* tower);
    // A living gun that the effects of genes and skills may reach.
    static bool IsLinkableWeaponTower(const TowerBase* tower);
};

}  // namespace game

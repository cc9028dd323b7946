#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

// A weapon whose hits turn enemies into sheep.
struct SheepWeaponConfiguration {
    float transformChance = 0;  // in percent

    // Reads no values.
    static const MechanismTable<SheepWeaponConfiguration>& Table();
};

// The enemies that sheep weapons make.
struct SheepCatalog {
    static constexpr std::string_view SheepEnemyId = "Sheep";
    static constexpr std::string_view BombSheepEnemyId = "BombSheep";

    static constexpr bool IsSheepEnemyId(std::string_view enemyId) {
        return enemyId == SheepEnemyId || enemyId == BombSheepEnemyId;
    }
};

}  // namespace game

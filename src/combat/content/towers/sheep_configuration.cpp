/*
 * Fixes the chance of making a sheep in the rows themselves: 40 percent for T_MagicWand, 100 for
 * T_SheepGun.
 */
#include "combat/content/towers/sheep_configuration.h"

namespace game {

const MechanismTable<SheepWeaponConfiguration>& SheepWeaponConfiguration::Table() {
    static const MechanismTable<SheepWeaponConfiguration> table(
        {.title = "sheep weapon"},
        {{"T_MagicWand", 0, {}, {.transformChance = 40}}, {"T_SheepGun", 0, {}, {.transformChance = 100}}});
    return table;
}

}  // namespace game

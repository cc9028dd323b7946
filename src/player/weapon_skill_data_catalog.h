#pragma once

#include <string_view>

namespace game {

// The skills of all weapons.
class WeaponSkillDataCatalog {
public:
    // UNBUILT: whether a weapon's skill has this id.
    static bool IsWeaponSkillId(std::string_view /*id*/) { return false; }
};

}  // namespace game

#pragma once

#include <string_view>

namespace game {

class WeaponSkillDataSO;

// How a weapon's skill grows.
class WeaponSkillProgression {
public:
    static int GetMaxLevel(const WeaponSkillDataSO* /*data*/) { return 3; }
};

// The skills of all weapons.
class WeaponSkillDataCatalog {
public:
    // UNBUILT: the weapon skill of this id.
    static WeaponSkillDataSO* GetSkillData(std::string_view /*id*/) { return nullptr; }
    // UNBUILT: whether a weapon's skill has this id.
    static bool IsWeaponSkillId(std::string_view /*id*/) { return false; }
};

}  // namespace game

#pragma once

#include "core/prelude.h"

#include <string_view>
#include <vector>

namespace game {

class WeaponSkillDataSO;

// The skills of all weapons.
class WeaponSkillDataCatalog {
public:
    static constexpr std::string_view ResourcePath = "SO/WeaponSkills";

    static WeaponSkillDataSO* GetSkillData(std::string_view skillId);
    static bool IsWeaponSkillId(std::string_view skillId) { return GetSkillData(skillId) != nullptr; }
    static WeaponSkillDataSO* GetSkillDataForWeapon(std::string_view weaponId);
    // By weapon, then by id.
    static std::vector<Ref<WeaponSkillDataSO>> GetAllSkillData();
};

// How a weapon's skill grows.
class WeaponSkillProgression {
public:
    static constexpr std::int32_t DefaultLevelCosts[] = {100, 150, 200};

    static int GetMaxLevel(const WeaponSkillDataSO* data);
    // In crystals; 0 when nothing is left to buy.
    static std::int32_t GetCostForNextLevel(const WeaponSkillDataSO* data, std::int32_t currentLevel);
};

class IWeaponSkillLevelProvider {
public:
    virtual std::int32_t GetUnlockedLevel(std::string_view weaponSkillId) const = 0;

protected:
    ~IWeaponSkillLevelProvider() = default;
};

// The levels that the player has bought. Without a provider every skill is locked.
class WeaponSkillLevelService {
public:
    static void RegisterProvider(const IWeaponSkillLevelProvider* provider);
    static void UnregisterProvider(const IWeaponSkillLevelProvider* provider);
    static std::int32_t GetLevel(std::string_view weaponSkillId);
};

}  // namespace game

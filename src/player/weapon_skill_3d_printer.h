#pragma once

#include "player/weapon_skill_runtime.h"

namespace game {

class CombinableUnit;
class StorageBoxItem;

// The weapon skill that sometimes saves an ingredient of a combination. Of two, the later one counts.
class WeaponSkill_3DPrinter final : public WeaponSkillRuntime {
public:
    static float GlobalPreserveChance();
    static void SetGlobalPreserveChance(float chance);
    static void ResetGlobalState();
    // The ingredient that has gone into the storage box instead of being used up; mostly null.
    static CombinableUnit* TryStoreRandomIngredient(CombinableUnit* main, CombinableUnit* sub);
    static StorageBoxItem* TryPreserveStorageBoxIngredient(StorageBoxItem* mainItem, StorageBoxItem* subItem);

    WeaponSkill_3DPrinter(WeaponSkillDataSO& data, std::int32_t level);
    void Cleanup() override;
};

}  // namespace game

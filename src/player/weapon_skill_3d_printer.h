#pragma once

namespace game {

class CombinableUnit;
class StorageBoxItem;

// The weapon skill that sometimes saves an ingredient of a combination.
class WeaponSkill_3DPrinter {
public:
    // UNBUILT: must, by its chance, move one of the two into the storage box and return it.
    static CombinableUnit* TryStoreRandomIngredient(CombinableUnit* /*main*/, CombinableUnit* /*sub*/) {
        return nullptr;
    }
    // UNBUILT: must, by its chance, pick one of the two.
    static StorageBoxItem* TryPreserveStorageBoxIngredient(StorageBoxItem* /*main*/,
                                                           StorageBoxItem* /*sub*/) {
        return nullptr;
    }
};

}  // namespace game

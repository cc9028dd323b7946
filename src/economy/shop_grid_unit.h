#pragma once

#include "field/grid/grid_unit.h"

namespace engine {
class Sprite;
}

namespace game {

class ShopItem;
class ShopSlot;
class StorageBoxController;
class StorageBoxItem;
class SurvivorWeaponSlot;
struct ShopPurchase;

// An offer in the player's hand: where it is dropped decides what is bought. A failure before the price is
// paid is rolled back; nothing after that undoes a purchase.
class ShopGridUnit : public GridUnit {
public:
    // Empty without an item.
    std::string ID() const;
    bool IsObstacleCleaner() const;
    bool IsCurrentItemUnlocked() const;
    void InitData(const Ref<Sprite>& sprite, GridCellsShape shape);

    // Buys the unit onto the tiles under the offer, or into the weapon slot. Null when nothing was bought.
    GridUnit* HandleNormalPlacement(SurvivorWeaponSlot* weaponSlot = nullptr);
    StorageBoxItem* PurchaseToStorage(StorageBoxController* storage);

    bool SupportsClickToFollow() const override { return false; }
    void Init() override;
    std::optional<std::string> GetEntityID() const override;
    void OnOverlayMouseEnter() override {}
    void OnOverlayMouseExit() override {}
    void OnOverlayMouseClick() override {}
    void OnOverlayMouseUp() override;
    void Pick() override;
    void Place() override;
    void OnPlaceCallback(const PlaceContext& context) override;
    void OnCellsRotate() override;

private:
    ShopItem& Item() const;
    bool IsAffordable() const;
    // For whoever is about to pay: coins that still fly to the purse are credited now.
    bool CollectPrice() const;
    bool CanBeBought() const { return IsCurrentItemUnlocked() && IsAffordable(); }
    ShopPurchase DescribePurchase() const;
    // Goes on with the caller's batch, and rejects the transition when any step of it has failed.
    void FinishPurchase(CombatCleanupBatch& batch, const ShopPurchase& purchase,
                        std::string_view destination);
    void CompleteConsumablePurchase(CombatCleanupBatch& batch);
    void HandleObstacleCleanerPlacement();
    static void NotifyPurchased(ShopSlot* purchasedSlot);
};

}  // namespace game

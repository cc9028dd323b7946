#pragma once

#include "core/scene/singleton.h"
#include "engine/base/ordered_set.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace game {

class GridUnit;
class ShopItem;
class ShopItemPool;
class ShopRefreshBtn;
class ShopSellSlot;
class ShopSlot;

// Offers that a tutorial wants to see, in the order of the slots.
struct ShopPoolCommand {
    std::vector<std::string> unitsIDToSpawn;
    // Otherwise it stays first in the queue and serves every fill.
    bool OnlyForOnce = true;
};

// An offer that the player has told the shop to keep, as a checkpoint holds it.
struct LockedOfferSaveData {
    std::int32_t slot = 0;
    std::string id;
    std::int32_t price = 0;
};

// What a slot that isn't locked offers when the checkpoint of a shop is taken.
struct OpeningOfferSaveData {
    std::int32_t slot = 0;
    // Empty for one that has been sold.
    std::string id;
    std::int32_t price = 0;
    // 0 without a discount.
    std::int32_t priceBefore = 0;
};

// The shop between two waves: fills the slots, gives discounts, rerolls and sells. A run that is continued in
// a shop finds the offers with which it opened, and those that are locked by then.
class ShopController : public Singleton<ShopController> {
public:
    Ref<SceneObject> shopPanel;
    float discountProbability = 0.1f;
    float discountRate = 0.5f;
    // For CheckAndHandleObstacleCleaner, which no fill asks yet.
    std::int32_t maxConsecutiveNoObstacleCleaner = 4;
    // Writing it changes no offer; SetForceAllDiscounts does.
    bool ForceAllDiscounts = false;

    const std::vector<Ref<ShopSlot>>& Slots() const { return slots_; }
    ShopSellSlot* SellSlot() const { return sellSlot_.Get(); }
    ShopRefreshBtn* RefreshBtn() const { return refreshBtn_.Get(); }
    ShopItemPool* ItemPool() const { return shopItemPool_.Get(); }
    std::vector<ShopPoolCommand>& ShopPoolCommands() { return shopPoolCommands_; }
    bool IsOpen() const;

    // The offers come one frame later.
    void EnterShop();
    // Locked offers stay for the next shop.
    void ExitShop();

    // ---- offers
    void RefreshAllShopItems();
    // The player's reroll; its button takes the coins. Refused while a unit is being dragged, and where all
    // offers are locked.
    bool RefreshAllShopItemsManually();
    // The unlocked slots must be empty.
    void SpawnAllShopUnits();
    void RestockPurchasedSlot(ShopSlot* slot);
    void NotifyShopItemPurchased(ShopSlot* purchasedSlot);
    // -1 when there is none.
    std::int32_t GetFirstUnlockedTowerSlotIndex() const;
    OrderedSet<std::string> GetCurrentShopItemIdsExcept(const ShopSlot* excludedSlot) const;

    std::vector<LockedOfferSaveData> GetLockedOffers() const;
    void RestoreLockedOffers(std::span<const LockedOfferSaveData> offers);
    // Without the locked ones. None before the shop has dealt.
    std::vector<OpeningOfferSaveData> GetOpenOffers() const;
    // For the shop that opens next.
    void RestoreOpeningOffers(std::span<const OpeningOfferSaveData> offers);

    // ---- prices
    std::int32_t GetRefreshCost() const;
    // A negative cost ends the override.
    void SetRefreshCostOverride(std::int32_t cost);
    void RefreshRefreshCostDisplay();
    void SetForceAllDiscounts(bool enabled);
    void ApplyDiscountRuleToCurrentSlots();
    void UnlockAllSlots();

    // ---- the grenade that clears obstacles
    void CheckAndHandleObstacleCleaner();
    // Without an obstacle on the board, this bans the grenade for the rest of the scene.
    bool CheckNeedSpawnObstacleCleaner();
    bool ForceSpawnObstacleCleaner();

    void Sell(GridUnit* unit);
    // For a unit that is gone already.
    void Sell(float reward);

    static bool IsDraggingAnyGridUnit();

    void OnCreate() override;
    void OnStart() override;

private:
    bool AreAllOffersKept() const;
    // Null where this game has no such slot or item.
    ShopSlot* PutBack(std::int32_t slot, const std::string& id, std::int32_t price);
    void BringBack(std::span<const OpeningOfferSaveData> offers);
    void SaveOpeningOffers() const;
    void RemoveUnlockedOffers();
    std::optional<ShopPoolCommand> TakePoolCommand();
    void PlacePoolCommand(const ShopPoolCommand& command);
    void EnsureTowerAndFill(std::size_t firstSlot);
    void ResolveShopDuplicates();
    void BringSomethingElse();
    void ReplaceOffer(ShopSlot& slot);
    void ApplyRandomDiscounts();
    void ApplyForcedDiscounts();
    // False when the offer can't get cheaper, and so carries no mark.
    bool ApplyDiscount(ShopSlot& slot) const;
    void FinishSale();
    Routine OpenNextFrame();
    Routine RestockNextFrame(Ref<ShopSlot> slot);

    std::vector<Ref<ShopSlot>> slots_;
    // What lay on the counter when the player paid for a reroll; empty at all other times.
    OrderedSet<std::string> refusedOffers_;
    Ref<ShopRefreshBtn> refreshBtn_;
    Ref<ShopSellSlot> sellSlot_;
    Ref<ShopItemPool> shopItemPool_;
    // From the checkpoint of a shop that was left.
    std::vector<OpeningOfferSaveData> offersToBringBack_;
    // Since this shop has opened.
    bool hasDealt_ = false;
    std::vector<ShopPoolCommand> shopPoolCommands_;
    std::int32_t refreshCostOverride_ = -1;
    std::int32_t consecutiveNoObstacleCleanerCount_ = 0;
    bool hasEntered_ = false;
};

}  // namespace game

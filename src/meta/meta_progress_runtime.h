#pragma once

#include "core/scene/singleton.h"

namespace game {

class RoundRuntimeData;
class RunCheckpointData;
class ObstacleBase;
struct DamageInfo;
class CombinableUnit;
class GridUnit;
class ShopSlot;
class StorageBoxItem;

// What the upgrades bought in the camp do inside a run.
class MetaProgressRuntime : public Singleton<MetaProgressRuntime> {
public:
    bool firstShopRefreshFreeAvailable = false;

    // UNBUILT: must use up the free reroll and have the reroll button read its price again.
    void OnManualShopRefresh() {}
    // UNBUILT: must restock the slot while that upgrade has charges left.
    void OnShopItemPurchased(ShopSlot* /*slot*/) {}
    // UNBUILT: must raise the limit by the clearance sale.
    std::int32_t ResolveShopDiscountLimit(std::int32_t baseLimit) const { return baseLimit; }
    // UNBUILT: both must give the crafted unit the crafting upgrades.
    void ApplyCombinationResult(GridUnit* /*unit*/) {}
    void ApplyCombinationResult(StorageBoxItem* /*item*/) {}
    // UNBUILT: must store a copy of one ingredient, by the advanced forge's chance.
    bool TryPreserveCraftingIngredient(CombinableUnit* /*main*/, CombinableUnit* /*sub*/) { return false; }
    // UNBUILT: must pick one of the two by the same chance.
    StorageBoxItem* TryPreserveStorageBoxCraftingIngredient(StorageBoxItem* /*main*/,
                                                            StorageBoxItem* /*sub*/) {
        return nullptr;
    }
    // UNBUILT: the upgrade "RoyalSelection" lets the player reroll a chest's offer, for the coins that it
    // names.
    bool CanRerollLootSelection() const { return false; }
    std::int32_t GetLootRerollCost() const { return 1; }
    bool TryConsumeLootRerollCost() { return false; }
    // UNBUILT: both must add what the upgrades give.
    std::int32_t ResolveMaxSelectedChunks(std::int32_t baseCount) const { return baseCount; }
    std::int32_t ResolveRequiredChunksToOpen(std::int32_t baseCount) const { return baseCount; }
    // UNBUILT: must give the chunks that open before the first round, once in a run.
    std::int32_t ConsumeInitialChunkBonusCount() { return 0; }
    // UNBUILT: must say whether chunks may be traded for coins, and for how many.
    bool CanSkipOpenPhaseForCoin() const { return false; }
    std::int32_t ResolveSkipChunkCoinReward(std::int32_t /*skippedChunks*/) const { return 0; }
    // UNBUILT: both must carry the once-a-run upgrades that are used up.
    void CaptureCheckpoint(RunCheckpointData&) const {}
    void RestoreCheckpoint(const RunCheckpointData&) {}
    // UNBUILT: must reload the upgrades and reset their flags.
    void OnNewRunStarted() {}
    // UNBUILT: must arm the bonuses of a visit to the shop.
    void OnEnterShopState(const RoundRuntimeData*) {}
    // UNBUILT: must add the extra allowance.
    std::int32_t ResolveWaveCoins(std::int32_t coins) const { return coins; }
    // UNBUILT: must, by its chance, move the hit onto an obstacle beside the item.
    void ModifyItemIncomingDamage(GridUnit*, DamageInfo&) {}
    // UNBUILT: must add the princess's bonus against obstacles.
    void ModifyObstacleIncomingDamage(ObstacleBase*, DamageInfo&, bool /*allowZeroDamage*/) {}
    // UNBUILT: must pay the rewards for a broken obstacle.
    void OnObstacleDestroyed(ObstacleBase*) {}
};

}  // namespace game

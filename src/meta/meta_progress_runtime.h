#pragma once

#include "core/scene/singleton.h"
#include "player/weapon_skill_data_catalog.h"

#include <map>
#include <memory>
#include <set>

namespace game {

class AttributeContributionBinding;
class CombinableUnit;
class GridUnit;
class ISalable;
class ObstacleBase;
class PlayerController;
class RoundRuntimeData;
class RunCheckpointData;
class ShopSlot;
class StorageBoxItem;
class TowerBase;
class UnitState;
class WeaponBase;
struct DamageInfo;

// The ids of the upgrades' records.
namespace MetaNode {
constexpr std::string_view FirstRollDiscount = "FirstRollDiscount", AutoRestock = "AutoRestock",
                           ExtraAllowance = "ExtraAllowance", ClearanceSale = "ClearanceSale";
constexpr std::string_view MoonlightCall = "MoonlightCall", LineExtension = "LineExtension",
                           BorderPioneer = "BorderPioneer", LandSlimming = "LandSlimming";
constexpr std::string_view RoyalSelection = "RoyalSelection", RoyalExpress = "RoyalExpress";
constexpr std::string_view AdvancedForge = "AdvancedForge", PerfectFusion = "PerfectFusion",
                           CriticalShield = "CriticalShield", MasterworkCraft = "MasterworkCraft";
constexpr std::string_view ThickSkin = "ThickSkin", WingCyclone = "WingCyclone", EternalFire = "EternalFire",
                           DragonBlessing = "DragonBlessing", HealingHand = "HealingHand",
                           SidebySide = "SidebySide";
constexpr std::string_view PrecisionSalvage = "PrecisionSalvage", StressConduit = "StressConduit",
                           MineralAssay = "MineralAssay", ShrapnelImpact = "ShrapnelImpact";
}  // namespace MetaNode

// What the upgrades bought in the camp do inside a run. The levels of weapon skills are saved in the same
// lists, so it answers for those too.
class MetaProgressRuntime : public Singleton<MetaProgressRuntime>, public IWeaponSkillLevelProvider {
public:
    static constexpr std::string_view EternalFireRainbowMaterialPath = "Materials/M_RainbowGradient";

    bool firstShopRefreshFreeAvailable = false;

    MetaProgressRuntime();
    ~MetaProgressRuntime() override;
    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;
    void OnDestroy() override;

    // ---- what the player owns
    void ReloadUnlockedIds();
    std::int32_t GetLevel(std::string_view id) const;
    bool IsUnlocked(std::string_view id) const { return GetLevel(id) > 0; }
    // Owned, and not switched off.
    bool IsEnabled(std::string_view id) const { return IsUnlocked(id) && !disabledIds_.contains(id); }
    using Component::IsEnabled;
    float GetParam(std::string_view id, std::size_t index, float fallback) const;
    std::int32_t GetUnlockedLevel(std::string_view weaponSkillId) const override;
    static std::int32_t ResolveClampedLevel(std::string_view id, std::int32_t level);
    // 0.2 and 20 both mean a fifth.
    static float NormalizeChance(float value);

    // ---- the run
    void OnNewRunStarted();
    void CaptureCheckpoint(RunCheckpointData& checkpoint) const;
    void RestoreCheckpoint(const RunCheckpointData& checkpoint);

    // ---- the shop
    void OnEnterShopState(const RoundRuntimeData* round);
    std::int32_t ResolveWaveCoins(std::int32_t coins) const;
    std::int32_t ResolveShopDiscountLimit(std::int32_t baseLimit) const;
    // Of each offer, from 0 to 1.
    float ResolveShopDiscountChance(float baseChance) const;
    std::int32_t ResolveShopRefreshCost(std::int32_t baseCost) const {
        return firstShopRefreshFreeAvailable ? 0 : baseCost;
    }
    void OnManualShopRefresh();
    void OnShopItemPurchased(ShopSlot* slot);

    // ---- chunks
    std::int32_t ResolveRequiredChunksToOpen(std::int32_t baseCount) const;
    std::int32_t ResolveMaxSelectedChunks(std::int32_t baseCount) const;
    // The chunks that open for free before the first round; 0 when asked again.
    std::int32_t ConsumeInitialChunkBonusCount();
    bool CanSkipOpenPhaseForCoin() const { return IsEnabled(MetaNode::LandSlimming); }
    std::int32_t ResolveSkipChunkCoinReward(std::int32_t remainingChunks) const;

    // ---- loot
    bool CanRerollLootSelection() const { return IsEnabled(MetaNode::RoyalSelection); }
    std::int32_t GetLootRerollCost() const;
    bool TryConsumeLootRerollCost();

    // ---- combining
    // True when a copy of one of the two has gone into the storage box.
    bool TryPreserveCraftingIngredient(CombinableUnit* main, CombinableUnit* sub);
    StorageBoxItem* TryPreserveStorageBoxCraftingIngredient(StorageBoxItem* main, StorageBoxItem* sub);
    void ApplyCombinationResult(GridUnit* unit);
    void ApplyCombinationResult(StorageBoxItem* item);

    // ---- obstacles
    static bool IsPrincessDamage(const DamageInfo& hit);
    void ModifyObstacleIncomingDamage(ObstacleBase* obstacle, DamageInfo& hit, bool allowZeroDamage);
    // May move the whole hit onto an obstacle beside the item.
    void ModifyItemIncomingDamage(GridUnit* unit, DamageInfo& hit);
    void OnObstacleDestroyed(ObstacleBase* obstacle);

private:
    struct Owned {
        std::int32_t level = 0;
        // Parsed once, because hits ask for them.
        std::vector<float> params;
    };

    // The first parameter, rounded; 0 unless the upgrade is enabled.
    std::int32_t Amount(std::string_view id, float fallback) const;
    // The upgrade is enabled, and its chance, the first parameter, comes true.
    bool Rolls(std::string_view id, float fallback) const;
    void TryGrantRoyalExpressItem();
    void GiveCraftingGifts(UnitState& state, ISalable* salable) const;

    void BindBaseTowerIfNeeded();
    void OnBaseHurt(DamageInfo& hit);
    void OnBaseDamaged();
    void TriggerWingCyclone();
    bool TryTriggerEternalFire();
    void OnCombatStart();
    void OnCombatEnd();
    void RepairRandomDamagedItems();
    void UpdatePrincessNearBaseEffects();
    void UpdateHealingHand(bool isNear);
    void UpdateSideBySide(const PlayerController& player);
    void ApplyPrincessWeaponBonus(TowerBase* tower, WeaponBase* weapon, float bonus);
    void EndNearBaseEffects();
    void TriggerShrapnelImpact(ObstacleBase& obstacle, Vector3 center);

    std::map<std::string, Owned, std::less<>> owned_;
    std::set<std::string, std::less<>> disabledIds_;

    bool initialChunkBonusAppliedThisRun_ = false;
    bool royalExpressGrantedThisRun_ = false;
    bool wingCycloneTriggered_ = false;
    bool eternalFireUsed_ = false;
    bool baseDamagedThisWave_ = false;
    std::int32_t autoRestockRemaining_ = 0;
    double eternalFireEndTime_ = 0;
    float healingAccumulator_ = 0;

    Ref<TowerBase> baseTower_;
    Ref<WeaponBase> appliedWeapon_;
    std::unique_ptr<AttributeContributionBinding> sideBySideSource_;
    SubscriptionBag levelEvents_, baseEvents_;
};

}  // namespace game

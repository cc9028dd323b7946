#include "mechanics/genes/mortgage_runtime_service.h"
#include "recommendation/board_profile.h"

namespace game {
namespace {

using Playstyle = RecommendationPlaystyleSignal;

constexpr std::string_view kContract = "P_MortgageContract", kCube = "P_ValuationCube";
constexpr std::string_view kSafe = "P_ClassifiedSafe", kSafeKey = "P_SafeKey";
constexpr std::string_view kSafeGeneratedAssets[] = {"P_GoldRing", "P_GoldWatch", "P_PropertyDeed",
                                                     "P_TopSecret", "P_CenturyDiamond"};
constexpr std::string_view kOperatingGenes[] = {"P_Resonator", "P_IRLaser", "P_Charger", "P_AccelHourglass"};
constexpr std::int32_t kHighValueCoins = 120;

float ResolveMortgageContractAssetWeight(EItemRarity rarity) {
    constexpr float kByRarity[] = {0.22f, 0.4f, 0.66f, 0.86f, 1.1f, 1.1f};
    const auto index = static_cast<std::size_t>(rarity);
    return kByRarity[index < std::size(kByRarity) ? index : 0];
}

float ResolveMortgageContractVirtualCoinValue(EItemRarity rarity) {
    return AssetProfile::ResolveFixedAssetQualityWeight(MortgageCoinRules::Resolve(rarity));
}

bool IsHighValueFixedAssetCoinValue(std::int32_t coins) {
    return coins >= kHighValueCoins;
}

bool IsSafeGeneratedFixedAssetGene(std::string_view id) {
    return IsAmong(id, kSafeGeneratedAssets);
}

bool IsHighLeverageMortgagedGene(std::string_view id) {
    return IsAmong(id, {kSafe, kSafeKey, kCube}) || IsAmong(id, kOperatingGenes);
}

}  // namespace

float AssetProfile::ResolveFixedAssetQualityWeight(std::int32_t coins) {
    constexpr std::pair<std::int32_t, float> kFromCoins[] = {
        {kHighValueCoins, 1.45f}, {40, 1.02f}, {15, 0.62f}, {5, 0.28f}};
    for (const auto& [least, quality] : kFromCoins)
        if (coins >= least) return quality;
    return 0.12f;
}

AssetProfile AssetProfile::Build(const GeneRecommendationSnapshot& snapshot) {
    AssetProfile p;
    // First, so that the order of the field doesn't matter.
    for (const auto& gene : snapshot.FieldGenes)
        if (gene.ID == kContract) p.MortgageAdjacencyPenalty += gene.Weight;
    for (const auto* units :
         {&snapshot.FieldTowers, &snapshot.FieldGenes, &snapshot.StoredTowers, &snapshot.StoredGenes})
        for (const auto& unit : *units) {
            if (unit.Weight <= kNoScore) continue;
            p.AccumulateOperationEconomyPoolWeights(unit);
            p.AccumulateAssetLiquidityWeights(unit);
        }
    p.AccumulateRecoverySkills(snapshot);
    p.FinalizeOperationEconomySourceProfile();
    p.FinalizeOffshoreVaultCoverageProfile(snapshot, snapshot.ResolveOwnedSkillPrimaryInt("S_OffshoreVault"));
    return p;
}

void AssetProfile::FinalizeOperationEconomySourceProfile() {
    if (BigPolicyRecoveryWeight > kNoScore)
        RecoveredStoredAssetWeight =
            std::max(StoredNativeFixedAssetWeight - WarpPortalStoredAssetWeight, 0.0f) * 0.3f;
    const float notNative = SafeGeneratedAssetWeight + RecoveredStoredAssetWeight +
                            WarpPortalStoredAssetWeight + MortgageGeneratedAssetWeight;
    NativeFixedAssetWeight =
        std::max(FixedAssetCapitalWeight - notNative - 0.28f * MortgagedCarrierWeight, 0.0f);
}

void AssetProfile::AccumulateOperationEconomyPoolWeights(const GeneRecommendationUnitSnapshot& unit) {
    if (unit.Signals().Has(Playstyle::StorageValue))
        (unit.IsStored ? StoredStorageValueWeight : FieldStorageValueWeight) += unit.Weight;
    if (unit.Signals().Has(Playstyle::StorageRecovery))
        (unit.IsStored ? StoredStorageRecoveryWeight : FieldStorageRecoveryWeight) += unit.Weight;
}

void AssetProfile::AccumulateAssetLiquidityWeights(const GeneRecommendationUnitSnapshot& unit) {
    const float w = unit.Weight;
    if (const std::int32_t coins = unit.ResolveUnitFixedAssetCoinValue(); coins > 0)
        return AccumulateFixedAsset(unit, coins);
    if (unit.IsTower) return;
    if (unit.ID == kContract) {
        MortgageGeneratedAssetWeight += w * ResolveMortgageContractAssetWeight(unit.Rarity);
        MortgageVirtualCoinValueWeight += w * ResolveMortgageContractVirtualCoinValue(unit.Rarity);
        ConversionAssetWeight += 0.48f * w;
        return;
    }
    if (unit.ID == kCube) AssetLiquidityWeight += w;
    if (unit.IsMortgaged && !unit.IsStored) {
        MortgagedCarrierWeight += 0.92f * w;
        AccumulateMortgagedRoleLoss(unit.ID, w);
    }
    if (unit.ID != kSafe && unit.ID != kSafeKey) return;
    SafeGeneratedAssetWeight += (unit.ID == kSafe ? 0.26f : 0.18f) * w;
    TreasureAssetWeight += (unit.ID == kSafe ? 0.16f : 0.10f) * w;
}

void AssetProfile::AccumulateFixedAsset(const GeneRecommendationUnitSnapshot& unit, std::int32_t coins) {
    const float w = unit.Weight, quality = ResolveFixedAssetQualityWeight(coins);
    FixedAssetCapitalWeight += w;
    FixedAssetQualityWeight += w * quality;
    if (IsSafeGeneratedFixedAssetGene(unit.ID))
        SafeGeneratedAssetWeight += w * (IsHighValueFixedAssetCoinValue(coins) ? 0.96f : 0.72f);
    else
        TreasureAssetWeight += w * (IsHighValueFixedAssetCoinValue(coins) ? 0.82f : 0.42f);
    if (unit.IsStored) {
        (unit.WasWarpPortalDestroyed ? WarpPortalStoredAssetWeight : StoredNativeFixedAssetWeight) += w;
        return;
    }
    FieldNativeFixedAssetWeight += w;
    const float pledged = 0.72f * std::min(w, MortgageAdjacencyPenalty);
    MortgageGeneratedAssetWeight += pledged;
    ConversionAssetWeight += 0.34f * pledged;
    if (!unit.IsMortgaged) return;
    MortgagedCarrierWeight += 0.78f * w;
    MortgagedFixedAssetValueWeight += w * quality;
    AccumulateMortgagedRoleLoss(unit.ID, w);
}

void AssetProfile::AccumulateMortgagedRoleLoss(std::string_view id, float weight) {
    if (!IsHighLeverageMortgagedGene(id)) return;
    MortgagedHighLeverageWeight += weight;
    if (id == kSafe || id == kSafeKey) {
        MortgagedEntryLossWeight += weight;
        MortgagedOperationLossWeight += 0.35f * weight;
    } else if (id == kCube) {
        MortgagedPayoutLossWeight += weight;
        MortgagedOperationLossWeight += 0.25f * weight;
    } else {
        MortgagedOperationLossWeight += weight;
    }
}

void AssetProfile::AccumulateRecoverySkills(const GeneRecommendationSnapshot& snapshot) {
    const auto owns = [&](std::string_view id) { return snapshot.FindOwnedSkill(id) ? 1.0f : 0.0f; };
    WarpPortalRecoveryWeight = std::max(owns("WS_WarpPortal"), owns("S_WarpPortal"));
    BigPolicyRecoveryWeight = owns("S_BigPolicy");
    DirectDestructionPayoutWeight = owns("S_Recoverer");
    OffshoreVaultStoredPayoutBoost = owns("S_OffshoreVault");
    ConversionAssetWeight += 0.55f * WarpPortalRecoveryWeight + 0.75f * BigPolicyRecoveryWeight;
}

// The vault takes the most valuable first.
void AssetProfile::FinalizeOffshoreVaultCoverageProfile(const GeneRecommendationSnapshot& snapshot,
                                                        std::int32_t vaultCapacity) {
    if (vaultCapacity < 1) return;
    OffshoreVaultAssetCapacity = vaultCapacity;
    std::vector<std::int32_t> values;
    for (const auto* units : {&snapshot.StoredTowers, &snapshot.StoredGenes})
        for (const auto& unit : *units)
            if (const std::int32_t coins = unit.ResolveUnitFixedAssetCoinValue(); coins > 0)
                values.push_back(coins);
    if (values.empty()) return;
    std::ranges::sort(values, std::greater());
    float total = 0;
    for (const std::int32_t coins : values) {
        total += ResolveFixedAssetQualityWeight(coins);
        if (++StoredFixedAssetCount <= vaultCapacity) OffshoreVaultCoveredValueWeight = total;
    }
    OffshoreVaultOverflowValueWeight = total - OffshoreVaultCoveredValueWeight;
    OffshoreVaultCoveredFixedAssetCount = std::min(vaultCapacity, StoredFixedAssetCount);
    OffshoreVaultCoverageRatio =
        static_cast<float>(OffshoreVaultCoveredFixedAssetCount) / static_cast<float>(StoredFixedAssetCount);
    OffshoreVaultStoredPayoutBoost =
        std::max(OffshoreVaultStoredPayoutBoost,
                 OffshoreVaultCoveredValueWeight * 0.08f + OffshoreVaultCoverageRatio * 0.35f + 0.9f);
}

}  // namespace game

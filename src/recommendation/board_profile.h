#pragma once

#include "recommendation/board_snapshot.h"

namespace game {

// What the board holds in value, where that lies and what is pledged. Weights are sums of the units' weights.
struct AssetProfile {
    // Each 1 while its skill is owned. The vault's grows with what it covers.
    float WarpPortalRecoveryWeight = 0, BigPolicyRecoveryWeight = 0, DirectDestructionPayoutWeight = 0;
    float OffshoreVaultStoredPayoutBoost = 0;

    float FixedAssetCapitalWeight = 0, FixedAssetQualityWeight = 0;
    float FieldNativeFixedAssetWeight = 0, StoredNativeFixedAssetWeight = 0, WarpPortalStoredAssetWeight = 0;
    float NativeFixedAssetWeight = 0;  // What is neither from a safe, nor recovered, nor pledged.
    float AssetLiquidityWeight = 0, TreasureAssetWeight = 0, ConversionAssetWeight = 0;
    float SafeGeneratedAssetWeight = 0, RecoveredStoredAssetWeight = 0;

    float MortgageAdjacencyPenalty = 0;  // The contracts on the field.
    float MortgageGeneratedAssetWeight = 0, MortgageVirtualCoinValueWeight = 0;
    float MortgagedCarrierWeight = 0, MortgagedHighLeverageWeight = 0, MortgagedFixedAssetValueWeight = 0;
    float MortgagedEntryLossWeight = 0, MortgagedPayoutLossWeight = 0, MortgagedOperationLossWeight = 0;

    std::int32_t OffshoreVaultAssetCapacity = 0, StoredFixedAssetCount = 0,
                 OffshoreVaultCoveredFixedAssetCount = 0;
    float OffshoreVaultCoverageRatio = 0, OffshoreVaultCoveredValueWeight = 0,
          OffshoreVaultOverflowValueWeight = 0;

    float FieldStorageValueWeight = 0, StoredStorageValueWeight = 0;
    float FieldStorageRecoveryWeight = 0, StoredStorageRecoveryWeight = 0;

    static AssetProfile Build(const GeneRecommendationSnapshot& snapshot);
    static float ResolveFixedAssetQualityWeight(std::int32_t coins);
    void FinalizeOffshoreVaultCoverageProfile(const GeneRecommendationSnapshot& snapshot,
                                              std::int32_t vaultCapacity);

private:
    void FinalizeOperationEconomySourceProfile();
    void AccumulateOperationEconomyPoolWeights(const GeneRecommendationUnitSnapshot& unit);
    void AccumulateAssetLiquidityWeights(const GeneRecommendationUnitSnapshot& unit);
    void AccumulateFixedAsset(const GeneRecommendationUnitSnapshot& unit, std::int32_t coins);
    void AccumulateMortgagedRoleLoss(std::string_view id, float weight);
    void AccumulateRecoverySkills(const GeneRecommendationSnapshot& snapshot);
};

// The board in sums: what it has, what it asks for, and which way it is built.
struct GeneRecommendationBoardProfile : AssetProfile {
    std::int32_t FieldTowerCount = 0, FieldGeneCount = 0, StoredTowerCount = 0, StoredGeneCount = 0;
    float WallWeight = 0, TotalUnitWeight = 0, LowHpUnitWeight = 0;
    float AverageHpRatio = 1;
    float TotalTowerDpsEstimate = 0;
    float CoinScalingStateScore = 0;

    EItemTag PrimaryArchetypeTag = EItemTag::None, SecondaryArchetypeTag = EItemTag::None;
    float PrimaryArchetypeWeight = 0, SecondaryArchetypeWeight = 0;
    bool IsComboArchetype = false;

    float RaritySampleWeight = 0, RarityValueSum = 0, RarityValueSquareSum = 0;
    float AverageRarityValue = 1, RarityStdDeviation = 0;

    ScoreMap<EItemTag> TagWeights, TagDemand;
    ScoreMap<MechanismExplanationType> MechanismWeights, MechanismDemand;
    ScoreMap<RecommendationPlaystyleSignal> PlaystyleWeights;

    // From 1 to 6.
    static float ConvertRarityToNumericValue(EItemRarity rarity);
    static float EstimateTowerDps(float attack, float attackSpeed, float bulletNum);

    float GetDefenseNeedScore() const { return TagDemand[EItemTag::Defend] + TagDemand[EItemTag::Guard]; }
    float GetTagCommitmentScore(EItemTag tag) const;
    float GetMechanismCommitmentScore(MechanismExplanationType mechanism) const;
    float GetMechanismDemandScore(MechanismExplanationType mechanism) const;
    float EstimateStaticTagDemandScore(const std::vector<EItemTag>& tags) const;
    float EstimatePlaystyleDemandScore(const std::string& itemId) const;
};

GeneRecommendationBoardProfile BuildBoardProfile(const GeneRecommendationSnapshot& snapshot);

}  // namespace game

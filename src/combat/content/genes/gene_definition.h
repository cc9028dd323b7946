#pragma once

#include "combat/content/genes/attribute_contributions.h"
#include "combat/content/genes/gene_configurations.h"
#include "combat/content/genes/gene_runtime_configurations.h"
#include "combat/content/genes/item_configurations.h"
#include "combat/content/rules/linked_rules.h"

namespace game {

// Everything special about one gene or item: each part belongs to one service, and most genes have one or
// two.
struct GeneDefinition {
    std::optional<GuardGeneConfiguration> guard;
    std::optional<FrozenKillGeneConfiguration> frozenKill;
    std::optional<RoundRewardGeneConfiguration> roundRewards;
    std::optional<ResourceProgressGeneConfiguration> resourceProgress;
    std::optional<PlantGeneConfiguration> plant;
    std::optional<LensGeneConfiguration> lens;
    std::optional<DynamicAttributeGeneConfiguration> dynamicAttributes;
    std::optional<WeightGeneConfiguration> weightConfiguration;
    std::optional<ArmorHealingGeneConfiguration> armorHealing;
    std::optional<DirectionalGeneConfiguration> directional;
    std::optional<EconomyChargeConfiguration> economyCharge;
    // What linked towers get.
    AttributeContributionSet attributes;
    LinkedProjectileRuleSet linkedProjectiles;
    LinkedCombatRuleSet linkedCombat;
    std::optional<LinkedSpikeProvider> linkedSpike;
    std::optional<ManaGeneGrowthConfiguration> manaGrowth;
    std::optional<FixedWeightGeneConfiguration> fixedWeight;
    std::optional<DamageLifecycleConfiguration> damageLifecycle;
    std::optional<std::int32_t> fixedAssetCoinValue;
    std::optional<float> sheepAttackPerKill;

    // Whether the gene does something of its own during a run.
    bool HasDynamicBehavior() const;
};

struct GeneDefinitionRegistry {
    // Whether any family knows the gene. Values that don't fit are an argument error, and `definition` stays
    // as it was.
    static bool TryCreate(std::string_view contentId, MechanismValues values, GeneDefinition& definition);
    // What a stored item of wealth is worth; none for all others.
    static std::optional<std::int32_t> TryResolveFixedAssetCoinValue(std::string_view contentId,
                                                                     MechanismValues values);
    static std::optional<ManaGeneGrowthConfiguration> TryResolveManaGeneGrowthConfig(
        std::string_view contentId, MechanismValues values);
};

struct GeneRuntimeRules {
    static bool IsLifecycleFree(std::string_view contentId);
};

// A gene's definition, and what only the running combat needs beside it.
struct GeneRuntimeDefinition {
    std::string contentId;
    GeneDefinition definition;
    // Has no life of its own in combat.
    bool isLifecycleFree = false;
    std::optional<ManaGeneRuntimeConfiguration> manaRuntime;
    std::optional<ConnectorGeneConfiguration> connector;
    std::optional<GeneLaserNetworkConfiguration> laserNetwork;
    std::optional<LanolinVialConfiguration> lanolinVial;

    // Whether there is any part. Values that don't fit are an argument error, and `definition` stays as it
    // was.
    static bool TryParse(std::string_view contentId, std::string_view mechanismText,
                         GeneRuntimeDefinition& definition);
    static bool TryParse(std::string_view contentId, MechanismValues values,
                         GeneRuntimeDefinition& definition);

    // All that may read a gene's values, in the order in which they do.
    static std::vector<const MechanismFamily*> Families();
};

}  // namespace game

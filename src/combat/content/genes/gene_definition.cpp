/*
 * Builds the full record of a gene by offering its id and values to one table after another and
 * keeping what each of them returns. TryParse calls TryCreate for the shared definition, then adds
 * the parts for running combat and the lifecycle flag. Both fill a local record and hand it over
 * at the end, so an error on the way leaves the caller's record alone. Families lists the same
 * tables in the same order, and the two must be changed together.
 */
#include "combat/content/genes/gene_definition.h"

#include "combat/content/definitions/content_catalog.h"
#include "combat/content/reader/configuration_snapshot.h"
#include "combat/content/rules/linked_rule_tables.h"

namespace game {
namespace {

// The tables read into fields of a struct, so a single number needs one too; it is unwrapped into
// `fixedAssetCoinValue`.
struct FixedAsset {
    std::int32_t coinValue = 0;
};
// Unwrapped in the same way, into `sheepAttackPerKill`.
struct SheepKill {
    float attackPerKill = 0;
};

// Takes exactly one value, a whole number that is not negative: P_GoldRing with {-1} is refused,
// and the error names `coinValue`.
const MechanismTable<FixedAsset>& FixedAssets() {
    static const MechanismTable<FixedAsset> table(
        {.title = "asset"},
        {{{"P_GoldRing", "P_GoldWatch", "P_PropertyDeed", "P_TopSecret", "P_CenturyDiamond"},
          Exactly(1),
          {reads::Count<&FixedAsset::coinValue>(0)}}});
    return table;
}

// The minimum count is 0, so a short list is not refused for its length.
const MechanismTable<SheepKill>& SheepKills() {
    static const MechanismTable<SheepKill> table(
        {.title = "sheep"}, {{"P_ShepherdsBell", 0, {reads::Value<&SheepKill::attackPerKill>(0)}}});
    return table;
}

}  // namespace

// Leaves out parts such as linked rules, fixed weight, economy charge and damage lifecycle.
// P_LeadShadow counts because of its guard part, not its weight; P_SpikeCore, with linked parts
// alone, doesn't.
bool GeneDefinition::HasDynamicBehavior() const {
    return directional || armorHealing || weightConfiguration || dynamicAttributes || lens || plant ||
           resourceProgress || roundRewards || frozenKill || guard;
}

// With an id that no table knows, the result is false and `definition` becomes an empty record;
// just an error leaves the old one in place.
bool GeneDefinitionRegistry::TryCreate(std::string_view contentId, MechanismValues values,
                                       GeneDefinition& definition) {
    bool hasAny = false;
    // For optional parts, where having a record at all is what counts, even if its numbers are 0.
    const auto read = [&](auto& part, const auto& table) {
        part = table.TryRead(contentId, values);
        hasAny |= part.has_value();
    };
    // Sets are plain members and not optional, so an unknown gene gives an empty set, and `count`
    // tells whether there is something in it.
    const auto readSet = [&](auto& set, const auto& table) {
        set = table.ReadOrEmpty(contentId, values);
        hasAny |= set.count > 0;
    };
    // Of several values that don't fit, the first in this order is told.
    GeneDefinition parsed;
    readSet(parsed.attributes, AttributeContributionSet::Table());
    readSet(parsed.linkedProjectiles, LinkedProjectileRules());
    readSet(parsed.linkedCombat, LinkedCombatRules());
    read(parsed.linkedSpike, LinkedSpikeProviders());
    if (const auto sheep = SheepKills().TryRead(contentId, values))
        parsed.sheepAttackPerKill = sheep->attackPerKill;
    read(parsed.manaGrowth, ManaGeneGrowthConfiguration::Table());
    read(parsed.fixedWeight, FixedWeightGeneConfiguration::Table());
    // This and the sheep value bypass `read`, so they don't touch `hasAny` and are added in the
    // return below.
    parsed.fixedAssetCoinValue = TryResolveFixedAssetCoinValue(contentId, values);
    read(parsed.economyCharge, EconomyChargeConfiguration::Table());
    read(parsed.directional, DirectionalGeneConfiguration::Table());
    read(parsed.armorHealing, ArmorHealingGeneConfiguration::Table());
    read(parsed.weightConfiguration, WeightGeneConfiguration::Table());
    read(parsed.dynamicAttributes, DynamicAttributeGeneConfiguration::Table());
    read(parsed.lens, LensGeneConfiguration::Table());
    read(parsed.plant, PlantGeneConfiguration::Table());
    read(parsed.resourceProgress, ResourceProgressGeneConfiguration::Table());
    read(parsed.roundRewards, RoundRewardGeneConfiguration::Table());
    read(parsed.frozenKill, FrozenKillGeneConfiguration::Table());
    read(parsed.guard, GuardGeneConfiguration::Table());
    read(parsed.damageLifecycle, DamageLifecycleConfiguration::Table());
    definition = std::move(parsed);
    // Both are tested for presence, not for their number: an asset worth 0 coins is still a known
    // gene.
    return hasAny || definition.sheepAttackPerKill || definition.fixedAssetCoinValue;
}

std::optional<std::int32_t> GeneDefinitionRegistry::TryResolveFixedAssetCoinValue(std::string_view contentId,
                                                                                  MechanismValues values) {
    const auto asset = FixedAssets().TryRead(contentId, values);
    return asset ? std::optional(asset->coinValue) : std::nullopt;
}

std::optional<ManaGeneGrowthConfiguration> GeneDefinitionRegistry::TryResolveManaGeneGrowthConfig(
    std::string_view contentId, MechanismValues values) {
    return ManaGeneGrowthConfiguration::Table().TryRead(contentId, values);
}

bool GeneRuntimeRules::IsLifecycleFree(std::string_view contentId) {
    return CombatContentDefinitionCatalog::IsLifecycleFree(contentId);
}

bool GeneRuntimeDefinition::TryParse(std::string_view contentId, std::string_view mechanismText,
                                     GeneRuntimeDefinition& definition) {
    // Kept in a local so that the values outlive the call that reads them.
    const auto snapshot = CombatConfigurationSnapshot::Parse(std::string(contentId), mechanismText);
    return TryParse(contentId, snapshot.Values(), definition);
}

bool GeneRuntimeDefinition::TryParse(std::string_view contentId, MechanismValues values,
                                     GeneRuntimeDefinition& definition) {
    GeneRuntimeDefinition parsed;
    parsed.contentId = contentId;
    // The result is held back instead of returned at once, because a gene that the registry
    // doesn't know may still have one of the parts below.
    const bool hasDefinition = GeneDefinitionRegistry::TryCreate(contentId, values, parsed.definition);
    parsed.manaRuntime = ManaGeneRuntimeConfiguration::Table().TryRead(contentId, values);
    parsed.connector = ConnectorGeneConfiguration::Table().TryRead(contentId, values);
    parsed.laserNetwork = GeneLaserNetworkConfiguration::Table().TryRead(contentId, values);
    parsed.lanolinVial = LanolinVialConfiguration::Table().TryRead(contentId, values);
    parsed.isLifecycleFree = GeneRuntimeRules::IsLifecycleFree(contentId);
    definition = std::move(parsed);
    // The lifecycle flag is enough by itself, so a gene without values or parts can still be
    // parsed.
    return hasDefinition || definition.isLifecycleFree || definition.laserNetwork || definition.connector ||
           definition.manaRuntime || definition.lanolinVial;
}

// A new table has to be added here and to TryCreate or TryParse, at the same place in the order.
// The pointers stay valid because the tables are static.
std::vector<const MechanismFamily*> GeneRuntimeDefinition::Families() {
    return {&AttributeContributionSet::Table(),
            &LinkedProjectileRules(),
            &LinkedCombatRules(),
            &LinkedSpikeProviders(),
            &SheepKills(),
            &ManaGeneGrowthConfiguration::Table(),
            &FixedWeightGeneConfiguration::Table(),
            &FixedAssets(),
            &EconomyChargeConfiguration::Table(),
            &DirectionalGeneConfiguration::Table(),
            &ArmorHealingGeneConfiguration::Table(),
            &WeightGeneConfiguration::Table(),
            &DynamicAttributeGeneConfiguration::Table(),
            &LensGeneConfiguration::Table(),
            &PlantGeneConfiguration::Table(),
            &ResourceProgressGeneConfiguration::Table(),
            &RoundRewardGeneConfiguration::Table(),
            &FrozenKillGeneConfiguration::Table(),
            &GuardGeneConfiguration::Table(),
            &DamageLifecycleConfiguration::Table(),
            &ManaGeneRuntimeConfiguration::Table(),
            &ConnectorGeneConfiguration::Table(),
            &GeneLaserNetworkConfiguration::Table(),
            &LanolinVialConfiguration::Table()};
}

}  // namespace game

/*
 * Describes how the mechanism text of mana genes, connectors, laser hubs and the lanolin vial
 * fills their configuration records. Each Table function holds its table in a function-local
 * static, built on the first call and returned by reference for the rest of the run. A row ties
 * content names to a value count, to readers that each move the value at one position into a
 * field, and in some rows to a starting record with preset fields. Positions count from 0, so
 * reordering the values in a gene's text means changing its row too.
 */
#include "combat/content/genes/gene_runtime_configurations.h"

namespace game {

using namespace reads;

const MechanismTable<ManaGeneRuntimeConfiguration>& ManaGeneRuntimeConfiguration::Table() {
    using C = ManaGeneRuntimeConfiguration;
    // Fields that a row doesn't name stay at their zero defaults, so the preset kind tells which
    // fields mean something. manaThreshold is shared by several kinds but comes from different
    // positions: 1 for P_AstralAnchor and P_LeadManaOrb, 2 for P_ManaSplitter and 0 in the other
    // rows that read it. P_LeadManaOrb reads nothing from position 0.
    static const MechanismTable<C> table(
        {.title = "mana"},
        {
            {"P_ManaGoldOrb",
             3,
             {Count<&C::manaPerCoin>(0), Count<&C::coinPerThreshold>(1), Count<&C::maximumVirtualCoin>(2)},
             {.kind = ManaGeneBindingKind::ManaGoldOrb}},
            {"P_AstralAnchor",
             3,
             {Number<&C::baseMultiplier>(0), Count<&C::manaThreshold>(1), Number<&C::empoweredMultiplier>(2)},
             {.kind = ManaGeneBindingKind::AstralAnchor}},
            {"P_ManaWateringCan",
             2,
             {Count<&C::manaThreshold>(0), Count<&C::attackPerThreshold>(1)},
             {.kind = ManaGeneBindingKind::ManaWateringCan}},
            {"P_LeadManaOrb",
             3,
             {Count<&C::manaThreshold>(1), Number<&C::weightPerThreshold>(2)},
             {.kind = ManaGeneBindingKind::LeadManaOrb}},
            {"P_ShadowBell",
             2,
             {Count<&C::manaThreshold>(0), Number<&C::durationPerThreshold>(1)},
             {.kind = ManaGeneBindingKind::ShadowBell}},
            {"P_ManaSplitter",
             5,
             {Count<&C::baseSplitCount>(0), Number<&C::damageReductionPercent>(1),
              Count<&C::manaThreshold>(2), Count<&C::splitPerThreshold>(3), Count<&C::maximumExtraSplit>(4)},
             {.kind = ManaGeneBindingKind::ManaSplitter}},
            {"P_ManaFruit",
             2,
             {Count<&C::fruitThreshold>(0), Count<&C::manaPerFruitThreshold>(1)},
             {.kind = ManaGeneBindingKind::ManaFruit}},
            {"P_PhantomManaBox",
             5,
             {Number<&C::spawnInterval>(0), Count<&C::phantomCount>(1), Number<&C::phantomDuration>(2),
              Number<&C::survivalThreshold>(3), Count<&C::manaPerPhantomThreshold>(4)},
             {.kind = ManaGeneBindingKind::PhantomManaBox}},
            {"P_BlightedManaOrb",
             2,
             {Count<&C::manaThreshold>(0), Count<&C::empoweredAttacksPerTrigger>(1)},
             {.kind = ManaGeneBindingKind::BlightedManaOrb}},
            {"P_ManaNest",
             2,
             {Count<&C::manaThreshold>(0), Number<&C::attackPercentPerThreshold>(1)},
             {.kind = ManaGeneBindingKind::ManaNest}},
        });
    return table;
}

const MechanismTable<ConnectorGeneConfiguration>& ConnectorGeneConfiguration::Table() {
    // Three names share one row without values, since being in the table is what marks a
    // connector.
    static const MechanismTable<ConnectorGeneConfiguration> table(
        {.title = "connector"}, {{{"P_Connector1", "P_Connector2", "P_ArmorConnector"}, 0, {}}});
    return table;
}

const MechanismTable<GeneLaserNetworkConfiguration>& GeneLaserNetworkConfiguration::Table() {
    using C = GeneLaserNetworkConfiguration;
    // In tiles, where the text doesn't tell.
    constexpr float kRadius = 0.6f;
    // Turns a chance of 25 percent into 0.25; the damage percentages stay in percent.
    constexpr auto fromPercent = [](float percent) { return percent * 0.01f; };
    // The first two rows preset the radius. P_BlastLaserHub reads it from position 4, past its
    // four stated values, and falls back to kRadius when nothing is there.
    static const MechanismTable<C> table(
        {.title = "laser network"},
        {
            {"P_IRLaser",
             2,
             {Number<&C::damagePercent>(0), Number<&C::interval>(1)},
             {.explosionRadius = kRadius}},
            {"P_BogLaserHub",
             3,
             {Number<&C::damagePercent>(0), Number<&C::interval>(1), Count<&C::maximumPools>(2)},
             {.explosionRadius = kRadius}},
            {"P_BlastLaserHub",
             4,
             {Number<&C::explosionRadius>(4).OrElse(kRadius), Number<&C::damagePercent>(0),
              Number<&C::interval>(1), Number<&C::explosionChance>(2).Converted(fromPercent),
              Number<&C::explosionDamagePercent>(3)}},
        });
    return table;
}

const MechanismTable<LanolinVialConfiguration>& LanolinVialConfiguration::Table() {
    using C = LanolinVialConfiguration;
    // The lower limit of 1 on sheepKillThreshold keeps it usable as a divisor.
    static const MechanismTable<C> table(
        {.title = "lanolin", .hasCapitalNames = true},
        {
            {"P_LanolinVial",
             3,
             {Count<&C::baseArmor>(0), Count<&C::sheepKillThreshold>(1).AtLeast(1),
              Count<&C::armorPerThreshold>(2)}},
        });
    return table;
}

}  // namespace game

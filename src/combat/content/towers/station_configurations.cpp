/*
 * Holds the tables for traps, guards and connectors, which turn a tower's list of values into
 * fields by position. Trap rows share readers declared ahead of the table, and many of those have
 * fallbacks, so short lists of values still work. Guard rows mostly spell out their own, since the
 * same field sits at different positions from tower to tower.
 */
#include "combat/content/towers/station_configurations.h"

namespace game {

using namespace reads;

const MechanismTable<TrapTowerConfiguration>& TrapTowerConfiguration::Table() {
    using C = TrapTowerConfiguration;
    // The shared readers are const, so a call such as cost.OrElse(1) in a row makes a variant for
    // that row and leaves the others as they are. Mines use cost, multiplier and radius without a
    // fallback, which is why their rows ask for 3 values.
    const auto cost = Number<&C::cost>(0).AtLeast(0);
    const auto multiplier = Number<&C::multiplier>(1).AtLeast(0);
    const auto radius = Number<&C::radius>(2).AtLeast(0);
    const auto mineMinimum = Number<&C::minimum>(3).Within(0, 100).OrElse(10);
    // Spikes have their minimum at position 2, where mines have the radius; position 1 holds their
    // fixed attack or growth.
    const auto spikeMinimum = Number<&C::minimum>(2).Within(0, 100).OrElse(10);
    const auto lowThreshold = Number<&C::lowThreshold>(4).OrElse(50);
    // Stays at position 5 even in rows that don't read position 4, such as T_BasicMine.
    // T_ChainTerminator falls back to 2 instead of 3.
    const auto lowMultiplier = Number<&C::lowMultiplier>(5).AtLeast(1).OrElse(3);
    // With no values at all, T_RustySpikes gets cost 1, minimum 10, low multiplier 3 and fixed
    // attack 3, with the multiplier of 1 from its row.
    static const MechanismTable<C> table(
        {.title = "trap"},
        {
            {"T_BasicMine", 3, {cost, multiplier, radius, mineMinimum, lowMultiplier}},
            {"T_BerserkMine", 3, {cost, multiplier, radius, mineMinimum, lowThreshold, lowMultiplier}},
            {"T_ChainTerminator",
             3,
             {cost, multiplier, radius, mineMinimum, lowThreshold, lowMultiplier.OrElse(2)}},
            {"T_RustySpikes",
             0,
             {cost.OrElse(1), spikeMinimum, lowMultiplier, Number<&C::fixedAttack>(1).OrElse(3)},
             {.multiplier = 1}},
            {"T_FracturedSpike",
             0,
             {cost.OrElse(1), spikeMinimum, lowMultiplier, Number<&C::growth>(1).OrElse(1)},
             {.multiplier = 1}},
            {"T_MartyrSpikes",
             0,
             {cost.OrElse(1), spikeMinimum, lowMultiplier, Number<&C::growth>(1).OrElse(3)},
             {.multiplier = 1}},
        });
    return table;
}

const MechanismTable<GuardTowerConfiguration>& GuardTowerConfiguration::Table() {
    using C = GuardTowerConfiguration;
    const auto lifesteal = Rounded<&C::lifesteal>(0).AtLeast(0);
    // The fields primary and secondary have no fixed meaning or position: T_PrismMarshal reads
    // primary from position 2, T_GroveWarden from 0. T_BloodboundSentry has two rows for two
    // layouts, and from position 3 on they differ by one: overhealUnit is at 4 among seven values,
    // but at 3 among six, where phantomLifestealMultiplier isn't read.
    static const MechanismTable<C> table(
        {.title = "guard"},
        {
            {{"T_StdSentry", "T_CyberShepherd", "T_Commander"}, 0, {}},
            {"T_ShadowSentry", 2, {Number<&C::spawnInterval>(0), Number<&C::phantomDuration>(1)}},
            {"T_ShadowHunter",
             4,
             {Number<&C::spawnInterval>(0), Number<&C::phantomDuration>(1), Number<&C::distanceStep>(2),
              Number<&C::distanceDamagePercent>(3)}},
            {"T_PrismMarshal",
             3,
             {Number<&C::spawnInterval>(0), Number<&C::phantomDuration>(1), Number<&C::primary>(2)}},
            {"T_GroveWarden",
             3,
             {Number<&C::phantomDuration>(2), Number<&C::primary>(0), Number<&C::secondary>(1)}},
            {"T_FrostEffigy", 2, {Number<&C::phantomDuration>(1), Number<&C::primary>(0)}},
            {{"T_SentryOverlord", "T_BastionMarshal", "T_BlastMarshal"},
             2,
             {Number<&C::primary>(0), Number<&C::secondary>(1)}},
            // Seven values have the phantoms' share of the life steal in the middle.
            {"T_BloodboundSentry",
             Exactly(7),
             {lifesteal, Number<&C::spawnInterval>(1), Number<&C::phantomDuration>(2),
              Number<&C::phantomLifestealMultiplier>(3), Rounded<&C::overhealUnit>(4).AtLeast(1),
              Rounded<&C::rageStack>(5).AtLeast(0), Rounded<&C::rageRounds>(6).AtLeast(1)}},
            {"T_BloodboundSentry",
             6,
             {lifesteal, Number<&C::spawnInterval>(1), Number<&C::phantomDuration>(2),
              Rounded<&C::overhealUnit>(3).AtLeast(1), Rounded<&C::rageStack>(4).AtLeast(0),
              Rounded<&C::rageRounds>(5).AtLeast(1)}},
        });
    return table;
}

const MechanismTable<ConnectorTowerConfiguration>& ConnectorTowerConfiguration::Table() {
    using C = ConnectorTowerConfiguration;
    // T_1000 and T_MiniDragon read nothing but still have a row, so the table knows their ids.
    static const MechanismTable<C> table({.title = "connector"},
                                         {
                                             {{"T_1000", "T_MiniDragon"}, 0, {}},
                                             {"T_ArmorConnector", 1, {Number<&C::baseNegateChance>(0)}},
                                         });
    return table;
}

}  // namespace game

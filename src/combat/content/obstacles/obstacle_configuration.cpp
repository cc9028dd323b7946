/*
 * Turns an obstacle's mechanism values into a record with named fields. The table ties each id to
 * the number of values it takes and to the field that each position fills. Text is first split
 * into values by a snapshot, then the other Parse strips the variant number and looks for a row.
 * An id without a row gives a record that holds just the id.
 */
#include "combat/content/obstacles/obstacle_configuration.h"

#include "combat/content/reader/configuration_snapshot.h"

namespace game {
namespace {

using C = ObstacleRuntimeConfiguration;
using B = BiomeObstacleConfiguration;

// `Path` is one member, or two for a field inside `biome`. The empty name makes failures call a
// value by its position, such as "O_LockedSafe.value1".
template <auto... Path>
constexpr auto Number(int position) {
    return reads::Number<Path...>(position).Named({});
}
// A number of things: fractions are dropped.
template <auto... Path>
constexpr auto Truncated(int position) {
    return reads::Truncated<Path...>(position).Named({});
}

}  // namespace

const MechanismTable<C>& C::Table() {
    // Built on the first call and then shared, so the returned reference stays valid for later
    // callers.
    static const MechanismTable<C> table(
        {.title = "obstacle"},
        {
            {"O_GoldMine", Exactly(1), {Number<&C::goldMineCoinReward>(0)}},
            {"O_MineShaft", Exactly(1), {Number<&C::mineShaftCoinReward>(0)}},
            {"O_LockedSafe",
             Exactly(2),
             {Number<&C::lockedSafeDamageThreshold>(0), Number<&C::lockedSafeCoinPerTrigger>(1)}},
            {"O_LegacyBox", Exactly(1), {Number<&C::legacyBoxRewardCount>(0)}},
            {"O_CursedVault",
             Exactly(3),
             {Number<&C::cursedVaultCoinReward>(0), Number<&C::cursedVaultCurseCount>(1),
              Number<&C::cursedVaultCurseDuration>(2)}},
            {"O_TombStone",
             Exactly(2),
             {Number<&C::tombStoneGhostMinimum>(0), Number<&C::tombStoneGhostMaximum>(1)}},
            {"O_Aetherium",
             Exactly(2),
             {Number<&C::aetheriumRangeBonus>(0), Number<&C::aetheriumSpeedPenalty>(1)}},
            {"O_WineBucket",
             Exactly(2),
             {Number<&C::wineDamageMinimum>(0), Number<&C::wineDamageMaximum>(1)}},
            {"O_Utopia", Exactly(1), {Number<&C::utopiaBiasPercent>(0)}},
            {"O_VineThicket",
             Exactly(3),
             {Number<&C::biome, &B::rootDuration>(0), Number<&C::biome, &B::rootCooldown>(1),
              Number<&C::biome, &B::rootRadius>(2)}},
            {"O_WormEggs", Exactly(1), {Truncated<&C::biome, &B::hatchRounds>(0)}},
            {"O_MagneticVein",
             Exactly(2),
             {Number<&C::biome, &B::magneticRadius>(0), Number<&C::biome, &B::magneticForce>(1)}},
            {"O_MirrorCrystal", Exactly(1), {Number<&C::biome, &B::reflectionBonus>(0)}},
            {"O_Snowman",
             Exactly(3),
             {Number<&C::biome, &B::freezeDuration>(0), Number<&C::biome, &B::freezeInterval>(1),
              Number<&C::biome, &B::freezeRadius>(2)}},
            {"O_UniversalClay",
             Exactly(2),
             {Truncated<&C::biome, &B::healing>(0), Number<&C::biome, &B::healInterval>(1)}},
            {"O_FrostfiendStone", Exactly(1), {Truncated<&C::biome, &B::snowballCount>(0)}},
            {"O_Bush",
             Exactly(2),
             {Truncated<&C::biome, &B::damageReduction>(0), Number<&C::biome, &B::attackPenalty>(1)}},
            {"O_Remains", Exactly(1), {Number<&C::biome, &B::attackBonus>(0)}},
            {"O_RedFruitBush", Exactly(1), {Truncated<&C::biome, &B::fruitCount>(0)}},
        });
    return table;
}

C C::Parse(std::string_view contentId, std::string_view mechanismText) {
    // The snapshot owns the values and Values() merely borrows them, so it must stay a local until
    // the other Parse has returned.
    const auto snapshot = CombatConfigurationSnapshot::Parse(std::string(contentId), mechanismText);
    return Parse(contentId, snapshot.Values());
}

C C::Parse(std::string_view contentId, MechanismValues values) {
    const std::string_view id = NormalizeId(contentId);
    if (auto known = Table().TryRead(id, values)) return *known;
    // Built for its check alone: with 0 as both limits the constructor throws as soon as there is
    // a value. Without this line "O_Stone" with "int,1" would pass silently.
    const CombatConfigurationReader noValues(id, values, 0, 0);
    return {.contentId = std::string(id)};
}

std::string_view C::NormalizeId(std::string_view contentId) {
    // The last non-digit of "O_GoldMine2" is at 9, so 10 characters stay. If there is none, npos +
    // 1 wraps to 0 and the result is empty.
    return contentId.substr(0, contentId.find_last_not_of("0123456789") + 1);
}

std::int32_t C::RequiredValueCount(std::string_view contentId) {
    const MechanismRow* row = Table().TryFindRow(contentId, 0);
    // Rows here set both limits through Exactly, so the lower one is the full count. An id without
    // a row needs 0, as in Parse.
    return row ? row->count.least : 0;
}

}  // namespace game

/*
 * Checks how obstacle and coating records are read from mechanism text, and how the coating
 * catalog is built through a lookup. Failures are compared by their whole message, so a change of
 * wording or of the order of checks shows up here.
 */
#include "combat/content/obstacles/obstacle_configuration.h"
#include "catalog/records/gene_data.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "engine/base/error.h"
#include "engine/base/testing/failures.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(ObstacleConfiguration, VariantsReadLikeTheirBase) {
    const auto mine = ObstacleRuntimeConfiguration::Parse("O_GoldMine2", "float,4");
    EXPECT_EQ(mine.contentId, "O_GoldMine");
    EXPECT_EQ(mine.goldMineCoinReward, 4);
    // 3.7 loses its fraction on the way into a whole field, while 0.2 stays a float and is
    // compared with a float literal.
    const auto bush = ObstacleRuntimeConfiguration::Parse("O_Bush", "float,3.7;float,0.2");
    EXPECT_EQ(bush.biome.damageReduction, 3);
    EXPECT_EQ(bush.biome.attackPenalty, 0.2f);
    // No row and no values: the record comes back with its id alone.
    EXPECT_EQ(ObstacleRuntimeConfiguration::Parse("O_Stone", "").contentId, "O_Stone");
    EXPECT_EQ(FailureOf([] { ObstacleRuntimeConfiguration::Parse("O_Stone", "int,1"); }),
              "O_Stone 最多允许 0 个机制参数。");
    EXPECT_EQ(FailureOf([] { ObstacleRuntimeConfiguration::Parse("O_LockedSafe", "int,1;int,1;int,1"); }),
              "O_LockedSafe 最多允许 2 个机制参数。");
    // Two values satisfy the count, so the failure comes from reading the second one, which is
    // named by its position.
    EXPECT_EQ(FailureOf([] { ObstacleRuntimeConfiguration::Parse("O_LockedSafe", "int,1;bool,1"); }),
              "O_LockedSafe.value1 必须是数值。");
}

TEST(CoatingConfiguration, HasDefaults) {
    const auto diamond = CoatingRuntimeConfiguration::CreateDefault("P_DiamondCoating");
    EXPECT_TRUE(diamond.isSupported);
    EXPECT_EQ(diamond.firstMagnitude, 50);
    EXPECT_EQ(diamond.secondMagnitude, 6);
    // A list that ends early leaves the default in place: 7 is the first value, and the second is
    // still 10.
    EXPECT_EQ(CoatingRuntimeConfiguration::Parse("P_KineticCoating", "int,7").secondMagnitude, 10);
    EXPECT_FALSE(CoatingRuntimeConfiguration::CreateDefault("P_UniversalCoating").isSupported);
    EXPECT_EQ(FailureOf([] { CoatingRuntimeConfiguration::Parse("P_GlassCoating", "int,7;int,8"); }),
              "P_GlassCoating 最多允许 1 个机制参数。");
}

TEST(CoatingCatalog, NeedsARecordForAllButTheLaser) {
    GeneDataSO strong;
    strong.MechParams = "int,7";
    const auto all = [&](std::string_view id) -> const GeneDataSO* {
        const bool takesAValue = id != "P_GhostCoating" && id != "P_ChromaCoating";
        // Static because its address is returned and must outlive the call.
        static GeneDataSO plain;
        return id == "P_LaserCoating" ? nullptr : takesAValue ? &strong : &plain;
    };
    const auto catalog = CoatingRuntimeConfigurationCatalog::Build(all);
    EXPECT_EQ(catalog.Resolve("P_GlassCoating").firstMagnitude, 7);
    EXPECT_TRUE(catalog.Resolve("P_LaserCoating").isSupported);
    EXPECT_FALSE(catalog.Resolve("P_Scope").isSupported);
    const auto none = [](std::string_view) -> const GeneDataSO* { return nullptr; };
    // The lookup has no record for the laser either, yet the error names another coating.
    EXPECT_EQ(FailureOf([&] { CoatingRuntimeConfigurationCatalog::Build(none); }),
              "P_GhostCoating 缺少涂层内容定义。");
}

}  // namespace
}  // namespace game

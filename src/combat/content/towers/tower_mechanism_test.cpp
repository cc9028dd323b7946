#include "combat/content/towers/laser_tower_theme.h"
#include "combat/content/towers/tower_mechanism_definition.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "engine/base/error.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TowerMechanismDefinition Parse(std::string_view id, std::vector<TableValue> values) {
    TowerMechanismDefinition definition;
    EXPECT_TRUE(TowerMechanismDefinition::TryParse(id, values, definition)) << id;
    return definition;
}

std::string FailureOf(std::string_view id, std::vector<TableValue> values) {
    TowerMechanismDefinition definition{.contentId = "untouched"};
    try {
        TowerMechanismDefinition::TryParse(id, values, definition);
    } catch (const Error& failure) {
        EXPECT_EQ(definition.contentId, "untouched");
        return failure.Message();
    }
    return {};
}

TEST(TowerMechanism, ValuesReachTheirFields) {
    const auto havoc = Parse("T_ThornHavoc", {1, 2.5f, 3.5f, 4, 5, 6, 7}).towerMechanic;
    ASSERT_TRUE(havoc);
    EXPECT_EQ(havoc->kind, TowerMechanicKind::SpikeRangeAttack);
    EXPECT_EQ(havoc->baseSpikeStack, 1);
    EXPECT_EQ(havoc->spikeAreaRadius, 2.5f);
    EXPECT_EQ(havoc->spikeAreaCooldown, 3.5f);
    EXPECT_EQ(havoc->spikeArmorUnit, 4);
    EXPECT_EQ(havoc->spikePerArmorUnit, 5);
    EXPECT_EQ(havoc->spikeDamagePerArmorGain, 6);
    EXPECT_EQ(havoc->spikeArmorGainPerStep, 7);
    EXPECT_EQ(havoc->overhealUnit, 1);  // kept at 1 although nothing sets it

    const auto furnace = Parse("T_ImmortalFurnace", {1, 2, 3.5f, 4.5f, 5, 6.5f}).directTowerProjectile;
    ASSERT_TRUE(furnace);
    EXPECT_EQ(furnace->count, 1);
    EXPECT_EQ(furnace->first.kind, LinkedProjectileRuleKind::LavaPoolBySourceArmor);
    EXPECT_EQ(furnace->first.magnitude, 100);
    EXPECT_EQ(furnace->first.requirement, 1);
    EXPECT_EQ(furnace->first.auxiliaryValue, 2);
    EXPECT_EQ(furnace->first.auxiliaryMagnitude, 3.5f);
    EXPECT_EQ(furnace->first.tickInterval, 4.5f);
    EXPECT_EQ(furnace->first.value, 5);
    EXPECT_EQ(furnace->first.duration, 6.5f);
}

TEST(TowerMechanism, LimitsAndDefaultsHold) {
    EXPECT_EQ(Parse("T_GoldenWall", {10.0f, 2}).towerMechanic->coinUnit, 1);
    EXPECT_EQ(Parse("T_GoldenWall", {10.0f, 2, 7, 8, 9, 10}).towerMechanic->virtualCoinPerArmorUnit, 10);
    EXPECT_EQ(Parse("T_Steann", {20.0f, 10.0f}).towerMechanic->maximumHealthPercentDamage, 20);
    EXPECT_EQ(Parse("T_EchoGun", {1.0f, 150.0f}).towerMechanic->selfReloadChancePct, 100);
    EXPECT_EQ(Parse("T_FissionWall", {1.0f, 2, -3.0f}).towerMechanic->splitArmorGainChancePercent, 0);
    EXPECT_EQ(Parse("T_CrushDestroyer", {1.0f, 1.0f, 1.0f, 1.0f}).towerMechanic->bulletPenetrationBonus,
              9999);
    EXPECT_EQ(Parse("T_BloodWall", {0.05f, 1, 1, 1, 1.0f, 1}).towerMechanic->wallMechanic.healInterval, 0.1f);
    EXPECT_EQ(Parse("T_IceWall_Extend", {1.0f, 1.0f, 1.0f}).towerMechanic->wallMechanic.healInterval, 0.1f);
    const auto lava = Parse("T_LavaFalls", {1, 1, 1, 1, 1, 1, 5, 6}).towerMechanic->wallMechanic;
    EXPECT_TRUE(lava.tracksAllLavaSpawns);
    EXPECT_EQ(lava.armorGainPerStep, 6);
    EXPECT_EQ(lava.armorUnitForDamage, 0);

    EXPECT_EQ(Parse("T_ArcPrism", {1, 0, 1, 1, 1}).laserTower->baseParallelLaserCount, 1);
    EXPECT_EQ(Parse("T_SolarFlare", {120.0f, 1.0f, 1.0f, 1, 1.0f}).laserTower->lavaSpawnChancePercent, 100);
    EXPECT_FALSE(Parse("T_LaserGun", {}).laserTower->useScreenEdgeLength);
    EXPECT_TRUE(Parse("T_DiscoBall", {}).laserTower->useRandomDirection);

    EXPECT_EQ(Parse("T_ManaBloodSaw", {150000, 1, 1, 1, 1, 1}).manaMechanic->lifestealStack, 99999);
    EXPECT_EQ(Parse("T_MagFlowGun", {1, 2, 3}).manaMechanic->manaThreshold, 1);
    EXPECT_EQ(Parse("T_ArcaneFissionBlaster", {9, 2, 3.0f, 4.0f}).manaWeapon->manaThreshold, 2);
    EXPECT_EQ(Parse("T_MagicWand", {}).sheepWeapon->transformChance, 40);
    EXPECT_TRUE(Parse("T_Pistol", {}).hasLifecycleFreeTowerMechanic);
    EXPECT_EQ(Parse("T_1000", {}).connector->baseNegateChance, 0);
}

TEST(TowerMechanism, TrapsAndGuardsFillWhatTheirTextsLeaveOut) {
    const auto berserk = Parse("T_BerserkMine", {-1.0f, 2.0f, 3.0f}).trap;
    EXPECT_EQ(berserk->cost, 0);
    EXPECT_EQ(berserk->minimum, 10);
    EXPECT_EQ(berserk->lowThreshold, 50);
    EXPECT_EQ(berserk->lowMultiplier, 3);
    EXPECT_EQ(Parse("T_ChainTerminator", {1.0f, 2.0f, 3.0f}).trap->lowMultiplier, 2);
    EXPECT_EQ(Parse("T_BasicMine", {1.0f, 2.0f, 3.0f, 150.0f}).trap->minimum, 100);
    const auto martyr = Parse("T_MartyrSpikes", {}).trap;
    EXPECT_EQ(martyr->cost, 1);
    EXPECT_EQ(martyr->multiplier, 1);
    EXPECT_EQ(martyr->growth, 3);

    // With a seventh value the phantoms' share stands in the middle.
    const auto six = Parse("T_BloodboundSentry", {2.5f, 1.0f, 1.0f, 7, 8, 9}).guard;
    const auto seven = Parse("T_BloodboundSentry", {3.5f, 1.0f, 1.0f, 0.5f, 7, 8, 9}).guard;
    EXPECT_EQ(six->lifesteal, 2);
    EXPECT_EQ(six->phantomLifestealMultiplier, 1);
    EXPECT_EQ(six->overhealUnit, 7);
    EXPECT_EQ(seven->lifesteal, 4);
    EXPECT_EQ(seven->phantomLifestealMultiplier, 0.5f);
    EXPECT_EQ(seven->overhealUnit, 7);
    EXPECT_EQ(seven->rageRounds, 9);
}

TEST(TowerMechanism, RefusesListsThatDoNotFit) {
    EXPECT_EQ(FailureOf("T_ToxicAcidGun", {1, 1, 1, 1, 1}), "T_ToxicAcidGun 需要至少 9 个机制参数。");
    EXPECT_EQ(FailureOf("T_AcidGun", {1, 1, 1, 1, 1, 1, 1, 1, 1}), "");
    EXPECT_EQ(FailureOf("T_AcidGun", {1, 1, 1, "long", 1}), "T_AcidGun.duration 必须是数值。");
    EXPECT_EQ(FailureOf("T_ManaBloodSaw", {1, 1, 1, 1, 1, 1, 1}), "T_ManaBloodSaw 最多允许 6 个机制参数。");
    EXPECT_EQ(FailureOf("T_VeskmanaStorm", {1, 1, 0, 1}), "T_VeskmanaStorm.manaThreshold 必须大于零。");
    EXPECT_EQ(FailureOf("T_AstralAegis", {1.5f, 1, 1, 1}), "T_AstralAegis.killArmorAndMana 必须是非负整数。");
    // The second position is read first.
    EXPECT_EQ(FailureOf("T_FateJudger", {true}), "T_FateJudger 需要至少 2 个机制参数。");
    EXPECT_EQ(FailureOf("T_FateJudger", {true, true}), "T_FateJudger.value1 必须是数值。");
    TowerMechanismDefinition none;
    EXPECT_FALSE(TowerMechanismDefinition::TryParse("P_Scope", MechanismValues(), none));
}

TEST(TowerMechanism, TagTextsHaveExactLengths) {
    TowerTagConfiguration tags;
    EXPECT_TRUE(TowerTagConfiguration::TryParse("T_ArcPrism", "float,2;int,3", tags));
    EXPECT_EQ(tags.primaryMagnitude, 2);
    EXPECT_EQ(tags.secondaryMagnitude, 3);
    EXPECT_TRUE(TowerTagConfiguration::TryParse("T_SentryOverlord", "", tags));
    EXPECT_EQ(tags.primaryMagnitude, 0);
    EXPECT_FALSE(TowerTagConfiguration::TryParse("T_Pistol", "float,2", tags));
    EXPECT_THROW(TowerTagConfiguration::TryParse("T_VenomGun", "float,2;float,3", tags), Error);
    EXPECT_EQ(TowerTagConfiguration::RequiredValueCount("T_VenomGun"), 1);
    EXPECT_EQ(TowerTagConfiguration::RequiredValueCount("T_Pistol"), std::nullopt);
}

TEST(TowerMechanism, BonusesOfWeaponsReplaceEachOther) {
    const ProjectileStatusPassiveConfig status{.frozenDuration = -1};
    EXPECT_EQ(status.WithTagBonuses(1, 10, 2).WithTagBonuses(1, 10, 2).executeChance, 10);
    EXPECT_EQ(status.WithAreaBonuses(-1, 3).areaDurationBonus, 0);
    EXPECT_EQ(status.WithAreaBonuses(-1, 3).frozenDuration, -1);
    const auto made =
        ProjectileStatusPassiveConfig::Table().Limited({.frozenDuration = -1, .areaDamage = -5});
    EXPECT_EQ(made.areaDamage, 0);
    EXPECT_EQ(made.frozenDuration, -1);
    EXPECT_EQ(AcidPoolWeaponPassiveConfig::Table().Limited({.poolCount = -3}).poolCount, 1);
    const AcidPoolWeaponPassiveConfig acid{.baseDuration = 3, .linkedDurationBonus = 1.5f};
    EXPECT_EQ(acid.Duration(), 4.5f);
    EXPECT_EQ(acid.WithLinkedDurationBonus(0).Duration(), 3);
    EXPECT_STREQ(LaserTowerVisualTheme::ResolveBulletPrefabPath(static_cast<LaserTowerKind>(200)),
                 LaserTowerVisualTheme::BluePath);
    EXPECT_STREQ(LaserTowerVisualTheme::ResolveBulletPrefabPath(LaserTowerKind::ToxicPiercer),
                 LaserTowerVisualTheme::GreenPath);
}

}  // namespace
}  // namespace game

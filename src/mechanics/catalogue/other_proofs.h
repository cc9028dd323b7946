#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

// For tests: where each unit, coating and trait shows what it does, if the round of `EveryUnit` can't show
// it.
namespace game {

struct CatalogueProof {
    // "Suite.Name", below src/. Its text must name each of the ids; a trait needs no "GE_ET_".
    std::string_view test;
    std::vector<std::string_view> ids;
};

inline const std::vector<CatalogueProof>& OtherProofs() {
    static const std::vector<CatalogueProof> proofs{
        {"CatalogueItems.AChargeBlowsAnObstacleAway", {"P_HandGrenade"}},
        {"CatalogueItems.TwoFruitsMakeATree", {"P_RedFruit"}},
        {"CatalogueItems.LeftoversSellAndAPiggyBankSellsBetterEachRound",
         {"P_UniversalCoating", "P_ConvertCoating", "P_PiggyBank"}},
        {"CatalogueItems.TheRunEndsWithEitherDragon", {"T_1000", "T_MiniDragon"}},
        {"CatalogueRecipes.AWallGrowsByAGeneAndThenByClay", {"P_UniversalClay"}},
        {"MechanicalSeed.OnTheFieldItBecomesAGeneInItsSecondShopAndInTheBoxItWaits", {"P_MechanicalSeed"}},

        // These need a board of their own.
        {"Genes.ABloodPactEarnsFromGainedArmorAndNotFromLostArmor", {"P_BloodPact"}},
        {"Genes.AHubHurtsWhoeverStandsAgainstTheLaserBetweenItsGuns", {"P_IRLaser"}},
        {"Genes.ALuckyKeyOpensASafeTwiceWhenTheShopOpens", {"P_SafeKey"}},
        {"GeneOptics.ABlastHubSetsOffExplosionsWhereItHits", {"P_BlastLaserHub"}},
        {"GeneKinds.PlantsFeedOnSeedsAndFeedTheFruit", {"P_FrozenBloom", "P_RainforestCycler"}},
        {"GeneKinds.LiveBonusesFollowWhatTheyMeasureAndEndWithTheirGene", {"P_Rangefinder"}},
        {"TowerKinds.KillsPayArmor", {"T_SoulHarvester"}},
        {"Guards.LasersHurtByTheMeanAttackAlsoWhenTheyKillSeveral", {"T_SentryOverlord"}},
        {"ItemStatuses.ADetonatorBurstsForEachFifthAndSparesItsKind", {"P_ChainedDetonator"}},

        {"Coatings.ThoseThatRaiseAttackFollowWhatTheyCount",
         {"P_AlloyCoating", "P_GildedCoating", "P_LegendCoating", "P_KineticCoating"}},
        {"Coatings.DiamondHardensAndChromaCountsAsEveryTag", {"P_DiamondCoating", "P_ChromaCoating"}},
        {"Coatings.RegenHealsInCombatAndAGhostTakesNoBlows", {"P_RegenCoating", "P_GhostCoating"}},
        {"Coatings.GlassGivesItsArmorOnceThroughANetwork", {"P_GlassCoating"}},
        {"Coatings.ABeaconMakesAConnectorOfItsUnit", {"P_LaserCoating"}},

        {"EnemyTraits.ASecondTraitIsAcceptedButNotGiven", {"GE_ET_AntiMagic"}},
        {"EnemyTraits.AttributesFollowTheTable", {"GE_ET_Angry", "GE_ET_Giant", "GE_ET_Burden"}},
        {"EnemyTraits.ArmorsSoftenOnlyTheirOwnKindOfHit",
         {"GE_ET_RattanArmor", "GE_ET_IceArmor", "GE_ET_DiffuseReflection", "GE_ET_Shield", "GE_ET_Fly",
          "GE_ET_GoldPlating"}},
        {"EnemyTraits.AWardSwallowsItsChargesAndIsGone", {"GE_ET_MagicProtection"}},
        {"EnemyTraits.AFlashHappensOnceAndLandsOnNothingSolid", {"GE_ET_Flash"}},
        {"EnemyTraits.StatusesActOverTime",
         {"GE_ET_Debridement", "GE_ET_AntiCold", "GE_ET_HeatPower", "GE_ET_StoneSkin"}},
        {"EnemyTraits.AMarkMakesADefiantEnemyFasterUntilItIsTakenOff", {"GE_ET_FrenzyMark"}},
        {"EnemyTraits.AttacksCutArmorAndWeight", {"GE_ET_DevilBlade", "GE_ET_IronCutting"}},
        {"EnemyTraits.DeathsLeaveACorpseADebtAndBrokenArmor",
         {"GE_ET_Grit", "GE_ET_Shockwave", "GE_ET_Plunder"}},
        {"EnemyTraits.HitsPeelCoatingsSpoilHealingAndLockMana",
         {"GE_ET_CoatingPeel", "GE_ET_ManaDevour", "GE_ET_Crippling"}},
        {"EnemyTraits.SomeFeedOnManaShedPoisonOrShrugOffCriticalHits", {"GE_ET_PoisonResist"}},
        {"EnemyTraits.AcidHealsTheCorrodedAndGuardsHurtTheDefiantLess", {"GE_ET_Corrosion"}},
        {"EnemyTraits.FruitHurtsTheWiltedLessAndPestsEatIt", {"GE_ET_Wilt", "GE_ET_Pests"}},
        {"Guards.AHauntedEnemyShortensAPhantomOnceForEachTouch", {"GE_ET_ShadowPurge"}},
        {"EnemyTraits.BouncingBulletsAreTurnedByAMirrorAndSwallowedByASink",
         {"GE_ET_Refraction", "GE_ET_BounceSink"}},
    };
    return proofs;
}

inline bool IsProvedElsewhere(std::string_view id) {
    return std::ranges::any_of(
        OtherProofs(), [&](const CatalogueProof& proof) { return std::ranges::count(proof.ids, id) > 0; });
}

}  // namespace game

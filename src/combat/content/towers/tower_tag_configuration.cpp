#include "combat/content/towers/tower_tag_configuration.h"

#include "combat/content/reader/configuration_snapshot.h"

namespace game {

const MechanismTable<TowerTagConfiguration>& TowerTagConfiguration::Table() {
    using namespace reads;
    using C = TowerTagConfiguration;
    const auto primary = Number<&C::primaryMagnitude>(0);
    const auto secondary = Number<&C::secondaryMagnitude>(1);
    static const MechanismTable<C> table(
        {.title = "tags"},
        {
            {{"T_ArmorConnector", "T_BloodyReaper", "T_FissionFort", "T_FissionWall", "T_SentryOverlord"},
             Exactly(0),
             {}},
            {{"T_AegisBulwark",
              "T_ArcaneFissionBlaster",
              "T_AstralAegis",
              "T_BalloonGun",
              "T_BastionGrove",
              "T_BastionMarshal",
              "T_BlackHoleMaker",
              "T_BlastCrystal",
              "T_BlastMarshal",
              "T_BlastPiercer",
              "T_BloodLaserRifle",
              "T_BloodWall_Extend",
              "T_BloodboundSentry",
              "T_BloodlettingHand",
              "T_BurstRedArrow",
              "T_CarapacePoisonGun",
              "T_ChainTerminator",
              "T_CoinRain",
              "T_CoinRicochet",
              "T_CoinStrikeCannon",
              "T_ConcussionGrenade",
              "T_ContagionLink",
              "T_CrimsonDetonator",
              "T_CrimsonStorm",
              "T_CrimsonVineGun",
              "T_CrushDestroyer",
              "T_VeskBeam",
              "T_VeskmanaStorm",
              "T_CrystalCannon",
              "T_CyberShepherd",
              "T_EarthseedCannon",
              "T_ElderwoodAegis",
              "T_EternalFrostfire",
              "T_ExplosiveRocket",
              "T_ExplosiveShotgun",
              "T_FateJudger",
              "T_FortressArrayCannon",
              "T_FrostAegis",
              "T_FrostAssaultCannon",
              "T_FrostCrystalGun",
              "T_FrostEffigy",
              "T_FrostLauncher",
              "T_FrostbiteRifle",
              "T_FrozenForcewave",
              "T_GaiaCannon",
              "T_GeocoreFissionCannon",
              "T_GlassBloodSaw",
              "T_GoldConeGun",
              "T_GoldenWall_Extend",
              "T_GoldlineBeam",
              "T_GoreContagion",
              "T_GroveWarden",
              "T_HandOfDeath",
              "T_HeavyAegisGun",
              "T_HeavyBloodWheel",
              "T_HeavyManaGun",
              "T_HeavyShotgun",
              "T_HydroCannon",
              "T_IceAge",
              "T_IceCarver",
              "T_IceColumnGun",
              "T_Icebreaker",
              "T_ImmortalFurnace",
              "T_LavaFalls",
              "T_LavaLauncher",
              "T_LavaWall_Extend",
              "T_MagVortexCannon",
              "T_ManaBloodSaw",
              "T_MartyrSpikes",
              "T_MetalTorrent",
              "T_MutationBlaster",
              "T_MyriadMirrors",
              "T_Obliterator",
              "T_PoisonSpike",
              "T_PolarVortex",
              "T_PrismAegis",
              "T_PrismMarshal",
              "T_PulseCluster",
              "T_ReaperOfDeath",
              "T_RefractLaser",
              "T_RevivingGale",
              "T_ShadowHunter",
              "T_ShepherdsWhisper",
              "T_SniperRifle",
              "T_SolarFlare",
              "T_SoulHarvester",
              "T_SpikeNeedleRain",
              "T_ThornSiphoner",
              "T_ThornsWall_Extend",
              "T_ToxicAcidGun",
              "T_ToxicPiercer",
              "T_VenomGun",
              "T_VenomSprayer",
              "T_VerdantArray",
              "T_VerdantRay"},
             Exactly(1),
             {primary}},
            {{"T_ArcPrism", "T_BlastRefractor", "T_CrimsonBarrier", "T_ElysianMirage", "T_FrostVenomInjector",
              "T_GoldenBarrier", "T_IceWall_Extend", "T_PoisonWall_Extend", "T_ThornHavoc",
              "T_VenomsteelWall"},
             Exactly(2),
             {primary, secondary}},
        });
    return table;
}

bool TowerTagConfiguration::TryParse(std::string_view contentId, std::string_view tagText,
                                     TowerTagConfiguration& configuration) {
    const auto snapshot = CombatConfigurationSnapshot::Parse(std::string(contentId), tagText);
    return TryParse(contentId, snapshot.Values(), configuration);
}

bool TowerTagConfiguration::TryParse(std::string_view contentId, MechanismValues values,
                                     TowerTagConfiguration& configuration) {
    const auto read = Table().TryRead(contentId, values);
    configuration = read.value_or(TowerTagConfiguration{});
    return read.has_value();
}

std::optional<std::int32_t> TowerTagConfiguration::RequiredValueCount(std::string_view contentId) {
    const MechanismRow* row = Table().TryFindRow(contentId, 0);
    return row ? std::optional(row->count.most) : std::nullopt;
}

}  // namespace game

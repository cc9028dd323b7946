/*
 * Holds the table that ties each laser tower's id to its configuration. A row lists readers, which
 * say which value goes to which field, and a starting configuration made by Beam with what no
 * value supplies: kind, colors and flags. The table's limits give ranges that hold across rows,
 * such as 0 to 100 for the chance of lava.
 */
#include "combat/content/towers/laser_tower_configuration.h"

#include "combat/content/towers/laser_tower_theme.h"

namespace game {
namespace {

using namespace reads;
using C = LaserTowerConfiguration;
using K = LaserTowerKind;

// Takes the configuration by value, so a row can pass in its few extra settings and get them back
// with the common ones filled in. Kind, screen edge length, boundary bounce and both colors are
// overwritten here, so setting them in the argument has no effect.
C Beam(K kind, const LaserColors& colors, C rest = {}) {
    rest.kind = kind;
    // T_LaserGun is the one tower whose beam doesn't take its length from the screen edge.
    rest.useScreenEdgeLength = kind != K::LaserGun;
    rest.boundaryBounceEnabled = true;
    // The colors come from the row, but the trail's prefab is chosen by kind in
    // ResolveBulletPrefabPath. A tower that changes color may need a change in both places.
    rest.beamStartColor = colors.start;
    rest.beamEndColor = colors.end;
    return rest;
}

}  // namespace

const MechanismTable<C>& C::Table() {
    // The number in a reader is the value's position, whatever the order in the list: for
    // T_BlastRefractor, values 120, 50 and 3 mean radius 120, 50 percent damage and 3 bounces.
    // T_GoldlineBeam has its laser bonus cap of 5 written in the row, as none of its values gives
    // it.
    static const MechanismTable<C> table(
        {.title = "laser",
         .least = 0,
         .limits = {Limit<&C::lavaSpawnChancePercent>(0, 100), Limit<&C::baseParallelLaserCount>(1),
                    Limit<&C::poisonBounceMultiplier>(1)}},
        {
            {"T_LaserGun", 0, {}, Beam(K::LaserGun, LaserTowerVisualTheme::PureBlue)},
            {"T_PhotonRifle", 0, {}, Beam(K::PhotonRifle, LaserTowerVisualTheme::PureBlue)},
            {"T_RefractLaser",
             1,
             {Count<&C::baseBounceCount>(0)},
             Beam(K::RefractLaser, LaserTowerVisualTheme::PureBlue)},
            {"T_SolarFlare",
             5,
             {Number<&C::lavaSpawnChancePercent>(0), Number<&C::lavaScale>(1),
              Number<&C::lavaTickInterval>(2), Count<&C::lavaDamage>(3), Number<&C::lavaDuration>(4)},
             Beam(K::SolarFlare, LaserTowerVisualTheme::Orange)},
            {"T_VeskBeam",
             2,
             {Number<&C::freezeDuration>(0), Number<&C::frozenPierceDamagePercent>(1)},
             Beam(K::VeskBeam, LaserTowerVisualTheme::PureBlue)},
            {"T_DiscoBall",
             0,
             {},
             Beam(K::DiscoBall, LaserTowerVisualTheme::PureBlue, {.useRandomDirection = true})},
            {"T_DazzleSphere",
             2,
             {Count<&C::baseBounceCount>(0), Number<&C::bounceDamageBonusPercent>(1)},
             Beam(K::DazzleSphere, LaserTowerVisualTheme::Orange, {.useRandomDirection = true})},
            {"T_ElysianMirage",
             2,
             {Count<&C::baseBounceCount>(0), Number<&C::bounceDamageBonusPercent>(1)},
             Beam(K::ElysianMirage, LaserTowerVisualTheme::BluePink, {.useRandomDirection = true})},
            {"T_VerdantRay",
             1,
             {Count<&C::maximumSeedCount>(0)},
             Beam(K::VerdantRay, LaserTowerVisualTheme::PureBlue)},
            {"T_BlastRefractor",
             3,
             {Count<&C::baseBounceCount>(2), Number<&C::bounceExplosionRadius>(0),
              Count<&C::bounceExplosionDamagePercent>(1)},
             Beam(K::BlastRefractor, LaserTowerVisualTheme::Orange)},
            {"T_ArcPrism",
             5,
             {Count<&C::killManaGain>(0), Count<&C::baseParallelLaserCount>(1), Count<&C::manaThreshold>(2),
              Count<&C::laserPerManaStep>(3), Count<&C::maximumManaLaserBonus>(4)},
             Beam(K::ArcPrism, LaserTowerVisualTheme::BluePink)},
            {"T_GoldlineBeam",
             4,
             {Count<&C::coinUnitForAttack>(0), Number<&C::attackPercentPerCoinUnit>(1),
              Count<&C::coinUnitForLaser>(2), Count<&C::laserPerCoinStep>(3)},
             Beam(K::GoldlineBeam, LaserTowerVisualTheme::Yellow, {.maximumCoinLaserBonus = 5})},
            {"T_PrismAegis",
             4,
             {Count<&C::armorOnKill>(0), Count<&C::armorThreshold>(1), Count<&C::bouncePerArmorStep>(2),
              Count<&C::maximumArmorBounceBonus>(3)},
             Beam(K::PrismAegis, LaserTowerVisualTheme::PureBlue)},
            {"T_ToxicPiercer",
             3,
             {Count<&C::baseBounceCount>(0), Count<&C::basePoisonStack>(1),
              Number<&C::poisonBounceMultiplier>(2)},
             Beam(K::ToxicPiercer, LaserTowerVisualTheme::Green)},
        });
    return table;
}

}  // namespace game

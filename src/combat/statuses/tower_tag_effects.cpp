/*
 * Turns a tower's tag effect into live bonuses. A table keyed by content id gives the kind of
 * effect, the tags it names and its strength; TryResolveTowerTagEffectConfig copies the matching
 * row and fills in numbers from the tower's record. ApplyTowerTagEffectValues then hands finished
 * magnitudes to the service that looks after that kind of bonus, and ResetTowerTagEffectValues
 * takes the same road with zeros. The code keeps no bonus itself: the values go to the attribute,
 * mana, sheep, projectile, linked projectile and tower mechanic services of the session.
 */
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "engine/base/numbers.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/links/linked_projectile_binding_service.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/towers/tower_tag_runtime_service.h"

namespace game {
namespace {

using enum TowerTagEffectKind;
using enum EItemTag;
using EPropertyBonusType::AddValue, EPropertyBonusType::Percent;
using EUnitProperty::Atk, EUnitProperty::AttackRange, EUnitProperty::AttackSpeed, EUnitProperty::BulletNum,
    EUnitProperty::BulletPenetrationNum;

// In the table these stand for the two numbers of the tower's record.
constexpr float kPrimary = -1;
// Both markers are negative because the resolver treats a magnitude below zero as a marker. A row
// therefore can't state a real negative magnitude: -3, for instance, would be replaced by the
// secondary number.
constexpr float kSecondary = -2;

// The id is a view of a string literal, which lives as long as the program, so rows need no
// storage of their own and the table can be constexpr.
struct TowerTagRow {
    std::string_view contentId;
    TowerTagEffectConfig effect;
};

// The kind; tag, required stacks and magnitude of the first part; the same of the second; then the rest.
constexpr TowerTagRow kTowerTagEffects[] = {
    {"T_EternalFrostfire", {AttributeModifier, Explosive, 0, kPrimary, Freeze, 0, 0, BulletNum, AddValue}},
    {"T_ExplosiveRocket",
     {AttributeModifier, Explosive, 0, kPrimary, EItemTag::None, 0, 0, BulletNum, AddValue}},
    {"T_ExplosiveShotgun",
     {AttributeModifier, Bullet, 0, kPrimary, EItemTag::None, 0, 0, BulletNum, AddValue}},
    {"T_FrostAegis", {AttributeModifier, Defend, 3, kPrimary, Freeze, 0, 0, BulletNum, AddValue}},
    {"T_FrostVenomInjector",
     {AttributeModifier, Poison, 0, kPrimary, Freeze, 0, kSecondary, BulletPenetrationNum, AddValue, true,
      AttributeModifier, BulletNum, AddValue, true}},
    {"T_HeavyShotgun", {AttributeModifier, Bullet, 0, kPrimary, Heavy, 0, 0, BulletNum, AddValue}},
    {"T_HydroCannon", {AttributeModifier, Explosive, 0, kPrimary, Freeze, 0, 0, BulletNum, AddValue}},
    {"T_IceColumnGun",
     {AttributeModifier, Freeze, 0, kPrimary, EItemTag::None, 0, 0, BulletPenetrationNum, AddValue}},
    {"T_MetalTorrent", {AttributeModifier, Energy, 0, kPrimary, EItemTag::None, 0, 0, BulletNum, AddValue}},
    {"T_PoisonSpike", {AttributeModifier, Poison, 0, kPrimary, EItemTag::None, 0, 0, BulletNum, AddValue}},
    {"T_ReaperOfDeath", {AttributeModifier, Bullet, 0, kPrimary, EItemTag::None, 0, 0, AttackRange, Percent}},
    {"T_RevivingGale", {AttributeModifier, Nature, 0, kPrimary, Heavy, 0, 0, AttackRange, AddValue}},
    {"T_VenomGun", {AttributeModifier, Poison, 0, kPrimary, EItemTag::None, 0, 0, AttackSpeed, Percent}},
    {"T_VerdantRay", {AttributeModifier, Nature, 0, kPrimary, Laser, 0, 0, Atk, AddValue}},
    {"T_ToxicAcidGun", {AcidPoolDuration, Poison, 0, kPrimary}},
    {"T_LavaLauncher", {LavaPoolDuration, Explosive, 0, kPrimary}},
    {"T_ShepherdsWhisper", {SheepKillAttackGrowth, Mana, 3, kPrimary}},
    {"T_MutationBlaster", {BombSheepInfectionChance, Mana, 3, kPrimary}},
    {"T_ArcaneFissionBlaster", {ManaThresholdMaximumBonus, Mana, 0, kPrimary}},
    {"T_AstralAegis", {ManaOrbitTrackBonus, Mana, 3, kPrimary, Defend}},
    {"T_MagVortexCannon", {ManaOrbitTrackBonus, Mana, 3, kPrimary}},
    {"T_VeskmanaStorm", {VeskmanaFreezeMana, Freeze, 3, kPrimary, Mana}},
    {"T_ManaBloodSaw", {ManaBloodSawLifesteal, Blood, 0, kPrimary, Mana}},
    {"T_HeavyManaGun", {HeavyManaKillMana, Heavy, 3, kPrimary, Mana}},
    {"T_BalloonGun", {DirectProjectileMagnitude, Explosive, 0, kPrimary}},
    {"T_BlackHoleMaker",
     {DirectProjectileMagnitude,
      Explosive,
      0,
      kPrimary,
      Energy,
      0,
      kPrimary,
      {},
      {},
      true,
      DirectProjectileMagnitude}},
    {"T_BloodlettingHand", {DirectProjectileMagnitude, Bullet, 0, kPrimary, Blood}},
    {"T_BurstRedArrow", {DirectProjectileMagnitude, Blood, 4, kPrimary}},
    {"T_CoinRicochet", {DirectProjectileMagnitude, Wealth, 0, kPrimary, Laser}},
    {"T_CoinStrikeCannon", {DirectProjectileMagnitude, Wealth, 0, kPrimary, Explosive}},
    {"T_ConcussionGrenade", {DirectProjectileMagnitude, Explosive, 3, kPrimary}},
    {"T_ContagionLink", {DirectProjectileMagnitude, Poison, 0, kPrimary}},
    {"T_FateJudger", {DirectProjectileMagnitude, Bullet, 0, kPrimary}},
    {"T_FrostLauncher", {DirectProjectileMagnitude, Freeze, 0, kPrimary, Explosive}},
    {"T_FrostbiteRifle", {DirectProjectileMagnitude, Freeze, 0, kPrimary, Blood}},
    {"T_GaiaCannon", {DirectProjectileMagnitude, Nature, 0, kPrimary}},
    {"T_GoreContagion", {DirectProjectileMagnitude, Poison, 0, kPrimary, Blood}},
    {"T_IceAge", {DirectProjectileMagnitude, Freeze, 0, kPrimary, Energy}},
    {"T_Icebreaker", {DirectProjectileMagnitude, Bullet, 0, kPrimary, Freeze}},
    {"T_ImmortalFurnace", {DirectProjectileMagnitude, Explosive, 0, kPrimary, Defend}},
    {"T_Obliterator", {DirectProjectileMagnitude, Explosive, 3, kPrimary}},
    {"T_PolarVortex", {DirectProjectileMagnitude, Freeze, 3, kPrimary, Explosive}},
    {"T_SpikeNeedleRain", {DirectProjectileMagnitude, Nature, 0, kPrimary}},
    {"T_VenomSprayer", {DirectProjectileMagnitude, Poison, 0, kPrimary, Energy}},
    {"T_VerdantArray", {DirectProjectileMagnitude, Nature, 0, kPrimary}},
    {"T_AegisBulwark", {TowerMechanicMagnitude, Defend, 0, kPrimary}},
    {"T_BastionGrove", {TowerMechanicMagnitude, Nature, 0, kPrimary, Defend}},
    {"T_BlastCrystal", {TowerMechanicMagnitude, Defend, 0, kPrimary, Explosive}},
    {"T_BlastPiercer", {TowerMechanicMagnitude, Bullet, 3, kPrimary, Explosive}},
    {"T_BloodLaserRifle", {TowerMechanicMagnitude, Blood, 0, kPrimary, Laser}},
    {"T_BloodyReaper", {TowerMechanicMagnitude, Blood, 3, 1}},
    {"T_CarapacePoisonGun", {TowerMechanicMagnitude, Defend, 3, kPrimary, Poison}},
    {"T_CoinRain", {TowerMechanicMagnitude, Bullet, 0, kPrimary, Wealth}},
    {"T_CrimsonDetonator", {TowerMechanicMagnitude, Blood, 3, 1, Explosive}},
    {"T_CrimsonStorm", {TowerMechanicMagnitude, Blood, 0, kPrimary}},
    {"T_CrimsonVineGun", {TowerMechanicMagnitude, Blood, 3, kPrimary, Nature}},
    {"T_CrushDestroyer", {TowerMechanicMagnitude, Heavy, 0, kPrimary}},
    {"T_CrystalCannon", {TowerMechanicMagnitude, Defend, 0, kPrimary}},
    {"T_EarthseedCannon", {TowerMechanicMagnitude, Heavy, 0, kPrimary, Nature}},
    {"T_ElderwoodAegis", {TowerMechanicMagnitude, Defend, 0, kPrimary, Nature}},
    {"T_FissionFort", {TowerMechanicMagnitude, Defend, 4, 1, Laser}},
    {"T_FissionWall", {TowerMechanicMagnitude, Defend, 4, 1, Laser}},
    {"T_FortressArrayCannon", {TowerMechanicMagnitude, Heavy, 3, kPrimary}},
    {"T_FrostCrystalGun", {TowerMechanicMagnitude, Freeze, 0, kPrimary, Defend}},
    {"T_FrozenForcewave", {TowerMechanicMagnitude, Heavy, 0, kPrimary, Freeze}},
    {"T_GeocoreFissionCannon", {TowerMechanicMagnitude, Heavy, 0, kPrimary}},
    {"T_GlassBloodSaw", {TowerMechanicMagnitude, Blood, 4, 1, Defend}},
    {"T_GoldConeGun", {TowerMechanicMagnitude, Nature, 4, kPrimary, Wealth}},
    {"T_GoldenWall_Extend", {TowerMechanicMagnitude, Defend, 0, kPrimary, Wealth}},
    {"T_HeavyAegisGun", {TowerMechanicMagnitude, Defend, 3, kPrimary, Heavy}},
    {"T_HeavyBloodWheel", {TowerMechanicMagnitude, Blood, 3, kPrimary, Heavy}},
    {"T_PulseCluster", {TowerMechanicMagnitude, Energy, 0, kPrimary}},
    {"T_SoulHarvester", {TowerMechanicMagnitude, Defend, 0, kPrimary}},
    {"T_ThornSiphoner", {TowerMechanicMagnitude, Defend, 0, kPrimary}},
    {"T_ThornsWall_Extend", {TowerMechanicMagnitude, Defend, 0, kPrimary}},
    {"T_BloodWall_Extend", {TowerMechanicDualMagnitude, Defend, 0, kPrimary, Blood}},
    {"T_CrimsonBarrier", {TowerMechanicDualMagnitude, Defend, 0, kPrimary, Blood, 0, kSecondary}},
    {"T_GoldenBarrier", {TowerMechanicDualMagnitude, Defend, 0, kPrimary, Wealth, 3, kSecondary}},
    {"T_IceCarver", {TowerMechanicDualMagnitude, Defend, 0, kPrimary, Freeze, 3, 1}},
    {"T_IceWall_Extend", {TowerMechanicDualMagnitude, Freeze, 0, kPrimary, Defend, 4, kSecondary}},
    {"T_LavaFalls", {TowerMechanicDualMagnitude, Defend, 0, kPrimary, Explosive, 3, 0.5f}},
    {"T_LavaWall_Extend", {TowerMechanicDualMagnitude, Defend, 0, kPrimary, Explosive, 4, 0.5f}},
    {"T_MyriadMirrors", {TowerMechanicDualMagnitude, Defend, 3, 1, Laser, 0, kPrimary}},
    {"T_PoisonWall_Extend", {TowerMechanicDualMagnitude, Poison, 0, kPrimary, Defend, 4, kSecondary}},
    {"T_ThornHavoc", {TowerMechanicDualMagnitude, Defend, 0, kPrimary, Defend, 0, kSecondary}},
    {"T_VenomsteelWall", {TowerMechanicDualMagnitude, Poison, 0, kPrimary, Defend, 3, kSecondary}},
    {"T_GoldlineBeam", {LaserTowerMagnitude, Wealth, 3, kPrimary, Laser}},
    {"T_PrismAegis", {LaserTowerMagnitude, Laser, 0, kPrimary, Defend}},
    {"T_RefractLaser", {LaserTowerMagnitude, Laser, 0, kPrimary}},
    {"T_SolarFlare", {LaserTowerMagnitude, Laser, 0, kPrimary, Explosive}},
    {"T_ToxicPiercer", {LaserTowerMagnitude, Laser, 0, kPrimary, Poison}},
    {"T_VeskBeam", {LaserTowerMagnitude, Laser, 0, kPrimary, Freeze}},
    {"T_ArcPrism", {LaserTowerDualMagnitude, Mana, 3, kPrimary, Laser, 0, kSecondary}},
    {"T_BlastRefractor", {LaserTowerDualMagnitude, Laser, 0, kPrimary, Explosive, 0, kSecondary}},
    {"T_ElysianMirage", {LaserTowerDualMagnitude, Laser, 3, kPrimary, EItemTag::None, 0, kSecondary}},
    {"T_FrostAssaultCannon", {ProjectileFrozenDuration, Freeze, 0, kPrimary}},
    {"T_SniperRifle", {ProjectileExecuteChance, Bullet, 0, kPrimary}},
    {"T_HandOfDeath", {ProjectilePoisonDamagePercent, Poison, 3, kPrimary}},
};

}  // namespace

// Walks the table from the top and takes the first row with the same id, so a second row for one
// id would have no effect. The row is copied before its numbers are filled in, which keeps the
// shared table constant. An id without a row gives nullopt, which tells the caller that the tower
// has no tag effect of this sort.
std::optional<TowerTagEffectConfig> StatusRuntimeService::TryResolveTowerTagEffectConfig(
    const TowerTagConfiguration& configuration) {
    for (const TowerTagRow& row : kTowerTagEffects) {
        if (row.contentId != configuration.contentId) continue;
        TowerTagEffectConfig effect = row.effect;
        // Swaps the markers for the record's numbers and leaves zero and positive magnitudes as
        // the table has them. With a record of 2 and 5, T_FrostVenomInjector gets 2 and 5,
        // T_IceCarver gets 2 and its fixed 1, and T_MyriadMirrors keeps its fixed 1 first and
        // takes the record's primary 2 as its second magnitude. The exact comparison with kPrimary
        // holds because -1 has an exact float value and is copied, not calculated.
        for (float* magnitude : {&effect.MagnitudePerStack, &effect.SecondaryMagnitudePerStack})
            if (*magnitude < 0)
                *magnitude = *magnitude == kPrimary ? configuration.primaryMagnitude
                                                    : configuration.secondaryMagnitude;
        return effect;
    }
    return std::nullopt;
}

// Passes the question on unchanged: the answer and the content of affectedTags both come from the
// tag service, and the table above isn't consulted here.
bool StatusRuntimeService::TryGetTowerTagEffectRequirements(const TowerTagConfiguration& configuration,
                                                            std::vector<EItemTag>& affectedTags) {
    return TowerTagRuntimeService::TryGetPreviewRequirements(configuration, affectedTags);
}

// Expects magnitudes that the caller has already worked out. The magnitudes and required stacks
// inside `config` aren't read here, so passing a config whose stacks aren't reached still applies
// whatever numbers come with it. From `config` come the kind, which picks the receiving service,
// and the properties and bonus types for stat changes.
void StatusRuntimeService::ApplyTowerTagEffectValues(TowerBase& tower, const TowerTagEffectConfig& config,
                                                     float magnitude, float secondaryMagnitude) {
    const CombatHostServices& services = session_.services;
    // The projectile status service knows towers by entity handle, while the other services below
    // take the tower or its object.
    const EntityHandle entity = session_.entityMap.GetEntity(&tower.Object());
    // Fetched before the switch, so the mana runtime has to exist whatever the kind is, even for a
    // plain attribute bonus.
    ManaRuntimeService& mana = *services.ManaRuntime();
    switch (config.Kind) {
        case AttributeModifier:
            // The label keeps this modifier apart from the one that the end of the method may add
            // to the same tower. T_FrostVenomInjector uses both: BulletPenetrationNum under
            // "Primary" and BulletNum under "Secondary".
            services.AttributeRuntime()->ApplyTowerTagAttributeModifier(
                &tower, config.Property, config.BonusType, magnitude, "Primary");
            break;
        case AcidPoolDuration: projectileStatuses_.SetAcidPoolDurationBonus(entity, magnitude); break;
        case LavaPoolDuration: projectileStatuses_.SetLavaPoolDurationBonus(entity, magnitude); break;
        case SheepKillAttackGrowth:
            services.SheepRuntime()->SheepKillGrowth()->Set(&tower, magnitude, true);
            break;
        case BombSheepInfectionChance:
            services.SheepRuntime()->BombSheepInfection()->Set(&tower, magnitude);
            break;
        case ManaThresholdMaximumBonus:
            mana.ManaWeapons()->SetManaThresholdMaximumBonus(&tower, magnitude);
            break;
        // These four kinds share one whole-number bonus per call, and the kind itself isn't passed
        // on. The magnitude is rounded, not cut off: 2.8 becomes 3 and 2.2 becomes 2.
        case ManaOrbitTrackBonus:
        case VeskmanaFreezeMana:
        case ManaBloodSawLifesteal:
        case HeavyManaKillMana:
            mana.ManaMechanics()->SetManaMechanicTagIntegerBonus(&tower, RoundToInt(magnitude));
            break;
        case HeavyManaDamageFactor:
            mana.ManaMechanics()->SetHeavyManaTagDamageFactor(&tower, magnitude);
            break;
        case DirectProjectileMagnitude: {
            // A direct projectile has a single tag magnitude, so two parts of this kind have to be
            // summed before the call; two calls in a row would each pass only their own part.
            // T_BlackHoleMaker is such a row: parts of 3 and 4 arrive as 7. Without a second part
            // of the same kind, the secondary magnitude is left out.
            const bool addsBoth =
                config.HasSecondaryAction && config.SecondaryKind == DirectProjectileMagnitude;
            services.LinkedProjectileBindings()->SetDirectTagMagnitude(
                &tower.Object(), magnitude + (addsBoth ? secondaryMagnitude : 0));
            break;
        }
        // The single and the dual kind share this call, and both magnitudes go along in either
        // case. For a single kind the caller's secondary magnitude should be zero, since nothing
        // here filters it.
        case TowerMechanicMagnitude:
        case TowerMechanicDualMagnitude:
            services.TowerMechanics()->SetTowerMechanicTagMagnitudes(&tower, magnitude, secondaryMagnitude);
            break;
        // Works like the tower mechanics above, but laser towers have their own receiver. Both
        // numbers are passed even for the single kind.
        case LaserTowerMagnitude:
        case LaserTowerDualMagnitude:
            services.TowerMechanics()->LaserTowers()->SetLaserTowerTagMagnitudes(&tower, magnitude,
                                                                                 secondaryMagnitude);
            break;
        // The second number is used as a whole number that can't go below zero: 1.6 is passed as
        // 2, and -1 as 0. The first stays a fraction.
        case IceLavaAreaDualMagnitude:
            projectileStatuses_.SetAreaBonuses(entity, magnitude,
                                               std::max(0, RoundToInt(secondaryMagnitude)));
            break;
        // These three bonuses sit side by side in one projectile config, so they go through a
        // helper that changes one of them and keeps the other two.
        case ProjectileFrozenDuration:
        case ProjectileExecuteChance:
        case ProjectilePoisonDamagePercent:
            SetProjectileStatusTagBonus(entity, config.Kind, magnitude);
            break;
    }
    // Runs after the switch and doesn't depend on the first kind. Only a second part that changes
    // a stat is handled here; a second direct projectile part has already been added into the sum
    // above, and applying it again would count it twice.
    if (config.HasSecondaryAction && config.SecondaryKind == AttributeModifier)
        services.AttributeRuntime()->ApplyTowerTagAttributeModifier(
            &tower, config.SecondaryProperty, config.SecondaryBonusType, secondaryMagnitude, "Secondary");
}

// Takes an effect back by applying it with zeros, which relies on each receiving service reading
// zero as no bonus. A new kind added to the switch must keep to that or be treated separately
// here. An object without a TowerBase is passed over.
void StatusRuntimeService::ResetTowerTagEffectValues(SceneObject& towerObject,
                                                     const TowerTagEffectConfig& config) {
    // Stat bonuses go with the tower's other link effects.
    auto* tower = towerObject.TryGet<TowerBase>();
    if (tower && config.Kind != AttributeModifier) ApplyTowerTagEffectValues(*tower, config, 0, 0);
}

// Replaces one bonus in the tower's registered config and copies the other two from it. With a
// frozen bonus of 0.5, an execute chance of 0.1 and a poison bonus of 0.2, setting
// ProjectileExecuteChance to 0.3 writes back 0.5, 0.3 and 0.2. The new number takes the place of
// the old one instead of adding to it, so repeating a call doesn't pile bonuses up.
void StatusRuntimeService::SetProjectileStatusTagBonus(EntityHandle tower, TowerTagEffectKind kind,
                                                       float magnitude) {
    const auto config = projectileStatuses_.TryGetRegisteredConfig(tower);
    // Without a registered config there is nothing to carry the bonus, and it isn't kept for
    // later. The config has to be registered before the tag effect is applied.
    if (!config) return;
    projectileStatuses_.SetConfig(
        tower, config->WithTagBonuses(
                   kind == ProjectileFrozenDuration ? magnitude : config->frozenDurationBonus,
                   kind == ProjectileExecuteChance ? magnitude : config->executeChance,
                   kind == ProjectilePoisonDamagePercent ? magnitude : config->poisonDamagePercentBonus));
}

}  // namespace game

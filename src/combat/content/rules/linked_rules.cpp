#include "combat/content/rules/linked_rules.h"

#include "engine/base/error.h"
#include "engine/registry/register.h"

namespace game {
namespace {

template <class Set>
const auto& RuleAt(const Set& set, std::int32_t index) {
    if (index != 0 && index != 1) ThrowOutOfRange("index");
    return index == 0 ? set.first : set.second;
}

}  // namespace

REGISTER_ENUM(LinkedProjectileRuleKind)
    .Value("Poison", LinkedProjectileRuleKind::Poison)
    .Value("SlowDown", LinkedProjectileRuleKind::SlowDown)
    .Value("FrozenByProjectileChance", LinkedProjectileRuleKind::FrozenByProjectileChance)
    .Value("FrozenOnSlowDown", LinkedProjectileRuleKind::FrozenOnSlowDown)
    .Value("Wound", LinkedProjectileRuleKind::Wound)
    .Value("ConditionalPoisonAfterWound", LinkedProjectileRuleKind::ConditionalPoisonAfterWound)
    .Value("PercentDamageOnPoison", LinkedProjectileRuleKind::PercentDamageOnPoison)
    .Value("PercentDamageOnFrozen", LinkedProjectileRuleKind::PercentDamageOnFrozen)
    .Value("ExecuteOnCriticalByChance", LinkedProjectileRuleKind::ExecuteOnCriticalByChance)
    .Value("PersistentCriticalDamageGrowth", LinkedProjectileRuleKind::PersistentCriticalDamageGrowth)
    .Value("ArmorSourceOnCritical", LinkedProjectileRuleKind::ArmorSourceOnCritical)
    .Value("HealSourceOnCritical", LinkedProjectileRuleKind::HealSourceOnCritical)
    .Value("RoundCriticalDamageGrowth", LinkedProjectileRuleKind::RoundCriticalDamageGrowth)
    .Value("LifeSteal", LinkedProjectileRuleKind::LifeSteal)
    .Value("ColdVenom", LinkedProjectileRuleKind::ColdVenom)
    .Value("CriticalOnFrozen", LinkedProjectileRuleKind::CriticalOnFrozen)
    .Value("FrozenOnCritical", LinkedProjectileRuleKind::FrozenOnCritical)
    .Value("PoisonFogOnFirstHit", LinkedProjectileRuleKind::PoisonFogOnFirstHit)
    .Value("UniformScalePercent", LinkedProjectileRuleKind::UniformScalePercent)
    .Value("ImpulseStrength", LinkedProjectileRuleKind::ImpulseStrength)
    .Value("ExplosiveGunpowderExplosion", LinkedProjectileRuleKind::ExplosiveGunpowderExplosion)
    .Value("BalloonSizeExplosion", LinkedProjectileRuleKind::BalloonSizeExplosion)
    .Value("ExplosionWithTagDamageBonus", LinkedProjectileRuleKind::ExplosionWithTagDamageBonus)
    .Value("BurstfrostExplosion", LinkedProjectileRuleKind::BurstfrostExplosion)
    .Value("SlowDownFog", LinkedProjectileRuleKind::SlowDownFog)
    .Value("ToxicAcidPool", LinkedProjectileRuleKind::ToxicAcidPool)
    .Value("LavaPool", LinkedProjectileRuleKind::LavaPool)
    .Value("ExplosionAndWound", LinkedProjectileRuleKind::ExplosionAndWound)
    .Value("TargetChasing", LinkedProjectileRuleKind::TargetChasing)
    .Value("ExplosionRadiusPerSpeed", LinkedProjectileRuleKind::ExplosionRadiusPerSpeed)
    .Value("AttractImpulseOnFirstHit", LinkedProjectileRuleKind::AttractImpulseOnFirstHit)
    .Value("VoidMatterExplosionOnFirstHit", LinkedProjectileRuleKind::VoidMatterExplosionOnFirstHit)
    .Value("PyroExplosionOnFirstHit", LinkedProjectileRuleKind::PyroExplosionOnFirstHit)
    .Value("PlaceSeedOnFirstHit", LinkedProjectileRuleKind::PlaceSeedOnFirstHit)
    .Value("ExplosionPercentModifiers", LinkedProjectileRuleKind::ExplosionPercentModifiers)
    .Value("ExplosionCritical", LinkedProjectileRuleKind::ExplosionCritical)
    .Value("PoisonBySourceArmor", LinkedProjectileRuleKind::PoisonBySourceArmor)
    .Value("FrozenBySourceArmor", LinkedProjectileRuleKind::FrozenBySourceArmor)
    .Value("FissionSplitOnFirstHit", LinkedProjectileRuleKind::FissionSplitOnFirstHit)
    .Value("SheepTransform", LinkedProjectileRuleKind::SheepTransform)
    .Value("DamageOnSheep", LinkedProjectileRuleKind::DamageOnSheep)
    .Value("ManablightPoison", LinkedProjectileRuleKind::ManablightPoison)
    .Value("ManafireExplosion", LinkedProjectileRuleKind::ManafireExplosion)
    .Value("LavaPoolBySourceArmor", LinkedProjectileRuleKind::LavaPoolBySourceArmor)
    .Value("ExplosionKnockbackOnFirstHit", LinkedProjectileRuleKind::ExplosionKnockbackOnFirstHit)
    .Value("ContagionOnFirstHit", LinkedProjectileRuleKind::ContagionOnFirstHit)
    .Value("Frozen", LinkedProjectileRuleKind::Frozen)
    .Value("FrozenFogOnFirstHit", LinkedProjectileRuleKind::FrozenFogOnFirstHit)
    .Value("FrozenFogOnFinalHit", LinkedProjectileRuleKind::FrozenFogOnFinalHit)
    .Value("ExplosiveRocketSplitOnFirstHit", LinkedProjectileRuleKind::ExplosiveRocketSplitOnFirstHit)
    .Value("PoisonRemainingDamageOnHit", LinkedProjectileRuleKind::PoisonRemainingDamageOnHit)
    .Value("BurstRedArrowExplosionOnHit", LinkedProjectileRuleKind::BurstRedArrowExplosionOnHit)
    .Value("ActivateSeedsOnFirstHit", LinkedProjectileRuleKind::ActivateSeedsOnFirstHit)
    .Value("PlaceSeedsByTravelDistance", LinkedProjectileRuleKind::PlaceSeedsByTravelDistance)
    .Value("FieldSeedFruitDamageOnHit", LinkedProjectileRuleKind::FieldSeedFruitDamageOnHit)
    .Value("CoinExplosionOnFirstHit", LinkedProjectileRuleKind::CoinExplosionOnFirstHit)
    .Value("FrozenWoundBonusDamage", LinkedProjectileRuleKind::FrozenWoundBonusDamage)
    .Value("WeightBonusDamage", LinkedProjectileRuleKind::WeightBonusDamage)
    .Value("SpikeSnapshotDamage", LinkedProjectileRuleKind::SpikeSnapshotDamage)
    .Value("PercentDamageOnFrozenBySourceArmor", LinkedProjectileRuleKind::PercentDamageOnFrozenBySourceArmor)
    .Value("BlastCrystalExplosionOnFirstHit", LinkedProjectileRuleKind::BlastCrystalExplosionOnFirstHit)
    .Value("PlaceSeedOnFinalHit", LinkedProjectileRuleKind::PlaceSeedOnFinalHit)
    .Value("BlastPiercerExplosionOnHit", LinkedProjectileRuleKind::BlastPiercerExplosionOnHit)
    .Value("CoinRicochetBounce", LinkedProjectileRuleKind::CoinRicochetBounce)
    .Value("WoundWithTagBonus", LinkedProjectileRuleKind::WoundWithTagBonus)
    .Value("CrimsonDetonatorExplosionOnFirstHit",
           LinkedProjectileRuleKind::CrimsonDetonatorExplosionOnFirstHit)
    .Value("ObliteratorBlackHoleOnFirstHit", LinkedProjectileRuleKind::ObliteratorBlackHoleOnFirstHit)
    .Value("BlackHoleMakerOnFinalHit", LinkedProjectileRuleKind::BlackHoleMakerOnFinalHit)
    .Value("FrozenDamageByWeight", LinkedProjectileRuleKind::FrozenDamageByWeight)
    .Value("PoisonDamageByWeight", LinkedProjectileRuleKind::PoisonDamageByWeight)
    .Value("PoisonStacksByWeight", LinkedProjectileRuleKind::PoisonStacksByWeight)
    .Value("ExplosionDamageByFruitCount", LinkedProjectileRuleKind::ExplosionDamageByFruitCount)
    .Value("ExplosionFlatDamageByWeight", LinkedProjectileRuleKind::ExplosionFlatDamageByWeight)
    .Value("ImpulseByProviderWeight", LinkedProjectileRuleKind::ImpulseByProviderWeight)
    .Value("AttractRadiusByWeight", LinkedProjectileRuleKind::AttractRadiusByWeight)
    .Value("BoundaryBounce", LinkedProjectileRuleKind::BoundaryBounce)
    .Value("BounceDamage", LinkedProjectileRuleKind::BounceDamage)
    .Value("BounceDamageByWeight", LinkedProjectileRuleKind::BounceDamageByWeight)
    .Value("BouncePoison", LinkedProjectileRuleKind::BouncePoison)
    .Value("BounceOnFrozenHit", LinkedProjectileRuleKind::BounceOnFrozenHit)
    .Value("GlacialStationaryFreeze", LinkedProjectileRuleKind::GlacialStationaryFreeze)
    .Value("ManaGeneLifeSteal", LinkedProjectileRuleKind::ManaGeneLifeSteal)
    .Value("ManaGeneBounce", LinkedProjectileRuleKind::ManaGeneBounce)
    .Value("BloodIcePillar", LinkedProjectileRuleKind::BloodIcePillar)
    .Value("SanguineMistExplosion", LinkedProjectileRuleKind::SanguineMistExplosion)
    .Value("IcePiercerGrowth", LinkedProjectileRuleKind::IcePiercerGrowth)
    .Value("GildedEmber", LinkedProjectileRuleKind::GildedEmber)
    .Value("AuricToxicFluid", LinkedProjectileRuleKind::AuricToxicFluid)
    .Value("PercentDamageOnFrozenByPenetration",
           LinkedProjectileRuleKind::PercentDamageOnFrozenByPenetration);

const LinkedProjectileRule& LinkedProjectileRuleSet::Get(std::int32_t index) const {
    return RuleAt(*this, index);
}

const LinkedCombatRule& LinkedCombatRuleSet::Get(std::int32_t index) const {
    return RuleAt(*this, index);
}

}  // namespace game

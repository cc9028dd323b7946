#pragma once

#include "core/prelude.h"
#include "engine/scene/object.h"

#include <cstdint>

namespace game {

// What a gene adds to the shots of the towers that it is linked to, and a tower to its own. The numbers are
// those of no other enumeration: a bullet's hit rules have kinds of their own.
enum class LinkedProjectileRuleKind : std::uint8_t {
    Poison,
    SlowDown,
    FrozenByProjectileChance,
    FrozenOnSlowDown,
    Wound,
    ConditionalPoisonAfterWound,
    PercentDamageOnPoison,
    PercentDamageOnFrozen,
    ExecuteOnCriticalByChance,
    PersistentCriticalDamageGrowth,
    ArmorSourceOnCritical,
    HealSourceOnCritical,
    RoundCriticalDamageGrowth,
    LifeSteal,
    ColdVenom,
    CriticalOnFrozen,
    FrozenOnCritical,
    PoisonFogOnFirstHit,
    UniformScalePercent,
    ImpulseStrength,
    ExplosiveGunpowderExplosion,
    BalloonSizeExplosion,
    ExplosionWithTagDamageBonus,
    BurstfrostExplosion,
    SlowDownFog,
    ToxicAcidPool,
    LavaPool,
    ExplosionAndWound,
    TargetChasing,
    ExplosionRadiusPerSpeed,
    AttractImpulseOnFirstHit,
    VoidMatterExplosionOnFirstHit,
    PyroExplosionOnFirstHit,
    PlaceSeedOnFirstHit,
    ExplosionPercentModifiers,
    ExplosionCritical,
    PoisonBySourceArmor,
    FrozenBySourceArmor,
    FissionSplitOnFirstHit,
    SheepTransform,
    DamageOnSheep,
    ManablightPoison,
    ManafireExplosion,
    LavaPoolBySourceArmor,
    ExplosionKnockbackOnFirstHit,
    ContagionOnFirstHit,
    Frozen,
    FrozenFogOnFirstHit,
    FrozenFogOnFinalHit,
    ExplosiveRocketSplitOnFirstHit,
    PoisonRemainingDamageOnHit,
    BurstRedArrowExplosionOnHit,
    ActivateSeedsOnFirstHit,
    PlaceSeedsByTravelDistance,
    FieldSeedFruitDamageOnHit,
    CoinExplosionOnFirstHit,
    FrozenWoundBonusDamage,
    WeightBonusDamage,
    SpikeSnapshotDamage,
    PercentDamageOnFrozenBySourceArmor,
    BlastCrystalExplosionOnFirstHit,
    PlaceSeedOnFinalHit,
    BlastPiercerExplosionOnHit,
    CoinRicochetBounce,
    WoundWithTagBonus,
    CrimsonDetonatorExplosionOnFirstHit,
    ObliteratorBlackHoleOnFirstHit,
    BlackHoleMakerOnFinalHit,
    FrozenDamageByWeight,
    PoisonDamageByWeight,
    PoisonStacksByWeight,
    ExplosionDamageByFruitCount,
    ExplosionFlatDamageByWeight,
    ImpulseByProviderWeight,
    AttractRadiusByWeight,
    BoundaryBounce,
    BounceDamage,
    BounceDamageByWeight,
    BouncePoison,
    BounceOnFrozenHit,
    GlacialStationaryFreeze,
    ManaGeneLifeSteal,
    ManaGeneBounce,
    BloodIcePillar,
    SanguineMistExplosion,
    IcePiercerGrowth,
    GildedEmber,
    AuricToxicFluid,
    PercentDamageOnFrozenByPenetration
};

// What the fields mean depends on the kind.
struct LinkedProjectileRule {
    LinkedProjectileRuleKind kind{};
    float magnitude = 0;
    float duration = 0;
    std::int32_t value = 0;
    std::int32_t auxiliaryValue = 0;
    std::int32_t requirement = 0;
    std::int32_t count = 0;
    float tickInterval = 0;
    float auxiliaryMagnitude = 0;
    float tertiaryMagnitude = 0;
    float areaBonusPercent = 0;
    bool applyOncePerSource = false;
};

// Up to two rules.
struct LinkedProjectileRuleSet {
    LinkedProjectileRule first;
    LinkedProjectileRule second;
    std::int32_t count = 0;

    // 0 or 1.
    const LinkedProjectileRule& Get(std::int32_t index) const;
};

enum class LinkedCombatTrigger : std::uint8_t {
    ArmorOnCombatStart,
    LanolinArmorOnCombatStart,
    ManaOnCombatInterval,
    ManaOnOwnerKill,
    ManaOnEnemyFrozen
};

// What a gene gives to linked towers when something happens in combat.
struct LinkedCombatRule {
    LinkedCombatTrigger kind{};
    std::int32_t value = 0;
    std::int32_t auxiliaryValue = 0;
    float interval = 0;  // seconds
    bool usesIceCreamMultiplier = false;
};

// Up to two rules.
struct LinkedCombatRuleSet {
    LinkedCombatRule first;
    LinkedCombatRule second;
    std::int32_t count = 0;

    // 0 or 1.
    const LinkedCombatRule& Get(std::int32_t index) const;
};

enum class LinkedSpikeProviderKind : std::uint8_t { FlatStack, DamageByArmor, StackByArmor };

// The spikes that a gene gives to linked towers.
struct LinkedSpikeProvider {
    LinkedSpikeProviderKind kind{};
    // The gene, once it stands on the field.
    Ref<SceneObject> sourceObject;
    std::int32_t baseStack = 0;
    std::int32_t baseDamage = 0;
    std::int32_t armorStep = 0;
    std::int32_t valuePerArmorStep = 0;
    std::int32_t maxArmorStack = 0;
};

// Asset ids of the passive abilities through which linked towers hear of their providers.
struct LinkedCombatContent {
    static constexpr const char* PassiveAbilityAssetId = "GameplayAbility.Passive.LinkedCombatProviders";
};
struct LinkedProjectileContent {
    static constexpr const char* PassiveAbilityAssetId = "GameplayAbility.Passive.LinkedProjectileProviders";
};

}  // namespace game

#pragma once

#include "combat/content/reader/mechanism_table.h"
#include "core/vocabulary/item_tag.h"

#include <span>

namespace game {

// What a tower does beside shooting; each kind uses a few fields of the configuration below.
enum class TowerMechanicKind : std::uint8_t {
    IceColumnGun,
    AegisGuard,
    AegisBulwark,
    FrostAegis,
    CarapacePoisonGun,
    BloodySaw,
    BloodyReaper,
    SelfArmorOnKill,
    AdjacentArmorOnKill,
    AttackByArmor,
    AttackByWeight,
    AttackByNeighborSellValue,
    AttackByCoin,
    AttackByCoinAndNeighborSellValue,
    ExtraBulletByCoin,
    TowerSpike,
    SpikeRangeAttack,
    SpikeSiphoner,
    ForceWaveAttack,
    FrozenForceWaveAttack,
    WallMechanic,
    GoldenWall,
    Steann,
    VenomSprayer,
    WeightOnAttack,
    AdjacentChargeSupport,
    OverhealArmor,
    TaggedBulletPenetration,
    CoinRicochet,
    BloodlettingLifesteal,
    OverhealWeight,
    BloodPistolRage,
    CrimsonStormGreaterRage,
    CrimsonDetonatorRageExplosion,
    BloodLaserRage,
    CrimsonVineRage,
    HeavyAegisGun,
    ElderwoodAegis,
    FissionWall,
    MyriadMirrors,
    GoldConeGun,
    BastionGrove,
    RevivingGale,
    ShareAttackArmor
};

enum class WallMechanicKind : std::uint8_t { Blood, Poison, Ice, Lava };

// What a wall does for itself, its neighbours and against enemies nearby.
struct WallMechanicConfiguration {
    bool isConfigured = false;  // false for towers that are no walls
    WallMechanicKind kind{};
    float healInterval = 0;  // seconds
    std::int32_t selfHeal = 0;
    std::int32_t overflowThreshold = 0;
    std::int32_t neighborHeal = 0;
    float areaRadius = 0;
    std::int32_t areaStack = 0;
    float cooldown = 0;  // seconds
    bool gainArmorOnWoundedEnemyDeath = false;
    std::int32_t armorOnNearbyFreeze = 0;
    float iceDamagePerArmor = 0;
    std::int32_t armorPerExtraStack = 0;
    std::int32_t extraStackPerArmor = 0;
    bool settlePoisonOnApply = false;
    std::int32_t settledPoisonStackPerArmor = 0;
    std::int32_t armorPerSettledPoisonStack = 0;
    float frozenDuration = 0;  // seconds
    std::int32_t areaCount = 0;
    float tickInterval = 0;  // seconds
    std::int32_t areaDamage = 0;
    float areaDuration = 0;  // seconds
    std::int32_t lavaPerArmorGain = 0;
    std::int32_t armorGainPerStep = 0;
    std::int32_t armorUnitForDamage = 0;
    std::int32_t damagePerArmorUnit = 0;
    bool tracksAllLavaSpawns = false;
};

// The special mechanism of one tower.
struct TowerMechanicConfiguration {
    TowerMechanicKind kind{};
    std::int32_t attackInterval = 0;
    std::int32_t startArmor = 0;
    float keepArmor = 0;
    float frostKeepMultiplier = 0;
    float adjacentDamageNegateChancePct = 0;
    std::int32_t overhealUnit = 0;
    std::int32_t neighborHeal = 0;
    float killArmorChancePct = 0;
    std::int32_t killArmor = 0;
    std::int32_t tagKillArmor = 0;
    std::int32_t killArmorPerTagStack = 0;
    std::int32_t overhealArmorGain = 0;
    float attackPerArmor = 0;
    float selfWeight = 0;
    float weightUnit = 0;
    float attackPerWeightUnit = 0;
    bool includeSelfWeight = false;
    std::int32_t coinUnit = 0;
    float attackPercentPerCoinUnit = 0;
    std::int32_t bulletPerCoinUnit = 0;
    std::int32_t maximumBulletBonus = 0;
    float impulsePerWeightUnit = 0;
    float maximumImpulseBonus = 0;
    std::int32_t bulletPenetrationBonus = 0;
    bool tagAddsBulletPenetration = false;
    std::int32_t coinUnitForPenetration = 0;
    std::int32_t penetrationPerCoinUnit = 0;
    std::int32_t baseSpikeStack = 0;
    std::int32_t spikeArmorUnit = 0;
    std::int32_t spikePerArmorUnit = 0;
    float spikeAreaRadius = 0;
    float spikeAreaCooldown = 0;
    std::int32_t spikeDamagePerArmorGain = 0;
    std::int32_t spikeArmorGainPerStep = 0;
    float weightGainOnAttack = 0;
    float weightGainOnFreeze = 0;
    float rangePerWeightUnit = 0;
    float maximumRangeBonus = 0;
    float freezeDuration = 0;
    float dropCoinChancePct = 0;
    std::int32_t dropCoinAmount = 0;
    std::int32_t armorPerCoinUnit = 0;
    std::int32_t armorUnitAsCoin = 0;
    std::int32_t virtualCoinPerArmorUnit = 0;
    float minimumHealthPercentDamage = 0;
    float maximumHealthPercentDamage = 0;
    float adjacentChargeSeconds = 0;
    float selfReloadChancePct = 0;
    std::int32_t requiredWoundStack = 0;
    std::int32_t temporaryLifeStealStack = 0;
    std::int32_t temporaryEffectDurationRounds = 0;
    std::int32_t overhealWeightGain = 0;
    std::int32_t temporaryWeightDurationRounds = 0;
    std::int32_t rageStack = 0;
    std::int32_t rageDurationRounds = 0;
    float explosionRadius = 0;
    float explosionDamagePercent = 0;
    float explosionRadiusBonusPerOverhealPct = 0;
    std::int32_t rageThreshold = 0;
    std::int32_t bouncePerRageThreshold = 0;
    std::int32_t maximumRageBounceBonus = 0;
    std::int32_t armorPerWeightStep = 0;
    float weightPerArmorStep = 0;
    std::int32_t tagArmorPerWeightStep = 0;
    std::int32_t fruitThreshold = 0;
    std::int32_t fruitArmorGain = 0;
    float seedActivationRadius = 0;
    float fruitDamageBonusPercentPerWeight = 0;
    float splitDamagePercent = 0;
    std::int32_t splitCount = 0;
    float splitArmorGainChancePercent = 0;
    WallMechanicConfiguration wallMechanic{};

    // In place of bullets.
    bool SendsWaves() const;
    // With a gun beside it that has these tags.
    bool SharesRageWith(std::span<const EItemTag> tags) const;
    static const MechanismTable<TowerMechanicConfiguration>& Table();
};

}  // namespace game

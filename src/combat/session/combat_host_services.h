/*
 * Bundles plain pointers to one combat session's services behind const accessors, so that code on
 * a field unit can reach them without including the session class. CombatSession derives from the
 * bundle, and the pointers are protected so that the derived class can fill them. Holders keep a
 * shared pointer to the const base, which shares ownership with the session: while one is held,
 * the session's destructor, where the services are let go, cannot run. The accessors do no
 * checking and no locking; they return the stored pointer.
 */
#pragma once

#include <memory>

namespace game {

// Declarations are enough here because the bundle only stores and returns pointers. Code that
// calls a service must include that service's own header, as combat_session.cpp does through
// session_service_headers.h. A new service needs three entries in this file: a declaration, an
// accessor and a field that starts as null.
class ArmorRetentionService;
class AttributeContributionService;
class AttributeRuntimeService;
class BulletCountMultiplierService;
class CampFoodService;
class ChargingCompensationService;
class CoatingRuntimeService;
class ColdResistanceService;
class ConnectorRuntimeService;
class CursedVaultCurseService;
class DamageLifecycleService;
class DamageNegationService;
class DestroyedItemWeightGrowthService;
class DynamicGeneRuntimeService;
class EconomyChargeService;
class ElectronicScaleModifierService;
class EnemyTraitService;
class FixedAssetService;
class FixedWeightService;
class FreezingService;
class FrozenEffectService;
class FruitActivationService;
class GameplayCoatingService;
class GameplayTooltipService;
class GeneLaserNetworkService;
class GeneRuntimeRegistrationService;
class GuardCombatRuntimeService;
class GuardCommanderMarkService;
class GuardFormationRegistry;
class GuardPhantomRegistry;
class GuardRuntimeService;
// An interface that CombatSession itself implements, so units can join and leave the session
// without depending on its class.
class ICombatEntityLifecycle;
class IceCreamArmorRule;
class IceLavaService;
class InvincibilityService;
class LavaSpawnEventService;
class LifeStealRecoveryService;
class LinkedCombatSession;
class LinkedProjectileBindingService;
class LinkedProjectileRegistry;
class LinkedProjectileRuntimeState;
class LinkedSpikeRegistry;
class ManaChangeEventService;
class ManaResourceService;
class ManaRuntimeService;
class MortgageRuntimeService;
class NextAttackExplosionService;
class ObstacleRuntimeService;
class PassiveSkillProjectileService;
class PeriodicHealingRemovalService;
class PlayerRuleService;
class PoisonRuntimeService;
class ProjectileRuntimeService;
class ProjectileStatusService;
class ReverseMovementService;
class SheepRuntimeIntegrationService;
class SheepRuntimeService;
class SimulatedDestructionDispatcher;
class SpikeTargetRegistry;
class StatusRuntimeService;
class TimedSkillProjectionService;
class TimedSkillService;
class TopologyGeneService;
class TowerMechanicRuntimeService;
class TowerTagRuntimeService;
class ToxicAcidPoolRegistry;
class TrapRuntimeService;
class WallHitArmorService;
class WaterPuddleService;
class WoundRetaliationService;
class WoundRuntimeService;

// The services of one combat session, as field units reach them.
//
// The bundle is a part of its session, and whoever holds it keeps the session's memory. So none of these is
// ever null or dangling: after the session has ended they are disposed, and do nothing.
class CombatHostServices {
public:
    // A copy would carry the raw pointers without a share in the session that keeps them alive.
    // Deleting the copy operations also leaves the class without implicit moves, so the bundle
    // stays at one address for its whole life.
    CombatHostServices(const CombatHostServices&) = delete;
    CombatHostServices& operator=(const CombatHostServices&) = delete;

    // Leads back to the session: the constructor of CombatSession stores `this` here. The
    // interface's destructor is protected, so a caller cannot delete the session through this
    // pointer.
    ICombatEntityLifecycle* EntityLifecycle() const { return entityLifecycle_; }

    // ---- attributes and links
    AttributeContributionService* AttributeContributions() const { return attributeContributions_; }
    // Const covers the bundle alone. The service comes back as a non-const pointer, so a holder of
    // CombatHostServicesPtr may change the service's state but not swap the service for another.
    AttributeRuntimeService* AttributeRuntime() const { return attributeRuntime_; }
    TopologyGeneService* TopologyGenes() const { return topologyGenes_; }
    ConnectorRuntimeService* Connectors() const { return connectors_; }
    LinkedProjectileRegistry* LinkedProjectiles() const { return linkedProjectiles_; }
    LinkedProjectileBindingService* LinkedProjectileBindings() const { return linkedProjectileBindings_; }
    LinkedProjectileRuntimeState* LinkedProjectileState() const { return linkedProjectileState_; }
    // Ticked after the enemy traits and directly before the projectiles, so its work for a frame
    // is done when the shots are processed.
    LinkedCombatSession* LinkedCombat() const { return linkedCombat_; }
    LinkedSpikeRegistry* LinkedSpikes() const { return linkedSpikes_; }
    // Ticked second in the frame, after the traps; the coating service below has no step of its
    // own in CombatSession::Tick.
    CoatingRuntimeService* CoatingRuntime() const { return coatingRuntime_; }
    GameplayCoatingService* Coatings() const { return coatings_; }
    FixedWeightService* FixedWeights() const { return fixedWeights_; }
    DestroyedItemWeightGrowthService* DestroyedItemWeightGrowth() const { return destroyedItemWeightGrowth_; }

    // ---- statuses and damage
    StatusRuntimeService* StatusRuntime() const { return statusRuntime_; }
    WoundRuntimeService* Wounds() const { return wounds_; }
    IceLavaService* IceLava() const { return iceLava_; }
    // CombatSession::ReflectDamageLifecyclePoison applies its poison through this service, with
    // the stack count read from the spike's owner.
    PoisonRuntimeService* PoisonRuntime() const { return poisonRuntime_; }
    ProjectileStatusService* ProjectileStatuses() const { return projectileStatuses_; }
    ToxicAcidPoolRegistry* ToxicAcidPools() const { return toxicAcidPools_; }
    ColdResistanceService* ColdResistance() const { return coldResistance_; }
    FreezingService* Freezing() const { return freezing_; }
    FrozenEffectService* FrozenEffects() const { return frozenEffects_; }
    // Its step in the frame passes no time, unlike those of the traps or the coatings.
    WaterPuddleService* WaterPuddles() const { return waterPuddles_; }
    LavaSpawnEventService* LavaSpawns() const { return lavaSpawns_; }
    WoundRetaliationService* WoundRetaliations() const { return woundRetaliations_; }
    LifeStealRecoveryService* LifeStealRecovery() const { return lifeStealRecovery_; }
    PeriodicHealingRemovalService* HealingRemovals() const { return healingRemovals_; }
    // Besides its step in the frame it supplies a count to CaptureRuntimeServiceCounts.
    InvincibilityService* Invincibility() const { return invincibility_; }
    ArmorRetentionService* ArmorRetention() const { return armorRetention_; }
    DamageNegationService* DamageNegation() const { return damageNegation_; }
    WallHitArmorService* WallHitArmor() const { return wallHitArmor_; }
    // CombatSession::SpikeTargets returns the same pointer, so both names must go on reading one
    // field.
    SpikeTargetRegistry* Spikes() const { return spikes_; }
    DamageLifecycleService* DamageLifecycle() const { return damageLifecycle_; }
    SimulatedDestructionDispatcher* SimulatedDestruction() const { return simulatedDestruction_; }
    GameplayTooltipService* Tooltip() const { return tooltip_; }

    // ---- the field
    ProjectileRuntimeService* ProjectileRuntime() const { return projectileRuntime_; }
    // Takes part in both passes of a frame: in Tick after reverse movement, and as the last step
    // of FlushWeightConsumers.
    EnemyTraitService* EnemyTraits() const { return enemyTraits_; }
    ObstacleRuntimeService* Obstacles() const { return obstacles_; }
    CursedVaultCurseService* CursedVaultCurses() const { return cursedVaultCurses_; }
    FruitActivationService* FruitActivations() const { return fruitActivations_; }

    // ---- towers
    TowerMechanicRuntimeService* TowerMechanics() const { return towerMechanics_; }
    TowerTagRuntimeService* TowerTags() const { return towerTags_; }
    // The first step of every frame that ticks, so the other services run after the traps have
    // moved on.
    TrapRuntimeService* Traps() const { return traps_; }
    // Ticked without a time step, just before the tower mechanics.
    ChargingCompensationService* ChargingCompensation() const { return chargingCompensation_; }
    BulletCountMultiplierService* BulletCountMultipliers() const { return bulletCountMultipliers_; }
    IceCreamArmorRule* IceCreamArmor() const { return iceCreamArmor_; }
    GuardRuntimeService* Guards() const { return guards_; }
    GuardFormationRegistry* GuardFormations() const { return guardFormations_; }
    GuardPhantomRegistry* GuardPhantoms() const { return guardPhantoms_; }
    GuardCommanderMarkService* GuardCommanderMarks() const { return guardCommanderMarks_; }
    GuardCombatRuntimeService* GuardCombat() const { return guardCombat_; }
    // Holds both the transform requests and the replacement object. The frame step fetches the two
    // from here and passes the second by reference into the tick of the first, so the replacement
    // must exist whenever the session ticks.
    SheepRuntimeService* SheepRuntime() const { return sheepRuntime_; }
    SheepRuntimeIntegrationService* SheepIntegration() const { return sheepIntegration_; }

    // ---- genes and mana
    GeneRuntimeRegistrationService* GeneRegistration() const { return geneRegistration_; }
    // Also returned by CombatSession::DynamicGeneRuntime. Its gameplay tick comes right after
    // pending genes are registered, so a gene registered in that step is already known when the
    // dynamic genes run.
    DynamicGeneRuntimeService* DynamicGenes() const { return dynamicGenes_; }
    GeneLaserNetworkService* GeneLaserNetworks() const { return geneLaserNetworks_; }
    ElectronicScaleModifierService* ElectronicScaleModifiers() const { return electronicScaleModifiers_; }
    // Used in three places of the session: a step of Tick, the first step of FlushWeightConsumers,
    // and the source and link counts of the diagnostics.
    EconomyChargeService* EconomyCharge() const { return economyCharge_; }
    MortgageRuntimeService* Mortgages() const { return mortgages_; }
    FixedAssetService* FixedAssets() const { return fixedAssets_; }
    // A way to further parts rather than a single service: the session reaches ManaWeapons(),
    // ManaGenes() and ManaMechanics() through it, for the rules of shots, the frame step and the
    // weight flush.
    ManaRuntimeService* ManaRuntime() const { return manaRuntime_; }
    ManaResourceService* ManaResources() const { return manaResources_; }
    // Source of the subscriptions that CombatSession::SubscribeManaDelta hands out while the
    // session is not disposed.
    ManaChangeEventService* ManaChanges() const { return manaChanges_; }

    // ---- skills
    TimedSkillService* TimedSkills() const { return timedSkills_; }
    TimedSkillProjectionService* TimedSkillProjections() const { return timedSkillProjections_; }
    PassiveSkillProjectileService* PassiveSkillProjectiles() const { return passiveSkillProjectiles_; }
    NextAttackExplosionService* NextAttackExplosions() const { return nextAttackExplosions_; }
    // Ticked before the enemy traits, the linked combat and the projectiles, so these three see
    // the movement state of the same frame.
    ReverseMovementService* ReverseMovement() const { return reverseMovement_; }
    PlayerRuleService* PlayerRules() const { return playerRules_; }
    CampFoodService* CampFood() const { return campFood_; }

protected:
    // Protected, so a bundle exists only as the base of a session and no one can make one whose
    // pointers stay null.
    CombatHostServices() = default;
    // Protected and not virtual, so deleting through a pointer to this base does not compile.
    // CombatHostServicesPtr still destroys the whole object, because a shared pointer keeps the
    // deleter it was created with, and this one is obtained from the session's shared_from_this().
    ~CombatHostServices() = default;

    // None of these fields owns its target. The services are owned by CombatSession::owned_, whose
    // entries are dropped from the last to the first, and the lifecycle pointer is the session
    // itself. Null is the state before the derived class has filled a field, so code that runs
    // while the session is being built must not count on a service made later.
    ICombatEntityLifecycle* entityLifecycle_ = nullptr;
    AttributeContributionService* attributeContributions_ = nullptr;
    AttributeRuntimeService* attributeRuntime_ = nullptr;
    TopologyGeneService* topologyGenes_ = nullptr;
    ConnectorRuntimeService* connectors_ = nullptr;
    LinkedProjectileRegistry* linkedProjectiles_ = nullptr;
    LinkedProjectileBindingService* linkedProjectileBindings_ = nullptr;
    LinkedProjectileRuntimeState* linkedProjectileState_ = nullptr;
    LinkedCombatSession* linkedCombat_ = nullptr;
    LinkedSpikeRegistry* linkedSpikes_ = nullptr;
    CoatingRuntimeService* coatingRuntime_ = nullptr;
    GameplayCoatingService* coatings_ = nullptr;
    FixedWeightService* fixedWeights_ = nullptr;
    DestroyedItemWeightGrowthService* destroyedItemWeightGrowth_ = nullptr;
    StatusRuntimeService* statusRuntime_ = nullptr;
    WoundRuntimeService* wounds_ = nullptr;
    IceLavaService* iceLava_ = nullptr;
    // CombatSession reads this field directly, and only after it has found active_ set.
    PoisonRuntimeService* poisonRuntime_ = nullptr;
    ProjectileStatusService* projectileStatuses_ = nullptr;
    ToxicAcidPoolRegistry* toxicAcidPools_ = nullptr;
    ColdResistanceService* coldResistance_ = nullptr;
    FreezingService* freezing_ = nullptr;
    FrozenEffectService* frozenEffects_ = nullptr;
    WaterPuddleService* waterPuddles_ = nullptr;
    LavaSpawnEventService* lavaSpawns_ = nullptr;
    WoundRetaliationService* woundRetaliations_ = nullptr;
    LifeStealRecoveryService* lifeStealRecovery_ = nullptr;
    PeriodicHealingRemovalService* healingRemovals_ = nullptr;
    InvincibilityService* invincibility_ = nullptr;
    ArmorRetentionService* armorRetention_ = nullptr;
    DamageNegationService* damageNegation_ = nullptr;
    WallHitArmorService* wallHitArmor_ = nullptr;
    SpikeTargetRegistry* spikes_ = nullptr;
    DamageLifecycleService* damageLifecycle_ = nullptr;
    SimulatedDestructionDispatcher* simulatedDestruction_ = nullptr;
    GameplayTooltipService* tooltip_ = nullptr;
    ProjectileRuntimeService* projectileRuntime_ = nullptr;
    EnemyTraitService* enemyTraits_ = nullptr;
    ObstacleRuntimeService* obstacles_ = nullptr;
    CursedVaultCurseService* cursedVaultCurses_ = nullptr;
    FruitActivationService* fruitActivations_ = nullptr;
    // Read through two accessors, TowerMechanics() here and TowerMechanicRuntime() on the session.
    TowerMechanicRuntimeService* towerMechanics_ = nullptr;
    TowerTagRuntimeService* towerTags_ = nullptr;
    TrapRuntimeService* traps_ = nullptr;
    ChargingCompensationService* chargingCompensation_ = nullptr;
    BulletCountMultiplierService* bulletCountMultipliers_ = nullptr;
    IceCreamArmorRule* iceCreamArmor_ = nullptr;
    GuardRuntimeService* guards_ = nullptr;
    GuardFormationRegistry* guardFormations_ = nullptr;
    GuardPhantomRegistry* guardPhantoms_ = nullptr;
    GuardCommanderMarkService* guardCommanderMarks_ = nullptr;
    GuardCombatRuntimeService* guardCombat_ = nullptr;
    SheepRuntimeService* sheepRuntime_ = nullptr;
    SheepRuntimeIntegrationService* sheepIntegration_ = nullptr;
    GeneRuntimeRegistrationService* geneRegistration_ = nullptr;
    DynamicGeneRuntimeService* dynamicGenes_ = nullptr;
    GeneLaserNetworkService* geneLaserNetworks_ = nullptr;
    ElectronicScaleModifierService* electronicScaleModifiers_ = nullptr;
    EconomyChargeService* economyCharge_ = nullptr;
    MortgageRuntimeService* mortgages_ = nullptr;
    FixedAssetService* fixedAssets_ = nullptr;
    // The session's mana rules test active_ before they go through this pointer; without an active
    // session they return a neutral answer and do not touch it.
    ManaRuntimeService* manaRuntime_ = nullptr;
    ManaResourceService* manaResources_ = nullptr;
    // Guarded by disposed_ and not by active_ in SubscribeManaDelta, so it must be filled before
    // anyone subscribes, even if the session is not active yet.
    ManaChangeEventService* manaChanges_ = nullptr;
    TimedSkillService* timedSkills_ = nullptr;
    TimedSkillProjectionService* timedSkillProjections_ = nullptr;
    PassiveSkillProjectileService* passiveSkillProjectiles_ = nullptr;
    NextAttackExplosionService* nextAttackExplosions_ = nullptr;
    ReverseMovementService* reverseMovement_ = nullptr;
    PlayerRuleService* playerRules_ = nullptr;
    CampFoodService* campFood_ = nullptr;
};

using CombatHostServicesPtr = std::shared_ptr<const CombatHostServices>;

}  // namespace game

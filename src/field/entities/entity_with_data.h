#pragma once

#include "combat/session/combat_host_services.h"
#include "combat/unit_state/contributions/unit_host.h"
#include "core/vocabulary/unit_property.h"
#include "engine/scene/component.h"
#include "field/entities/damageable.h"
#include "field/entities/unit.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace game {

class AbilitySystemComponent;
class AttributeSourceIdentity;
class EntityDataSO;
class GameplayAbilitySystemWorld;
class UnitState;

// The base of everything that stands or walks on the field. It knows the unit's content record, the state
// that holds its numbers, its entity in the ability system and the services of the combat session.
//
// Inside a derived class `UnitState` names the accessor: write `game::UnitState` for the type.
class EntityWithData : public Component, public IGameplayHostAvailability, public IUnitHost {
public:
    using LoadCallback = std::function<void(UnitPersistenceBinding*)>;
    using PreparedStateInitializer = std::function<void(EntityWithData*)>;

    // The content that the unit loads by itself when it is first enabled.
    std::string specifiedID;
    // Tells the new value. Every listener runs, and their failures are thrown together afterwards.
    Event<EUnitProperty, float> UnitPropertyChanged;

    ~EntityWithData() override;
    void OnEnable() override;
    void OnStart() override;

    // ---- content

    // Null until a record is loaded.
    virtual EntityDataSO* GetEntityData() const = 0;
    virtual void LoadData(EntityDataSO* data, const LoadCallback& onLoaded = {}) = 0;
    virtual void LoadDataByID(const std::string& id, const LoadCallback& onLoaded = {}) = 0;
    // The initializer runs after the unit has reset its saved inputs and before its state is bound.
    void LoadDataWithPreparedState(EntityDataSO* data, PreparedStateInitializer initializer);
    // Warns when no record is loaded.
    bool CheckIfDataLoaded() const;
    const std::string& SpecifiedID() const { return specifiedID; }
    void SetSpecifiedID(std::string id) { specifiedID = std::move(id); }

    // A unit that is made between these two doesn't load `specifiedID`. See also SuppressAutoLoadScope.
    static void BeginSuppressAutoLoadForInstantiation();
    static void EndSuppressAutoLoadForInstantiation();

    // ---- binding, done by the combat session

    void BindCombatServices(std::shared_ptr<const CombatHostServices> services,
                            std::shared_ptr<AbilitySystemComponent> abilitySystem,
                            GameplayTagId disabledItemTag, GameplayTagId debuffImmunityTag);
    void BindUnitState(std::shared_ptr<game::UnitState> state);
    // Does nothing unless this is the bound state.
    void ClearUnitState(const game::UnitState* state);
    virtual void ReleaseLinkTopology() {}

    // ---- reading

    // Null while no state is bound.
    game::UnitState* UnitState() const { return unitState_.get(); }
    const std::shared_ptr<game::UnitState>& BoundUnitState() const { return unitState_; }
    EntityHandle CombatEntity() const final;
    // Null unless the unit takes part in play in that world.
    AbilitySystemComponent* TryGetCombatAbilitySystem(const GameplayAbilitySystemWorld& world) const;
    bool IsTemporarilyDisabled() const final;
    bool IsMortgaged() const override { return false; }
    bool HasDebuffImmunity() const;
    // These two throw while no state is bound.
    float ReadPropertyValue(EUnitProperty property) const;
    float ReadAttributeInput(EUnitProperty property, EPropertyBonusType bonus) const;
    // Names the cause of a change that this hit makes to a resource, for example to "Health".
    std::shared_ptr<const AttributeSourceIdentity> CreateDamageResourceReason(
        const DamageInfo& hit, std::string_view resource) const;

    game::UnitState* TryUnitState() const final { return unitState_.get(); }
    AttributeContributionService* TryAttributeContributions() const final { return AttributeContributions(); }
    SceneObject& HostObject() const final { return Object(); }

    // ---- the session's services; each is null outside a session

    const std::shared_ptr<const CombatHostServices>& Services() const { return services_; }
    ICombatEntityLifecycle* EntityLifecycle() const {
        return services_ ? services_->EntityLifecycle() : nullptr;
    }
    AttributeContributionService* AttributeContributions() const {
        return services_ ? services_->AttributeContributions() : nullptr;
    }
    AttributeRuntimeService* AttributeRuntime() const {
        return services_ ? services_->AttributeRuntime() : nullptr;
    }
    StatusRuntimeService* StatusRuntime() const { return services_ ? services_->StatusRuntime() : nullptr; }
    WoundRuntimeService* Wounds() const { return services_ ? services_->Wounds() : nullptr; }
    TowerTagRuntimeService* TowerTags() const { return services_ ? services_->TowerTags() : nullptr; }
    ManaRuntimeService* ManaRuntime() const { return services_ ? services_->ManaRuntime() : nullptr; }
    DynamicGeneRuntimeService* DynamicGenes() const {
        return services_ ? services_->DynamicGenes() : nullptr;
    }
    SheepRuntimeService* SheepRuntime() const { return services_ ? services_->SheepRuntime() : nullptr; }
    SheepRuntimeIntegrationService* SheepIntegration() const {
        return services_ ? services_->SheepIntegration() : nullptr;
    }
    GeneRuntimeRegistrationService* GeneRegistration() const {
        return services_ ? services_->GeneRegistration() : nullptr;
    }
    GameplayTooltipService* Tooltip() const { return services_ ? services_->Tooltip() : nullptr; }
    IceCreamArmorRule* IceCreamArmor() const { return services_ ? services_->IceCreamArmor() : nullptr; }
    EnemyTraitService* EnemyTraits() const { return services_ ? services_->EnemyTraits() : nullptr; }
    WaterPuddleService* WaterPuddles() const { return services_ ? services_->WaterPuddles() : nullptr; }
    ProjectileStatusService* ProjectileStatuses() const {
        return services_ ? services_->ProjectileStatuses() : nullptr;
    }
    EconomyChargeService* EconomyCharge() const { return services_ ? services_->EconomyCharge() : nullptr; }
    MortgageRuntimeService* Mortgages() const { return services_ ? services_->Mortgages() : nullptr; }
    FixedAssetService* FixedAssets() const { return services_ ? services_->FixedAssets() : nullptr; }
    DamageLifecycleService* DamageLifecycle() const {
        return services_ ? services_->DamageLifecycle() : nullptr;
    }
    SpikeTargetRegistry* Spikes() const { return services_ ? services_->Spikes() : nullptr; }
    TimedSkillService* TimedSkills() const { return services_ ? services_->TimedSkills() : nullptr; }
    ProjectileRuntimeService* ProjectileRuntime() const {
        return services_ ? services_->ProjectileRuntime() : nullptr;
    }
    PassiveSkillProjectileService* PassiveSkillProjectiles() const {
        return services_ ? services_->PassiveSkillProjectiles() : nullptr;
    }
    WoundRetaliationService* WoundRetaliations() const {
        return services_ ? services_->WoundRetaliations() : nullptr;
    }
    NextAttackExplosionService* NextAttackExplosions() const {
        return services_ ? services_->NextAttackExplosions() : nullptr;
    }
    CampFoodService* CampFood() const { return services_ ? services_->CampFood() : nullptr; }
    ReverseMovementService* ReverseMovement() const {
        return services_ ? services_->ReverseMovement() : nullptr;
    }
    ChargingCompensationService* ChargingCompensation() const {
        return services_ ? services_->ChargingCompensation() : nullptr;
    }
    InvincibilityService* Invincibility() const { return services_ ? services_->Invincibility() : nullptr; }
    ArmorRetentionService* ArmorRetention() const {
        return services_ ? services_->ArmorRetention() : nullptr;
    }
    DamageNegationService* DamageNegation() const {
        return services_ ? services_->DamageNegation() : nullptr;
    }
    WallHitArmorService* WallHitArmor() const { return services_ ? services_->WallHitArmor() : nullptr; }
    ManaResourceService* ManaResources() const { return services_ ? services_->ManaResources() : nullptr; }
    FrozenEffectService* FrozenEffects() const { return services_ ? services_->FrozenEffects() : nullptr; }
    PlayerRuleService* PlayerRules() const { return services_ ? services_->PlayerRules() : nullptr; }
    PoisonRuntimeService* PoisonRuntime() const { return services_ ? services_->PoisonRuntime() : nullptr; }
    GuardFormationRegistry* GuardFormations() const {
        return services_ ? services_->GuardFormations() : nullptr;
    }
    GuardPhantomRegistry* GuardPhantoms() const { return services_ ? services_->GuardPhantoms() : nullptr; }
    GuardRuntimeService* Guards() const { return services_ ? services_->Guards() : nullptr; }
    GuardCommanderMarkService* GuardCommanderMarks() const {
        return services_ ? services_->GuardCommanderMarks() : nullptr;
    }
    GuardCombatRuntimeService* GuardCombat() const { return services_ ? services_->GuardCombat() : nullptr; }
    LinkedCombatSession* LinkedCombat() const { return services_ ? services_->LinkedCombat() : nullptr; }
    LavaSpawnEventService* LavaSpawns() const { return services_ ? services_->LavaSpawns() : nullptr; }
    ObstacleRuntimeService* Obstacles() const { return services_ ? services_->Obstacles() : nullptr; }
    TrapRuntimeService* Traps() const { return services_ ? services_->Traps() : nullptr; }
    GameplayCoatingService* Coatings() const { return services_ ? services_->Coatings() : nullptr; }
    ConnectorRuntimeService* Connectors() const { return services_ ? services_->Connectors() : nullptr; }
    TowerMechanicRuntimeService* TowerMechanics() const {
        return services_ ? services_->TowerMechanics() : nullptr;
    }

protected:
    EntityWithData();

    // Called on every enabling. An override subscribes while `ifEventsRegisted` is false, then calls this.
    virtual void RegistEvents() { ifEventsRegisted = true; }
    // The first step of a content load: it makes the session bind its services, when there is a session.
    void EnsureCombatServicesForContentLoad();
    // Releases the links and lets go of the state, which it returns; null when none was bound.
    std::shared_ptr<game::UnitState> DetachUnitStateForReload();
    void ApplyPreparedStateBeforeGameplay();

    bool ifEventsRegisted = false;

private:
    AbilitySystemComponent* TryLiveAbilitySystem() const;
    const game::UnitState& RequireUnitState() const;
    void HandleUnitStatePropertyChanged(EUnitProperty property);

    std::shared_ptr<const CombatHostServices> services_;
    std::shared_ptr<game::UnitState> unitState_;
    Subscription propertySubscription_;
    std::shared_ptr<AbilitySystemComponent> statusAbilitySystem_;
    EntityHandle statusEntity_;
    GameplayTagId disabledItemTag_;
    GameplayTagId debuffImmunityTag_;
    PreparedStateInitializer preparedStateInitializer_;
    bool loadingPreparedState_ = false;
};

// While one lives, new units wait for their maker to load their content.
class SuppressAutoLoadScope {
public:
    SuppressAutoLoadScope() { EntityWithData::BeginSuppressAutoLoadForInstantiation(); }
    SuppressAutoLoadScope(const SuppressAutoLoadScope&) = delete;
    ~SuppressAutoLoadScope() { EntityWithData::EndSuppressAutoLoadForInstantiation(); }
};

}  // namespace game

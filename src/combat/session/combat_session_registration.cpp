// How a unit gets its entity, its unit state and its mechanisms.

#include "combat/content/towers/tower_mechanism_definition.h"
#include "combat/session/combat_session.h"
#include "combat/session/session_service_headers.h"
#include "combat/session/unit_persistence.h"
#include "combat/statuses/effects/item_disruption_statuses.h"
#include "combat/statuses/passive_ability_grant.h"
#include "combat/unit_state/persistence/unit_snapshot.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/logging/game_log.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "meta/meta_progress_crafted_item_runtime.h"

namespace game {
namespace {

// False just when the host holds a state that its persistence binding knows too, under the same
// logical id and for this very entity. A repeated registration then leaves the state and its
// resources alone, while a host that has been given a new entity is bound again.
bool NeedsUnitState(EntityWithData& host, EntityHandle entity) {
    const UnitState* state = host.UnitState();
    const UnitPersistenceBinding* persistence = PersistenceOf(host);
    return !state || !persistence || !persistence->IsUnitStateBound() ||
           state->Id() != persistence->LogicalId() || state->Entity() != entity;
}

// What the wave has made of the enemy while it loaded.
void ApplySpawnInputs(EnemyBase& enemy, UnitState& state, std::int64_t maximumHealth) {
    const float speedFactor = enemy.RuntimeEnemySpeedFactor();
    state.SetRuntimeMaximumHealth(maximumHealth, "Enemy.MaximumHealth",
                                  enemy.HealthInitialization().CaptureInputs(state, false));
    // The factor becomes a percentage here and a plain multiplier below: 1.5 gives an attack speed
    // input of 150, and turns a base move speed of 2 into 3.
    state.SetStrategyPercentInput(EUnitProperty::AttackSpeed, speedFactor * 100, "Enemy.Spawn.AttackSpeed");
    state.SetRuntimeAttributeInput(EUnitProperty::MoveSpeed, EPropertyBonusType::BaseValue,
                                   enemy.Data()->MoveSpeed * speedFactor, "Enemy.Spawn.MoveSpeed");
}

void InitializeResources(UnitState& state, const UnitPersistenceBinding::Resources& resources) {
    const auto reason = AttributeSourceIdentity::Create({.ruleId = "Lifecycle.UnitStateBinding",
                                                         .instanceKey = "InitializeResources",
                                                         .originalUnit = state.Id(),
                                                         .runSourceId = {},
                                                         .contentId = state.Definition().Id(),
                                                         .contentVersion = state.Definition().Version()});
    // Health is cut to the maximum that the state reports now: 100 stored with a maximum of 80
    // starts at 80. The maximum must therefore be set before this call. Armor and mana are passed
    // on as they are.
    state.SetResources(std::min(resources.health, state.ReadMaximumHealth()), resources.armor, resources.mana,
                       reason);
}

}  // namespace

// Finds the binding by casting to the four kinds of unit that are asked for one. Another kind
// gives null, which NeedsUnitState takes as unbound and BindUnitState answers with an exception,
// so a new kind of unit with a binding needs its own line here.
UnitPersistenceBinding* PersistenceOf(EntityWithData& unit) {
    if (auto* enemy = dynamic_cast<EnemyBase*>(&unit)) return enemy->Persistence();
    if (auto* tower = dynamic_cast<TowerBase*>(&unit)) return tower->Persistence();
    if (auto* gene = dynamic_cast<GeneBase*>(&unit)) return gene->Persistence();
    if (auto* obstacle = dynamic_cast<ObstacleBase*>(&unit)) return obstacle->Persistence();
    return nullptr;
}

// ---- entities

bool CombatSession::IsValidEntity(EntityHandle entity) const {
    return active_ && world_->Entities().IsValid(entity);
}

bool CombatSession::IsCurrentEntity(const SceneObject* owner, EntityHandle entity) const {
    // A valid handle is not enough: the owner may have been recycled and be registered under a
    // newer entity, and then an old handle must not pass for the current one.
    return IsValidEntity(entity) && entityMap_->GetRegisteredEntity(owner) == entity;
}

// Makes the entity if the owner has none yet. The result is an empty handle when the session is
// inactive, the owner is null, or the owner's former entity is still waiting for its end.
EntityHandle CombatSession::EnsureSessionEntity(SceneObject* owner) {
    const AbilitySystemComponent* unit = EnsureSessionAbilitySystem(owner);
    return unit ? unit->Owner() : EntityHandle();
}

AbilitySystemComponent* CombatSession::EnsureSessionAbilitySystem(SceneObject* owner) {
    return active_ && owner ? TryEnsureEntity(*owner) : nullptr;
}

AbilitySystemComponent* CombatSession::ResolveTowerAbilitySystem(TowerBase* tower) {
    return tower ? EnsureSessionAbilitySystem(&tower->Object()) : nullptr;
}

// Returns the component of the registered entity if there is one. An entity that is registered but
// has lost its component is destroyed first; if its registration outlasts that call, the result is
// null and the caller has to try again later. Otherwise a component is set up for the owner.
AbilitySystemComponent* CombatSession::TryEnsureEntity(SceneObject& owner) {
    if (const EntityHandle entity = entityMap_->GetRegisteredEntity(&owner); entity.IsValid()) {
        if (AbilitySystemComponent* unit = world_->Entities().TryGetAbilitySystem(entity)) return unit;
        world_->DestroyAbilitySystem(entity);
        // Inside one of its operations the world only notes the wish.
        if (entityMap_->GetRegisteredEntity(&owner).IsValid()) return nullptr;
    }
    return &CreateReusableAbilitySystem(owner);
}

AbilitySystemComponent& CombatSession::CreateReusableAbilitySystem(SceneObject& owner) {
    // An enemy can be recycled and spawned again inside one operation of the world: its last component is
    // then still waiting for its end, and a new one takes its place.
    const ReusableAbilitySystemRegistration* last = reusableAbilitySystems_.Find(owner.InstanceId());
    // The stored component may be used again once the world no longer lists it under its owner
    // entity. Until then null is passed instead.
    const bool isReusable =
        last && !world_->Entities().TryGetRegisteredAbilitySystem(last->AbilitySystem->Owner());
    const auto unit = world_->CreateReusableAbilitySystem(isReusable ? last->AbilitySystem : nullptr);
    // Replaces the entry of the owner's former life, so that the next spawn under this instance id
    // looks at the newest component.
    reusableAbilitySystems_.InsertOrAssign(owner.InstanceId(), {owner, unit});

    const EntityHandle entity = unit->Owner();
    try {
        const GameplayStatusCatalog& statuses = content_->statusDefinitions;
        entityMap_->RegisterRoot(&owner, entity);
        if (auto* host = owner.TryGet<EntityWithData>())
            host->BindCombatServices(HostServices(), unit, statuses.ItemDisruption->DisabledItemTag,
                                     statuses.DebuffImmunityTag);
        if (auto* enemy = owner.TryGet<EnemyBase>())
            enemy->BindCombatHealth(unit, *content_->combatAttributes);
        // Without this, an entity made in the middle of a combat phase would start without the
        // phase tag.
        if (combatPhaseActive_) unit->AddLooseTag(statuses.CombatPhaseTag);
        armorRetention_->Register(&owner, unit.get());
    } catch (...) {
        // A failed step would otherwise leave a half-bound entity in the world. The exception
        // still reaches the caller.
        world_->DestroyAbilitySystem(entity);
        throw;
    }
    return *unit;
}

// ---- unit states

void CombatSession::RegisterUnitDefinition(const GameplayUnitDefinitionPtr& definition) {
    // Id and version together are the key. A second definition with the same pair is ignored and
    // the first one stays, so changed content needs a new version to take effect.
    if (!unitStates_->TryGetDefinition(definition->Id(), definition->Version()))
        unitStates_->RegisterDefinition(definition);
}

UnitStatePtr CombatSession::BindUnitState(EntityWithData* host, const GameplayUnitDefinitionPtr& definition,
                                          UnitContext context) {
    // Needs an active session, a host with a valid entity, a definition and a persistence binding.
    // These are checked, and the definition is validated, before anything is attached, so a
    // refused call leaves no new state behind.
    const EntityHandle entity = active_ && host ? entityMap_->GetEntity(&host->Object()) : EntityHandle();
    if (!definition || !entity.IsValid()) ThrowInvalidOperation("生产宿主尚未绑定有效的逻辑实体。");
    UnitPersistenceBinding* persistence = PersistenceOf(*host);
    if (!persistence) ThrowInvalidOperation("宿主缺少创建或恢复输入。");
    persistence->ValidateDefinition(*definition);

    // Read before the state is attached, so these are the values that the host had without it.
    UnitPersistenceBinding::Resources resources = persistence->ReadResourceInputs();
    auto* enemy = dynamic_cast<EnemyBase*>(host);
    const std::int64_t enemyMaximum = enemy ? std::max<std::int64_t>(0, enemy->MaximumHealth()) : 0;
    if (enemy) {
        // For an enemy, its own health replaces the persisted value, with a negative number
        // counted as 0, and armor starts at 0. Mana keeps the value read above.
        resources.health = std::max<std::int64_t>(0, enemy->Health());
        resources.armor = 0;
    }

    RegisterUnitDefinition(definition);
    const UnitStatePtr state =
        unitStates_->AttachExisting(persistence->LogicalId(), definition, context,
                                    world_->Entities().TryGetAbilitySystem(entity)->shared_from_this());
    state->RestorePersistentMetadata(persistence->PersistenceMetadata());
    // Comes before InitializeResources, which cuts health to the maximum that is set here.
    if (enemy) ApplySpawnInputs(*enemy, *state, enemyMaximum);
    // A restored unit takes its resources from the snapshot, and the values gathered above are
    // then not used.
    if (persistence->HasRestoredSnapshot())
        state->PrepareResourceRestore(persistence->CapturePersistentSnapshot(definition.get(), context));
    else
        InitializeResources(*state, resources);

    // Both sides must get the state, since NeedsUnitState looks at both: with one left out, the
    // next registration would bind the unit once more.
    persistence->BindUnitState(state);
    host->BindUnitState(state);
    if (enemy) enemy->CompleteHealthInitialization();
    if (dynamic_cast<FieldItem*>(host)) MetaProgressCraftedItemRuntime::ApplyState(&host->Object());
    return state;
}

// ---- towers

// Brings the services and the passive abilities of one tower in line with its definition.
class CombatSession::TowerRegistration {
public:
    // Keeps references to the session, the tower and the definition, so it must not outlive the
    // RegisterTower call that makes it. The instance id is the key for stations and for the set of
    // managed towers; the passive configurations go by entity.
    TowerRegistration(CombatSession& session, TowerBase& registered,
                      const TowerMechanismDefinition& mechanisms)
        : s(session), tower(registered), definition(mechanisms), id(registered.Object().InstanceId()) {}

    bool Run();

private:
    struct PassiveAbility {
        // Names a slot rather than holding a handle, so that GrantPassiveAbilities can apply the
        // row to its own copy of the registration.
        AbilityHandle TowerPassiveAbilityRegistration::*handle;
        bool isWanted;
        AbilityRuntimeId ability;
        std::string_view displayName;
        // Takes back the configuration of an ability that could not be granted.
        std::function<void()> undo;
    };

    bool RegisterStations();
    bool HasOwnMechanism() const;
    void Unmanage();
    void Configure(AbilitySystemComponent& unit);
    void GrantPassiveAbilities(AbilitySystemComponent& unit, bool isStation);
    std::array<PassiveAbility, 5> PassiveAbilities(EntityHandle entity, bool isStation) const;
    std::int32_t PoisonGunStack() const {
        return definition.poisonGun ? definition.poisonGun->poisonGunStack : 0;
    }

    CombatSession& s;
    TowerBase& tower;
    const TowerMechanismDefinition& definition;
    const std::int32_t id;
};

// Returns whether the tower is managed here. False means it is no station and has no mechanism,
// and what an earlier registration left has been taken back. The id is noted before the entity is
// asked for, so a tower whose old entity is still waiting for its end counts as managed although
// nothing is configured yet.
bool CombatSession::TowerRegistration::Run() {
    s.sheepIntegration_->PrepareSheepTowerForLoad(&tower);
    const bool isStation = RegisterStations();
    if (!isStation && !HasOwnMechanism()) {
        Unmanage();
        return false;
    }
    s.migratedTowerObjectIds_.insert(id);
    AbilitySystemComponent* unit = s.TryEnsureEntity(tower.Object());
    if (!unit) {
        GameLog::LogWarning("塔机制新 GAS 实体仍在延迟回收，本次不加载同内容旧实现。");
        return true;
    }
    Configure(*unit);
    GrantPassiveAbilities(*unit, isStation);
    return true;
}

// Traps, guards and connectors; true when the tower is one of them.
bool CombatSession::TowerRegistration::RegisterStations() {
    // The three services are asked independently, and one that doesn't take the tower is told to
    // drop it. A tower that was a trap and is now defined as a guard thus leaves the traps.
    const bool isTrap = definition.trap && s.traps_->Register(&tower, *definition.trap);
    const bool isGuard = definition.guard && s.guardCombat_->TryRegisterGuardTower(&tower, *definition.guard);
    const bool isConnector =
        definition.connector && s.connectors_->TryRegisterTower(&tower, *definition.connector);
    if (!isTrap) s.traps_->Remove(id, false);
    if (!isGuard) s.guardCombat_->RemoveGuardTower(id);
    if (!isConnector) s.connectors_->RemoveSource(id, {});
    return isTrap || isGuard || isConnector;
}

bool CombatSession::TowerRegistration::HasOwnMechanism() const {
    const TowerMechanismDefinition& d = definition;
    // A part that Configure handles must be listed here too, or a tower with that part alone would
    // be unmanaged. Presence is what counts: a poison gun with a stack of 0 keeps the tower
    // managed, though it earns no poison ability.
    return d.hasLifecycleFreeTowerMechanic || d.directTowerProjectile || d.poisonGun || d.plagueGun ||
           d.acidPoolWeapon || d.lavaPoolWeapon || d.projectileStatus || d.sheepWeapon || d.manaWeapon ||
           d.manaMechanic || d.towerMechanic || d.laserTower;
}

void CombatSession::TowerRegistration::Unmanage() {
    s.migratedTowerObjectIds_.erase(id);
    // Direct providers are cleared by scene object, so this works without an entity. What follows
    // needs a valid one.
    s.linkedProjectileBindings_->ClearDirectProviders(&tower.Object());
    const EntityHandle entity = s.entityMap_->GetEntity(&tower.Object());
    if (!entity.IsValid()) return;
    s.RemoveTowerPassiveAbilities(entity, *s.world_->Entities().TryGetAbilitySystem(entity));
    s.poisonService_->RegisterSource(entity, definition.contentId);
}

void CombatSession::TowerRegistration::Configure(AbilitySystemComponent& unit) {
    const TowerMechanismDefinition& d = definition;
    const EntityHandle e = unit.Owner();
    // Must run before GrantPassiveAbilities, which asks the poison service for this entity's
    // source type. The stack is written even without a poison gun, as 0, so that an older value
    // doesn't last.
    s.poisonService_->RegisterSource(e, d.contentId);
    s.poisonService_->SetPoisonGunStack(e, PoisonGunStack());

    ProjectileStatusService& shots = *s.projectileStatuses_;
    SheepWeaponRuleService& sheep = *s.sheepRuntime_->SheepWeaponRules();
    ManaWeaponRuntimeService& manaWeapons = *s.manaRuntime_->ManaWeapons();
    ManaMechanicRuntimeService& manaMechanics = *s.manaRuntime_->ManaMechanics();
    TowerMechanicRuntimeService& mechanics = *s.towerMechanics_;
    LaserTowerRuntimeService& lasers = *mechanics.LaserTowers();
    LinkedProjectileBindingService& links = *s.linkedProjectileBindings_;
    // clang-format off
    d.plagueGun        ? shots.SetPlagueGunConfig(e, d.plagueGun->radius, d.plagueGun->duration) : shots.RemovePlagueGunConfig(e);
    // As in the other lines of this table, a part missing from the definition is removed rather
    // than skipped. Registering a tower again with fewer parts therefore leaves no configuration
    // of the former definition.
    d.acidPoolWeapon   ? shots.SetAcidPoolConfig(e, *d.acidPoolWeapon)                  : shots.RemoveAcidPoolConfig(e);
    d.lavaPoolWeapon   ? shots.SetLavaPoolConfig(e, *d.lavaPoolWeapon)                  : shots.RemoveLavaPoolConfig(e);
    d.projectileStatus ? shots.SetConfig(e, *d.projectileStatus)                        : shots.RemoveConfig(e);
    d.sheepWeapon      ? sheep.Set(e, *d.sheepWeapon)                                   : sheep.Remove(e);
    d.manaWeapon       ? manaWeapons.SetManaWeaponPassiveConfig(e, *d.manaWeapon)       : manaWeapons.RemoveManaWeaponPassiveConfig(e);
    d.manaMechanic     ? manaMechanics.SetManaMechanicPassiveConfig(e, *d.manaMechanic) : manaMechanics.RemoveManaMechanicPassiveConfig(e);
    d.towerMechanic    ? mechanics.SetTowerMechanicPassiveConfig(e, *d.towerMechanic)   : mechanics.RemoveTowerMechanicPassiveConfig(e);
    d.laserTower       ? lasers.SetLaserTowerPassiveConfig(e, *d.laserTower)            : lasers.RemoveLaserTowerPassiveConfig(e);
    d.directTowerProjectile ? links.SetDirectProviders(&tower, &unit, *d.directTowerProjectile) : links.ClearDirectProviders(&tower.Object());
    // clang-format on
}

// Pairs each handle slot with the condition for having it, the ability to grant and the way back.
// The undo functions capture this object, so the rows must not outlive it.
std::array<CombatSession::TowerRegistration::PassiveAbility, 5>
CombatSession::TowerRegistration::PassiveAbilities(EntityHandle e, bool isStation) const {
    using Row = TowerPassiveAbilityRegistration;
    const TowerMechanismDefinition& d = definition;
    const ManaCatalog& mana = s.content_->manaDefinitions;
    return {{
        {&Row::PoisonGunAbility, PoisonGunStack() > 0, s.content_->poisonDefinitions.AbilityId, "毒枪",
         [this, e] { s.poisonService_->SetPoisonGunStack(e, 0); }},
        {&Row::SheepWeaponAbility, d.sheepWeapon.has_value(), s.sheepRuntime_->SheepWeaponAbilityId(),
         "变羊武器", [this, e] { s.sheepRuntime_->SheepWeaponRules()->Remove(e); }},
        {&Row::ManaWeaponAbility, d.manaWeapon.has_value(), mana.ManaWeaponAbilityId, "魔力武器",
         [this, e] { s.manaRuntime_->ManaWeapons()->RemoveManaWeaponPassiveConfig(e); }},
        {&Row::ManaMechanicAbility, d.manaMechanic.has_value(), mana.ManaMechanicAbilityId, "魔力复合机制",
         [this, e] { s.manaRuntime_->ManaMechanics()->RemoveManaMechanicPassiveConfig(e); }},
        {&Row::TowerMechanicAbility, d.towerMechanic || d.laserTower || isStation,
         s.towerMechanics_->PassiveAbilityId(), "塔自身机制",
         [this, e] {
             // One ability serves the tower mechanic, the laser and the stations, so a failed
             // grant takes back both configurations. A trap with neither of the two still wants
             // this row.
             s.towerMechanics_->RemoveTowerMechanicPassiveConfig(e);
             s.towerMechanics_->LaserTowers()->RemoveLaserTowerPassiveConfig(e);
         }},
    }};
}

// Works on a copy of the stored handles in two passes: the first drops what is stale or unwanted,
// the second grants what is missing. A sheep weapon that is still wanted keeps its handle and is
// passed over in the second pass, while a wanted tower mechanic is removed in the first and
// granted anew in the second.
void CombatSession::TowerRegistration::GrantPassiveAbilities(AbilitySystemComponent& unit, bool isStation) {
    const EntityHandle entity = unit.Owner();
    const auto stored = s.towerPassiveAbilities_.find(entity);
    TowerPassiveAbilityRegistration granted =
        stored == s.towerPassiveAbilities_.end() ? TowerPassiveAbilityRegistration() : stored->second;
    const auto abilities = PassiveAbilities(entity, isStation);

    for (const PassiveAbility& row : abilities) {
        AbilityHandle& handle = granted.*row.handle;
        // The tower's own mechanism starts afresh with each registration.
        const bool stays =
            row.isWanted && row.handle != &TowerPassiveAbilityRegistration::TowerMechanicAbility;
        // A handle that is no longer valid is just forgotten. For a removal, the slot is emptied
        // before RemoveAbility runs.
        if (!unit.IsAbilityHandleValid(handle))
            handle = {};
        else if (!stays)
            unit.RemoveAbility(std::exchange(handle, {}));
    }

    const GameplaySource source(entity, s.poisonService_->GetSourceTypeId(entity), 0);
    s.projectileStatuses_->SynchronizeAbilities(
        unit, source, definition.plagueGun.has_value(), definition.acidPoolWeapon.has_value(),
        definition.lavaPoolWeapon.has_value(), definition.projectileStatus.has_value());
    for (const PassiveAbility& row : abilities) {
        AbilityHandle& handle = granted.*row.handle;
        if (!row.isWanted || handle.IsValid() || !row.ability.IsValid()) continue;
        // Configure has already stored the settings for this row. When the grant fails they are
        // withdrawn, so that no service keeps a configuration for an ability that the unit lacks.
        if (!PassiveAbilityGrant::TryGrant(unit, row.ability, source, row.displayName, handle)) row.undo();
    }

    // A registration without handles is not kept, so a missing entry means the same as an empty
    // one.
    if (granted.IsEmpty())
        s.towerPassiveAbilities_.erase(entity);
    else
        s.towerPassiveAbilities_[entity] = granted;
}

// A new slot must be added here and to the list in RemoveTowerPassiveAbilities. Left out here, a
// registration holding nothing else would be erased while its ability lives on.
bool CombatSession::TowerPassiveAbilityRegistration::IsEmpty() const {
    return !PoisonGunAbility.IsValid() && !SheepWeaponAbility.IsValid() && !ManaWeaponAbility.IsValid() &&
           !ManaMechanicAbility.IsValid() && !TowerMechanicAbility.IsValid();
}

bool CombatSession::RegisterTower(TowerBase* tower, const TowerMechanismDefinition& definition) {
    if (!active_ || !tower) return false;
    RegisterUnitDefinition(tower->AttributeDefinition());
    // A unit state needs the entity, which a tower that was released doesn't have any more.
    if (TryEnsureEntity(tower->Object()) && NeedsUnitState(*tower, tower->CombatEntity()))
        BindUnitState(tower, tower->AttributeDefinition(), UnitContext::Field);
    // Runs even if no entity could be had above: the stations and the managed set are still
    // brought up to date, and Run asks for the entity once more.
    return TowerRegistration(*this, *tower, definition).Run();
}

bool CombatSession::IsTowerMechanicManaged(const TowerBase* tower) const {
    return active_ && tower && migratedTowerObjectIds_.contains(tower->Object().InstanceId());
}

// Takes back the abilities and the configurations kept by entity. Direct providers are not among
// them; Unmanage clears those itself.
void CombatSession::RemoveTowerPassiveAbilities(EntityHandle entity, AbilitySystemComponent& abilitySystem) {
    // The entry leaves the map before the abilities are removed, so code that a removal sets off
    // finds no old handles there. The extracted node keeps them alive for the loop.
    if (const auto row = towerPassiveAbilities_.extract(entity)) {
        const TowerPassiveAbilityRegistration& granted = row.mapped();
        for (const AbilityHandle ability :
             {granted.PoisonGunAbility, granted.SheepWeaponAbility, granted.ManaWeaponAbility,
              granted.ManaMechanicAbility, granted.TowerMechanicAbility})
            if (abilitySystem.IsAbilityHandleValid(ability)) abilitySystem.RemoveAbility(ability);
    }
    // Done even when no entry was found: a tower with just a plague gun has no handle in the map,
    // because SynchronizeAbilities looks after those abilities, but it does have a configuration.
    poisonService_->SetPoisonGunStack(entity, 0);
    projectileStatuses_->Release(entity);
    sheepRuntime_->SheepWeaponRules()->Remove(entity);
    manaRuntime_->ManaWeapons()->RemoveManaWeaponPassiveConfig(entity);
    manaRuntime_->ManaMechanics()->RemoveManaMechanicPassiveConfig(entity);
    towerMechanics_->RemoveTowerMechanicPassiveConfig(entity);
    towerMechanics_->LaserTowers()->RemoveLaserTowerPassiveConfig(entity);
}

// ---- enemies

void CombatSession::RegisterEnemy(EnemyBase* enemy) {
    if (!active_ || !enemy) return;
    // The wound stack is kept by instance id, so one captured at an earlier death has to go before
    // the enemy starts a new life under the same id.
    wounds_->ClearDeathWoundStack(enemy->Object().InstanceId());
    const AbilitySystemComponent* unit = TryEnsureEntity(enemy->Object());
    // Skipped while the old entity is still waiting for its end. A later registration can then
    // bind the state, since NeedsUnitState still says so.
    if (unit && enemy->AttributeDefinition() && NeedsUnitState(*enemy, unit->Owner()))
        BindUnitState(enemy, enemy->AttributeDefinition(), UnitContext::Field);
}

void CombatSession::MarkEnemyDead(EnemyBase* enemy) {
    const EntityHandle entity = active_ && enemy ? entityMap_->GetEntity(&enemy->Object()) : EntityHandle();
    if (!entity.IsValid()) return;
    // Health and wounds are captured before the world learns of the death, while the entity still
    // stands as it was.
    enemy->CaptureHealthForDeath();
    wounds_->CaptureDeathWoundStack(enemy);
    world_->MarkOwnerDead(entity);
}

void CombatSession::NotifyEnemyDying(EnemyBase* enemy, EntityHandle deathEntity,
                                     SceneObject* killingSourceObject) {
    // Looks at the session and the entity map afresh at each call. If the enemy died as entity A
    // and a watcher caused it to be released and spawned again as B, the second check fails and
    // the new life doesn't explode.
    const auto isSameLife = [&] {
        return active_ && enemy && deathEntity.IsValid() &&
               entityMap_->GetRegisteredEntity(&enemy->Object()) == deathEntity;
    };
    if (isSameLife()) statusRuntime_->TriggerFrozenFogKillWatchers(enemy, killingSourceObject);
    // A watcher may have released the enemy.
    if (isSameLife()) sheepIntegration_->TryExplodeDyingSheep(enemy, deathEntity);
}

// ---- sheep

bool CombatSession::TryBeginSheepTransform(EnemyBase* enemy, TowerBase* source,
                                           const std::string& sheepEnemyId,
                                           std::function<void(EnemyBase*)> completed) {
    auto* sheep = enemy ? enemy->SheepIntegration() : nullptr;
    // Uses the integration that the enemy itself holds. Without an enemy or an integration the
    // result is false, and the callback is not handed on.
    return sheep && sheep->TryBeginSheepTransform(enemy, source, sheepEnemyId, std::move(completed));
}

bool CombatSession::IsPendingSheepTransform(EnemyBase* enemy) const {
    auto* sheep = enemy ? enemy->SheepIntegration() : nullptr;
    return sheep && sheep->IsPendingSheepTransform(enemy);
}

void CombatSession::CancelPendingSheepTransform(SceneObject* target) {
    const auto* unit = target ? target->TryGet<EntityWithData>() : nullptr;
    // A target that is null, is no unit or has no integration has nothing to cancel here.
    if (auto* sheep = unit ? unit->SheepIntegration() : nullptr) sheep->CancelPendingSheepTransform(target);
}

void CombatSession::PrepareSheepTowerForLoad(TowerBase* tower) {
    // Asks the tower's own integration, whereas TowerRegistration::Run goes straight to the
    // session's.
    if (auto* sheep = tower ? tower->SheepIntegration() : nullptr) sheep->PrepareSheepTowerForLoad(tower);
}

GameplaySource CombatSession::ResolveSheepGameplaySource(TowerBase* source, SceneObject* fallback) {
    if (!active_) return {};
    const Ref<TowerBase> tower = source;
    const AbilitySystemComponent* unit = ResolveTowerAbilitySystem(source);
    // Without a usable tower the environment stands as the source and the fallback supplies the
    // second value: a fallback with instance id 42 gives 42, no fallback gives 0. This also covers
    // a tower whose old entity is still waiting for its end.
    if (!unit) return {environmentSource_->Owner(), fallback ? fallback->InstanceId() : 0, 0};
    const EntityHandle entity = unit->Owner();
    // Resolving the component may have created an entity and bound the host, so the session, the
    // tower and its entity are checked again. If one of them no longer fits, the source is empty
    // rather than the environment.
    if (!active_ || !tower || !unit->IsOperational() || tower->CombatEntity() != entity) return {};
    return {entity, poisonService_->GetSourceTypeId(entity), 0};
}

}  // namespace game

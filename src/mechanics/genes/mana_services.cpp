/*
 * Carries a change of mana from the request to the listeners. A gain, a consumption or a restore
 * goes through one write path, which checks the unit and hands the change to its state; when the
 * state commits, a callback checks the unit again and announces the result. Listeners are called
 * from a snapshot, the total first and then either the restore or the delta. The root at the end
 * starts the resource before the services that use it and stops it after them.
 */
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_status_catalog.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/entity_with_data.h"
#include "mechanics/genes/mana_change_event_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "skills/missing_skill_runtime.h"

namespace game {

// ---- events

ManaChangeEventSnapshot ManaChangeEventService::Capture() const {
    ManaChangeEventSnapshot snapshot;
    if (disposed_) return snapshot;
    // The snapshot points back to this service, so that Tell can see a disposal that happens while
    // the listeners run.
    snapshot.owner_ = this;
    snapshot.totalChanged_ = TotalChanged.Capture();
    snapshot.deltaChanged_ = DeltaChanged.Capture();
    snapshot.restored_ = Restored.Capture();
    return snapshot;
}

Subscription ManaChangeEventService::SubscribeDelta(
    std::function<void(SceneObject*, std::int32_t, std::int32_t)> handler) {
    // An empty std::function would throw when called, so it is refused here; the caller gets an
    // empty subscription, as after disposal.
    if (disposed_ || !handler) return {};
    return DeltaChanged.Subscribe(std::move(handler));
}

void ManaChangeEventService::Dispose() {
    // Clearing the lists does not stop a snapshot that is already being told; this flag does,
    // because Tell reads it before each call.
    disposed_ = true;
    TotalChanged.Clear();
    DeltaChanged.Clear();
    Restored.Clear();
}

template <class Listeners, class... Arguments>
void ManaChangeEventSnapshot::Tell(const Listeners& listeners, Arguments... arguments) const {
    // The count is tested before owner_, so a snapshot without listeners does not follow an owner
    // that Capture left unset.
    for (std::size_t i = 0; i < listeners.Count() && !owner_->IsDisposed(); ++i)
        listeners.Call(i, arguments...);
}

void ManaChangeEventSnapshot::NotifyTotal(SceneObject* target, std::int32_t total) const {
    Tell(totalChanged_, target, total);
}

void ManaChangeEventSnapshot::NotifyDelta(SceneObject* target, std::int32_t delta, std::int32_t total) const {
    Tell(deltaChanged_, target, delta, total);
}

void ManaChangeEventSnapshot::NotifyRestored(SceneObject* target, std::int32_t total) const {
    Tell(restored_, target, total);
}

// ---- the resource

void ManaResourceService::Initialize(IntegerAttributeId resource) {
    resource_ = resource;
    disposed_ = false;
}

std::int32_t ManaResourceService::GetMana(EntityHandle entity) const {
    const AbilitySystemComponent* system =
        IsActive() ? session_.world.Entities().TryGetAbilitySystem(entity) : nullptr;
    // Zero means an empty store as well as no answer, be it an inactive service or an entity
    // without an ability system. A stored 3000000000 is returned as 2147483647.
    return system ? ClampToInt32(system->IntegerAttributes().Get(resource_)) : 0;
}

EntityHandle ManaResourceService::FindRegisteredEntity(const SceneObject* owner) const {
    return IsActive() ? session_.entityMap.GetRegisteredEntity(owner) : EntityHandle();
}

bool ManaResourceService::Ensure(SceneObject* owner) const {
    const AbilitySystemComponent* system = IsActive() ? session_.Ensure(owner) : nullptr;
    return system && IsCurrent(owner, system, system->Owner());
}

bool ManaResourceService::IsCurrent(const SceneObject* owner, const AbilitySystemComponent* system,
                                    EntityHandle entity) const {
    // The link is tested from both ends: the component must belong to the entity, and the object
    // must still be registered under it. An object that has since been given another entity fails
    // the second test even if the old component still works.
    return owner && system && system->IsOperational() && system->Owner() == entity &&
           FindRegisteredEntity(owner) == entity;
}

bool ManaResourceService::BlocksGain(const AbilitySystemComponent* system) const {
    return session_.services.StatusRuntime()->Definitions().ItemDisruption->BlocksManaGain(system);
}

void ManaResourceService::AddMana(SceneObject* owner, EntityHandle expectedEntity, std::int32_t amount) {
    // An invalid handle has to stop here, because Write takes it to mean that any unit of the
    // object will do.
    if (expectedEntity.IsValid() && FindRegisteredEntity(owner) == expectedEntity)
        Write(owner, amount, false, expectedEntity);
}

void ManaResourceService::SynchronizeRestored(SceneObject* owner) const {
    const EntityHandle entity = FindRegisteredEntity(owner);
    // Without an ability system GetMana would give 0, and listeners would be told of an empty
    // store that nobody has read.
    if (session_.world.Entities().TryGetAbilitySystem(entity))
        Notify(owner, entity, 0, GetMana(entity), true);
}

void ManaResourceService::Write(SceneObject* owner, std::int32_t value, bool restored,
                                EntityHandle expectedEntity) {
    // A change by 0 has no effect, but a restore to 0 is a real write.
    if (!IsActive() || !owner || (!restored && value == 0)) return;
    const bool isGain = !restored && value > 0;
    if (SceneObject* funnel = nullptr;
        isGain && MissingSkillRuntime::TryRedirectGeneratedMana(owner, funnel)) {
        owner = funnel;
        // The expected entity belongs to the first owner. If it were kept, the lookup below would
        // fetch that owner's component and IsCurrent would reject it for the funnel.
        expectedEntity = {};
    }
    const AbilitySystemComponent* system = expectedEntity.IsValid()
                                               ? session_.world.Entities().TryGetAbilitySystem(expectedEntity)
                                               : session_.Ensure(owner);
    // Only gains can be blocked, so a unit under such a status can still pay or be restored. After
    // a redirect it is the funnel that is asked.
    if (!system || !IsCurrent(owner, system, system->Owner()) || (isGain && BlocksGain(system))) return;

    const EntityHandle entity = system->Owner();
    const EntityWithData* host = owner->TryGet<EntityWithData>();
    const UnitStatePtr state = host ? host->BoundUnitState() : nullptr;
    // By now the ability system is known to be current, so a missing state or one of another
    // entity is a broken setup and not a case to skip quietly.
    if (!state || state->Entity() != entity) ThrowInvalidOperation("法力宿主必须先绑定统一单位状态。");

    // The write may have to wait for the world's next safe point.
    auto committed = [this, life = receiver_.GetLife(), unit = Ref<SceneObject>(owner), entity,
                      restored](const UnitResourceChange& change) {
        // The commit may come after this service has gone, so the life is tested before any member
        // is used. A unit that has gone arrives as null and is rejected by IsCurrent.
        if (life.IsAlive()) OnCommitted(unit.Get(), entity, change, restored);
    };
    // A restore sets the total, a gain or consumption shifts it: with 30 stored, a restore of 50
    // asks for 50 and a gain of 50 asks for 80. A negative total is raised to 0 first.
    if (restored)
        state->SetResource(UnitResource::Mana, std::max(0, value),
                           state->GetResourceReason("Resource.Mana.Restore", "Mana"), std::move(committed));
    else
        state->ChangeResource(
            UnitResource::Mana, value,
            state->GetResourceReason(isGain ? "Resource.Mana.Gain" : "Resource.Mana.Consume", "Mana"),
            std::move(committed));
}

void ManaResourceService::OnCommitted(SceneObject* owner, EntityHandle entity,
                                      const UnitResourceChange& change, bool restored) const {
    // The delta comes from the committed values, not from the amount asked for: a consumption of
    // 50 that takes 30 down to 0 is announced as -30. A restore to the same total is silent.
    if (change.before != change.after &&
        IsCurrent(owner, session_.world.Entities().TryGetAbilitySystem(entity), entity))
        Notify(owner, entity, ClampToInt32(change.after - change.before), ClampToInt32(change.after),
               restored);
}

void ManaResourceService::Notify(SceneObject* owner, EntityHandle entity, std::int32_t delta,
                                 std::int32_t total, bool restored) const {
    const ManaChangeEventSnapshot listeners = session_.services.ManaChanges()->Capture();
    // A listener to the total may destroy the unit or rebind it, so it is tested again before the
    // second message.
    const Ref<SceneObject> unit = owner;
    listeners.NotifyTotal(owner, total);
    // A restore does not count as a gain: from 10 to 40, listeners hear the total 40 and the
    // restore, but no delta of 30.
    if (restored && unit)
        listeners.NotifyRestored(owner, total);
    else if (delta != 0 &&
             IsCurrent(unit.Get(), session_.world.Entities().TryGetAbilitySystem(entity), entity))
        listeners.NotifyDelta(owner, delta, total);
}

// ---- the root

ManaCatalog ManaCatalog::Register(GameplayCatalogSet& catalogs, const CombatAttributeSchema& attributes) {
    return {attributes.Mana, ManaWeaponRuntimeService::RegisterPassiveAbility(catalogs),
            ManaMechanicRuntimeService::RegisterPassiveAbility(catalogs)};
}

void ManaRuntimeService::InitializeManaGameplay(const ManaCatalog& catalog) {
    ShutdownManaGameplay();
    manaDefinitions_ = catalog;
    // Until this call the resource reads as 0 and drops writes, so it comes before the services
    // that depend on it.
    manaResources_.Initialize(catalog.ManaResourceId);
    manaWeapons_.Initialize();
    manaMechanics_.Initialize();
}

void ManaRuntimeService::ShutdownManaGameplay() {
    manaGenes_.Shutdown();
    manaMechanics_.Shutdown();
    manaWeapons_.Shutdown();
    manaResources_.Dispose();
    manaDefinitions_ = {};
}

void ManaRuntimeService::RefreshManaAdjacentRecipients(TowerBase* tower) {
    manaMechanics_.RefreshLinkedObjects(tower);
}

void ManaRuntimeService::PrepareManaTowerForReload(TowerBase* tower) {
    manaWeapons_.PrepareManaTowerForReload(tower);
    manaMechanics_.PrepareManaTowerForReload(tower);
}

void ManaRuntimeService::OnManaGameplayEntityReleased(std::int32_t objectId) {
    manaWeapons_.OnEntityReleased(objectId);
    manaMechanics_.OnEntityReleased(objectId);
}

std::optional<float> ManaRuntimeService::TryGetManaThresholdBonus(const TowerBase* tower,
                                                                  EUnitProperty property) const {
    // A weapon bonus of 0 still counts as an answer; the mechanics are asked only when the
    // optional is empty.
    if (const auto bonus = manaWeapons_.TryGetManaThresholdBonus(tower, property)) return bonus;
    return manaMechanics_.TryGetManaThresholdBonus(tower, property);
}

void ManaProjectileEventReceiver::ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) {
    if (projectileRuntime_ && event.type == GameplayEventType::ProjectileBuilding && owner.IsOperational() &&
        owner.Owner() == entity_)
        projectileRuntime_->AppendManaProjectileRules(entity_, isWeapon_, event);
}

}  // namespace game

/*
 * Runs the live mechanisms of mana towers and mana weapons. A passive ability has a binding
 * installed for its entity, waits until it is cancelled, and then releases it. Meanwhile the
 * service passes delta and restore events to the active binding of the tower concerned, and the
 * binding shares mana and maintains its attribute source. Activation, cleanup and mana gifts can
 * all lead back into this code, so the map, the flags and the activation version are updated
 * before such calls or checked after them.
 */
#include "mechanics/genes/mana_tower_service.h"

#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_ability_owner_resolver.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/cleanup_batch.h"
#include "engine/time/waits.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_change_event_service.h"
#include "mechanics/genes/mana_runtime_service.h"

namespace game {
namespace {

// While it runs, the tower's mana mechanism or mana weapon is on, and adds to its shots.
class ManaPassiveAbility final : public GameplayAbility {
public:
    explicit ManaPassiveAbility(bool isWeapon) : isWeapon_(isWeapon) {}

    bool CanRebuildPassiveFromSave() const override { return true; }

    Task<void> ActivateAsync(AbilityContext context, CancellationToken token) override {
        const EntityWithData* owner = GameplayAbilityOwnerResolver::Resolve(context);
        if (!owner || !owner->Services()) co_return;
        // Holding the services keeps them, however late this run ends.
        const std::shared_ptr<const CombatHostServices> services = owner->Services();
        ManaRuntimeService& mana = *services->ManaRuntime();
        const ManaTowerService::ReleaseAction release =
            isWeapon_ ? mana.ManaWeapons()->ActivateManaWeapon(context.Owner())
                      : mana.ManaMechanics()->ActivateManaMechanic(context.Owner());
        // An empty action means that no binding was installed, so there is nothing to wait for or
        // undo.
        if (!release) co_return;

        // The event registration gets the address of this local, which therefore has to stay in
        // the coroutine's frame across the wait.
        ManaProjectileEventReceiver receiver(services->ProjectileRuntime(), context.Owner(), isWeapon_);
        CombatCleanupBatch batch;
        try {
            // Registration stands inside the try so that its failure also leads to the release
            // below.
            context.RegisterEvent(GameplayEventType::ProjectileBuilding, 0, 0, &receiver);
            co_await Never(token);
        } catch (...) {
            // Cancellation is the normal end and is not recorded. Any other failure is held back
            // until the release has run, then thrown by ThrowIfFailed.
            if (!token.IsCancelled()) batch.Record(std::current_exception());
        }
        receiver.Dispose();
        batch.Run(release);
        batch.ThrowIfFailed();
    }

private:
    // Nothing of a single run is stored in the ability; the receiver and the release action are
    // locals of the coroutine.
    bool isWeapon_;
};

}  // namespace

ManaTowerBinding::ManaTowerBinding(const StatusSession& session, TowerBase& tower, EntityHandle entity)
    : OwnerObject(&tower.Object()),
      OwnerId(tower.Object().InstanceId()),
      Entity(entity),
      Tower(&tower),
      session_(session) {}

const CombatHostServices& ManaTowerBinding::Services() const {
    return session_.services;
}

bool ManaTowerBinding::IsActive() const {
    // A tower that now carries another entity makes this false although the flag is still set, so
    // a later Deactivate still cleans up.
    return isActive_ && Tower && Tower->UnitState() && Tower->CombatEntity() == Entity;
}

void ManaTowerBinding::Activate() {
    // Set before OnActivate, since SetAttributeSource and the mana gifts do nothing while IsActive
    // is false. If the tower is no longer current, OnActivate is skipped but the flag stays, so
    // OnDeactivate must cope with an activation that never ran.
    isActive_ = true;
    ++activationVersion_;
    if (IsActive()) OnActivate();
}

void ManaTowerBinding::Deactivate() {
    // Clearing the flag at once makes a second or nested call return here.
    if (!std::exchange(isActive_, false)) return;
    ++activationVersion_;
    subscriptions_.Clear();
    CombatCleanupBatch batch;
    // Each step runs in the batch, so that a failure in one does not skip the other; the failure
    // is thrown at the end.
    batch.Run([&] { RemoveAttributeSource(); });
    batch.Run([&] { OnDeactivate(); });
    batch.ThrowIfFailed();
}

std::int32_t ManaTowerBinding::Mana() const {
    return Services().ManaResources()->GetMana(Entity);
}

void ManaTowerBinding::AddOwnMana(std::int32_t amount) const {
    if (amount > 0 && IsActive()) Services().ManaResources()->AddMana(OwnerObject.Get(), Entity, amount);
}

std::vector<Ref<FieldItem>> ManaTowerBinding::LinkedUnits(bool onlyAdjacent) const {
    std::vector<Ref<FieldItem>> units;
    if (!Tower) return units;
    for (const Ref<ILinkable>& link : Tower->links) {
        auto* unit = dynamic_cast<FieldItem*>(link.Get());
        // The cast gives null for a null link and for one that is no FieldItem. The tower itself
        // is left out, or GrantManaToSelfAndAdjacent would pay it twice.
        if (unit && unit != Tower.Get() && !unit->IsDead() &&
            (!onlyAdjacent || Tower->IsAdjacentLinkForGameplayRuntime(unit)))
            units.emplace_back(unit);
    }
    return units;
}

void ManaTowerBinding::GrantManaToSelfAndAdjacent(std::int32_t amount) {
    if (amount < 1 || !IsActive()) return;
    // Whoever hears of the mana may reload or release any of these units.
    const std::uint64_t activation = activationVersion_;
    // Each entity is noted before the first gift, so that AddMana can refuse an object that has
    // become another unit. An amount of 5 with two adjacent units makes three gifts, 15 in all.
    std::vector<std::pair<Ref<SceneObject>, EntityHandle>> recipients{{OwnerObject, Entity}};
    for (const Ref<FieldItem>& unit : LinkedUnits(true))
        recipients.emplace_back(&unit->Object(), unit->CombatEntity());
    // Switching the binding off or on raises the version, and the recipients still waiting then
    // get nothing.
    for (const auto& [recipient, entity] : recipients)
        if (activation == activationVersion_)
            Services().ManaResources()->AddMana(recipient.Get(), entity, amount);
}

AttributeDependencyInput ManaTowerBinding::Input(const FieldItem* unit, std::string_view key,
                                                 GameplayModifierValue value) {
    const UnitState* state = unit ? unit->UnitState() : nullptr;
    return {state ? state->Id() : UnitId(), InternedText(key), state ? state->Version() : 0, value};
}

float ManaTowerBinding::CurrentAttributeInput() const {
    return Services().AttributeContributions()->GetSourceValue(runtimeAttributeSource_);
}

void ManaTowerBinding::SetAttributeSource(std::string_view ruleId, EUnitProperty property,
                                          EPropertyBonusType bonus, float value,
                                          std::span<const AttributeDependencyInput> inputs) {
    // A source added after Deactivate would remain, because the next Deactivate returns at its
    // first test.
    if (IsActive())
        Services().AttributeContributions()->SetSource(runtimeAttributeSource_, OwnerObject.Get(), Entity,
                                                       ruleId, property, bonus, value, {}, inputs);
}

void ManaTowerBinding::RemoveAttributeSource() {
    // The handle is emptied before Remove runs, so a nested call cannot pass the same source
    // again.
    Services().AttributeContributions()->Remove(std::exchange(runtimeAttributeSource_, {}));
}

AbilityRuntimeId ManaTowerService::RegisterAbility(GameplayCatalogSet& catalogs, std::string assetId,
                                                   bool isWeapon) {
    const GameplayAbilityDefinitionBuilder builder{.assetId = std::move(assetId),
                                                   .executionPolicy = GameplayAbilityExecutionPolicy::Passive,
                                                   .logic = std::make_shared<ManaPassiveAbility>(isWeapon)};
    return catalogs.abilities.Register(builder.Build());
}

bool ManaTowerService::IsSessionCurrent() const {
    return isRunning_ && session_.isActive();
}

void ManaTowerService::Initialize() {
    // Drops earlier subscriptions first; otherwise a second start would deliver each mana event
    // twice.
    Shutdown();
    isRunning_ = true;
    const auto listenerOf = [this](const SceneObject* owner) {
        const BindingPtr* binding =
            owner && IsSessionCurrent() ? bindings_.Find(owner->InstanceId()) : nullptr;
        // Returns a shared pointer of its own, which keeps the binding alive through its handler
        // even if that handler has it removed from the map.
        return binding && (*binding)->IsActive() ? *binding : nullptr;
    };
    ManaChangeEventService& changes = *session_.services.ManaChanges();
    manaEvents_.Add(changes.DeltaChanged.Subscribe(
        [listenerOf](SceneObject* owner, std::int32_t delta, std::int32_t total) {
            if (const BindingPtr binding = listenerOf(owner)) binding->OnManaChanged(delta, total);
        }));
    manaEvents_.Add(changes.Restored.Subscribe([listenerOf](SceneObject* owner, std::int32_t total) {
        if (const BindingPtr binding = listenerOf(owner)) binding->OnManaRestored(total);
    }));
}

void ManaTowerService::Shutdown() {
    // The flag and the subscriptions go first, so mana that changes while the bindings clean up is
    // not passed to them.
    isRunning_ = false;
    manaEvents_.Clear();
    CombatCleanupBatch batch;
    // The map is emptied before the loop, so a release that comes from a Deactivate finds no entry
    // and cannot disturb the iteration.
    for (const auto& entry : std::exchange(bindings_, {})) batch.Run([&] { entry.second->Deactivate(); });
    batch.ThrowIfFailed();
}

ManaTowerService::BindingPtr ManaTowerService::FindBinding(const TowerBase* tower) const {
    const BindingPtr* binding =
        tower && IsSessionCurrent() ? bindings_.Find(tower->Object().InstanceId()) : nullptr;
    // A resting binding is returned too; a caller that needs a running one has to ask IsActive.
    return binding ? *binding : nullptr;
}

ManaTowerService::BindingPtr ManaTowerService::FindBinding(EntityHandle entity) const {
    BindingPtr binding = FindBinding(session_.entityMap.TryGetTower(entity));
    // The tower may still have a binding made for an earlier entity, which must not answer for
    // this one.
    return binding && binding->Entity == entity ? binding : nullptr;
}

void ManaTowerService::OnEntityReleased(std::int32_t objectId) {
    if (!bindings_.Contains(objectId)) return;
    const BindingPtr binding = bindings_.At(objectId);
    // Removed before it is deactivated, so a nested release finds nothing; the local pointer keeps
    // the binding alive until its cleanup is done.
    bindings_.Remove(objectId);
    binding->Deactivate();
}

void ManaTowerService::PrepareManaTowerForReload(const TowerBase* tower) {
    if (const BindingPtr binding = FindBinding(tower)) binding->Deactivate();
}

ManaTowerService::ReleaseAction ManaTowerService::Install(EntityHandle entity,
                                                          FunctionRef<BindingPtr(TowerBase&)> make) {
    const Ref<TowerBase> tower = session_.entityMap.TryGetTower(entity);
    if (!IsSessionCurrent() || !tower) return {};
    const std::int32_t id = tower->Object().InstanceId();
    // Ending the old binding runs its cleanup, which may end the session, lose the tower or
    // install a newer binding. All of this is therefore tested again below, and a newer binding is
    // left in place.
    OnEntityReleased(id);
    if (!IsSessionCurrent() || !tower || !session_.IsCurrent(&tower->Object(), entity) ||
        bindings_.Contains(id))
        return {};

    const BindingPtr binding = make(*tower);
    // Stored before activation, so that a lookup or mana event during OnActivate already finds it.
    bindings_.InsertOrAssign(id, binding);
    // The weak pointer does not prolong the binding's life. Once expired it locks to null, which
    // matches no stored binding, so a late release leaves a successor alone.
    const auto release = [this, id, own = std::weak_ptr(binding)] {
        if (const BindingPtr* stored = bindings_.Find(id); stored && *stored == own.lock())
            OnEntityReleased(id);
    };
    CombatCleanupBatch batch;
    batch.Run([&] { binding->Activate(); });
    // A failed activation has to be undone here, because the caller gets the exception and no
    // release action.
    if (batch.HasFailures()) batch.Run(release);
    batch.ThrowIfFailed();
    return release;
}

}  // namespace game

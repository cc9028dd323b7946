// The order in which a unit that leaves the field is taken out of the session's services.

#include "combat/session/combat_session.h"
#include "combat/session/session_service_headers.h"
#include "combat/session/unit_persistence.h"
#include "engine/base/cleanup_batch.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/unit_persistence_binding.h"
#include "mechanics/weight/weight_manager.h"

namespace game {

// One release of one object. A step may register the object anew; the steps after it then leave it alone.
class CombatSession::EntityReleaseContext {
public:
    // The entity is looked up once, before any step runs, and this handle stays the measure for
    // the whole release. Later steps may change the map, so IsCurrent compares what the map says
    // then with what it said here.
    EntityReleaseContext(CombatSession& session, SceneObject& object, bool forgets)
        : s(session),
          owner(&object),
          id(object.InstanceId()),
          entity(session.entityMap_->GetRegisteredEntity(&object)),
          forget(forgets) {}

    // Failures gather in the caller's batch, so ReleaseEntity can still unbind the host's unit
    // state before they are thrown.
    void FromAllServices(CombatCleanupBatch& batch) const;
    // Uses a batch of its own and throws when its table is done. It is reached through
    // ReleaseSkillSupport, which is also one step of the full release.
    void FromSkillSupport() const;

private:
    // Bits that are combined must all hold. Current | HadEntity is 3 and asks for both, while
    // Always sets no bit and so passes every test in Holds.
    enum When : unsigned {
        Always = 0,
        // The session is active, and the object has no other entity than the one being released.
        Current = 1,
        // Tells of the handle found at construction, not of what the map holds by the time the
        // step runs.
        HadEntity = 2,
        Forgets = 4,
        // An "or" needs its own bit, since HadEntity | Forgets would demand both. An object that
        // never had an entity still passes when it is to be forgotten.
        HadEntityOrForgets = 8,
    };
    struct Step {
        unsigned when;
        void (*run)(const EntityReleaseContext& r, CombatSession& s);
    };

    // An object with no entity in the map counts as current, so units without one are released
    // too. If it had none at the start and has gained one since, the new handle differs from the
    // invalid one and the answer is false.
    bool IsCurrent() const {
        if (!s.active_) return false;
        const EntityHandle now = s.entityMap_->GetRegisteredEntity(owner);
        return !now.IsValid() || now == entity;
    }
    // For Current | HadEntityOrForgets, which is 9, an object without an entity but with forget
    // set passes the bit of 8 and is then judged by IsCurrent. That test comes last, so the map is
    // asked only when the cheaper conditions hold.
    bool Holds(unsigned when) const {
        const bool hadEntity = entity.IsValid();
        return (!(when & HadEntity) || hadEntity) && (!(when & Forgets) || forget) &&
               (!(when & HadEntityOrForgets) || hadEntity || forget) && (!(when & Current) || IsCurrent());
    }
    // The condition is tested right before its step and not for the whole table up front. A step
    // that registers the object anew thereby switches off the Current steps after it, while steps
    // that lack that bit go on with the old handle.
    void Run(std::span<const Step> steps, CombatCleanupBatch& batch) const {
        for (const Step& step : steps)
            if (Holds(step.when)) batch.Run([&] { step.run(*this, s); });
    }
    // For tables that report on their own. When such a table runs inside a step of the full
    // release, its exception becomes the failure of that one step.
    void Run(std::span<const Step> steps) const {
        CombatCleanupBatch batch;
        Run(steps, batch);
        batch.ThrowIfFailed();
    }

    void OnGameplayEntityReleased() const;
    void RemovePassiveAbilities() const;
    void DestroyEntity() const;

    // The context borrows session and object. It is built as a temporary for a single call and
    // must not be stored.
    CombatSession& s;
    SceneObject* const owner;
    const std::int32_t id;
    // Invalid when the object had none.
    const EntityHandle entity;
    // Both a condition for steps and an argument handed on to services. Nothing in the skill
    // support table reads it, which is why ReleaseSkillSupport can pass false.
    const bool forget;
};

// A row a line, however long: these are tables.
// clang-format off
#define STEP(when, ...) {when, []([[maybe_unused]] const EntityReleaseContext& r, [[maybe_unused]] CombatSession& s) { __VA_ARGS__; }}

// The order matters at the end: passive abilities are taken off while the ability system can still
// be found, DestroyEntity follows, and DetachRoot comes last, so the map can resolve the entity
// for the steps before it. Rows with HadEntity alone work purely by the old handle, so they run
// even if the object has a new entity by then.
void CombatSession::EntityReleaseContext::FromAllServices(CombatCleanupBatch& batch) const {
    // The lambdas capture nothing and so convert to plain function pointers, which lets the table
    // be a compile-time constant. Whatever a row needs must come through r or s.
    static constexpr Step kSteps[] = {
        STEP(HadEntity,                    s.damageNegation_->Release(r.entity)),
        STEP(HadEntity,                    s.wallHitArmor_->Release(r.entity)),
        STEP(Current,                      s.enemyTraits_->Release(r.owner)),
        STEP(Current,                      s.invincibility_->Release(r.owner)),
        STEP(Current,                      s.armorRetention_->Release(r.owner)),
        STEP(Current,                      r.entity.IsValid() ? s.coatingRuntime_->RemoveNewCoating(r.owner, r.entity) : s.coatingRuntime_->RemoveNewCoating(r.owner)),
        STEP(Current,                      s.ReleaseSkillSupport(r.owner)),
        STEP(Current,                      s.traps_->Remove(r.id, r.forget)),
        STEP(Current,                      s.guardCombat_->RemoveGuardTower(r.id)),
        STEP(Current,                      s.connectors_->RemoveSource(r.id, r.entity)),
        STEP(Current,                      s.guardCommanderMarks_->Remove(r.owner)),
        STEP(Current,                      s.dynamicGenes_->ClearDynamicGeneLinks(r.owner)),
        STEP(Current,                      s.dynamicGenes_->RemoveDynamicGeneSource(r.id)),
        STEP(Current,                      s.economyCharge_->Remove(r.id)),
        STEP(Current,                      s.damageLifecycle_->Remove(r.id)),
        STEP(Current,                      s.topologyGenes_->Remove(r.id)),
        STEP(Current,                      s.geneLaserNetworks_->Remove(r.id)),
        STEP(Current,                      s.wounds_->ClearDeathWoundStack(r.id)),
        STEP(Current,                      s.towerMechanics_->Modifiers()->OnEntityReleased(r.id)),
        STEP(Current,                      s.lifeStealRecovery_->Release(r.owner)),
        STEP(Current,                      s.migratedTowerObjectIds_.erase(r.id)),
        STEP(Current | HadEntity,          r.RemovePassiveAbilities()),
        STEP(Current | HadEntity,          s.projectileStatuses_->Release(r.entity)),
        STEP(Current | HadEntity,          s.sheepRuntime_->SheepWeaponRules()->Remove(r.entity)),
        STEP(Current | HadEntity,          s.manaRuntime_->ManaWeapons()->RemoveManaWeaponPassiveConfig(r.entity)),
        STEP(Current | HadEntity,          s.manaRuntime_->ManaMechanics()->RemoveManaMechanicPassiveConfig(r.entity)),
        STEP(Current | HadEntity,          s.towerMechanics_->RemoveTowerMechanicPassiveConfig(r.entity)),
        STEP(Current | HadEntity,          s.towerMechanics_->LaserTowers()->RemoveLaserTowerPassiveConfig(r.entity)),
        STEP(HadEntity,                    s.poisonService_->UnregisterSource(r.entity)),
        STEP(Current | HadEntityOrForgets, r.OnGameplayEntityReleased()),
        STEP(Current | Forgets,            s.reusableAbilitySystems_.Remove(r.id)),
        STEP(Current | Forgets,            WeightManager::ReleasePersistentBonusWeight(r.owner)),
        STEP(Current | HadEntity,          r.DestroyEntity()),
        STEP(Current | HadEntity,          s.entityMap_->DetachRoot(r.owner, r.entity)),
    };
    Run(kSteps, batch);
}

// These services are asked by object and not by entity handle, so an object that never had an
// entity goes through the same rows.
void CombatSession::EntityReleaseContext::FromSkillSupport() const {
    static constexpr Step kSteps[] = {
        STEP(Current, s.reverseMovement_->Clear(r.owner)),
        STEP(Current, s.passiveSkillProjectiles_->Release(r.owner)),
        STEP(Current, s.spikes_->ClearNamedStacks(r.owner)),
        STEP(Current, s.woundRetaliations_->Release(r.owner)),
        STEP(Current, s.campFood_->Release(r.owner)),
        STEP(Current, s.nextAttackExplosions_->Release(r.owner)),
        STEP(Current, s.chargingCompensation_->Release(r.owner)),
        STEP(Current, s.attributeContributions_->Release(r.owner)),
    };
    Run(kSteps);
}

// The services that know a unit by its object's id alone.
void CombatSession::EntityReleaseContext::OnGameplayEntityReleased() const {
    // The rows say Always because the step that leads here has already tested Current. The test is
    // not repeated between them, so a new row must not count on being skipped after a new
    // registration.
    static constexpr Step kSteps[] = {
        STEP(Always,  s.linkedProjectiles_->ReleaseEntity(r.id, r.forget)),
        STEP(Always,  s.linkedCombat_->ReleaseEntity(r.id, r.forget)),
        STEP(Always,  s.linkedSpikes_->Remove(r.id)),
        STEP(Always,  s.spikes_->Release(r.id, r.forget)),
        STEP(Always,  s.sheepIntegration_->ReleaseSheepRegistrations(r.id)),
        STEP(Always,  s.manaRuntime_->OnManaGameplayEntityReleased(r.id)),
        STEP(Always,  s.manaRuntime_->OnManaGeneGameplayEntityReleased(r.id, r.forget)),
        STEP(Always,  s.towerMechanics_->OnTowerMechanicEntityReleased(r.id, r.forget)),
        STEP(Always,  s.towerMechanics_->LaserTowers()->OnLaserTowerEntityReleased(r.id, r.forget)),
        STEP(Always,  s.statusRuntime_->FrozenFogRuntime()->ReleaseEntity(r.id)),
        STEP(Always,  s.geneRegistration_->ReleaseObject(r.id, r.entity)),
        STEP(Always,  s.fixedWeights_->Release(r.id)),
        STEP(Always,  s.fixedAssets_->Remove(r.id)),
        STEP(Always,  s.attributeRuntime_->ReleaseObject(r.id, r.forget)),
        STEP(Forgets, s.statusHostService_->ForgetObject(r.id)),
    };
    Run(kSteps);
}

#undef STEP
// clang-format on

void CombatSession::EntityReleaseContext::RemovePassiveAbilities() const {
    // A unit whose ability system is gone yields null here, and then only its row in the table is
    // erased.
    if (AbilitySystemComponent* unit = s.world_->Entities().TryGetAbilitySystem(entity))
        s.RemoveTowerPassiveAbilities(entity, *unit);
    // A dead unit has lost its abilities already, but not its row.
    s.towerPassiveAbilities_.erase(entity);
}

// RemoveByEntity answers whether a unit state was there to remove. Only an entity without one has
// its ability system destroyed directly, and not after the world has been disposed.
void CombatSession::EntityReleaseContext::DestroyEntity() const {
    // A unit state takes its ability system along.
    if (!s.unitStates_->RemoveByEntity(entity) && !s.world_->IsDisposed())
        s.world_->DestroyAbilitySystem(entity);
}

// Does nothing without an owner or in an inactive session. Shutdown clears active_ before its
// first step, so releases that its steps set off end here.
void CombatSession::ReleaseEntity(SceneObject* owner, bool forgetReusableState) {
    if (!active_ || !owner) return;
    const Ref<EntityWithData> host = owner->TryGet<EntityWithData>();
    // The shared pointer keeps the old state alive through all the steps. A new state therefore
    // cannot take over its address, and the comparison below can tell the two apart.
    const std::shared_ptr<UnitState> released = host ? host->BoundUnitState() : nullptr;

    CombatCleanupBatch batch;
    EntityReleaseContext(*this, *owner, forgetReusableState).FromAllServices(batch);
    // A host that was bound anew meanwhile keeps its new state.
    if (host && released && host->BoundUnitState() == released) {
        // The binding is optional. It and the host are both given the old state's pointer, to name
        // the state that is being let go.
        if (UnitPersistenceBinding* persistence = PersistenceOf(*host))
            persistence->ClearUnitState(released.get());
        host->ClearUnitState(released.get());
    }
    // Thrown only now, so a failed service does not leave the host bound to a state that has been
    // released.
    batch.ThrowIfFailed();
}

// Builds a context of its own, so the entity is looked up afresh even when this runs as a step of
// a full release.
void CombatSession::ReleaseSkillSupport(SceneObject* owner) {
    if (owner) EntityReleaseContext(*this, *owner, false).FromSkillSupport();
}

void CombatSession::ClearLinkedProjectileProviders(SceneObject* target) {
    if (target) linkedProjectiles_->ClearLinkedContributions(target);
}

}  // namespace game

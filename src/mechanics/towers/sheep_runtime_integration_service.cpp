/*
 * Switches a session's sheep services on and off, and passes enemy deaths, requests and removals
 * on to them. Initialize copies the definitions, raises the runtime's flag and listens for two
 * death events; ClearRuntimeServices lowers the flag and empties what the services hold. Starting,
 * arming and counting depend on IsActive, while the removals by object id work without it, so late
 * clean-up still gets through. SheepGameplayRuntime reaches the same services through the enemy's
 * own integration, which may be null.
 */
#include "mechanics/towers/sheep_runtime_integration_service.h"

#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/statuses/status_session.h"
#include "core/events/events_manager.h"
#include "engine/base/cleanup_batch.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/sheep_identity.h"
#include "mechanics/towers/sheep_runtime_service.h"

namespace game {

using Integration = SheepRuntimeIntegrationService;

bool SheepRuntimeService::IsActive() const {
    return isInitialized_ && session_.isActive();
}

bool SheepRuntimeService::IsInPlay(const EntityWithData* unit) const {
    return unit && IsActive() && session_.world.Entities().IsValid(unit->CombatEntity());
}

// Not const, because IsPending drops a stale registration while it looks. With the services off
// even a real sheep gives false here, unlike in SheepGameplayRuntime::IsSheep.
bool SheepRuntimeService::IsSheep(const EnemyBase* enemy) {
    return IsActive() && (SheepIdentity::IsActualSheep(enemy) || pendingSheepTransforms_.IsPending(enemy));
}

void Integration::Initialize(const SheepCatalogDefinitions& definitions) {
    // On a second Initialize this takes off the listeners and registrations of the first. Before
    // that it returns at once, as the flag is still down.
    ClearRuntimeServices();
    runtime_.definitions_ = definitions;
    runtime_.isInitialized_ = true;
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this, &Integration::NotifyEnemyDead);
    EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(
        this, &Integration::NotifyIndividualEnemyDead);
}

void Integration::ClearRuntimeServices() {
    // The flag goes down before the rest, so code that the clean-up sets off finds the services
    // inactive, and a repeated call does nothing.
    if (!std::exchange(runtime_.isInitialized_, false)) return;
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &Integration::NotifyEnemyDead);
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this,
                                                                    &Integration::NotifyIndividualEnemyDead);
    runtime_.definitions_ = {};
    runtime_.BombSheepRegistry()->Clear();
    runtime_.SheepKillGrowth()->Clear();
    runtime_.LanolinVial()->Clear();
    runtime_.BombSheepInfection()->Clear();
    runtime_.SheepWeaponRules()->Clear();
    std::vector<PendingSheepTransformRegistration> pending;
    // No due frame exceeds the maximum, so this empties the queue into pending before their
    // effects come off.
    runtime_.PendingSheepTransforms()->TakeDue(std::numeric_limits<std::int32_t>::max(), pending);
    CombatCleanupBatch batch;
    batch.Dispose(runtime_.LinkedSheepGrowth());
    for (const auto& registration : pending) batch.Run([&] { registration.RemoveEffect(); });
    batch.ThrowIfFailed();
}

bool Integration::TryBeginSheepTransform(EnemyBase* enemy, TowerBase* source, const std::string& sheepEnemyId,
                                         const std::function<void(EnemyBase*)>& onTransformed) {
    // Begin checks for null, an inactive session and immunity. No bomb goes with the request, so
    // arming is left to onTransformed or a later ArmBombSheep.
    return runtime_.SheepTransformRequests()->Begin(enemy, source, sheepEnemyId, onTransformed);
}

bool Integration::IsPendingSheepTransform(const EnemyBase* enemy) const {
    return runtime_.IsActive() && runtime_.PendingSheepTransforms()->IsPending(enemy);
}

void Integration::CancelPendingSheepTransform(SceneObject* target) {
    if (runtime_.IsActive()) runtime_.PendingSheepTransforms()->Cancel(target);
}

void Integration::ArmBombSheep(EnemyBase* enemy, const BombSheepSnapshot& snapshot) {
    if (runtime_.IsActive() && SheepIdentity::IsActualSheep(enemy))
        runtime_.BombSheepRegistry()->Arm(enemy, snapshot);
}

bool Integration::TryExplodeDyingSheep(EnemyBase* enemy, EntityHandle deathEntity) {
    if (!runtime_.IsActive() || !enemy) return false;
    // The object may be on another life already, so the entity that died is passed along with the
    // id.
    const auto bomb = runtime_.BombSheepRegistry()->TryConsume(enemy->Object().InstanceId(), deathEntity);
    if (bomb)
        runtime_.BombSheepExplosion()->ExplodeAndInfect(&enemy->Object(), enemy->Transform().Position(),
                                                        *bomb);
    return bomb.has_value();
}

void Integration::PrepareSheepTowerForLoad(TowerBase* tower) {
    if (!tower) return;
    runtime_.SheepKillGrowth()->Remove(tower->Object().InstanceId());
    runtime_.BombSheepInfection()->Remove(tower->Object().InstanceId());
}

void Integration::ReleaseSheepRegistrations(std::int32_t objectId) {
    // The object may be at either end of a link.
    runtime_.LinkedSheepGrowth()->RemoveSource(objectId);
    runtime_.LinkedSheepGrowth()->RemoveTarget(objectId);
    runtime_.LanolinVial()->Remove(objectId);
    runtime_.SheepKillGrowth()->Remove(objectId);
    runtime_.BombSheepInfection()->Remove(objectId);
    runtime_.BombSheepRegistry()->Remove(objectId);
    runtime_.PendingSheepTransforms()->TryTake(objectId);
}

// Towers grow only from real sheep; the vial also counts an enemy that died on its way to being one.
void Integration::NotifyEnemyDead(EnemyBase* enemy, const std::string& /*sourceId*/) {
    if (!runtime_.IsSheep(enemy)) return;
    // Taken before the listeners run, to tell afterwards whether the enemy is still there and
    // still dead.
    const Ref<EnemyBase> sheep(enemy);
    if (SheepIdentity::IsActualSheep(enemy)) runtime_.SheepKillGrowth()->NotifySheepKilled();
    // A listener of the growth may have ended the session, or given the sheep's object a new life.
    if (runtime_.IsActive() && sheep && sheep->IsDead()) runtime_.LanolinVial()->NotifySheepKilled();
}

void Integration::NotifyIndividualEnemyDead(EnemyBase* enemy, std::int32_t killerEntityId) {
    if (runtime_.IsActive() && SheepIdentity::IsActualSheep(enemy))
        runtime_.LinkedSheepGrowth()->NotifySheepKilled(killerEntityId);
}

bool SheepGameplayRuntime::IsSheep(const EnemyBase* enemy) {
    return SheepIdentity::IsActualSheep(enemy) ||
           (enemy && enemy->SheepIntegration() && enemy->SheepIntegration()->IsPendingSheepTransform(enemy));
}

void SheepGameplayRuntime::BeginSheepTransform(EnemyBase* enemy, TowerBase* source,
                                               const std::string& sheepEnemyId,
                                               const std::function<void(EnemyBase*)>& onTransformed) {
    // A refusal isn't reported; onTransformed then simply isn't called.
    if (enemy && enemy->SheepIntegration())
        enemy->SheepIntegration()->TryBeginSheepTransform(enemy, source, sheepEnemyId, onTransformed);
}

}  // namespace game

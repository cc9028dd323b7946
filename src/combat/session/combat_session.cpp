// The session's life, its frame and the combat phase.

#include "combat/session/combat_session.h"

#include "combat/session/session_service_headers.h"
#include "combat/statuses/combat_runtime_row.h"
#include "core/logging/game_log.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/scope_exit.h"
#include "engine/time/time_service.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"

namespace game {
// The parameter is moved from in the first initializer, so the plain pointers are read from
// content_ and not from the argument. This relies on content_ being declared before them in the
// class, since members are initialized in the order of declaration.
CombatSession::CombatSession(Key, CombatSessionContent content)
    : content_(std::make_unique<CombatSessionContent>(std::move(content))),
      world_(content_->world.get()),
      entityMap_(content_->entityMap.get()),
      poisonService_(content_->poisonService.get()),
      statusHostService_(content_->statusService.get()) {
    // Set here and not with the other services, so the bundle can lead to the session from the
    // moment it is constructed.
    entityLifecycle_ = this;
}

// A destructor must not let an exception out, or the program terminates; what Dispose throws is
// therefore logged. The services are then released one by one from the back, since a vector's own
// destruction promises no order and a later service may hold references to earlier ones.
CombatSession::~CombatSession() {
    try {
        Dispose();
    } catch (...) {
        GameLog::LogException(std::current_exception());
    }
    while (!owned_.empty()) owned_.pop_back();
}

// Only the first call gets past the lifecycle; later ones return at once. The services shut down
// while the unit states and the world still exist, then those two are disposed. The batch collects
// failures, and they are thrown only after CompleteShutdown, so a failing step cannot leave the
// lifecycle half closed.
void CombatSession::Dispose() {
    if (!lifecycle_.TryBeginShutdown()) return;
    // Set before any service is shut down: IsCurrentSession() turns false, so callbacks raised by
    // the shutdown start no further ticks or phase events.
    disposed_ = true;
    CombatCleanupBatch batch;
    batch.Run([this] { ShutdownSessionServices(); });
    batch.Dispose(unitStates_);
    batch.Dispose(world_);
    lifecycle_.CompleteShutdown();
    batch.ThrowIfFailed();
}

void CombatSession::ShutdownSessionServices() {
    // The flag is cleared before Shutdown runs, so it cannot run twice, and SetCombatPhase and
    // SetGameplayPaused already return without effect during it. A session whose runtime was never
    // initialized skips it.
    if (std::exchange(runtimeInitialized_, false)) Shutdown();
}

const std::shared_ptr<const CombatAttributeSchema>& CombatSession::UnitAttributeSchema() const {
    // A reference into content_. Copy the shared pointer to keep the schema longer than the
    // session.
    return content_->combatAttributes;
}

LightPhysicsQueries* CombatSession::ProjectileQueries() const {
    // Tests the completed shutdown and not its start, so services can still reach the queries
    // while they shut down.
    return shutdownCompleted_ ? nullptr : content_->projectileQueries;
}

void CombatSession::SetGameplayPaused(bool paused) {
    // Outside an open, initialized session the request is dropped and the flag keeps its last
    // value.
    if (runtimeInitialized_ && lifecycle_.IsOpen()) gameplayPaused_ = paused;
}

// ---- the frame

bool CombatSession::MayTick() const {
    // Unit states with pending transitions hold back the whole frame, so no service works on a
    // unit that is halfway between two states.
    if (!IsCurrentSession() || gameplayPaused_ || unitStates_->HasPendingTransitions()) return false;
    const SaveManager* saves = SaveManager::TryGetExisting();
    // With no save manager there is nothing that could block, so the answer is yes.
    return !saves || !saves->IsGameplayRestoreBlocked();
}

// One row of a frame table. `run` is a plain function pointer, so the lambdas in the tables may
// capture nothing and get the session and the clock as arguments; `name` appears in the log when
// the step fails.
struct CombatSession::FrameStep {
    const char* name;
    void (*run)(CombatSession& s, const FrameClock& clock);
};

void CombatSession::RunIsolated(std::span<const FrameStep> steps, std::uint32_t& failedSteps) {
    const FrameClock& clock = TimeService::Current().Clock();
    // The session is checked before each step, so when one of them ends it the remaining steps are
    // skipped.
    for (std::size_t i = 0; i < steps.size() && IsCurrentSession(); ++i) {
        try {
            steps[i].run(*this, clock);
        } catch (...) {
            // Bit i stands for step i. If step 2 fails while failedSteps is 1, bit is 4: exchange
            // returns 1, 1 & 4 is 0, so the failure is logged and the mask becomes 5. At the next
            // failure 5 & 4 is not 0 and the log is skipped. The step itself is still run every
            // frame.
            const std::uint32_t bit = 1u << i;
            if (std::exchange(failedSteps, failedSteps | bit) & bit) continue;
            GameLog::LogErrorFormat("The tick of {0} failed; further failures of it are not logged. {1}",
                                    steps[i].name, DescribeFailure(std::current_exception()));
        }
    }
}

// A row a line, however long: these are tables.
// clang-format off
#define STEP(name, ...) {name, [](CombatSession& s, [[maybe_unused]] const FrameClock& clock) { __VA_ARGS__; }}

void CombatSession::Tick(bool inCombat) {
    // The order of the rows is the order of the services in a frame, so moving a row changes what
    // a later service sees. Rows differ in what they take from the clock: a time step, the whole
    // frame, or nothing.
    static constexpr FrameStep kSteps[] = {
        STEP("traps",                 s.Traps()->Tick(clock.Delta())),
        STEP("coatings",              s.CoatingRuntime()->Tick(clock.Delta())),
        STEP("invincibility",         s.Invincibility()->Tick(clock.Delta())),
        STEP("pending genes",         s.GeneRegistration()->RegisterPendingGenes()),
        STEP("dynamic genes",         s.DynamicGenes()->TickDynamicGeneGameplay(clock.Delta())),
        STEP("economy charge",        s.EconomyCharge()->Tick(clock.Delta())),
        STEP("damage lifecycle",      s.DamageLifecycle()->Tick(clock.Delta())),
        STEP("topology genes",        s.TopologyGenes()->Tick()),
        STEP("gene laser networks",   s.GeneLaserNetworks()->Tick(clock.Delta())),
        STEP("obstacles",             s.Obstacles()->Tick(clock.Delta())),
        STEP("charging compensation", s.ChargingCompensation()->Tick()),
        STEP("tower mechanics",       s.TowerMechanics()->Dispatch()->Tick(clock.Delta())),
        STEP("mana genes",            s.ManaRuntime()->ManaGenes()->Tick()),
        STEP("reverse movement",      s.ReverseMovement()->Tick(clock.Delta())),
        STEP("enemy traits",          s.EnemyTraits()->Tick(clock.Delta())),
        STEP("linked combat",         s.LinkedCombat()->Tick(clock.Delta())),
        STEP("projectiles",           s.ProjectileRuntime()->Tick(clock.Frame())),
        STEP("seed activation",       s.TowerMechanics()->TickSeedActivationGameplay()),
        STEP("water puddles",         s.WaterPuddles()->Tick()),
        STEP("sheep transforms",      s.SheepRuntime()->SheepTransformRequests()->Tick(clock.Frame(), *s.SheepRuntime()->SheepReplacement())),
        STEP("effects",               s.World()->Tick()),
    };
    // The table has 21 rows, so bits 0 to 20 are in use. A 33rd row would shift by 32, which is
    // undefined for a 32-bit value.
    static_assert(std::size(kSteps) <= 32, "each step has one bit in failedTickSteps_");
    // A held-back frame also leaves the combat phase alone. Nothing is lost by that, as the wanted
    // phase is passed in again with the next call.
    if (!MayTick()) return;
    // A step may end the session, and with it its owner's hold on it.
    const auto self = shared_from_this();
    // Comes before the steps, so units carry the right combat tag when the services tick.
    SetCombatPhase(inCombat);
    RunIsolated(kSteps, failedTickSteps_);
}

void CombatSession::FlushWeightConsumers() {
    static constexpr FrameStep kSteps[] = {
        STEP("economy charge's weights",  s.EconomyCharge()->FlushWeightConsumers()),
        STEP("tower mechanics' weights",  s.TowerMechanics()->Dispatch()->FlushWeightConsumers()),
        STEP("mana mechanics' weights",   s.ManaRuntime()->ManaMechanics()->FlushWeightConsumers()),
        STEP("dynamic genes' weights",    s.DynamicGenes()->FlushWeightConsumers()),
        STEP("enemy traits' weights",     s.EnemyTraits()->FlushWeightConsumers()),
    };
    // Asked again and not taken over from Tick, since the session may have been paused or ended
    // between the two calls.
    if (!MayTick()) return;
    const auto self = shared_from_this();
    // Has a mask of its own: bit 0 means the economy charge's weights here but the traps in Tick,
    // so sharing one mask would silence the wrong step.
    RunIsolated(kSteps, failedFlushSteps_);
}

#undef STEP
// clang-format on

// ---- the combat phase

void CombatSession::SetCombatPhase(bool inCombat) {
    bool shouldDispatch = false;
    if (!runtimeInitialized_) return;
    // Gets the wanted and the present phase and reports through shouldDispatch whether this call
    // has to do the telling.
    lifecycle_.TryBeginCombatPhaseTransition(inCombat, combatPhaseActive_, shouldDispatch);
    if (!shouldDispatch) return;

    const auto self = shared_from_this();
    // Declared after `self` and so destroyed before it: the transition is closed, also when an
    // exception leaves, while the session is sure to be alive.
    const ScopeExit end([this] { lifecycle_.EndCombatPhaseTransition(); });
    std::exception_ptr firstFailure;
    do {
        // A phase left pending during a dispatch is written into inCombat and served by the next
        // pass. If it equals the phase the units already know, nothing is sent. Example: a start
        // is being told and an end arrives; the second pass runs with false and tells the end.
        if (IsCurrentSession() && combatPhaseActive_ != inCombat) DispatchCombatPhase(inCombat, firstFailure);
    } while (lifecycle_.TryTakePendingCombatPhase(inCombat));
    if (firstFailure) std::rethrow_exception(firstFailure);
}

// Every unit is served whatever fails: the tag is counted, so one that was missed would keep it for good.
void CombatSession::DispatchCombatPhase(bool inCombat, std::exception_ptr& firstFailure) {
    // Changed before the units are told, so a listener that asks CombatPhaseActive() gets the new
    // phase.
    combatPhaseActive_ = inCombat;
    // Listeners may register and release units.
    for (const auto& [id, registration] : reusableAbilitySystems_)
        combatPhaseTargets_.push_back(registration.AbilitySystem->Owner());
    const GameplayTagId tag = content_->statusDefinitions.CombatPhaseTag;
    GameplayEvent event;
    event.type = inCombat ? GameplayEventType::CombatStarted : GameplayEventType::CombatEnded;
    event.source = environmentSource_->Owner();

    for (const EntityHandle entity : combatPhaseTargets_) {
        // Looks the unit up by its handle before every single step, so one that was released by an
        // earlier listener, or by its own, is passed over. Once the session has ended no more
        // units are served. Only the first failure is kept, and the loop goes on.
        const auto withUnit = [&](auto step) {
            try {
                auto* unit = IsCurrentSession() ? world_->Entities().TryGetAbilitySystem(entity) : nullptr;
                if (unit) step(*unit);
            } catch (...) {
                if (!firstFailure) firstFailure = std::current_exception();
            }
        };
        event.target = entity;
        // Listeners of both events find the tag on their unit.
        if (inCombat) withUnit([&](AbilitySystemComponent& unit) { unit.AddLooseTag(tag); });
        withUnit([&](AbilitySystemComponent& unit) { unit.SendEvent(event); });
        // Taken off in a step of its own after the event, so it also happens when a listener of
        // the event has thrown.
        if (!inCombat) withUnit([&](AbilitySystemComponent& unit) { unit.RemoveLooseTag(tag); });
    }
    // Emptied for the next dispatch, which appends to it; leftover handles would be told twice.
    combatPhaseTargets_.clear();
}

// ---- rules of shots and damage

void CombatSession::AppendManaWeaponRules(ProjectileHitRuleWriter& rules, EntityHandle entity) {
    if (active_) manaRuntime_->ManaWeapons()->AppendManaWeaponRules(rules, entity);
}

void CombatSession::AppendManaMechanicProjectileRules(EntityHandle entity, GameplayEvent& event) {
    if (active_) manaRuntime_->ManaMechanics()->AppendManaMechanicProjectileRules(entity, event);
}

float CombatSession::ResolveManafireTNTBonusDamagePercent(SceneObject* source) const {
    // Without an active session the bonus is 0, which adds nothing to the damage.
    return active_ ? manaRuntime_->ManaGenes()->ResolveManafireTNTBonusDamagePercent(source) : 0;
}

std::int32_t CombatSession::ResolveManablightProjectilePoisonStack(SceneObject* source,
                                                                   std::int32_t baseStack) const {
    // The neutral answer is the stack count that came in: a base of 3 stays 3.
    return active_ ? manaRuntime_->ManaGenes()->ResolveManablightProjectilePoisonStack(source, baseStack)
                   : baseStack;
}

std::int32_t CombatSession::ResolveDynamicGeneProjectileStacks(SceneObject* source, TowerBase* tower) const {
    return dynamicGenes_->ResolveDynamicGeneProjectileStacks(source, tower);
}

void CombatSession::ReflectDamageLifecyclePoison(EnemyBase* enemy, TowerBase* tower, SceneObject* owner) {
    std::int32_t stacks = 0, damage = 0;
    // The tests run from left to right, so an inactive session does not query the owner. Both
    // numbers are filled by the query, but only the stacks go on into the poison.
    if (active_ && SpikeHostQuery::TryGetState(owner, stacks, damage))
        poisonRuntime_->TryApplyPoison(enemy, tower, owner, stacks);
}

Subscription CombatSession::SubscribeManaDelta(
    std::function<void(SceneObject*, std::int32_t, std::int32_t)> handler) {
    // After disposal the caller gets an empty subscription, and the handler is dropped without
    // being stored.
    return disposed_ ? Subscription() : manaChanges_->SubscribeDelta(std::move(handler));
}

// ---- diagnostics

CombatRuntimeServiceCounts CombatSession::CaptureRuntimeServiceCounts() const {
    return {.EnemyTraitCount = enemyTraits_->TraitCount(),
            .ItemDisruptionProjectionCount = statusHostService_->ItemDisruptionProjectionCount(),
            .InvincibilityProjectionCount = invincibility_->Count(),
            .TimedSkillProjectionCount = timedSkillProjections_->Count(),
            .EconomyChargeSourceCount = economyCharge_->SourceCount(),
            .EconomyChargeLinkCount = economyCharge_->LinkCount()};
}

void CombatSession::CaptureRuntimeRows(std::vector<CombatRuntimeRow>& rows) const {
    // Cleared before the early return, so a caller that reuses its vector never sees rows of an
    // earlier capture.
    rows.clear();
    SpawnManager* units = SpawnManager::TryGetExisting();
    if (disposed_ || !units) return;
    const auto add = [&](SceneObject& owner, const std::string& contentId, const char* kind) {
        CombatRuntimeRow& row = rows.emplace_back();
        row.Owner = owner;
        row.ContentId = contentId;
        row.Kind = kind;
        // Goes from the object to its entity and from there to its component. Where no component
        // is found, the counts keep the row's defaults and the unit is still listed.
        if (const auto* unit =
                world_->Entities().TryGetAbilitySystem(entityMap_->GetRegisteredEntity(&owner))) {
            row.Effects = unit->ActiveEffectCount();
            row.Abilities = unit->ActiveAbilityCount();
            row.Managed = unit->IsOperational();
        }
        // The text says that no valid session entity was created. It is also set for a component
        // that exists but is not operational.
        if (!row.Managed) row.ResidualState = "未创建有效会话实体";
    };
    for (const Ref<TowerBase>& tower : units->TowerList())
        if (tower) add(tower->Object(), tower->specifiedID, "Tower");
    for (const Ref<GeneBase>& gene : units->GeneList())
        if (gene) add(gene->Object(), gene->specifiedID, "Gene");
    // An enemy without data is listed under its own name in place of a content id.
    for (const Ref<EnemyBase>& enemy : units->EnemyList())
        if (enemy) add(enemy->Object(), enemy->Data() ? enemy->Data()->ID : enemy->Name(), "Enemy");
}

bool CombatSession::Remembers(std::int32_t objectId) const {
    // Asks by object id and not by entity handle, so an object whose entity has ended is still
    // found as long as one of the two tables names it.
    return reusableAbilitySystems_.Contains(objectId) || migratedTowerObjectIds_.contains(objectId);
}

}  // namespace game

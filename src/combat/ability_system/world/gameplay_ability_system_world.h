#pragma once

#include "combat/ability_system/callback_world.h"
#include "combat/ability_system/scheduling/effect_scheduler.h"
#include "combat/ability_system/world/command_buffer.h"
#include "combat/ability_system/world/effect_sources.h"
#include "combat/ability_system/world/entity_marks.h"
#include "combat/ability_system/world/entity_registry.h"
#include "combat/ability_system/world/gameplay_command_writer.h"
#include "combat/ability_system/world/state_command.h"
#include "engine/base/event.h"

#include <memory>
#include <span>
#include <vector>

namespace game {

class EffectRestorationBatch;
class GameplayCatalogSet;
class GameplayCombatPipeline;
class GameplayRejectionHistory;
class GameplayTaskDiagnostics;
class IGameplayClock;
struct AbilityActivationResult;
struct GameplayAbilityTargetData;
struct GameplayServiceSet;
struct GameplaySystemOptions;
enum class AbilityEndReason : std::int32_t;

// The one door through which everything in a combat session changes gameplay state.
//
// No change runs inside another one half-way. While an operation or the working through of the queue is open,
// most calls queue a command and answer at once; the queue is worked through at the next safe point: when the
// outermost operation or attribute transaction ends. A "queued" answer says nothing about what will come of
// it.
class GameplayAbilitySystemWorld final : public IGameplayCallbackWorld,
                                         public IGameplayEffectScheduleReceiver,
                                         public std::enable_shared_from_this<GameplayAbilitySystemWorld> {
public:
    // The world is disposed with the last copy of what this returns, at the latest. Components and suspended
    // abilities keep its memory beyond that, by shared_from_this(), and may still ask the disposed world.
    static std::shared_ptr<GameplayAbilitySystemWorld> Create(
        std::shared_ptr<const GameplayCatalogSet> catalogs, std::shared_ptr<GameplayServiceSet> services,
        std::shared_ptr<GameplaySystemOptions> options = {});
    ~GameplayAbilitySystemWorld() override;
    GameplayAbilitySystemWorld(const GameplayAbilitySystemWorld&) = delete;
    GameplayAbilitySystemWorld& operator=(const GameplayAbilitySystemWorld&) = delete;

    std::int32_t Id() const { return id_; }
    const GameplayCatalogSet& Catalogs() const { return *catalogs_; }
    GameplayServiceSet& Services() const { return *services_; }
    GameplaySystemOptions& Options() const { return *options_; }
    IGameplayClock& Clock() const { return *clock_; }
    GameplayEntityRegistry& Entities() { return entities_; }
    const GameplayEntityRegistry& Entities() const { return entities_; }
    GameplayEffectScheduler& Scheduler() { return scheduler_; }
    const GameplayEffectScheduler& Scheduler() const { return scheduler_; }
    GameplayRejectionHistory& Rejections() const { return *rejections_; }
    GameplayTaskDiagnostics& TaskDiagnostics() const { return *taskDiagnostics_; }
    GameplayCombatPipeline& Combat() { return *combat_; }
    GameplayCommandWriter Commands() { return GameplayCommandWriter(*this); }

    bool IsDisposed() const { return disposed_; }
    // Nothing is open, and nothing is about to be disposed.
    bool IsAtSafePoint() const;
    bool CommandsAreDeferred() const { return operationDepth_ > 0 || flushingCommands_; }
    bool IsRestoringEffects() const { return restoration_ != nullptr; }
    std::int32_t QueuedCommandCount() const { return commandBuffer_.Count(); }

    // Abilities.
    AbilityActivationResult ActivateAbility(EntityHandle owner, AbilityHandle ability,
                                            const GameplayAbilityTargetData& targetData);
    bool RemoveAbility(EntityHandle owner, AbilityHandle ability);
    bool CancelAbilityExecution(EntityHandle owner, AbilityExecutionHandle execution,
                                AbilityEndReason reason);
    // Works on a disposed world too: the run of an ability may outlive both.
    void CompleteAbilityExecution(AbilitySystemComponent* component, AbilityExecutionHandle execution,
                                  AbilityEndReason reason);

    // Effects.
    EffectApplyResult ApplyEffect(EntityHandle target, const GameplayEffectSpec& spec);
    void ApplyEffects(EntityHandle target, std::span<const GameplayEffectSpec> specs, std::int32_t count);
    // While the world is busy the specs are queued with the resolver, which must then outlive the queue.
    void ApplyEffects(EntityHandle target, std::span<const GameplayEffectSpec> specs, std::int32_t count,
                      IGameplayEffectSpecResolver* resolver);
    void ApplyEffects(EntityHandle target, std::span<const GameplayEffectSpec> specs, std::int32_t count,
                      GameplayEffectSpecResolveContext context, IGameplayEffectSpecResolver* resolver);
    void ApplyEffectApplication(const std::shared_ptr<GameplayEffectApplication>& application,
                                const GameplayEffectSpec& spec);
    bool RemoveEffect(EntityHandle target, EffectHandle effect, GameplayEffectRemovalReason reason);
    bool SetEffectStackCount(EntityHandle target, EffectHandle effect, std::int32_t count,
                             GameplayEffectRemovalReason reasonWhenZero);
    bool SetEffectMagnitude(EntityHandle target, EffectHandle effect, float magnitude);
    bool SetEffectApplicationMagnitude(const std::shared_ptr<GameplayEffectApplication>& application,
                                       float magnitude);
    void RequestEffectReevaluation(EntityHandle target);

    // Damage, events, cues, projectiles.
    GameplayDamageResult SubmitDamage(const GameplayDamageRequest& request);
    GameplayHealingResult SubmitHealing(EntityHandle source, EntityHandle target, float amount);
    void SendEvent(EntityHandle target, const GameplayEvent& event);
    // Listeners change the caller's own event.
    void DispatchMutableEvent(EntityHandle target, GameplayEvent& event);
    void EnqueueEvent(EntityHandle target, const GameplayEvent& event);
    void ExecuteCue(EntityHandle target, const GameplayCueRequest& request);
    void EnqueueCue(EntityHandle target, const GameplayCueRequest& request);
    void RequestProjectileSpawn(const GameplayProjectileSpawnRequest& request);

    void AddLooseTag(AbilitySystemComponent& component, GameplayTagId tag);
    bool RemoveLooseTag(AbilitySystemComponent& component, GameplayTagId tag);

    // Runs the command inside the call at a safe point, else when the outermost operation, transaction or
    // running flush gets to it.
    void SubmitStateCommand(GameplayStateCommandPtr command);

    // Units. Death, disabling and destroying wait while anything is open.
    std::shared_ptr<AbilitySystemComponent> CreateAbilitySystem();
    // Takes a component back whose unit was destroyed, under a new handle.
    std::shared_ptr<AbilitySystemComponent> CreateReusableAbilitySystem(
        const std::shared_ptr<AbilitySystemComponent>& released);
    bool DestroyAbilitySystem(EntityHandle entity);
    bool MarkOwnerDead(EntityHandle entity);
    bool DisableOwner(EntityHandle entity);

    // Restoring saved effects: re-evaluation waits until the batch is complete, and the world does not tick.
    // See effect_restoration.h.
    std::unique_ptr<EffectRestorationBatch> BeginEffectRestoration();

    // Which units carry effects that depend on a source.
    void TrackEffectSource(EntityHandle source, EntityHandle owner);
    void UntrackEffectSource(EntityHandle source, EntityHandle owner);
    bool HasEffectSourceReferences(EntityHandle source) const { return effectSources_.IsTracked(source); }

    void Tick();
    void ProcessScheduledEffect(EntityHandle owner, EffectHandle effect, double now) override;
    // While anything is open this only leaves a request.
    void Dispose();

    engine::Event<> disposalCompleted;
    // No effect depends on this source any more.
    engine::Event<EntityHandle> effectSourceReleased;
    // A unit died, was disabled or destroyed.
    engine::Event<EntityHandle> entityInvalidated;

    // Seams for the ability system's own parts.

    // One operation around several calls. Its end may work through the queue, and may throw: so it is no
    // destructor. The first failure is the one that reaches the caller.
    template <class Work>
    auto RunOperation(Work&& work) {
        BeginOperation();
        return RunBracketed([this] { EndOperation(); }, std::forward<Work>(work));
    }
    void BeginOperation() override { ++operationDepth_; }
    void EndOperation() override;
    void BeginAttributeTransaction() override { ++attributeTransactionDepth_; }
    void EndAttributeTransaction() override;
    // Works through the queue if nothing is open.
    void FlushAtTransactionBoundary();
    std::int32_t RentRuntimeHandleGeneration() override;
    void FlushAtNextBoundary(IPendingChanges& changes) override { pendingFlushes_.Add(changes); }
    void ForgetPendingChanges(IPendingChanges& changes) override { pendingFlushes_.Remove(changes); }

    // The hit that is being processed, so that what it causes can name it.
    struct DamageCause {
        std::int64_t cause = 0;
        std::int64_t root = 0;
    };
    DamageCause activeDamage;
    // Gives a request its cause ids unless it has them.
    GameplayDamageRequest PrepareDamageCause(GameplayDamageRequest request);
    // To the source, then to another target: both see and change the same event.
    void DispatchCombatEvent(GameplayEvent& event);
    // Each side gets its own copy, and both are told even when one fails.
    void DispatchCombatNotification(const GameplayEvent& event);

    // Throws when a table or a count doesn't hold together. For tests and debug builds.
    void Validate() const;

private:
    friend class EffectRestorationBatch;
    friend class GameplayStateCommandContext;
    struct Key {};

public:
    // For Create alone.
    GameplayAbilitySystemWorld(Key, std::int32_t id, std::shared_ptr<const GameplayCatalogSet> catalogs,
                               std::shared_ptr<GameplayServiceSet> services,
                               std::shared_ptr<GameplaySystemOptions> options);

private:
    void ThrowIfDisposed() const;
    bool IsBusy() const { return CommandsAreDeferred() || attributeTransactionDepth_ > 0; }
    AbilitySystemComponent* TryGet(EntityHandle entity) const {
        return entities_.TryGetAbilitySystem(entity);
    }

    void FlushCommands();
    void WorkThroughQueue();
    void ReportEndlessFlush() const;
    void Execute(GameplayCommand& command);
    void CommitState(IGameplayStateCommand& command);
    bool CanCommitStateCommand(std::int64_t generation) const;

    // What the commands do; the public calls above run or queue them.
    EffectApplyResult ApplyEffectImmediate(EntityHandle target, const GameplayEffectSpec& spec);
    void ResolveAndApplyEffect(EntityHandle target, const GameplayEffectSpec& spec,
                               GameplayEffectSpecResolveContext context,
                               IGameplayEffectSpecResolver& resolver);
    void ExecuteEffectApplication(GameplayEffectApplication& application, const GameplayEffectSpec& spec);
    bool RemoveEffectImmediate(EntityHandle target, EffectHandle effect, GameplayEffectRemovalReason reason);
    bool SetEffectStackCountImmediate(EntityHandle target, EffectHandle effect, std::int32_t count,
                                      GameplayEffectRemovalReason reasonWhenZero);
    bool SetEffectMagnitudeImmediate(EntityHandle target, EffectHandle effect, float magnitude);
    void ReevaluateEffectsImmediate(EntityHandle target);
    void QueueEffectReevaluation(EntityHandle target);
    void DispatchTo(EntityHandle target, GameplayEvent& event);
    void ExecuteCueImmediate(EntityHandle target, const GameplayCueRequest& request);
    void SpawnProjectileImmediate(const GameplayProjectileSpawnRequest& request);

    void DeactivateOwner(EntityHandle entity, AbilityEndReason reason);
    bool DestroyImmediate(EntityHandle entity);
    void NotifySourceInvalidated(EntityHandle source);
    void DisposeNow();

    std::int32_t id_;
    std::shared_ptr<const GameplayCatalogSet> catalogs_;
    std::shared_ptr<GameplayServiceSet> services_;
    std::shared_ptr<GameplaySystemOptions> options_;
    std::shared_ptr<IGameplayClock> clock_;

    std::int32_t operationDepth_ = 0;
    std::int32_t attributeTransactionDepth_ = 0;
    bool flushingCommands_ = false;
    bool executingStateCommand_ = false;
    std::int64_t stateCommandGeneration_ = 0;
    bool disposed_ = false;
    bool disposing_ = false;
    bool disposeRequested_ = false;
    std::shared_ptr<GameplayAbilitySystemWorld> untilDisposed_;
    std::int64_t lastDamageCause_ = 0;
    std::int64_t latestDamageRoot_ = 0;
    std::int32_t runtimeHandleGeneration_ = 0;

    GameplayEntityRegistry entities_;
    GameplayEffectScheduler scheduler_;
    GameplayCommandBuffer commandBuffer_;
    PendingFlushes pendingFlushes_;
    EntityMarks queuedReevaluations_;
    EffectSourceTable effectSources_;
    std::vector<EntityHandle> invalidationOwners_;
    // Destroyed since the last tick: functions of theirs may still be on the stack.
    std::vector<std::shared_ptr<AbilitySystemComponent>> retired_;
    // Null once the batch is complete; the batch belongs to whoever restores.
    EffectRestorationBatch* restoration_ = nullptr;
    std::unique_ptr<GameplayRejectionHistory> rejections_;
    std::unique_ptr<GameplayTaskDiagnostics> taskDiagnostics_;
    std::unique_ptr<GameplayCombatPipeline> combat_;
};

}  // namespace game

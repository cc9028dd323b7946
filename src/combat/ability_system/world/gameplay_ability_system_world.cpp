/*
 * Builds the world, decides when its queued commands run, moves its time forward and takes it
 * down. The ends of operations and attribute transactions lead to one gate, which tells postponed
 * listeners first and then works through the queue, provided nothing is still under way. Disposal
 * asked for in the middle of work is only noted, and the same gate carries it out later. Failures
 * are held back until the cleanup around them is done, then thrown.
 */
#include "combat/ability_system/world/gameplay_ability_system_world.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/cues/cue_manager.h"
#include "combat/ability_system/damage/combat_pipeline.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/diagnostics/debug_registry.h"
#include "combat/ability_system/diagnostics/rejection_history.h"
#include "combat/ability_system/diagnostics/task_diagnostics.h"
#include "combat/ability_system/values/engine_services.h"
#include "combat/ability_system/values/system_options.h"
#include "combat/ability_system/world/effect_restoration.h"
#include "engine/base/error.h"
#include "engine/base/log.h"

#include <limits>

namespace game {
namespace {

constexpr char kWorldName[] = "GameplayAbilitySystemWorld";
constexpr std::int32_t kLeastEntityCapacity = 8;

// A flush has no limit. Debug builds say so when two units seem to retaliate against each other for ever.
[[maybe_unused]] constexpr std::int32_t kSuspiciousFlushLength = 100'000;

}  // namespace

std::shared_ptr<GameplayAbilitySystemWorld> GameplayAbilitySystemWorld::Create(
    std::shared_ptr<const GameplayCatalogSet> catalogs, std::shared_ptr<GameplayServiceSet> services,
    std::shared_ptr<GameplaySystemOptions> options) {
    const std::int32_t id = TakeGameplayWorldId();
    if (!catalogs || !catalogs->IsSealed())
        engine::ThrowArgument("GameplayCatalogSet 必须在创建 World 前封存。", "catalogs");
    if (!services || !services->clock)
        engine::ThrowArgument("GameplayServiceSet 必须提供 IGameplayClock。", "services");
    if (!options) options = std::make_shared<GameplaySystemOptions>();
    // Defaults are written into the caller's own service set, so others who share it see them too.
    if (!services->cues) services->cues = NullGameplayCueService::Instance();
    if (!services->log) services->log = std::make_shared<EngineGameplaySystemLog>();

    auto world = std::make_shared<GameplayAbilitySystemWorld>(Key{}, id, std::move(catalogs),
                                                              std::move(services), std::move(options));
    GameplayDebugRegistry::Register(*world);
    // Components share the world that their registry holds them in. The owners' share is apart from theirs:
    // its end disposes the world, which opens the ring.
    GameplayAbilitySystemWorld* const raw = world.get();
    // The deleter holds the inner share and ignores its argument. As the world is already owned
    // when this second share is made, shared_from_this keeps yielding the inner one, so the
    // world's own use of it does not delay disposal. Nothing may be thrown out of a deleter, hence
    // the catch.
    return {raw, [world = std::move(world)](GameplayAbilitySystemWorld*) {
                try {
                    world->Dispose();
                } catch (...) {
                    engine::LogException(std::current_exception());
                }
            }};
}

// The parameters have been moved from by the time later members are built, so those read services_
// and options_. These two must stay declared ahead of the members that use them.
GameplayAbilitySystemWorld::GameplayAbilitySystemWorld(Key, std::int32_t id,
                                                       std::shared_ptr<const GameplayCatalogSet> catalogs,
                                                       std::shared_ptr<GameplayServiceSet> services,
                                                       std::shared_ptr<GameplaySystemOptions> options)
    : id_(id),
      catalogs_(std::move(catalogs)),
      services_(std::move(services)),
      options_(std::move(options)),
      clock_(services_->clock),
      entities_(*this, options_->initialEntityCapacity),
      scheduler_(*this, options_->initialSchedulerCapacity, options_->maxScheduledCallbacksPerTick),
      commandBuffer_(options_->initialCommandCapacity),
      effectSources_(std::max(kLeastEntityCapacity, options_->initialEntityCapacity)),
      rejections_(std::make_unique<GameplayRejectionHistory>()),
      taskDiagnostics_(std::make_unique<GameplayTaskDiagnostics>()),
      combat_(std::make_unique<GameplayCombatPipeline>(*this)) {}

// Defined here, where the types behind the unique_ptr members are complete.
GameplayAbilitySystemWorld::~GameplayAbilitySystemWorld() = default;

bool GameplayAbilitySystemWorld::IsAtSafePoint() const {
    return !disposed_ && !disposing_ && !disposeRequested_ && !IsBusy();
}

void GameplayAbilitySystemWorld::ThrowIfDisposed() const {
    if (disposed_ || disposing_) engine::ThrowDisposed(kWorldName);
}

std::int32_t GameplayAbilitySystemWorld::RentRuntimeHandleGeneration() {
    return runtimeHandleGeneration_ = NextGeneration(runtimeHandleGeneration_);
}

// --- Where the queue is worked through ---

void GameplayAbilitySystemWorld::EndOperation() {
    // The depth falls before the gate is tried. With two operations open, the inner end leaves 1
    // and the queue waits; the outer end leaves 0 and it can run.
    --operationDepth_;
    FlushAtTransactionBoundary();
}

void GameplayAbilitySystemWorld::EndAttributeTransaction() {
    --attributeTransactionDepth_;
    FlushAtTransactionBoundary();
}

void GameplayAbilitySystemWorld::FlushAtTransactionBoundary() {
    if (IsBusy() || disposing_ || disposed_) return;
    // A requested disposal goes ahead of the queue, whose remaining commands are then dropped
    // unrun.
    if (disposeRequested_) return Dispose();
    FirstFailure failure;
    // What a failing listener left untold comes first: the commands may need settled values. Telling it is an
    // operation of its own, whose end comes back here.
    if (!pendingFlushes_.IsEmpty()) failure.Run([&] { pendingFlushes_.Run(); });
    // Asked again, since a listener may have disposed the world. A failing listener does not keep
    // the commands from running.
    if (!disposing_ && !disposed_) failure.Run([&] { FlushCommands(); });
    failure.ThrowIfAny();
}

void GameplayAbilitySystemWorld::FlushCommands() {
    if (commandBuffer_.Count() == 0) return;
    flushingCommands_ = true;
    FirstFailure failure;
    if (!failure.Run([&] { WorkThroughQueue(); })) {
        // One failing command drops all those behind it. The marks have to go with them, or their
        // units would count as queued with no command left to clear the mark.
        commandBuffer_.Clear();
        queuedReevaluations_.Clear();
    }
    // Lowered even after a failure and before the disposal below, which would otherwise find the
    // world busy and merely be noted again.
    flushingCommands_ = false;
    if (disposeRequested_) failure.Run([&] { Dispose(); });
    failure.ThrowIfAny();
}

void GameplayAbilitySystemWorld::WorkThroughQueue() {
    std::int32_t executed = 0;
    GameplayCommand command;
    // The transaction is checked before anything is taken out, so no command is lost when the loop
    // stops. What remains waits for EndAttributeTransaction.
    while (attributeTransactionDepth_ == 0 && commandBuffer_.TryDequeue(command)) {
        FirstFailure failure;
        // The failure is held until the command's resources are given back, then passed on to
        // FlushCommands, which drops the rest.
        failure.Run([&] { Execute(command); });
        commandBuffer_.ReleaseOwnedResources(command);
        failure.ThrowIfAny();
#ifndef NDEBUG
        // Equality, not a lower bound, makes this report once in a flush however long it goes on.
        if (++executed == kSuspiciousFlushLength) ReportEndlessFlush();
#endif
    }
    // With NDEBUG defined nothing else uses the counter, and this avoids a warning.
    static_cast<void>(executed);
}

void GameplayAbilitySystemWorld::Tick() {
    if (restoration_) engine::ThrowInvalidOperation("效果恢复批次未提交时不能推进 World。");
    ThrowIfDisposed();
    // A callback may let go of the last owner; this share keeps the world alive until the tick
    // returns.
    const auto self = shared_from_this();
    // Retired objects may still be in use further up the stack, so they are let go only when
    // nothing is running.
    if (IsAtSafePoint()) retired_.clear();
    scheduler_.Tick(clock_->Time());
}

// --- The end ---

void GameplayAbilitySystemWorld::Dispose() {
    if (disposing_ || disposed_) return;
    // Declared first and therefore destroyed last: the world outlives the retired objects released
    // at the end of this method.
    const auto self = shared_from_this();
    if (IsBusy()) {
        disposeRequested_ = true;
        // A hook may have let go of the last owner.
        untilDisposed_ = self;
        return;
    }
    untilDisposed_.reset();
    FirstFailure failure;
    // A failure in here must not keep the retired objects from being released.
    failure.Run([&] { DisposeNow(); });
    // These hold the world, too.
    const auto retired = std::exchange(retired_, {});
    failure.ThrowIfAny();
}

void GameplayAbilitySystemWorld::DisposeNow() {
    // From here on ThrowIfDisposed refuses new work and the gate returns at once, so ending an
    // operation during teardown does not start a flush.
    disposing_ = true;
    disposeRequested_ = false;
    ++operationDepth_;
    FirstFailure failure;
    // Handles are copied first because destroying a unit changes the registry. Each is looked up
    // again below, as the end of one unit may already have taken another with it.
    std::vector<EntityHandle> entities;
    entities.reserve(static_cast<std::size_t>(entities_.ActiveCount()));
    entities_.ForEachActive(
        [&](AbilitySystemComponent& component) { entities.push_back(component.Owner()); });
    for (const EntityHandle entity : entities)
        if (entities_.TryGetRegisteredAbilitySystem(entity)) failure.Run([&] { DestroyImmediate(entity); });

    scheduler_.Clear();
    commandBuffer_.Clear();
    queuedReevaluations_.Clear();
    effectSources_.Clear();
    effectSourceReleased.Clear();
    entityInvalidated.Clear();
    invalidationOwners_.clear();
    GameplayDebugRegistry::Unregister(*this);
    // The batch belongs to its caller and may outlive the world; this clears its pointer, so its
    // destructor has nothing left to do.
    if (restoration_) restoration_->Dispose();

    // Set before disposing_ is lowered, so that the world never looks usable in between.
    disposed_ = true;
    --operationDepth_;
    disposing_ = false;
    // Handlers are captured and cleared before the first call. One added meanwhile is not called,
    // and one that an earlier handler removed is skipped by the IsAlive check.
    const auto handlers = disposalCompleted.Capture();
    disposalCompleted.Clear();
    for (std::size_t i = 0; i < handlers.Count(); ++i)
        if (handlers.IsAlive(i)) failure.Run([&] { handlers.Call(i); });
    failure.ThrowIfAny();
}

// --- Effect sources and restoration ---

void GameplayAbilitySystemWorld::TrackEffectSource(EntityHandle source, EntityHandle owner) {
    effectSources_.Track(source, owner);
}

void GameplayAbilitySystemWorld::UntrackEffectSource(EntityHandle source, EntityHandle owner) {
    // Raised only when the last dependency of any owner on this source is gone.
    if (effectSources_.Untrack(source, owner)) effectSourceReleased.Raise(source);
}

std::unique_ptr<EffectRestorationBatch> GameplayAbilitySystemWorld::BeginEffectRestoration() {
    if (!IsAtSafePoint() || restoration_)
        engine::ThrowInvalidOperation("效果恢复批次必须从安全点开始且不能嵌套。");
    auto batch = std::make_unique<EffectRestorationBatch>(*this);
    // The caller owns the batch. The world keeps a bare pointer, which Complete or Dispose sets
    // back to null; until then Tick refuses to run.
    restoration_ = batch.get();
    return batch;
}

}  // namespace game

/*
 * Create rents a source from the pool, registers it as a listener, ties it to the scope and the
 * token and returns its promise's task. The wait then ends in one of three ways: an event, a
 * cancellation or Abandon. Each first undoes the registrations, then settles or drops the promise,
 * and gives the source back last, after which it may be rented again.
 */
#include "combat/ability_system/abilities/event_wait_source.h"

#include "combat/ability_system/abilities/ability_execution_scope.h"
#include "combat/ability_system/component/ability_system_component.h"

#include <vector>

namespace game {
namespace {

std::vector<std::unique_ptr<GameplayEventWaitSource>>& Pool() {
    static std::vector<std::unique_ptr<GameplayEventWaitSource>> pool;
    return pool;
}

std::unique_ptr<GameplayEventWaitSource> Rent() {
    auto& pool = Pool();
    if (pool.empty()) return std::make_unique<GameplayEventWaitSource>();
    auto source = std::move(pool.back());
    pool.pop_back();
    return source;
}

}  // namespace

std::size_t GameplayEventWaitSource::PooledCount() {
    return Pool().size();
}

engine::Task<GameplayEvent> GameplayEventWaitSource::Create(
    AbilitySystemComponent& owner, const std::shared_ptr<AbilityExecutionScope>& scope,
    GameplayEventType eventType, std::int32_t customEventId, engine::CancellationToken token) {
    if (token.IsCancelled()) return engine::CancelledTask<GameplayEvent>();
    auto rented = Rent();
    // The unique_ptr still owns the source here, so it is freed if Register throws.
    const EventListenerHandle listener = owner.Events().Register(
        eventType, customEventId, 0, GameplayEventListenerOwner::ForExecution(scope->Handle()), rented.get());
    // From here on it belongs to its wait, and comes back when that ends.
    GameplayEventWaitSource* const source = rented.release();
    if (!source->promise_.TryReset()) source->promise_ = {};
    source->owner_ = &owner;
    source->scope_ = scope;
    source->listener_ = listener;
    source->token_ = std::move(token);
    scope->TrackListener(listener);
    scope->TrackWait(*source);
    // Comes after the owner, scope and listener are set, because Cancel uses all three.
    source->registration_ = source->token_.Register([source] { source->Cancel(); });
    return source->promise_.GetTask();
}

void GameplayEventWaitSource::ReceiveGameplayEvent(AbilitySystemComponent&, GameplayEvent& event) {
    CleanupRegistration();
    // Whoever waits goes on inside this call, and may begin another wait.
    promise_.TrySetResult(event);
    // Must stay last: a wait begun inside TrySetResult then rents another source and can't reset
    // this promise while it is being set.
    ReturnToPool();
}

void GameplayEventWaitSource::Cancel() {
    CleanupRegistration();
    promise_.TrySetCancelled();
    ReturnToPool();
}

void GameplayEventWaitSource::Abandon() {
    // A foreign token that can still be cancelled keeps the wait alive; the scope's own token, or
    // one that can't be cancelled, doesn't.
    if (token_.CanBeCancelled() && token_ != scope_->GetCancellationToken()) return;
    CleanupRegistration();
    // Replaced without a result or a cancellation.
    promise_ = {};
    ReturnToPool();
}

void GameplayEventWaitSource::CleanupRegistration() {
    registration_.Dispose();
    owner_->Events().Unregister(listener_);
    scope_->UntrackListener(listener_);
    scope_->UntrackWait(*this);
    listener_ = {};
}

void GameplayEventWaitSource::ReturnToPool() {
    owner_ = nullptr;
    scope_.reset();
    token_ = {};
    // The pool takes back the ownership that Create released, so this must be reached once per
    // wait.
    Pool().emplace_back(this);
}

}  // namespace game

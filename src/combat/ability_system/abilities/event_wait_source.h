#pragma once

#include "combat/ability_system/events/event_router.h"
#include "engine/time/cancellation.h"
#include "engine/time/task.h"

#include <memory>

namespace game {

class AbilityExecutionScope;

// One wait for one event: a listener that goes with its first call. Pooled with its promise, so that waiting
// costs no memory once the pool has grown. Main thread only.
class GameplayEventWaitSource final : public IGameplayEventReceiver {
public:
    // Nothing is registered when the token is cancelled already.
    static engine::Task<GameplayEvent> Create(AbilitySystemComponent& owner,
                                              const std::shared_ptr<AbilityExecutionScope>& scope,
                                              GameplayEventType eventType, std::int32_t customEventId,
                                              engine::CancellationToken token);
    static std::size_t PooledCount();

    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override;
    // The execution has ended without being cancelled, and took the listener with it. Unless somebody else's
    // token can still end this wait, whoever waits is dropped.
    void Abandon();

private:
    void Cancel();
    void CleanupRegistration();
    void ReturnToPool();

    engine::TaskSource<GameplayEvent> promise_;
    AbilitySystemComponent* owner_ = nullptr;
    std::shared_ptr<AbilityExecutionScope> scope_;
    EventListenerHandle listener_;
    engine::CancellationToken token_;
    engine::CancellationRegistration registration_;
};

}  // namespace game

#pragma once

#include "combat/ability_system/events/event_router.h"
#include "engine/time/cancellation.h"
#include "engine/time/task.h"

namespace game {

struct AbilityContext;

// What an ability does. One object serves all owners: what belongs to one execution is in the context, or in
// the coroutine.
class GameplayAbility {
public:
    virtual ~GameplayAbility() = default;

    // The execution holds nothing worth saving: activating it again after a load recreates it.
    virtual bool CanRebuildPassiveFromSave() const { return false; }
    virtual float ResolveCooldownDuration(const AbilityContext& context, float configuredDuration);
    virtual bool CanActivate(const AbilityContext& context);
    // For Instant abilities.
    virtual void Execute(const AbilityContext& context);
    // For Async and Passive ones.
    virtual engine::Task<void> ActivateAsync(AbilityContext context, engine::CancellationToken token);
};

// Listens to one kind of event for as long as it runs, which is until it is cancelled. Async or Passive.
class GameplayEventAbility : public GameplayAbility, public IGameplayEventReceiver {
public:
    explicit GameplayEventAbility(GameplayEventType eventType, std::int32_t customEventId = 0,
                                  std::int32_t priority = 0)
        : eventType_(eventType), customEventId_(customEventId), priority_(priority) {}

    engine::Task<void> ActivateAsync(AbilityContext context, engine::CancellationToken token) override;
    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override = 0;

private:
    GameplayEventType eventType_;
    std::int32_t customEventId_;
    std::int32_t priority_;
};

}  // namespace game

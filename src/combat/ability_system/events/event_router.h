#pragma once

#include "combat/ability_system/events/gameplay_event.h"
#include "combat/ability_system/slot_table.h"

#include <array>
#include <vector>

namespace game {

class AbilitySystemComponent;
class IGameplayCallbackWorld;

enum class GameplayEventOwnerKind : std::int32_t { External, Ability, AbilityExecution, Effect };

// Whose end takes a listener with it.
struct GameplayEventListenerOwner {
    GameplayEventOwnerKind kind = GameplayEventOwnerKind::External;
    AbilityHandle ability;
    AbilityExecutionHandle abilityExecution;
    EffectHandle effect;

    bool operator==(const GameplayEventListenerOwner&) const = default;
    // Lives as long as the entity takes part in play.
    static GameplayEventListenerOwner External() { return {}; }
    static GameplayEventListenerOwner ForAbility(AbilityHandle handle);
    static GameplayEventListenerOwner ForExecution(AbilityExecutionHandle handle);
    static GameplayEventListenerOwner ForEffect(EffectHandle handle);
};

class IGameplayEventReceiver {
public:
    virtual ~IGameplayEventReceiver() = default;
    // `owner` is the entity on which the listener is registered.
    virtual void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) = 0;
};

class IGameplayEventLifetime {
public:
    virtual ~IGameplayEventLifetime() = default;
    virtual bool IsGameplayEventOwnerValid(const GameplayEventListenerOwner& owner) = 0;
};

// The event listeners of one entity, called by priority (the lowest first), then in order of registration.
// Listeners may register, unregister and dispatch while they are called: a new one waits for the next event,
// a removed one is not called any more.
class GameplayEventRouter {
public:
    GameplayEventRouter(AbilitySystemComponent& owner, IGameplayEventLifetime& lifetime,
                        IGameplayCallbackWorld& world, std::int32_t initialCapacity);
    GameplayEventRouter(const GameplayEventRouter&) = delete;
    GameplayEventRouter& operator=(const GameplayEventRouter&) = delete;

    // For Custom events, id 0 hears all of them. The receiver must outlive its registration.
    EventListenerHandle Register(GameplayEventType type, std::int32_t customEventId, std::int32_t priority,
                                 const GameplayEventListenerOwner& listenerOwner,
                                 IGameplayEventReceiver* receiver);
    bool Unregister(EventListenerHandle handle);
    // A failing listener ends the dispatch.
    void Dispatch(GameplayEvent& event);

    void RemoveOwnedBy(AbilityExecutionHandle execution);
    void RemoveOwnedBy(AbilityHandle ability);
    void RemoveOwnedBy(EffectHandle effect);
    void Clear();

    std::int32_t ActiveListenerCount() const { return listeners_.ActiveCount(); }
    // Throws when lists and slots contradict each other.
    void Validate() const;

private:
    struct Listener {
        GameplayEventType type = GameplayEventType::Custom;
        std::int32_t customEventId = 0;
        std::int32_t priority = 0;
        std::int64_t sequence = 0;
        GameplayEventListenerOwner owner;
        IGameplayEventReceiver* receiver = nullptr;
        std::int32_t previous = -1;
        std::int32_t next = -1;
    };
    struct TypeList {
        std::int32_t head = -1;
        std::int32_t count = 0;
    };

    bool IsCalled(std::int32_t index, const GameplayEvent& event, std::int64_t newestSequence) const;
    std::int32_t Select(const GameplayEvent& event, std::int64_t newestSequence, std::int32_t start);
    void Insert(std::int32_t index);
    void Release(std::int32_t index);
    void RemoveOwnedBy(const GameplayEventListenerOwner& owner);

    AbilitySystemComponent* owner_;
    IGameplayEventLifetime* lifetime_;
    IGameplayCallbackWorld* world_;
    SlotTable<Listener> listeners_;
    std::array<TypeList, kGameplayEventTypeCount> lists_;
    // Shared by the dispatches in progress: each works beyond what the outer ones have reserved.
    std::vector<std::int32_t> selected_;
    std::int32_t selectedCount_ = 0;
    std::int64_t sequence_ = 0;
};

}  // namespace game

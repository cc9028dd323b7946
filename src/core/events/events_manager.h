#pragma once

#include "core/events/event_type.h"
#include "core/prelude.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/event.h"

#include <memory>

namespace game {

// The game's one bus: whoever raises an event and whoever listens don't know each other. Listeners run inside
// the raise, in the order in which they came.
//
//   EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &Trap::OnTowerDead);
//   EventsManager::CallEvent<EventType::T1_OnTowerDead>(tower);
//
// ClearAllEvents drops all listeners when the player leaves for the main menu: listen from OnEnable, end in
// OnDisable.
class EventsManager {
public:
    // The receiver is a component, an asset, or a plain object with a Receiver. Twice is called twice.
    template <EventType event, class T, class Method>
    static void AddEventListening(T* receiver, Method method) {
        HandlerOf<event>()->Add(receiver, method);
    }
    template <EventType event, class R, class... Args>
    static void AddEventListening(R (*function)(Args...)) {
        HandlerOf<event>()->Add(function);
    }
    // Takes away the last equal registration; nothing when there is none.
    template <EventType event, class T, class Method>
    static void RemoveEvent(T* receiver, Method method) {
        if (const auto handler = TryHandlerOf<event>()) handler->Remove(receiver, method);
    }
    template <EventType event, class R, class... Args>
    static void RemoveEvent(R (*function)(Args...)) {
        if (const auto handler = TryHandlerOf<event>()) handler->Remove(function);
    }

    // A failing listener ends the raise; its failure reaches the raiser.
    template <EventType event, class... Args>
    static void CallEvent(Args&&... args) {
        // The listeners may clear the bus: the handler must outlive the raise.
        if (const auto handler = TryHandlerOf<event>()) handler->Raise(std::forward<Args>(args)...);
    }
    // All listeners run; then their failures are thrown together.
    template <EventType event, class Argument>
    static void CallEventCompleting(Argument argument) {
        const auto handler = TryHandlerOf<event>();
        if (!handler) return;
        const auto listeners = handler->Capture();
        CombatCleanupBatch batch;
        for (std::size_t i = 0; i < listeners.Count(); ++i)
            if (listeners.IsAlive(i)) batch.Run([&] { listeners.Call(i, argument); });
        batch.ThrowIfFailed();
    }

    static void ClearAllEvents();

private:
    template <class List>
    struct HandlerFor;
    template <class... Args>
    struct HandlerFor<EventArguments<Args...>> {
        using Type = Event<Args...>;
    };
    template <EventType event>
    using Handler = typename HandlerFor<typename ArgumentsOf<event>::List>::Type;

    static std::shared_ptr<void>& Slot(EventType event);

    template <EventType event>
    static std::shared_ptr<Handler<event>> HandlerOf() {
        std::shared_ptr<void>& slot = Slot(event);
        if (!slot) slot = std::make_shared<Handler<event>>();
        return std::static_pointer_cast<Handler<event>>(slot);
    }
    template <EventType event>
    static std::shared_ptr<Handler<event>> TryHandlerOf() {
        return std::static_pointer_cast<Handler<event>>(Slot(event));
    }
};

}  // namespace game

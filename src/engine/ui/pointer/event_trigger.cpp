#include "engine/ui/pointer/event_trigger.h"

namespace engine {

void EventTrigger::Add(PointerEventKind kind, Callback callback) {
    callbacks_[static_cast<std::size_t>(kind)].push_back(std::move(callback));
}

void EventTrigger::Run(PointerEventKind kind, PointerEvent* event) {
    // A callback may add or clear others.
    const auto callbacks = callbacks_[static_cast<std::size_t>(kind)];
    for (const Callback& callback : callbacks) callback(event);
}

}  // namespace engine

/*
 * Holds the bus's handlers, one untyped slot for each event number; the templates in the header
 * restore the type.
 */
#include "core/events/events_manager.h"

#include <array>

namespace game {
namespace {

// Counts up to the last enumerator, so an event added after it must take its place here.
constexpr std::size_t kEventCount = static_cast<std::size_t>(EventType::T2_OnPoisonDamageIndividual) + 1;

std::array<std::shared_ptr<void>, kEventCount>& EventCenters() {
    static std::array<std::shared_ptr<void>, kEventCount> handlers;
    return handlers;
}

}  // namespace

std::shared_ptr<void>& EventsManager::Slot(EventType event) {
    return EventCenters().at(static_cast<std::size_t>(event));
}

void EventsManager::ClearAllEvents() {
    EventCenters().fill(nullptr);
}

}  // namespace game

/*
 * Keeps each waiting set once and flushes them in the order they were added.
 */
#include "combat/ability_system/callback_world.h"

#include <algorithm>

namespace game {

void PendingFlushes::Add(IPendingChanges& changes) {
    if (std::find(waiting_.begin(), waiting_.end(), &changes) == waiting_.end()) waiting_.push_back(&changes);
}

void PendingFlushes::Remove(IPendingChanges& changes) {
    std::erase(waiting_, &changes);
}

void PendingFlushes::Run() {
    while (!waiting_.empty()) {
        IPendingChanges* next = waiting_.front();
        // Taken off before the flush, which may re-enter Run() or add the set again.
        waiting_.erase(waiting_.begin());
        next->FlushPendingChanges();
    }
}

}  // namespace game

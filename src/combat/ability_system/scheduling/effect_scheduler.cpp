/*
 * Keeps timed callbacks in a binary min-heap whose entries name slots in a table, while each slot
 * stores the position of its entry. Update and Remove thus find an entry from a handle without a
 * search, but every move in the heap has to write both sides. Tick takes due entries off the front
 * one by one and calls the receiver, which may itself schedule, move, remove or clear. A slot that
 * its callback neither moved nor removed is released afterwards.
 */
#include "combat/ability_system/scheduling/effect_scheduler.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace game {

bool GameplayEffectScheduler::HeapEntry::Precedes(const HeapEntry& other) const {
    if (dueTime < other.dueTime) return true;
    if (dueTime > other.dueTime) return false;
    // Equal, or one of them is no number: those come first.
    const bool isNumber = !std::isnan(dueTime);
    const bool otherIsNumber = !std::isnan(other.dueTime);
    // Without this rule a NaN would tie with every number and the order would not be transitive.
    // Two equal times, or two NaNs, go by sequence.
    return isNumber == otherIsNumber ? sequence < other.sequence : otherIsNumber;
}

GameplayEffectScheduler::GameplayEffectScheduler(IGameplayEffectScheduleReceiver& receiver,
                                                 std::int32_t initialCapacity,
                                                 std::int32_t maxCallbacksPerTick)
    : receiver_(&receiver), nodes_(std::max(8, initialCapacity)) {
    heap_.reserve(static_cast<std::size_t>(std::max(8, initialCapacity)));
    SetMaxCallbacksPerTick(maxCallbacksPerTick);
}

SchedulerHandle GameplayEffectScheduler::Schedule(EntityHandle owner, EffectHandle effect, double dueTime) {
    const std::int32_t index = nodes_.Rent();
    nodes_[index] = {.owner = owner, .effect = effect};
    Push(index, dueTime);
    return {index, nodes_.Generation(index)};
}

bool GameplayEffectScheduler::Update(SchedulerHandle handle, double dueTime) {
    const Node* node = nodes_.TryGet(handle);
    if (!node) return false;
    const std::int32_t position = node->heapIndex;
    if (position == kOutside) {
        Push(handle.index, dueTime);
        return true;
    }
    HeapEntry& entry = heap_[static_cast<std::size_t>(position)];
    // The fresh sequence puts a node moved to the same time behind its peers: time 2 with sequence
    // 1, updated to 2 again as sequence 4, now follows sequence 2. Comparing new with old gives
    // the one direction it may have to travel.
    const HeapEntry before = std::exchange(entry, {dueTime, ++sequence_, handle.index});
    if (entry.Precedes(before))
        SiftUp(position);
    else
        SiftDown(position);
    return true;
}

bool GameplayEffectScheduler::Remove(SchedulerHandle handle) {
    const Node* node = nodes_.TryGet(handle);
    if (!node) return false;
    if (node->heapIndex != kOutside) RemoveAt(node->heapIndex);
    nodes_.Release(handle.index);
    return true;
}

void GameplayEffectScheduler::Tick(double now) {
    const double newestDue = now + DueTimeEpsilon;
    std::int32_t processed = 0;
    while (!heap_.empty()) {
        const HeapEntry first = heap_.front();
        if (processed >= maxCallbacksPerTick_ || first.dueTime > newestDue) {
            // Tells a stop by the budget, with due work left, from a stop because nothing is due.
            // At now 10 with the front due at 3, the age is 7; a front due within the tolerance
            // after now would give a negative age, hence the floor of 0.
            const bool isDeferred = newestDue >= first.dueTime;
            return EndTick(processed, isDeferred, isDeferred ? std::max(0.0, now - first.dueTime) : 0);
        }
        RunFirst(now);
        ++processed;
    }
    EndTick(processed, false, 0);
}

void GameplayEffectScheduler::RunFirst(double now) {
    const std::int32_t index = heap_.front().node;
    const SchedulerHandle handle(index, nodes_.Generation(index));
    const Node node = nodes_[index];
    // Off the heap before the call, so that the callback finds a consistent heap and Update sees
    // from kOutside that it must push the node again.
    RemoveAt(0);

    // The callback may have moved the node, removed it, or neither.
    const auto settle = [&] {
        // The handle's generation matters: if the callback removed the node and scheduled another
        // into the same slot, TryGet returns null and the newcomer stays.
        if (const Node* after = nodes_.TryGet(handle); after && after->heapIndex == kOutside)
            nodes_.Release(index);
    };
    try {
        receiver_->ProcessScheduledEffect(node.owner, node.effect, now);
    } catch (...) {
        // A node that failed without being moved is released too, else its slot would stay active
        // with no heap entry.
        settle();
        throw;
    }
    settle();
}

void GameplayEffectScheduler::EndTick(std::int32_t processed, bool isDeferred, double oldestDeferredSeconds) {
    lastTickProcessedCount_ = processed;
    hasDeferredCallbacks_ = isDeferred;
    oldestDeferredSeconds_ = oldestDeferredSeconds;
}

void GameplayEffectScheduler::Clear() {
    heap_.clear();
    // Walks the slots, not the heap, to catch the node whose callback is running as well; its
    // changed generation keeps RunFirst from releasing it twice.
    for (std::int32_t i = 0; i < nodes_.SlotCount(); ++i)
        if (nodes_.IsActive(i)) nodes_.Release(i);
    EndTick(0, false, 0);
}

void GameplayEffectScheduler::Place(std::int32_t position, const HeapEntry& entry) {
    heap_[static_cast<std::size_t>(position)] = entry;
    nodes_[entry.node].heapIndex = position;
}

void GameplayEffectScheduler::Push(std::int32_t node, double dueTime) {
    heap_.push_back({dueTime, ++sequence_, node});
    SiftUp(static_cast<std::int32_t>(heap_.size()) - 1);
}

void GameplayEffectScheduler::SiftUp(std::int32_t position) {
    const HeapEntry entry = heap_[static_cast<std::size_t>(position)];
    while (position > 0) {
        const std::int32_t parent = (position - 1) / 2;
        const HeapEntry& above = heap_[static_cast<std::size_t>(parent)];
        if (!entry.Precedes(above)) break;
        Place(position, above);
        position = parent;
    }
    // Needed even when nothing moved: Push relies on it to record the new entry's position in its
    // slot.
    Place(position, entry);
}

void GameplayEffectScheduler::SiftDown(std::int32_t position) {
    const HeapEntry entry = heap_[static_cast<std::size_t>(position)];
    const auto count = static_cast<std::int32_t>(heap_.size());
    for (std::int32_t child = 2 * position + 1; child < count; child = 2 * position + 1) {
        if (child + 1 < count &&
            heap_[static_cast<std::size_t>(child) + 1].Precedes(heap_[static_cast<std::size_t>(child)]))
            ++child;
        if (!heap_[static_cast<std::size_t>(child)].Precedes(entry)) break;
        Place(position, heap_[static_cast<std::size_t>(child)]);
        position = child;
    }
    Place(position, entry);
}

void GameplayEffectScheduler::RemoveAt(std::int32_t position) {
    nodes_[heap_[static_cast<std::size_t>(position)].node].heapIndex = kOutside;
    const HeapEntry last = heap_.back();
    heap_.pop_back();
    if (position == static_cast<std::int32_t>(heap_.size())) return;
    Place(position, last);
    // The last entry may come from another branch and precede the parent here. With due times 1,
    // 10, 2, 11, 12, 3, removing the 11 puts 3 below 10, so it has to rise.
    if (position > 0 && last.Precedes(heap_[static_cast<std::size_t>((position - 1) / 2)]))
        SiftUp(position);
    else
        SiftDown(position);
}

void GameplayEffectScheduler::Validate() const {
    nodes_.Validate();
    for (std::size_t i = 0; i < heap_.size(); ++i) {
        const HeapEntry& entry = heap_[i];
        if (!nodes_.IsActive(entry.node) || nodes_[entry.node].heapIndex != static_cast<std::int32_t>(i) ||
            (i > 0 && entry.Precedes(heap_[(i - 1) / 2])))
            engine::ThrowInvalidOperation("GameplayEffectScheduler: the heap is broken.");
    }
    // Fewer entries than active slots are legal, since a running node is outside the heap.
    if (static_cast<std::int32_t>(heap_.size()) > nodes_.ActiveCount())
        engine::ThrowInvalidOperation("GameplayEffectScheduler: the heap has too many entries.");
}

}  // namespace game

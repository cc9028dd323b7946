/*
 * Keeps listeners in a slot table and links them by index into one list per event type, sorted by
 * priority and then by sequence. Register fills a slot and links it; whatever ends a listener goes
 * through Release, which unlinks it before the slot is freed. Dispatch lets Select write the
 * chosen slots into selected_ and then calls them from there, not along the links, because
 * receivers may change the lists meanwhile. Nested dispatches use selected_ as a stack whose top
 * is selectedCount_.
 */
#include "combat/ability_system/events/event_router.h"

#include "combat/ability_system/callback_world.h"

#include <algorithm>

namespace game {

// Only the handle that fits the kind is set and the others keep their defaults, so two owners
// built from the same handle compare equal. RemoveOwnedBy relies on that.
GameplayEventListenerOwner GameplayEventListenerOwner::ForAbility(AbilityHandle handle) {
    return {.kind = GameplayEventOwnerKind::Ability, .ability = handle};
}

GameplayEventListenerOwner GameplayEventListenerOwner::ForExecution(AbilityExecutionHandle handle) {
    return {.kind = GameplayEventOwnerKind::AbilityExecution, .abilityExecution = handle};
}

GameplayEventListenerOwner GameplayEventListenerOwner::ForEffect(EffectHandle handle) {
    return {.kind = GameplayEventOwnerKind::Effect, .effect = handle};
}

namespace {

// −1 for what is no event type.
std::int32_t ListIndex(GameplayEventType type) {
    const auto index = static_cast<std::int32_t>(type);
    return index >= 0 && index < kGameplayEventTypeCount ? index : -1;
}

}  // namespace

GameplayEventRouter::GameplayEventRouter(AbilitySystemComponent& owner, IGameplayEventLifetime& lifetime,
                                         IGameplayCallbackWorld& world, std::int32_t initialCapacity)
    : owner_(&owner),
      lifetime_(&lifetime),
      world_(&world),
      listeners_(std::max(4, initialCapacity)),
      selected_(static_cast<std::size_t>(std::max(4, initialCapacity))) {}

EventListenerHandle GameplayEventRouter::Register(GameplayEventType type, std::int32_t customEventId,
                                                  std::int32_t priority,
                                                  const GameplayEventListenerOwner& listenerOwner,
                                                  IGameplayEventReceiver* receiver) {
    // Both checks come before Rent, so a refused call leaves no slot in use without a list.
    if (!receiver) engine::ThrowArgumentNull("receiver");
    if (ListIndex(type) < 0) engine::ThrowOutOfRange("eventType");
    const std::int32_t index = listeners_.Rent(world_->RentRuntimeHandleGeneration());
    // The sequence grows with each registration and isn't reset, not even by Clear. It orders
    // listeners of equal priority and tells a dispatch which ones came after it began.
    listeners_[index] = {.type = type,
                         .customEventId = customEventId,
                         .priority = priority,
                         .sequence = ++sequence_,
                         .owner = listenerOwner,
                         .receiver = receiver};
    Insert(index);
    return {index, listeners_.Generation(index)};
}

// Behind all listeners of the same priority: it is the latest.
void GameplayEventRouter::Insert(std::int32_t index) {
    Listener& listener = listeners_[index];
    TypeList& list = lists_[static_cast<std::size_t>(ListIndex(listener.type))];
    std::int32_t previous = -1;
    std::int32_t next = list.head;
    // Passing equal priorities puts the new one last among them. In a list of -5, 0, 0, 7 a new 0
    // lands just before the 7.
    while (next >= 0 && listeners_[next].priority <= listener.priority) {
        previous = next;
        next = listeners_[next].next;
    }
    listener.previous = previous;
    listener.next = next;
    (previous < 0 ? list.head : listeners_[previous].next) = index;
    if (next >= 0) listeners_[next].previous = index;
    ++list.count;
}

// A handle whose slot was freed or used again no longer matches its generation, so a second call
// returns false and can't hit a later listener.
bool GameplayEventRouter::Unregister(EventListenerHandle handle) {
    if (!listeners_.TryGet(handle)) return false;
    Release(handle.index);
    return true;
}

// The index must be in use. The links are read from the slot itself, so it is freed last.
void GameplayEventRouter::Release(std::int32_t index) {
    const Listener& listener = listeners_[index];
    TypeList& list = lists_[static_cast<std::size_t>(ListIndex(listener.type))];
    (listener.previous < 0 ? list.head : listeners_[listener.previous].next) = listener.next;
    if (listener.next >= 0) listeners_[listener.next].previous = listener.previous;
    --list.count;
    listeners_.Release(index);
}

void GameplayEventRouter::Dispatch(GameplayEvent& event) {
    const std::int32_t listIndex = ListIndex(event.type);
    // An unknown type has no listeners and is ignored here, while Register refuses it.
    if (listIndex < 0) return;
    const std::int32_t start = selectedCount_;
    const std::int64_t newestSequence = sequence_;
    // The whole list is the upper bound of what Select can write. If outer dispatches hold 3
    // entries and this list has 2, 5 are needed.
    const auto needed = static_cast<std::size_t>(start + lists_[static_cast<std::size_t>(listIndex)].count);
    // May move the buffer while outer dispatches are still looping over it; they read it by index,
    // so this doesn't disturb them.
    if (needed > selected_.size()) selected_.resize(std::max(needed, 2 * selected_.size()));

    // Gives the entries back when the dispatch ends, also when a receiver throws. Otherwise the
    // space would stay taken for good.
    struct Reservation {
        std::int32_t& count;
        std::int32_t before;
        ~Reservation() { count = before; }
    } const reservation{selectedCount_, start};

    const std::int32_t end = Select(event, newestSequence, start);
    // Must be set before the first call: a dispatch started by a receiver begins at this count and
    // would otherwise overwrite the entries still to be called.
    selectedCount_ = end;
    for (std::int32_t i = start; i < end; ++i) {
        const std::int32_t index = selected_[static_cast<std::size_t>(i)];
        // Asked again right before each call, as an earlier receiver may have removed this
        // listener.
        if (IsCalled(index, event, newestSequence))
            listeners_[index].receiver->ReceiveGameplayEvent(*owner_, event);
    }
}

// Writes down who is to be called, and drops the listeners whose owner has ended.
std::int32_t GameplayEventRouter::Select(const GameplayEvent& event, std::int64_t newestSequence,
                                         std::int32_t start) {
    std::int32_t end = start;
    for (std::int32_t i = lists_[static_cast<std::size_t>(ListIndex(event.type))].head; i >= 0;) {
        // Read first, because Release gives up the slot with its links.
        const std::int32_t next = listeners_[i].next;
        if (!lifetime_->IsGameplayEventOwnerValid(listeners_[i].owner))
            Release(i);
        else if (IsCalled(i, event, newestSequence))
            selected_[static_cast<std::size_t>(end++)] = i;
        i = next;
    }
    return end;
}

// A slot may have been freed, and even used again, since it was selected.
bool GameplayEventRouter::IsCalled(std::int32_t index, const GameplayEvent& event,
                                   std::int64_t newestSequence) const {
    if (!listeners_.IsActive(index)) return false;
    const Listener& listener = listeners_[index];
    // A slot used again holds a listener with a higher sequence. If the dispatch began at 3 and
    // the slot now holds number 4, it isn't called.
    if (listener.sequence > newestSequence || listener.type != event.type) return false;
    // The id matters for Custom events only; listeners of other types are called whatever ids they
    // or the event carry.
    return event.type != GameplayEventType::Custom || listener.customEventId == 0 ||
           listener.customEventId == event.customEventId;
}

void GameplayEventRouter::RemoveOwnedBy(AbilityExecutionHandle execution) {
    RemoveOwnedBy(GameplayEventListenerOwner::ForExecution(execution));
}

void GameplayEventRouter::RemoveOwnedBy(AbilityHandle ability) {
    RemoveOwnedBy(GameplayEventListenerOwner::ForAbility(ability));
}

void GameplayEventRouter::RemoveOwnedBy(EffectHandle effect) {
    RemoveOwnedBy(GameplayEventListenerOwner::ForEffect(effect));
}

// Searches the slots and not the lists, since one owner may listen to several types. Release
// leaves the other slots in place, so the loop can go on.
void GameplayEventRouter::RemoveOwnedBy(const GameplayEventListenerOwner& owner) {
    if (listeners_.ActiveCount() == 0) return;
    for (std::int32_t i = 0; i < listeners_.SlotCount(); ++i)
        if (listeners_.IsActive(i) && listeners_[i].owner == owner) Release(i);
}

void GameplayEventRouter::Clear() {
    for (std::int32_t i = 0; i < listeners_.SlotCount(); ++i)
        if (listeners_.IsActive(i)) Release(i);
}

void GameplayEventRouter::Validate() const {
    listeners_.Validate();
    std::int32_t linked = 0;
    for (std::size_t type = 0; type < lists_.size(); ++type) {
        std::int32_t length = 0;
        std::int32_t previous = -1;
        // Also ends on a list that runs in a circle: the first slot reached twice has a different
        // predecessor than before and fails the check on previous.
        for (std::int32_t i = lists_[type].head; i >= 0; previous = i, i = listeners_[i].next, ++length) {
            const Listener& listener = listeners_[i];
            const auto key = [&](std::int32_t slot) {
                return std::pair(listeners_[slot].priority, listeners_[slot].sequence);
            };
            // Keys must rise strictly, since no two listeners share a sequence.
            if (!listeners_.IsActive(i) || listener.previous != previous ||
                static_cast<std::size_t>(listener.type) != type || (previous >= 0 && key(previous) >= key(i)))
                engine::ThrowInvalidOperation("GameplayEventRouter: a list of listeners is broken.");
        }
        if (length != lists_[type].count)
            engine::ThrowInvalidOperation("GameplayEventRouter: a list has the wrong count.");
        linked += length;
    }
    // Each list has been checked by now, so a difference means a used slot that no list reaches.
    if (linked != listeners_.ActiveCount())
        engine::ThrowInvalidOperation("GameplayEventRouter: a listener is in no list.");
}

}  // namespace game

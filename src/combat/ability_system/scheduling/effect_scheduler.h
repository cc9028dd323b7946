#pragma once

#include "combat/ability_system/slot_table.h"
#include "combat/ability_system/values/handles.h"

#include <vector>

namespace game {

class IGameplayEffectScheduleReceiver {
public:
    virtual ~IGameplayEffectScheduleReceiver() = default;
    virtual void ProcessScheduledEffect(EntityHandle owner, EffectHandle effect, double now) = 0;
};

// The world's one timer for effects: who is due first, is called first; at the same time, who was scheduled
// or moved first. One tick makes a limited number of calls and leaves the rest to the next.
class GameplayEffectScheduler {
public:
    static constexpr double DueTimeEpsilon = 1e-6;

    GameplayEffectScheduler(IGameplayEffectScheduleReceiver& receiver, std::int32_t initialCapacity,
                            std::int32_t maxCallbacksPerTick);
    GameplayEffectScheduler(const GameplayEffectScheduler&) = delete;
    GameplayEffectScheduler& operator=(const GameplayEffectScheduler&) = delete;

    SchedulerHandle Schedule(EntityHandle owner, EffectHandle effect, double dueTime);
    // Also from inside the callback of this very node, which keeps it alive.
    bool Update(SchedulerHandle handle, double dueTime);
    bool Remove(SchedulerHandle handle);
    bool IsValid(SchedulerHandle handle) const { return nodes_.TryGet(handle) != nullptr; }
    // A failing callback ends the tick; the nodes that have not run stay for the next.
    void Tick(double now);
    void Clear();

    std::int32_t ActiveNodeCount() const { return nodes_.ActiveCount(); }
    std::int32_t MaxCallbacksPerTick() const { return maxCallbacksPerTick_; }
    void SetMaxCallbacksPerTick(std::int32_t count) { maxCallbacksPerTick_ = count < 1 ? 1 : count; }

    // Of the last tick that ended well.
    std::int32_t LastTickProcessedCount() const { return lastTickProcessedCount_; }
    bool HasDeferredCallbacks() const { return hasDeferredCallbacks_; }
    double OldestDeferredSeconds() const { return oldestDeferredSeconds_; }

    // Throws when heap and slots contradict each other.
    void Validate() const;

private:
    struct Node {
        std::int32_t heapIndex = kOutside;  // outside the heap only while its callback runs
        EntityHandle owner;
        EffectHandle effect;
    };
    // The order's keys lie in the heap itself, so that sifting doesn't jump through the slots.
    struct HeapEntry {
        double dueTime;
        std::int64_t sequence;
        std::int32_t node;
        bool Precedes(const HeapEntry& other) const;
    };
    static constexpr std::int32_t kOutside = -1;

    void Place(std::int32_t position, const HeapEntry& entry);
    void Push(std::int32_t node, double dueTime);
    void SiftUp(std::int32_t position);
    void SiftDown(std::int32_t position);
    void RemoveAt(std::int32_t position);
    void RunFirst(double now);
    void EndTick(std::int32_t processed, bool isDeferred, double oldestDeferredSeconds);

    IGameplayEffectScheduleReceiver* receiver_;
    SlotTable<Node> nodes_;
    std::vector<HeapEntry> heap_;
    std::int64_t sequence_ = 0;
    std::int32_t maxCallbacksPerTick_ = 1;
    std::int32_t lastTickProcessedCount_ = 0;
    bool hasDeferredCallbacks_ = false;
    double oldestDeferredSeconds_ = 0;
};

}  // namespace game

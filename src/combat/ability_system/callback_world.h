#pragma once

#include "combat/ability_system/first_failure.h"

#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

namespace game {

// A set of values whose changes wait to be announced.
class IPendingChanges {
public:
    virtual ~IPendingChanges() = default;
    virtual void FlushPendingChanges() = 0;
};

// What the parts of one entity (attributes, tags, listeners, cues) need of their world: to tell it when code
// of others runs inside them, so that the commands which that code submits wait for a safe point.
// GameplayAbilitySystemWorld is the one that the game uses.
class IGameplayCallbackWorld {
public:
    virtual ~IGameplayCallbackWorld() = default;

    virtual void BeginOperation() = 0;
    // Lowers the depth and runs the transaction boundary: may run queued commands, and throw.
    virtual void EndOperation() = 0;
    virtual void BeginAttributeTransaction() = 0;
    // As EndOperation.
    virtual void EndAttributeTransaction() = 0;
    // From one counter per world, so that two handles of one kind never look alike.
    virtual std::int32_t RentRuntimeHandleGeneration() = 0;

    // Changes that a failing listener left unannounced. The world flushes them at its next transaction
    // boundary, before it runs commands: see PendingFlushes.
    virtual void FlushAtNextBoundary(IPendingChanges& changes) = 0;
    // The set goes away or has nothing left to announce.
    virtual void ForgetPendingChanges(IPendingChanges& changes) = 0;
};

// The world's list for FlushAtNextBoundary. The boundary calls Run() first, once nothing is open any more.
class PendingFlushes {
public:
    void Add(IPendingChanges& changes);
    void Remove(IPendingChanges& changes);
    bool IsEmpty() const { return waiting_.empty(); }
    // Each flush is an operation of its own, whose end calls the boundary and so this function again.
    void Run();

private:
    std::vector<IPendingChanges*> waiting_;
};

// Runs `work` between two steps that must both happen. The end may run other code and throw: the first
// failure counts, and a result computed before it is lost.
template <class End, class Work>
auto RunBracketed(End&& end, Work&& work) {
    using Result = std::invoke_result_t<Work>;
    FirstFailure failure;
    if constexpr (std::is_void_v<Result>) {
        failure.Run(std::forward<Work>(work));
        failure.Run(std::forward<End>(end));
        failure.ThrowIfAny();
    } else {
        Result result{};
        failure.Run([&] { result = std::forward<Work>(work)(); });
        failure.Run(std::forward<End>(end));
        failure.ThrowIfAny();
        return result;
    }
}

// Runs `work` as one operation of the world; without a world, just runs it.
template <class Work>
auto RunOperation(IGameplayCallbackWorld* world, Work&& work) {
    if (!world) return std::forward<Work>(work)();
    world->BeginOperation();
    return RunBracketed([world] { world->EndOperation(); }, std::forward<Work>(work));
}

}  // namespace game

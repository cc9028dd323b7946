/*
 * A world for tests that counts open operations and transactions. Each end and each Submit() tries
 * the boundary, which acts only when both counts are zero and no command is running.
 */
#pragma once

#include "combat/ability_system/callback_world.h"

#include <deque>
#include <functional>

namespace game {

// Keeps the real world's promises about depths and boundaries, with plain functions for commands. For tests
// of the parts of one entity.
class FakeCallbackWorld final : public IGameplayCallbackWorld {
public:
    void Submit(std::function<void()> command) {
        commands_.push_back(std::move(command));
        Boundary();
    }
    bool IsIdle() const { return operations_ == 0 && transactions_ == 0 && !flushing_; }

    void BeginOperation() override { ++operations_; }
    void EndOperation() override {
        --operations_;
        Boundary();
    }
    void BeginAttributeTransaction() override { ++transactions_; }
    void EndAttributeTransaction() override {
        --transactions_;
        Boundary();
    }
    std::int32_t RentRuntimeHandleGeneration() override { return ++generation_; }
    void FlushAtNextBoundary(IPendingChanges& changes) override { pending_.Add(changes); }
    void ForgetPendingChanges(IPendingChanges& changes) override { pending_.Remove(changes); }

private:
    void Boundary() {
        if (!IsIdle()) return;
        // Each flush may end an operation and re-enter Boundary(), which can already run the
        // commands; hence the check for an empty queue afterwards.
        pending_.Run();
        if (commands_.empty()) return;
        // While this is set, commands submitted by a command only join the queue, and the loop
        // below reaches them in order.
        flushing_ = true;
        FirstFailure failure;
        // A failure stops the loop; the commands behind it stay queued for the next boundary.
        while (!commands_.empty() && !failure.Any()) {
            const auto command = std::move(commands_.front());
            commands_.pop_front();
            failure.Run(command);
        }
        flushing_ = false;
        failure.ThrowIfAny();
    }

    std::deque<std::function<void()>> commands_;
    PendingFlushes pending_;
    int operations_ = 0;
    int transactions_ = 0;
    std::int32_t generation_ = 0;
    bool flushing_ = false;
};

}  // namespace game

#pragma once

#include <cstdint>
#include <optional>

namespace game {

enum class CombatSessionLifecycleState : std::int32_t { Constructing, Open, Closing, Closed };

// The life of one session, and the queue of one for changes of the combat phase that are asked for while
// another is being told.
class CombatSessionLifecycle {
public:
    CombatSessionLifecycleState State() const { return state_; }
    bool IsOpen() const { return state_ == CombatSessionLifecycleState::Open; }

    void Open();
    // False when the shutdown has begun already.
    bool TryBeginShutdown();
    void CompleteShutdown();

    // False unless open. `shouldDispatch` tells the caller to run the change; a request during a running
    // change is kept for TryTakePendingCombatPhase, and only the last one counts.
    bool TryBeginCombatPhaseTransition(bool requested, bool current, bool& shouldDispatch);
    bool TryTakePendingCombatPhase(bool& requested);
    void EndCombatPhaseTransition();

private:
    CombatSessionLifecycleState state_ = CombatSessionLifecycleState::Constructing;
    bool phaseDispatching_ = false;
    std::optional<bool> pendingCombatPhase_;
};

}  // namespace game

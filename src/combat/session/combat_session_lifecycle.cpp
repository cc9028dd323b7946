/*
 * Guards the life of a session and lets one combat phase change run at a time. The caller that
 * gets shouldDispatch runs the change, takes what was asked for meanwhile, and must then call
 * EndCombatPhaseTransition, or later requests are merely stored.
 */
#include "combat/session/combat_session_lifecycle.h"

#include "engine/base/error.h"

namespace game {

void CombatSessionLifecycle::Open() {
    if (state_ != CombatSessionLifecycleState::Constructing)
        engine::ThrowInvalidOperation("战斗会话只能从构建阶段开放。");
    state_ = CombatSessionLifecycleState::Open;
}

bool CombatSessionLifecycle::TryBeginShutdown() {
    if (state_ == CombatSessionLifecycleState::Closing || state_ == CombatSessionLifecycleState::Closed)
        return false;
    pendingCombatPhase_.reset();
    state_ = CombatSessionLifecycleState::Closing;
    return true;
}

void CombatSessionLifecycle::CompleteShutdown() {
    EndCombatPhaseTransition();
    state_ = CombatSessionLifecycleState::Closed;
}

bool CombatSessionLifecycle::TryBeginCombatPhaseTransition(bool requested, bool current,
                                                           bool& shouldDispatch) {
    shouldDispatch = false;
    if (!IsOpen()) return false;
    // While a change runs, requests for false and then true leave just true waiting. With nothing
    // running, a request equal to the current phase returns true without a dispatch.
    if (phaseDispatching_)
        pendingCombatPhase_ = requested;
    else if (requested != current)
        shouldDispatch = phaseDispatching_ = true;
    return true;
}

bool CombatSessionLifecycle::TryTakePendingCombatPhase(bool& requested) {
    const bool isPending = pendingCombatPhase_.has_value();
    requested = pendingCombatPhase_.value_or(false);
    pendingCombatPhase_.reset();
    return isPending && IsOpen();
}

void CombatSessionLifecycle::EndCombatPhaseTransition() {
    phaseDispatching_ = false;
    pendingCombatPhase_.reset();
}

}  // namespace game

#pragma once

#include "core/scene/singleton.h"

namespace game {

// The rescues that may come between two rounds.
class InRunEventManager : public Singleton<InRunEventManager> {
public:
    // UNBUILT: must count the battle and schedule its events.
    void OnNewRunStarted() {}
    // UNBUILT: must record the battle as won from twelve waves on.
    void OnCombatWaveCleared(std::int32_t /*completedWaves*/) {}
    // UNBUILT: must start an event that is due, and switch the level to it.
    bool TryBeginScheduledEventBeforeNextRound() { return false; }
};

}  // namespace game

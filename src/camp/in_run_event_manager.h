#pragma once

#include "camp/rescue/in_run_event_states.h"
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
    // UNBUILT: must be true once after a rescue whose own lines take the place of the winning line.
    bool ConsumeRoundEndDialogueSuppression() { return false; }
    // UNBUILT: these three must carry the run's events through a checkpoint.
    InRunEventRunState ExportRunState() const { return {}; }
    void RestoreRunState(const InRunEventRunState* /*state*/) {}
    void ResumePendingEventAfterLoad() {}
};

}  // namespace game

#include "run/loop/game_time_tracker.h"

namespace game {

// UNBUILT: everything in this file must do what its header says.

std::string GameTimeTracker::GetFormattedTime() const {
    return {};
}
void GameTimeTracker::OnUpdate() {}

}  // namespace game

/*
 * Adds up unscaled frame time while a run is being played and formats the sum as minutes and
 * seconds.
 */
#include "run/loop/game_time_tracker.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(GameTimeTracker);

std::string GameTimeTracker::GetFormattedTime() const {
    // 65.9 seconds become 65, then "01:05".
    const std::int32_t seconds = FloorToInt(TotalGameTime());
    return Format("{0:D2}:{1:D2}", seconds / 60, seconds % 60);
}

void GameTimeTracker::OnUpdate() {
    // Without a LevelManager or a TimeManager the clock stands still; without a SaveManager it
    // runs on.
    const LevelManager* level = LevelManager::TryGetExisting();
    if (!level || level->IsInSettlementPhase() || level->State() == LevelState::Settlement) return;
    const TimeManager* time = TimeManager::TryGetExisting();
    if (!time || time->IsPaused()) return;
    const SaveManager* saves = SaveManager::TryGetExisting();
    if (saves && saves->IsGameplayRestoreBlocked()) return;
    totalGameTime_ += Clock().UnscaledDelta();
}

}  // namespace game

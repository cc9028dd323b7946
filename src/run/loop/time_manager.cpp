/*
 * Sends each change of the time scale through ApplyTimeScale, which stores it, sets the world's
 * clock and, for the player's own speed, raises the switch event.
 */
#include "run/loop/time_manager.h"

#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"

namespace game {

REGISTER_TYPE(TimeManager);

Event<float> TimeManager::OnSwitchGameSpeed;

namespace {
REGISTER_HOOK(ProcessStage::Reset, "TimeManager", [] { TimeManager::OnSwitchGameSpeed.Clear(); });
}

void TimeManager::SetTimeScaleTo(float scale) {
    gameSpeed_ = scale;
    ApplyTimeScale(scale, true);
}

void TimeManager::PauseGame() {
    if (isPaused_) return;
    isPaused_ = true;
    // gameSpeed_ stays untouched, so a game at speed 2 goes to 0 here and back to 2 in ResumeGame.
    ApplyTimeScale(0, false);
}

void TimeManager::ResumeGame() {
    if (!isPaused_) return;
    isPaused_ = false;
    RestoreGameSpeed();
}

void TimeManager::ApplyTimeScale(float scale, bool notifySpeedSwitch) {
    timeScale_ = scale;
    World().Clock().SetTimeScale(scale);
    if (notifySpeedSwitch) OnSwitchGameSpeed.Raise(scale);
}

void TimeManager::OnDestroy() {
    // A manager that isn't the current instance must not clear the current one's listeners.
    if (TryGetExisting() == this) OnSwitchGameSpeed.Clear();
}

}  // namespace game

#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"

namespace game {

// The one owner of the time scale. It keeps three things apart: the speed that the player chose, a temporary
// scale such as slow motion, and a pause.
class TimeManager : public Singleton<TimeManager> {
public:
    // Whenever the player's speed is applied.
    static Event<float> OnSwitchGameSpeed;

    float TimeScale() const { return timeScale_; }
    float GameSpeed() const { return gameSpeed_; }
    bool IsPaused() const { return isPaused_; }

    // The player's choice; it applies at once, even during a pause.
    void SetTimeScaleTo(float scale);
    void SetTemporaryTimeScaleTo(float scale) { ApplyTimeScale(scale, false); }
    // Ends a temporary scale.
    void RestoreGameSpeed() { SetTimeScaleTo(gameSpeed_); }
    void ResetGameSpeed() { SetTimeScaleTo(1); }

    // A flag, not a count. Resuming goes back to the player's speed, and so ends a temporary scale too.
    void PauseGame();
    void ResumeGame();
    // Leaves the scale as it is.
    void ResetIsPaused() { isPaused_ = false; }

    void OnDestroy() override;

private:
    void ApplyTimeScale(float scale, bool notifySpeedSwitch);

    float timeScale_ = 1;
    float gameSpeed_ = 1;
    bool isPaused_ = false;
};

}  // namespace game

#pragma once

#include "core/scene/singleton.h"

#include <string>

namespace game {

// How long the run has been played, in real seconds: without pauses, the settlement and restoring.
class GameTimeTracker : public Singleton<GameTimeTracker> {
public:
    float TotalGameTime() const { return static_cast<float>(totalGameTime_); }
    void SetTotalGameTime(float seconds) { totalGameTime_ = seconds; }
    void ResetTime() { totalGameTime_ = 0; }
    // "05:05"; the minutes go on past 99.
    std::string GetFormattedTime() const;

    void OnUpdate() override;

private:
    // A float would lose a part of each frame after an hour or two.
    double totalGameTime_ = 0;
};

}  // namespace game

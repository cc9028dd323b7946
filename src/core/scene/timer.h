#pragma once

#include "core/prelude.h"
#include "engine/registry/operations.h"
#include "engine/scene/component.h"

namespace game {

// For animation events and buttons: takes its own object away.
class SelfDestroy : public Component {
public:
    void CallDestroy();
};

// Runs from 0 to 1 again and again, and tells each step. A period is drawn once, between two limits in
// seconds.
class Timer : public Component {
public:
    float timerMin = 3;
    float timerMax = 10;
    float timer = 10;
    bool randomStart = false;
    Operations<float> timerEvent;

    float TheTime() const { return time_; }
    // Past 1 it begins again at 0.
    void SetTheTime(float time);

    void OnStart() override;
    void OnUpdate() override;

private:
    float time_ = 0;
};

}  // namespace game

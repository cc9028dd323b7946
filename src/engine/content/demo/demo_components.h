#pragma once

#include "engine/registry/operations.h"
#include "engine/scene/component.h"

// Small behaviours for the demonstration scenes under "Scenes/Demos".
namespace engine {

// Turns whatever it sits on.
class Spinner : public Component {
public:
    float degreesPerSecond = 90;
    void Reverse() { degreesPerSecond = -degreesPerSecond; }
    void SetSpeed(float newDegreesPerSecond) { degreesPerSecond = newDegreesPerSecond; }
    void OnUpdate() override;
};

// Waits, then does what the scene file binds to it.
class Countdown : public Component {
public:
    float seconds = 1;
    bool repeats = false;
    OperationList elapsed;
    void OnEnable() override { left_ = seconds; }
    void OnUpdate() override;

private:
    float left_ = 0;
};

}  // namespace engine

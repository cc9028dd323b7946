#pragma once

#include "core/prelude.h"
#include "engine/registry/operations.h"
#include "ui/widgets/joystick/virtual_joystick.h"

namespace game {

// Walks about the widgets' demo, by the bound keys or the joystick.
class WidgetsDemoWalker : public Component {
public:
    float speed = 5;
    // Half of the ground's size, about its middle.
    Vector2 ground{3.6f, 3.2f};
    Vector2 middle;
    Ref<VirtualJoystick> joystick;

    void OnUpdate() override;
};

// Somebody to talk to: shows the prompt while the walker is near.
class WidgetsDemoPerson : public Component {
public:
    Ref<WidgetsDemoWalker> walker;
    float reach = 1.6f;
    // Where the prompt stands, above the feet.
    float promptHeight = 1.1f;
    OperationList talked;

    void OnUpdate() override;
    void OnDisable() override;

private:
    bool isNear_ = false;
};

// A window as the game's: while it is open the field hears nothing. Escape closes it.
class WidgetsDemoWindow : public Component {
public:
    // Once, when all of it is there.
    OperationList begun;

    void Open();
    void Close();
    void StopTime(bool isStopped);

    void OnEnable() override;
    void OnStart() override { begun.Run(); }
    void OnUpdate() override;
    void OnDisable() override;
};

}  // namespace game

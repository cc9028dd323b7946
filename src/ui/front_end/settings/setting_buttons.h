#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

// Each sits on a button's object.
namespace game {

// Opens the settings window.
class SettingButton : public Component, public PointerEnterHandler {
public:
    void OnPointerEnter(PointerEvent* event) override;
    void OnCreate() override;
    void OnUpdate() override;
};

// Closes it.
class ContinueButton : public Component {
public:
    void OnCreate() override;
};

// Asks whether to leave for the title; hidden there.
class QuitButton : public Component {
public:
    void OnCreate() override;
};

// Goes back to the run's last checkpoint; hidden outside a run.
class RestartButton : public Component {
public:
    void OnCreate() override;
    // Says where that checkpoint is: after a fight there is no way back to the shop before it.
    void OnEnable() override;
    void OnUpdate() override;
};

// Closes the question.
class EnsureContinueButton : public Component {
public:
    void OnCreate() override;
};

// Leaves for the title.
class EnsureQuitButton : public Component {
public:
    void OnCreate() override;
    void OnEnable() override;
};

}  // namespace game

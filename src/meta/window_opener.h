#pragma once

#include "camp/grounds/area_trigger.h"
#include "field/grid/input/gameplay_input_gate.h"

namespace game {

// Opens the window that goes with the work of one of the camp's people, once that work has begun.
template <class Panel>
class WindowOpener : public InteractionSpot {
public:
    Ref<Panel> panel;
    // Without it the window is only reached through the one whose work it is.
    bool allowDirectInteraction = false;

    void Configure(Panel* window) { panel = window; }
    virtual bool IsFunctionAvailable() const = 0;
    bool IsPanelOpen() const { return panel && panel->IsOpen(); }
    // Whether the window is open afterwards.
    bool TryOpenPanel() {
        if (GameplayInputGate::IsLocked() || !panel || !IsFunctionAvailable()) return false;
        panel->Open();
        return IsPanelOpen();
    }

private:
    bool CanInteract() override { return allowDirectInteraction && panel && IsFunctionAvailable(); }
    void Interact() override { TryOpenPanel(); }
};

}  // namespace game

#pragma once

#include <string_view>

#include "camp/grounds/area_trigger.h"

namespace game {

class ItemUnlockerPanel;

// Opens the window of the upgrades, once the assistant robot has come to the camp.
class MetaProgressAreaOpener : public InteractionSpot {
public:
    static constexpr std::string_view MetaProgressTriggerId = "MetaProgress";

    // Left open, it is the frame around the scene's window of upgrades.
    Ref<ItemUnlockerPanel> panel;
    // Otherwise only the robot opens the window.
    bool allowDirectInteraction = false;

    // Whether the window is open afterwards.
    bool TryOpenPanel();
    // Doesn't ask for the robot.
    void OpenPanel();
    bool CanOpen();
    bool IsMetaProgressTrigger() const;

private:
    bool CanInteract() override { return allowDirectInteraction && CanOpen(); }
    void Interact() override { TryOpenPanel(); }
    ItemUnlockerPanel* FindPanel();

    bool missingPanelLogged_ = false;
};

}  // namespace game

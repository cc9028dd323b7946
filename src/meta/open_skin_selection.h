#pragma once

#include "camp/grounds/area_trigger.h"

namespace game {

class SkinSelectionPanel;

// Opens the wardrobe, once the illusionist has one.
class OpenSkinSelection : public InteractionSpot {
public:
    Ref<SkinSelectionPanel> panel;
    // Without it the window is only reached by talking to the illusionist.
    bool allowDirectInteraction = false;

    void Configure(SkinSelectionPanel* window);
    static bool IsFunctionAvailable();
    // Whether the window is open afterwards.
    bool TryOpenPanel();

private:
    bool CanInteract() override { return allowDirectInteraction && panel && IsFunctionAvailable(); }
    void Interact() override { TryOpenPanel(); }
};

}  // namespace game

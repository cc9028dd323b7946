#pragma once

#include "camp/grounds/area_trigger.h"

namespace game {

class ItemUnlockerPanel;

// The camp's station at which towers and genes are unlocked.
class OpenItemUnlocker : public InteractionSpot {
public:
    Ref<ItemUnlockerPanel> panel;

    // Not before the camp's guide has shown the station, and not while somebody speaks.
    bool CanInteractWithShip() const;
    // Whether the window is open afterwards.
    bool TryOpenPanel();
    // For a control: it asks for nothing but free input.
    void OnInteract();

private:
    bool CanInteract() override;
    void Interact() override { TryOpenPanel(); }
};

}  // namespace game

#pragma once

#include "core/prelude.h"

namespace game {

// The wardrobe.
class SkinSelectionPanel {
public:
    // UNBUILT: must close every open one, and say whether there was any.
    static bool CloseAllOpenPanels() { return false; }
};

}  // namespace game

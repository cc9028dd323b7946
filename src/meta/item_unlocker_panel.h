#pragma once

#include "core/prelude.h"

namespace game {

// The window in which items are unlocked.
class ItemUnlockerPanel {
public:
    // UNBUILT: must close every open one, and say whether there was any.
    static bool CloseAllOpenPanels() { return false; }
};

}  // namespace game

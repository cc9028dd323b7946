#pragma once

#include "core/prelude.h"

namespace game {

// The teleporter's window.
class TeleportPanel {
public:
    // UNBUILT: must close the open one; true also while it is closing.
    static bool TryCloseActivePanel() { return false; }
};

}  // namespace game

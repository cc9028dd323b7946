#pragma once

#include "core/prelude.h"

namespace game {

// The window in which a run's difficulty is chosen.
class CampDifficultySelectionPanel {
public:
    // UNBUILT: must close the open one; true also while it is closing.
    static bool TryCloseActivePanel() { return false; }
};

}  // namespace game

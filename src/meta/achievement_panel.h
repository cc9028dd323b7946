#pragma once

#include "core/prelude.h"

namespace game {

// The window of achievements.
class AchievementPanel {
public:
    // UNBUILT: must close every open one, and say whether there was any.
    static bool CloseAllOpenPanels() { return false; }
};

}  // namespace game

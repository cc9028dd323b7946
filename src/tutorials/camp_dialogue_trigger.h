#pragma once

#include "core/prelude.h"

namespace game {

// Guides the player through the camp on the first visits.
class CampDialogueTrigger {
public:
    // UNBUILT: must answer false until the guide has shown the station.
    static bool IsItemUnlockInteractionReady() { return true; }
};

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

namespace game {

enum class SaveTrouble {
    // The file is as it was before.
    NotWritten,
    // A restore or a unit's move has failed half-way. Nothing ticks until the run is loaded again.
    RunIsHalted,
    // The main save was damaged, and a backup has taken its place.
    BackupWasUsed,
};

// What the player must hear of. The details are in the log.
struct SaveTroubles {
    static Event<SaveTrouble> Occurred;
};

}  // namespace game

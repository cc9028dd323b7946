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
    // The saved run can't be read. Its file is kept.
    RunIsUnreadable,
    // The saved run isn't one of this profile. Its file is kept.
    RunIsOfAnotherProfile,
    // The achievements can't be read, and begin anew. Their file is kept.
    AchievementsAreUnreadable,
    // The file is there and can't be read now. It stays, and is tried again.
    ProfileIsOutOfReach,
    RunIsOutOfReach,
    // The settings were damaged, and begin anew. Their file is kept.
    SettingsAreUnreadable,
    // A file that must not be touched stands in the way of a new game.
    NewGameIsRefused,
};

// What the player must hear of. The details are in the log.
struct SaveTroubles {
    static Event<SaveTrouble> Occurred;

    // Takes the run's file out of the game's way, so that nothing of the player's is lost, and says why.
    static void SetRunAside(SaveTrouble reason);
};

}  // namespace game

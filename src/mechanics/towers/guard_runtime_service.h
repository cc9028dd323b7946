#pragma once

#include "core/prelude.h"
#include "mechanics/towers/guard_commander_mark_service.h"
#include "mechanics/towers/guard_formation_registry.h"
#include "mechanics/towers/guard_phantom_registry.h"

namespace game {

// What all guard towers of a session share.
class GuardRuntimeService {
public:
    GuardFormationRegistry* Formations() { return &formations_; }
    GuardPhantomRegistry* Phantoms() { return &phantoms_; }
    GuardCommanderMarkService* CommanderMarks() { return &commanderMarks_; }

    // UNBUILT: must prepare the formations, phantoms and marks.
    void Initialize() {}
    // UNBUILT: must drop the formations and phantoms too.
    void Dispose() { commanderMarks_.Dispose(); }
    // UNBUILT: must count the phantoms of all spawners.
    std::int32_t CountAllActivePhantoms() const { return 0; }

private:
    GuardFormationRegistry formations_;
    GuardPhantomRegistry phantoms_;
    GuardCommanderMarkService commanderMarks_;
};

}  // namespace game

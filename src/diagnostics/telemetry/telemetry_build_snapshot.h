#pragma once

#include "core/prelude.h"
#include "engine/base/json.h"

namespace game {

// What the player has at one moment, as the journal tells it.
class TelemetryBuildSnapshot {
public:
    // Throws while a unit is on its way between field and storage.
    static JsonValue Capture(std::string_view reason);
    // Null outside a run.
    static JsonValue Coins();
};

}  // namespace game

#pragma once

#include "engine/base/json.h"
#include "options.h"

#include <chrono>
#include <optional>

namespace game::autoplay {

// How a child process went.
struct Outcome {
    // The JSON objects that it printed, one a line. The last is its result.
    std::vector<engine::JsonValue> messages;
    // All else that it printed.
    std::string log;
    // Empty when it ended by itself and with success.
    std::string failure;
    bool wasKilled = false;
};

// Plays a trial in a new process of `program`, or of this one, and kills that when the time is up.
Outcome RunChild(Options options, std::chrono::milliseconds limit, const std::string& program = {});
// For the parent's `Outcome::messages`.
void Tell(const engine::JsonValue& message);

}  // namespace game::autoplay

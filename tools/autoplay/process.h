#pragma once

#include "engine/base/json.h"
#include "engine/storage/files.h"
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

// Trips in the middle of a save, which a kill by the clock would hardly ever hit.
class Tripwire {
public:
    // At the given step in the life of the folder's files: a creation, a write, a renaming or a deletion.
    // With a `signal`, it counts only from the deletion of the file of that name.
    Tripwire(const engine::FilePath& folder, int step, std::string signal = {});
    ~Tripwire();
    Tripwire(const Tripwire&) = delete;
    Tripwire& operator=(const Tripwire&) = delete;

    int Descriptor() const { return descriptor_; }
    // Takes in what has happened since the last call.
    bool Trips();

private:
    int descriptor_;
    int stepsLeft_;
    std::string awaitedSignal_;
};

// Plays a trial in a new process of `program`, or of this one, and kills that when the time is up or the wire
// trips.
Outcome RunChild(Options options, std::chrono::milliseconds limit, const std::string& program = {},
                 Tripwire* wire = nullptr);
// For the parent's `Outcome::messages`.
void Tell(const engine::JsonValue& message);

}  // namespace game::autoplay

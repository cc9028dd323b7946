#pragma once

#include "core/prelude.h"
#include "engine/storage/files.h"

namespace game {

// The switch of the journal behind GameTelemetry's hooks. It is off until somebody turns it on, and nothing
// ever leaves the machine.
class LocalTelemetry {
public:
    // Keys of the preferences.
    static constexpr std::string_view EnabledKey = "Telemetry.Local.Enabled.v1";
    static constexpr std::string_view InstallKey = "Telemetry.Local.Install.v1";

    // At the program's start: goes by the remembered switch.
    static void Initialize();
    static void SetLocalEnabled(bool isEnabled);
    // Ends the session, and leaves the switch as it is.
    static void Stop(std::string_view reason);
    // Tells the journal itself of the lines that it has lost since the last call.
    static void PollHealth();

    static FilePath JournalDirectory();
    // One line for the developer: written, lost, failures.
    static std::string Status();
};

}  // namespace game

#pragma once

#include <string>
#include <string_view>
#include <vector>

// Whether the game's own files are whole: all that this version came with was found, and all that was asked
// for could be read. A record that can't be read looks like one that was taken out of the game, so whoever
// writes what the player could lose asks here first.
namespace engine {

enum class FaultReach {
    // The game needs it, and the checks of the saves may too.
    Play,
    // A text: something plain stands in its place, and nothing else depends on it.
    Looks,
};

struct ContentFault {
    // By file and, where it has one, line: "SO/Maps/Desert.json:8:22: …".
    std::string text;
    FaultReach reach = FaultReach::Play;
};

// By the folder: texts, pictures and sounds are only seen and heard.
FaultReach ReachOfContent(std::string_view path);

// True while no fault reaches the play.
bool IsContentWhole();
// Each once, since the content folders were set or the loaded assets forgotten.
const std::vector<ContentFault>& ContentFaults();
void AddContentFault(std::string text, FaultReach reach = FaultReach::Play);
void ForgetContentFaults();

}  // namespace engine

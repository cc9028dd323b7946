#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace game::autoplay {

// What the command line asks for. "any" leaves a choice to the seed.
struct Options {
    std::string trial = "runs";
    std::uint32_t seed = 1;
    int count = 1, jobs = 0, workers = 1;
    std::string player = "good", map = "Forest", weapon = "Gun", mode = "Standard", tier = "0";
    // Empty for a player who takes what comes.
    std::string family;
    std::string language = "en";
    bool isUnlocked = false;
    int gifts = 0;
    // The run is left after so many rounds, endless ones included.
    int rounds = 12;
    // Game time for a monkey; runs in one process for the memory trial; kills for one profile.
    int minutes = 5, repeats = 20;
    // A journey that takes more has failed; one with a last run ends there, whatever it still wants.
    int mostRuns = 100, lastRun = 0;
    std::string pictures, dataFolder, otherProgram;
    bool isVerbose = false, showsGuns = false, showsHelp = false;
    // This process plays one trial and prints its result.
    bool isChild = false;
};

// Throws for what it doesn't know.
Options ReadOptions(const std::vector<std::string>& words);
// The words that give these options again; what has its default is left out.
std::vector<std::string> WordsOf(const Options& options);
// With every "any" decided by the seed.
Options Decided(Options options);
std::string Help();

}  // namespace game::autoplay

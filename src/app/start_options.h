#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace game {

// What the program was asked for on its command line.
struct StartOptions {
    // Empty: the game from its beginning.
    std::string scene;
    bool isHeadless = false;
    // 0 runs until somebody quits.
    int frames = 0;
    std::optional<std::uint32_t> seed;
    std::string screenshot;
    std::string dataFolder;
    std::string contentList;
    int width = 1280, height = 720;
    bool failsOnError = false;
    bool isVerbose = false;
    bool showsHelp = false;
    bool listsMechanisms = false;
};

// Throws an argument error that names the word.
StartOptions ReadStartOptions(const std::vector<std::string>& words);
std::string StartHelp();

}  // namespace game

#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace game {

// Options that only one of the programs has.
struct OwnOptions {
    // Removes the words that it knows, and throws for a bad value.
    std::function<void(std::vector<std::string>&)> take;
    std::string_view help;
};

// All that main() does with its words. The log begins with the commit that the program was built from.
// Answers the exit code.
int RunProgram(std::vector<std::string> words, const OwnOptions& own = {}, std::string_view commit = {});

}  // namespace game

#pragma once

#include <string>
#include <vector>

namespace game {

// Every check of the content in the folders that are set, one line for each fault. It loads all files.
std::vector<std::string> CheckAllContent();

}  // namespace game

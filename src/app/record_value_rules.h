#pragma once

#include <string>
#include <vector>

namespace game {

// Tells of values that can be read and make no sense: units without health, items that cost nothing, waves
// and levels in which nobody comes.
std::vector<std::string> CheckRecordValues();

}  // namespace game

#pragma once

#include "core/prelude.h"

#include <string>
#include <vector>

namespace game {

// What the records of difficulty must be beyond what each file says for itself: there are some, they name
// known modifiers, and their values and wave formulas can be read. One line for each fault.
std::vector<std::string> CheckDifficultyContent();

}  // namespace game

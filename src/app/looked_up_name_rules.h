#pragma once

#include "core/prelude.h"

#include <string>
#include <vector>

namespace engine {
class ContentFiles;
}

namespace game {

// Tells of names that stand in content as plain words and that the game looks up only when it needs them: a
// misspelled one would just never happen. Tells also of lands and obstacles that nobody could meet.
std::vector<std::string> CheckLookedUpNames(const ContentFiles& files);

}  // namespace game

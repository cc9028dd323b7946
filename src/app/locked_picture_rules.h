#pragma once

#include "core/prelude.h"

#include <string>
#include <vector>

namespace engine {
class ContentFiles;
}

namespace game {

// The handbook shows enemies, traits and obstacles that the player hasn't met as black shapes. Tells of two
// that can't be told apart.
std::vector<std::string> CheckLockedPictures(const ContentFiles& files);

}  // namespace game

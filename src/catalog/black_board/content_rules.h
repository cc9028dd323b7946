#pragma once

#include "core/prelude.h"

#include <string>
#include <vector>

namespace engine {
class ContentFiles;
}

namespace game {

// What the game asks of its records beyond what each file says for itself: mechanism texts that can be read,
// recipes of known items, a picture for each record, names and descriptions in every language. One line for
// each fault, with file and place; empty when all is well.
std::vector<std::string> CheckGameContent(const ContentFiles& files);

}  // namespace game

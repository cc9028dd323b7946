#pragma once

#include "core/prelude.h"

#include <string>
#include <vector>

namespace engine {
class ContentFiles;
}

namespace game {

// Reads cards, tooltips and handbook pages in every language, as the game fills them, and tells of: a place
// that stays unfilled, "3 wound" and "1 wounds", a promise that the record doesn't keep, and two skills that
// can be offered under one name.
std::vector<std::string> CheckShownTexts(const ContentFiles& files);

}  // namespace game

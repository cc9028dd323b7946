#pragma once

#include "engine/content/content_files.h"

#include <string>
#include <vector>

namespace engine {

// Loads one file as the game does. Failures are errors that name the file and, where they can, the line.
void ReadWholeFile(const ContentFile& file);

// Loads every JSON file that ships with the game, and looks every registered class over. Gives one line for
// each fault, with file and place; empty when all is well.
std::vector<std::string> CheckContent(const ContentFiles& files);

}  // namespace engine

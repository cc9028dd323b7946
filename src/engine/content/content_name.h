#pragma once

#include "engine/storage/files.h"

namespace engine {

// Whether a file of this name, seen from its content folder, can be the game's. Hidden ones are an editor's
// or the system's, and without an extension none is ever asked for.
bool IsContentName(const FilePath& inside);

}  // namespace engine

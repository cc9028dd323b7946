#pragma once

#include "engine/storage/files.h"

namespace engine {

// Those that WriteFileAtomically has left in the folder and below it, because its program was killed. None is
// touched for an hour: another program may be writing it.
void DeleteUnfinishedFiles(const FilePath& folder);

}  // namespace engine

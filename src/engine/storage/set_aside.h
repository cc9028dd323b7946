#pragma once

#include "engine/storage/files.h"

namespace engine {

// Where a file is kept that can't be used: the first free name of "FILE.damaged1", "FILE.damaged2" …
FilePath FreePathAside(const FilePath& path);

}  // namespace engine

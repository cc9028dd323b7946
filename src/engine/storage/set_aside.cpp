#include "engine/storage/set_aside.h"

namespace engine {

FilePath FreePathAside(const FilePath& path) {
    for (int number = 1;; ++number) {
        FilePath aside = path;
        aside += ".damaged" + std::to_string(number);
        if (!FileExists(aside) && !FolderExists(aside)) return aside;
    }
}

}  // namespace engine

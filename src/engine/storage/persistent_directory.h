#pragma once

#include "engine/storage/files.h"

namespace engine {

// The folder of saves, preferences and logs: $XDG_DATA_HOME (else ~/.local/share) with the game's own folder
// in it. It is made on first use; where that fails it is said once as a warning, and writing to it fails with
// an error.
FilePath PersistentDirectory();
// Whether the folder is this one; unlike PersistentDirectory it makes no copy.
bool IsPersistentDirectory(const FilePath& folder);
// Another folder from now on: the start option --data-dir, and every test that writes.
void SetPersistentDirectory(FilePath folder);

// For tests: an empty persistent folder of its own, removed at the end.
class TemporaryDataFolder {
public:
    TemporaryDataFolder();
    ~TemporaryDataFolder();
    TemporaryDataFolder(const TemporaryDataFolder&) = delete;
    TemporaryDataFolder& operator=(const TemporaryDataFolder&) = delete;
    const FilePath& Path() const { return path_; }

private:
    FilePath path_;
    FilePath previous_;
};

}  // namespace engine

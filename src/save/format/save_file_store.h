#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/function_ref.h"
#include "engine/storage/files.h"

#include <string_view>
#include <vector>

namespace game {

// Whole save files: written so that a crash leaves the old or the new one, with three backups.
class SaveFileStore {
public:
    using Warning = FunctionRef<void(const std::string& text)>;

    // After each write, with the file. A game that is killed leaves what one of these moments saw.
    static Event<const FilePath&> Written;

    static void Write(const FilePath& path, std::string_view text, Warning warning);

    // It is there and can't be read now, as on a bad sector.
    static bool IsOutOfReach(const FilePath& path);

    // Keeps the file as its first backup and moves the older ones on. What fails is only a warning.
    static void Backup(const FilePath& path, Warning warning);
    // Those that there are, newest first. To be read like the file itself.
    static std::vector<FilePath> ListBackups(const FilePath& path);

    // Renames a damaged file, so that a new one can take its place and nothing of the player's is lost. Gives
    // its new path.
    static FilePath SetDamagedAside(const FilePath& path);
    // The same, but the file itself stays until it is replaced.
    static FilePath CopyDamagedAside(const FilePath& path);

    static void SetBackupsAside(const FilePath& path);

    // Missing files are no error.
    static void DeleteFamily(const FilePath& path);
    static void DeleteBackups(const FilePath& path);
};

}  // namespace game

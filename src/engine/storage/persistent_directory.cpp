#include "engine/storage/persistent_directory.h"

#include "engine/base/error.h"
#include "engine/base/guid.h"
#include "engine/base/log.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <system_error>

namespace engine {
namespace {

constexpr const char* kGameFolder = "Wyrmhearth";

struct Place {
    std::mutex mutex;
    FilePath folder;
    bool isMade = false;
};

Place& ThePlace() {
    static Place place;
    return place;
}

// Without the variable, as under some launchers, the system still knows it. The working folder is the last
// resort: started from another one, the game would find no saves.
FilePath HomeFolder() {
    if (const char* home = std::getenv("HOME"); home && *home) return home;
    const passwd* user = ::getpwuid(::getuid());
    return user && user->pw_dir && *user->pw_dir ? user->pw_dir : ".";
}

// A relative path in the variable is to be ignored, says the convention for it.
FilePath DefaultFolder() {
    if (const char* data = std::getenv("XDG_DATA_HOME"); data && FilePath(data).is_absolute())
        return FilePath(data) / kGameFolder;
    return HomeFolder() / ".local" / "share" / kGameFolder;
}

// Why the folder can't be used; empty when it can.
std::string MakeFolder(const FilePath& folder) {
    try {
        // Saves, log and journal are nobody else's business. A folder that is there keeps its rights.
        CreateFolder(folder.parent_path());
        if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) CreateFolder(folder);
        if (::access(folder.c_str(), W_OK) == 0) return "";
        // A link to a drive that isn't there is no matter of rights.
        return "'" + folder.string() + "': " + std::generic_category().message(errno) + ".";
    } catch (const Error& error) {
        return error.Message();
    }
}

}  // namespace

FilePath PersistentDirectory() {
    Place& place = ThePlace();
    std::unique_lock lock(place.mutex);
    if (place.folder.empty()) place.folder = DefaultFolder();
    const FilePath folder = place.folder;
    const std::string reason = std::exchange(place.isMade, true) ? "" : MakeFolder(folder);
    // Whoever hears of the warning may ask for the folder.
    lock.unlock();
    if (!reason.empty())
        LogWarning("The folder for saves and settings can't be written, so nothing will be kept: " + reason);
    return folder;
}

bool IsPersistentDirectory(const FilePath& folder) {
    Place& place = ThePlace();
    const std::lock_guard lock(place.mutex);
    return place.isMade && place.folder == folder;
}

void SetPersistentDirectory(FilePath folder) {
    Place& place = ThePlace();
    const std::lock_guard lock(place.mutex);
    // The program may change its working folder later.
    place.folder = folder.empty() ? FilePath() : std::filesystem::absolute(folder);
    place.isMade = false;
}

TemporaryDataFolder::TemporaryDataFolder()
    : path_(std::filesystem::temp_directory_path() / ("wyrmhearth-" + NewGuid())) {
    {
        Place& place = ThePlace();
        const std::lock_guard lock(place.mutex);
        previous_ = place.folder;
    }
    CreateFolder(path_);
    SetPersistentDirectory(path_);
}

TemporaryDataFolder::~TemporaryDataFolder() {
    SetPersistentDirectory(previous_);
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
}

}  // namespace engine

#include "engine/storage/folder_lock.h"

#include "engine/base/log.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace engine {

std::optional<FolderLock> FolderLock::TryTake(const FilePath& folder) {
    const FilePath path = folder / "game.lock";
    // A browser that the game opens must not hold on to it. Whoever can read the file can lock it, so nobody
    // else may: they would keep the game from starting.
    FolderLock lock(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (lock.file_ >= 0) ::fchmod(lock.file_, 0600);
    if (lock.file_ >= 0 && ::flock(lock.file_, LOCK_EX | LOCK_NB) == 0) return lock;
    if (lock.file_ >= 0 && errno == EWOULDBLOCK) return std::nullopt;
    LogInfo("The folder can't be locked: " + path.string() + ": " + std::strerror(errno));
    return lock;
}

// The file stays: whoever has just opened it would lock one that the next game doesn't see.
FolderLock::~FolderLock() {
    if (file_ >= 0) ::close(file_);
}

}  // namespace engine

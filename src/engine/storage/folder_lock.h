#pragma once

#include "engine/storage/files.h"

#include <optional>
#include <utility>

namespace engine {

// Keeps a second game off the folder. The system lets go of it with the process, however that ends, so the
// file that a crash leaves behind stops nobody.
class FolderLock {
public:
    // Empty while somebody else holds the folder. Where the system can't lock, everybody gets in.
    static std::optional<FolderLock> TryTake(const FilePath& folder);

    FolderLock(FolderLock&& other) noexcept : file_(std::exchange(other.file_, -1)) {}
    FolderLock& operator=(FolderLock&&) = delete;
    ~FolderLock();

private:
    explicit FolderLock(int file) : file_(file) {}

    // −1 where the lock's file can't be opened.
    int file_;
};

}  // namespace engine

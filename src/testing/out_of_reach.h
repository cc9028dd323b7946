#pragma once

#include "engine/storage/files.h"

#include <string_view>

namespace game {

// While it lives, a save lies on a bad sector: it is there, and every read of it fails.
class OutOfReach {
public:
    explicit OutOfReach(std::string_view name);
    ~OutOfReach();
    OutOfReach(const OutOfReach&) = delete;
    OutOfReach& operator=(const OutOfReach&) = delete;
    bool IsKeptAside() const;

private:
    const FilePath file_;
};

}  // namespace game

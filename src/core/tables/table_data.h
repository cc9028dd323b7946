#pragma once

#include <cstdint>
#include <string>

namespace game {

// Base of the rows of all tables.
struct TableDataBase {
    // Unique within its table.
    std::string ID;
};

}  // namespace game

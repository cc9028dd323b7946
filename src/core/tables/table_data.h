#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace game {

// Base of the rows of all tables.
struct TableDataBase {
    // Unique within its table.
    std::string ID;
};

// The content records that rows are made from, where a table has no file of its own.
struct RecordSource {
    std::string_view folder, className;
};

}  // namespace game

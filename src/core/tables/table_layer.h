#pragma once

#include "core/prelude.h"

#include <string_view>

namespace engine {
class ValueType;
}  // namespace engine

namespace game {

// A type that cells may name. A class that can't be the value of a cell (a component, an abstract class) is
// known, but has no `value`.
struct TableType {
    bool isKnown = false;
    const ValueType* value = nullptr;
    explicit operator bool() const { return isKnown; }
};

// What all of the table layer shares: its mark in the log, and the types that cells may name.
class TableLayerUtils {
public:
    static void Log(std::string_view message);
    static void LogWarning(std::string_view message);
    static void LogError(std::string_view message);

    // "int", "string", "float", "double", "bool", or an enumeration or record of the game, in any letter
    // case. An unknown name is told in the log.
    static TableType TryGetType(std::string_view typeName);
};

}  // namespace game

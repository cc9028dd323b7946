#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace game {

// What kind of unit stands on a tile. The path finder stores these numbers, with 0 for an empty cell.
enum class GridUnitType : std::int32_t { None, Path, Tower, Prop, Basement, UnlockChunk, Obstacle };

}  // namespace game

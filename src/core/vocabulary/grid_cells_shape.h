#pragma once

#include <cstdint>

namespace game {

// The footprint of a unit: "s", its two dimensions, and which cells of them it covers when not all.
enum class GridCellsShape : std::int32_t {
    s1x1,
    s1x2,
    s1x3,
    s2x1,
    s2x2_0111,
    s2x2_1011,
    s2x2_1101,
    s2x2_1110,
    s2x2_1111,
    s3x1,
    s3x2_001111,
    s3x2_010111,
    s3x2_011110,
    s3x2_100111,
    s3x2_101111,
    s3x2_110011,
    s3x2_111001,
    s3x2_111010,
    s3x2_111100,
    s4x1,
    s3x2_111111
};

}  // namespace game

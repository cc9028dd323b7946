#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace engine {

// Turns coverage (0 to 255, row by row) into a distance field of half its size. The field has `margin` texels
// more on each side; 128 is the edge, and the value falls by 128 over `margin` texels outwards. Exact
// distances, with partly covered pixels counted as what they cover.
std::vector<std::uint8_t> MakeDistanceField(std::span<const std::uint8_t> coverage, int width, int height,
                                            int margin);

// The size of that field for a bitmap of this length.
constexpr int FieldLength(int bitmapLength, int margin) {
    return (bitmapLength + 1) / 2 + 2 * margin;
}

}  // namespace engine

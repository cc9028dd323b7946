#pragma once

#include "field/physics2d/world/collider_data.h"

#include <span>
#include <vector>

namespace game {

// A rectangle of cells by its lower left corner.
struct CompositeRect {
    std::int32_t X = 0;
    std::int32_t Y = 0;
    std::int32_t Width = 0;
    std::int32_t Height = 0;
    bool operator==(const CompositeRect&) const = default;
};

// Cells of a footprint on a raster of whole numbers.
struct CellMatrix {
    std::int32_t width = 0, height = 0;
    // Where cell (0, 0) stands.
    Vector2 origin;
    // Row by row from the lowest.
    std::vector<bool> isOccupied;
    bool operator==(const CellMatrix&) const = default;
};

// Places are rounded half to even; two that fall on one cell mark it once. Empty without places.
CellMatrix MakeCellMatrix(std::span<const Vector2> places);
// Covers the occupied cells, wide rectangles first: a run along a row is taken, then grown upwards.
std::vector<CompositeRect> MergeCells(const CellMatrix& cells);

}  // namespace game

#include "field/physics2d/cell_rectangles.h"

#include "engine/base/numbers.h"

#include <algorithm>

namespace game {
namespace {

std::int32_t Round(float value) {
    return engine::ToInt32(engine::RoundHalfToEven(static_cast<double>(value)));
}

}  // namespace

CellMatrix MakeCellMatrix(std::span<const Vector2> places) {
    if (places.empty()) return {};
    Vector2 min = places[0], max = places[0];
    for (const Vector2 place : places) {
        min = {std::min(min.x, place.x), std::min(min.y, place.y)};
        max = {std::max(max.x, place.x), std::max(max.y, place.y)};
    }
    CellMatrix cells{Round(max.x - min.x) + 1, Round(max.y - min.y) + 1, min, {}};
    cells.isOccupied.resize(static_cast<std::size_t>(cells.width) * static_cast<std::size_t>(cells.height));
    for (const Vector2 place : places)
        cells.isOccupied[static_cast<std::size_t>(Round(place.x - min.x) +
                                                  Round(place.y - min.y) * cells.width)] = true;
    return cells;
}

std::vector<CompositeRect> MergeCells(const CellMatrix& cells) {
    std::vector<CompositeRect> rectangles;
    std::vector<bool> isOpen = cells.isOccupied;
    const auto at = [&](std::int32_t x, std::int32_t y) {
        return static_cast<std::size_t>(x + y * cells.width);
    };
    const auto isRowOpen = [&](std::int32_t x, std::int32_t y, std::int32_t width) {
        for (std::int32_t column = x; column < x + width; ++column)
            if (!isOpen[at(column, y)]) return false;
        return true;
    };
    for (std::int32_t y = 0; y < cells.height; ++y)
        for (std::int32_t x = 0; x < cells.width; ++x) {
            if (!isOpen[at(x, y)]) continue;
            CompositeRect rectangle{x, y, 1, 1};
            while (x + rectangle.Width < cells.width && isOpen[at(x + rectangle.Width, y)]) ++rectangle.Width;
            while (y + rectangle.Height < cells.height && isRowOpen(x, y + rectangle.Height, rectangle.Width))
                ++rectangle.Height;
            for (std::int32_t row = y; row < y + rectangle.Height; ++row)
                for (std::int32_t column = x; column < x + rectangle.Width; ++column)
                    isOpen[at(column, row)] = false;
            rectangles.push_back(rectangle);
        }
    return rectangles;
}

}  // namespace game

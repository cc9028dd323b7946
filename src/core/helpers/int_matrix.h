/*
 * Stores a matrix row by row in one flat vector, which At reaches through Index; equality compares
 * the dimensions along with the cells.
 */
#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

namespace game {

// Rows and columns of whole numbers: the cells of a footprint.
class IntMatrix {
public:
    IntMatrix() = default;
    IntMatrix(int rows, int columns);
    IntMatrix(std::initializer_list<std::initializer_list<std::int32_t>> rows);

    int Rows() const { return rows_; }
    int Columns() const { return columns_; }
    std::int32_t& At(int row, int column) { return cells_.at(Index(row, column)); }
    std::int32_t At(int row, int column) const { return cells_.at(Index(row, column)); }
    bool operator==(const IntMatrix&) const = default;

private:
    // In a 2 by 3 matrix (1, 2) gives 5. Keep column below columns_, because at() checks only this
    // combined index.
    std::size_t Index(int row, int column) const { return static_cast<std::size_t>(row * columns_ + column); }
    int rows_ = 0, columns_ = 0;
    std::vector<std::int32_t> cells_;
};

}  // namespace game

/*
 * Lays children out in cells of one size. The horizontal CalculateLayoutInput gathers the children
 * and asks for a width from the constraint; once a width has been handed out, the vertical one can
 * derive the number of rows from it. Arrange follows the same order: its horizontal pass just
 * gives the children their cell size, and its vertical pass works out columns and rows and places
 * both coordinates. The setters go through Set, which marks the layout when a value really
 * changed.
 */
#include "engine/ui/layout/grid_layout.h"

#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"

#include <algorithm>

namespace engine {

template <class T>
void GridLayout::Set(T& field, const T& value) {
    if (field == value) return;
    field = value;
    MarkLayout();
}

void GridLayout::SetCellSize(Vector2 size) {
    Set(cellSize_, size);
}
void GridLayout::SetSpacing(Vector2 spacing) {
    Set(spacing_, spacing);
}
void GridLayout::SetConstraint(GridConstraint constraint) {
    Set(constraint_, constraint);
}
void GridLayout::SetConstraintCount(int count) {
    // At least 1, since CeilDivide divides by this count.
    Set(constraintCount_, std::max(count, 1));
}
void GridLayout::SetStartCorner(GridCorner corner) {
    Set(startCorner_, corner);
}
void GridLayout::SetStartAxis(LayoutAxis axis) {
    Set(startAxis_, axis);
}

namespace {

// Needs b to be at least 1; 5 children in lines of 2 give (5 + 1) / 2 = 3 lines, and no children
// give 0.
int CeilDivide(int a, int b) {
    return (a + b - 1) / b;
}

// How many cells fit beside each other; at least one.
int Fitting(float room, float cell, float spacing) {
    // A step of zero or less would divide by zero or turn the result negative, so practically
    // everything fits in one line.
    if (cell + spacing <= 0) return 1 << 20;
    // The last cell needs no gap after it, so one spacing is added to the room: 150 wide with
    // cells of 40 and gaps of 10 gives 160 / 50, so 3. The 0.001 keeps an exact fit from losing a
    // cell to rounding.
    return std::max(1, FloorToInt((room + spacing + 0.001f) / (cell + spacing)));
}

}  // namespace

void GridLayout::CalculateLayoutInput(LayoutAxis axis) {
    if (axis == LayoutAxis::Horizontal) CollectMembers();
    const int count = static_cast<int>(Members().size());
    int least = 1, preferred = 1;
    if (axis == LayoutAxis::Horizontal) {
        switch (constraint_) {
            case GridConstraint::FixedColumnCount: least = preferred = constraintCount_; break;
            case GridConstraint::FixedRowCount:
                least = preferred = CeilDivide(count, constraintCount_);
                break;
            case GridConstraint::Flexible:
                // As square as it goes.
                preferred = CeilToInt(std::sqrt(static_cast<float>(count)));
                break;
        }
    } else {
        switch (constraint_) {
            case GridConstraint::FixedColumnCount: least = CeilDivide(count, constraintCount_); break;
            case GridConstraint::FixedRowCount: least = constraintCount_; break;
            case GridConstraint::Flexible: {
                // The width is settled by now, because widths are arranged before heights are
                // asked for.
                const float room = Transform().TryRect()->Size().x - padding_.Along(LayoutAxis::Horizontal);
                least = CeilDivide(count, Fitting(room, cellSize_.x, spacing_.x));
                break;
            }
        }
        preferred = least;
    }
    const float cell = axis == LayoutAxis::Horizontal ? cellSize_.x : cellSize_.y;
    const float gap = axis == LayoutAxis::Horizontal ? spacing_.x : spacing_.y;
    // Three cells of 40 with gaps of 10 need 3 * 50 - 10 = 140; without cells there is no gap to
    // take back.
    const auto length = [&](int cells) {
        return padding_.Along(axis) + (cells > 0 ? static_cast<float>(cells) * (cell + gap) - gap : 0);
    };
    SetTotal(axis, {length(least), length(preferred), -1});
}

void GridLayout::Arrange(LayoutAxis axis) {
    // Both directions together, once the height is known; widths alone come first for what lies in the cells.
    const int count = static_cast<int>(Members().size());
    if (axis == LayoutAxis::Horizontal) {
        for (RectTransform* child : Members())
            child->SetAll({0, 1}, {0, 1}, child->Pivot(), child->AnchoredPosition(), cellSize_);
        return;
    }
    if (count == 0) return;
    const Vector2 size = Transform().TryRect()->Size();
    int columns = 1, rows = 1;
    switch (constraint_) {
        case GridConstraint::FixedColumnCount:
            columns = constraintCount_;
            rows = CeilDivide(count, columns);
            break;
        case GridConstraint::FixedRowCount:
            rows = constraintCount_;
            columns = CeilDivide(count, rows);
            break;
        case GridConstraint::Flexible:
            columns = Fitting(size.x - padding_.Along(LayoutAxis::Horizontal), cellSize_.x, spacing_.x);
            rows = Fitting(size.y - padding_.Along(LayoutAxis::Vertical), cellSize_.y, spacing_.y);
            break;
    }
    const bool isRowByRow = startAxis_ == LayoutAxis::Horizontal;
    const int perLine = isRowByRow ? columns : rows;
    // What is really taken is aligned, not what would fit.
    const int usedColumns = std::min(isRowByRow ? columns : CeilDivide(count, perLine), count);
    // Five children in rows of three take 2 rows, even where 3 would fit.
    const int usedRows = std::min(isRowByRow ? CeilDivide(count, perLine) : rows, count);
    const Vector2 step = cellSize_ + spacing_;
    const Vector2 start{
        StartOffset(LayoutAxis::Horizontal, static_cast<float>(usedColumns) * step.x - spacing_.x),
        StartOffset(LayoutAxis::Vertical, static_cast<float>(usedRows) * step.y - spacing_.y)};
    const bool fromRight = startCorner_ == GridCorner::UpperRight || startCorner_ == GridCorner::LowerRight;
    const bool fromBelow = startCorner_ == GridCorner::LowerLeft || startCorner_ == GridCorner::LowerRight;
    for (int i = 0; i < count; ++i) {
        int column = isRowByRow ? i % perLine : i / perLine;
        int row = isRowByRow ? i / perLine : i % perLine;
        // Mirrored within the used cells, so filling from the right puts the third of three
        // columns at 0.
        if (fromRight) column = usedColumns - 1 - column;
        if (fromBelow) row = usedRows - 1 - row;
        RectTransform& child = *Members()[static_cast<std::size_t>(i)];
        PlaceChild(child, LayoutAxis::Horizontal, start.x + static_cast<float>(column) * step.x,
                   &cellSize_.x);
        PlaceChild(child, LayoutAxis::Vertical, start.y + static_cast<float>(row) * step.y, &cellSize_.y);
    }
}

}  // namespace engine

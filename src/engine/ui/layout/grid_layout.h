#pragma once

#include "engine/base/vector.h"
#include "engine/ui/layout/layout_group.h"

namespace engine {

enum class GridConstraint { Flexible, FixedColumnCount, FixedRowCount };
enum class GridCorner { UpperLeft, UpperRight, LowerLeft, LowerRight };

// Cells of equal size, filled row by row or column by column.
class GridLayout : public LayoutGroup {
public:
    Vector2 CellSize() const { return cellSize_; }
    void SetCellSize(Vector2 size);
    Vector2 Spacing() const { return spacing_; }
    void SetSpacing(Vector2 spacing);
    GridConstraint Constraint() const { return constraint_; }
    void SetConstraint(GridConstraint constraint);
    // Columns or rows, as the constraint says.
    int ConstraintCount() const { return constraintCount_; }
    void SetConstraintCount(int count);
    GridCorner StartCorner() const { return startCorner_; }
    void SetStartCorner(GridCorner corner);
    // Horizontal fills row by row.
    LayoutAxis StartAxis() const { return startAxis_; }
    void SetStartAxis(LayoutAxis axis);

    void CalculateLayoutInput(LayoutAxis axis) override;
    void Arrange(LayoutAxis axis) override;

private:
    template <class T>
    void Set(T& field, const T& value);

    Vector2 cellSize_{100, 100}, spacing_;
    GridConstraint constraint_ = GridConstraint::Flexible;
    int constraintCount_ = 2;
    GridCorner startCorner_ = GridCorner::UpperLeft;
    LayoutAxis startAxis_ = LayoutAxis::Horizontal;
};

}  // namespace engine

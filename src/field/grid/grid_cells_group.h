#pragma once

#include "core/helpers/int_matrix.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "engine/base/color.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/tween/ease.h"
#include "field/physics2d/footprint.h"

#include <vector>

namespace engine {
class SpriteRenderer;
}

namespace game {

// Stands in the middle of each cell that a footprint covers.
class GridCell : public Component, public IFootprintCell {};

// The footprint of a unit: which cells it covers, turned together with the unit, and the outline that shows
// them. Cell (0, 0) is the bottom left one, and a cell is one world unit wide.
class GridCellsGroup : public Component, public IFootprint {
public:
    static constexpr float CELL_SIZE = 1.0f;

    // The footprint's centre and rotation are read from these. For a unit both are its own transform.
    Ref<engine::Transform> posTarget, rotTarget;
    GridCellsShape shape = GridCellsShape::s1x1;
    bool hideCellVisuals = false;
    bool useUIOutlineRendering = false;
    // Raised after every quarter turn.
    Event<> OnCellsRotate;

    // The unturned matrix of a shape, as its name spells it.
    static IntMatrix MatrixOf(GridCellsShape shape);

    // Cells().At(x, y) is 1 where the footprint covers a cell. It is empty until Init has run.
    const IntMatrix& Cells() const { return cells_; }
    bool HasCells() const override { return cells_.Rows() > 0; }
    int Width() const { return cells_.Rows(); }
    int Height() const { return cells_.Columns(); }
    int CellsCount() const { return static_cast<int>(occupied_.size()); }
    // The covered cells, column by column from the left, each from the bottom. Every walk over a footprint
    // goes in this order. The list changes when the footprint turns.
    const std::vector<Vector2Int>& GetAllValidGridPos() const { return occupied_; }
    Vector2Int GetValidGridPos() const { return occupied_.empty() ? Vector2Int{} : occupied_.front(); }

    // From the footprint's centre to the middle of cell (0, 0).
    Vector2 BottomLeftOffset() const;
    Vector2 Center() const;
    Vector2 Pivot() const { return Center() + BottomLeftOffset(); }
    Vector2 GridPosToWorldPos(Vector2Int cell) const { return Pivot() + cell.ToFloat(); }
    Vector2 GridPosToWorldPos(int x, int y) const { return GridPosToWorldPos({x, y}); }
    Vector2 GetValidWorldPos() const { return GridPosToWorldPos(GetValidGridPos()); }
    Vector2Int WorldPosToGridPos(Vector2 world) const;

    // Builds the unturned matrix from the cell markers below; nothing changes when there are none.
    void Init() override;
    void Init(const IntMatrix& cells);
    // Takes over another footprint's matrix, shape and visibility.
    void Init(const GridCellsGroup& cellsGroup);
    void Reset();

    // These turn the rotation target too.
    void Rotate90Clockwise(int times = 1);
    void Rotate90CounterClockwise(int times = 1);
    // Clockwise quarter turns, 0 to 3.
    int GetRotationTimes() const;
    // Snaps the rotation to a quarter turn and rebuilds the matrix to match.
    void ClampRotation();
    void ClearRotation();
    // Leaves the matrix as it is.
    void SetRotation(Vector3 eulerDegrees);
    void SetPosition(Vector3 position);
    void SetTarget(engine::Transform* position, engine::Transform* rotation);

    void SetCellsShape(GridCellsShape newShape) { shape = newShape; }
    // Makes the shape's outline with its cell markers as a child. Init then reads the matrix from them.
    void LoadCells();
    void InitializeCellInstance(SceneObject& instance);
    void UnloadCells();
    void ReloadCells();
    SpriteRenderer* SR();
    void SetCellVisualsHidden(bool hidden);
    void ApplyCellVisualVisibility();
    void SetOverlayColor(const Color& color);
    void EnableOverlay();
    void DisableOverlay();
    void ShowOutline(float duration = 0, Ease ease = Ease::Linear);
    void HideOutline(float duration = 0, Ease ease = Ease::Linear);

    void OnCreate() override { ApplyCellVisualVisibility(); }

private:
    void SetCells(IntMatrix cells);
    void FadeOutline(float alpha, float duration, Ease ease);

    IntMatrix cells_;
    std::vector<Vector2Int> occupied_;
    Ref<SpriteRenderer> _sr;
};

}  // namespace game

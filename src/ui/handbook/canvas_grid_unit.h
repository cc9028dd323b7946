#pragma once

#include "engine/base/function_ref.h"
#include "ui/handbook/canvas_grid_mouse_handlers.h"
#include "ui/handbook/handbook_catalog.h"

namespace game {

class CanvasGridTile;

// An entry on the handbook's grid, in its shape. It is used again and again: SetUnitData, SetCellMetrics,
// SetShape and TryPlace put it down, ResetUnit takes it away. All of that works while it is inactive.
class CanvasGridUnit : public Component {
public:
    // On the child that holds the picture.
    Ref<CanvasGridUnitMouseHandler> visualRoot;
    // Lies under entries whose picture doesn't show their shape.
    Ref<SceneObject> singleGridBackground;
    // With a template, the shape's cells are drawn under the picture, in the container.
    Ref<CanvasGridTile> gridTileTemplate;
    Ref<SceneObject> gridContainer;
    Ref<Sprite> shapeGridSprite;

    const CanvasGridUnitData& UnitData() const { return unitData_; }
    const HandbookShape& ShapeCells() const { return shapeCells_; }
    const std::vector<Ref<CanvasGridTile>>& OccupiedTiles() const { return occupiedTiles_; }
    CanvasGridUnitMouseHandler& GetMouseHandler() const { return *visualRoot; }

    void SetUnitData(CanvasGridUnitData data) { unitData_ = std::move(data); }
    void SetCellMetrics(Vector2 cellSize, Vector2 cellSpacing = {});
    void SetGridTileTemplate(CanvasGridTile* tile);
    void SetShape(HandbookShape cells);
    void RotateCW() { Rotate(1); }
    void RotateCCW() { Rotate(-1); }
    std::int32_t GetRotationTimes() const { return rotationTimes_; }

    // False, and nothing has changed, when a cell has no tile or a taken one. Several cells may share a tile.
    bool TryPlace(FunctionRef<CanvasGridTile*(Vector2Int)> tileAt, Vector2Int origin);
    void RemoveFromTiles();
    void ResetUnit();

    // In real time.
    void PlayAppearAnimation(float startScale, float duration);
    // Off: only the tiles under it answer the pointer.
    void SetDirectRaycastEnabled(bool isEnabled) const;
    // Of its outline, in the world; none without an outline.
    std::optional<Vector3> TryGetTopRightShapeCorner() const;

private:
    void Rotate(std::int32_t quarterTurns);
    HandbookShape GetRotatedCells() const;
    Vector2 GetLocalBounds() const;
    void ApplyBoundsSizeToVisual() const;
    void GenerateShapeGridTiles();

    CanvasGridUnitData unitData_;
    HandbookShape shapeCells_{{0, 0}};
    Vector2 cellSize_{64, 64}, cellSpacing_;
    std::int32_t rotationTimes_ = 0;
    // Those of the outline are kept for the next shape; the ones in use are active.
    std::vector<Ref<CanvasGridTile>> occupiedTiles_, gridTileInstances_;
};

}  // namespace game

#include "ui/handbook/canvas_grid_unit.h"

#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/graphics/image.h"
#include "ui/handbook/canvas_grid_tile.h"

namespace game {

using Unit = CanvasGridUnit;

REGISTER_TYPE(CanvasGridUnit)
    .Field("visualRoot", &Unit::visualRoot)
    .Field("singleGridBackground", &Unit::singleGridBackground)
    .Field("gridTileTemplate", &Unit::gridTileTemplate)
    .Field("gridContainer", &Unit::gridContainer)
    .Field("shapeGridSprite", &Unit::shapeGridSprite);
MAY_STAY_EMPTY(CanvasGridUnit, "gridTileTemplate", "shapeGridSprite");

void Unit::SetCellMetrics(Vector2 cellSize, Vector2 cellSpacing) {
    cellSize_ = cellSize;
    cellSpacing_ = cellSpacing;
}

void Unit::SetGridTileTemplate(CanvasGridTile* tile) {
    gridTileTemplate = tile;
}

void Unit::SetShape(HandbookShape cells) {
    shapeCells_ = std::move(cells);
    visualRoot->image->SetSprite(unitData_.Sprite);
    visualRoot->Transform().SetLocalAngle(90 * static_cast<float>(unitData_.RotationTimes));
    singleGridBackground->SetActive(unitData_.UseSingleScaledBackground);
    ApplyBoundsSizeToVisual();
    GenerateShapeGridTiles();
}

void Unit::Rotate(std::int32_t quarterTurns) {
    rotationTimes_ = (rotationTimes_ + quarterTurns + 4) % 4;
    ApplyBoundsSizeToVisual();
    GenerateShapeGridTiles();
}

HandbookShape Unit::GetRotatedCells() const {
    return RotateOffsets(shapeCells_, rotationTimes_);
}

Vector2 Unit::GetLocalBounds() const {
    if (shapeCells_.empty()) return {};
    return (cellSize_ + cellSpacing_) * ShapeSize(GetRotatedCells()).ToFloat() - cellSpacing_;
}

void Unit::ApplyBoundsSizeToVisual() const {
    const Vector2 size = GetLocalBounds();
    Transform().MakeRect().SetSizeDelta(size);
    singleGridBackground->Transform().MakeRect().SetSizeDelta(size);
    // A picture that lies on its side still covers the cells.
    visualRoot->Transform().MakeRect().SetSizeDelta(
        unitData_.RotationTimes % 2 == 0 ? size : Vector2{size.y, size.x});
}

void Unit::GenerateShapeGridTiles() {
    const HandbookShape cells = gridTileTemplate ? GetRotatedCells() : HandbookShape();
    while (gridTileInstances_.size() < cells.size()) {
        CanvasGridTile& tile = Instantiate(*gridTileTemplate, {.parent = gridContainer.Get()});
        tile.ConfigureAsShapeVisual();
        if (shapeGridSprite) tile.Get<Image>().SetSprite(shapeGridSprite);
        gridTileInstances_.emplace_back(tile);
    }
    const float edge = std::min(cellSize_.x, cellSize_.y);
    const Vector2 middle{0.5f, 0.5f}, size = ShapeSize(cells).ToFloat();
    for (std::size_t i = 0; i < gridTileInstances_.size(); ++i) {
        gridTileInstances_[i]->Object().SetActive(i < cells.size());
        if (i >= cells.size()) continue;
        const Vector2 place = (cells[i].ToFloat() + middle - size / 2) * edge;
        gridTileInstances_[i]->RT().SetAll(middle, middle, middle, {place.x, -place.y}, {edge, edge});
    }
}

std::optional<Vector3> Unit::TryGetTopRightShapeCorner() const {
    const RectTransform* best = nullptr;
    const auto rank = [](const RectTransform& rect) {
        return std::pair(rect.AnchoredPosition().x, rect.AnchoredPosition().y);
    };
    for (const Ref<CanvasGridTile>& tile : gridTileInstances_)
        if (tile->Object().IsActiveSelf() && (!best || rank(tile->RT()) > rank(*best))) best = &tile->RT();
    return best ? std::optional(best->WorldCorners()[2]) : std::nullopt;
}

// ---- on the tiles

bool Unit::TryPlace(FunctionRef<CanvasGridTile*(Vector2Int)> tileAt, Vector2Int origin) {
    std::vector<Ref<CanvasGridTile>> tiles;
    for (const Vector2Int cell : GetRotatedCells()) {
        CanvasGridTile* tile = tileAt(origin + cell);
        if (!tile || tile->IsOccupied()) return false;
        tiles.emplace_back(tile);
    }
    RemoveFromTiles();
    occupiedTiles_ = std::move(tiles);
    Vector2 topLeft = occupiedTiles_.empty() ? Vector2{} : occupiedTiles_.front()->RT().AnchoredPosition();
    for (const Ref<CanvasGridTile>& tile : occupiedTiles_) {
        tile->SetOccupant(*this);
        tile->SetBackgroundSuppressed(unitData_.UseSingleScaledBackground);
        const Vector2 corner = tile->RT().AnchoredPosition();
        topLeft = {std::min(topLeft.x, corner.x), std::max(topLeft.y, corner.y)};
    }
    Transform().MakeRect().SetAll({0, 1}, {0, 1}, {0, 1}, topLeft, GetLocalBounds());
    // The picture of a bent shape reaches over its neighbours' cells.
    const Vector2Int size = ShapeSize(shapeCells_);
    SetDirectRaycastEnabled(std::ssize(shapeCells_) == size.x * size.y);
    return true;
}

void Unit::RemoveFromTiles() {
    for (const Ref<CanvasGridTile>& tile : std::exchange(occupiedTiles_, {}))
        if (tile) tile->ClearOccupant(*this);
}

void Unit::ResetUnit() {
    visualRoot->ReleaseHover();
    RemoveFromTiles();
    PlayAppearAnimation(1, 0);
    unitData_ = {};
    rotationTimes_ = 0;
    gridTileTemplate = nullptr;
    SetShape({});
}

void Unit::SetDirectRaycastEnabled(bool isEnabled) const {
    visualRoot->image->SetPointerTarget(isEnabled);
}

void Unit::PlayAppearAnimation(float startScale, float duration) {
    for (SceneObject* part : {&visualRoot->Object(), singleGridBackground.Get()}) {
        KillTweens(part->Transform());
        const bool grows = duration > 0 && part->IsActiveSelf();
        part->Transform().SetLocalScale(Vector3::One() * (grows ? Clamp(startScale, 0.01f, 1.0f) : 1));
        if (grows) ScaleTo(part->Transform(), 1.0f, duration).SetEase(Ease::OutBack).SetUnscaled();
    }
}

}  // namespace game

#include "ui/handbook/canvas_grid_tile.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "ui/handbook/canvas_grid_unit.h"

namespace game {

using Tile = CanvasGridTile;

REGISTER_TYPE(CanvasGridTile).Field("debugBackground", &Tile::debugBackground);
MAY_STAY_EMPTY(CanvasGridTile, "debugBackground");

void Tile::SetCoord(Vector2Int cell) {
    coord_ = cell;
    Object().SetName(Format("CanvasGridTile[{0},{1}]", cell.x, cell.y));
}

void Tile::ConfigureAsShapeVisual() {
    isShapeVisual_ = true;
    SetInteractionEnabled(false);
}

CanvasGridUnit* Tile::OccupantUnit() const {
    return occupantUnit_.Get();
}

void Tile::SetOccupant(CanvasGridUnit& unit) {
    occupantUnit_ = unit;
    UpdateDebugColor(true);
}

void Tile::ClearOccupant(const CanvasGridUnit& unit) {
    if (OccupantUnit() == &unit) ClearUnit();
}

void Tile::ClearUnit() {
    occupantUnit_ = nullptr;
    SetBackgroundSuppressed(false);
    UpdateDebugColor(false);
}

Image& Tile::Background() const {
    return debugBackground ? *debugBackground : Get<Image>();
}

void Tile::UpdateDebugColor(bool isOccupied) const {
    if (debugBackground)
        debugBackground->SetColor(isOccupied ? Color{0.2f, 0.8f, 0.2f, 0.3f} : Color{1, 1, 1, 0.1f});
}

void Tile::SetBackgroundSuppressed(bool isSuppressed) {
    if (isSuppressed == backgroundColorBeforeSuppress_.has_value()) return;
    Image& background = Background();
    if (!isSuppressed)
        return background.SetColor(*std::exchange(backgroundColorBeforeSuppress_, std::nullopt));
    backgroundColorBeforeSuppress_ = background.Color();
    background.SetAlpha(0);
}

void Tile::SetInteractionEnabled(bool isEnabled) {
    Background().SetPointerTarget(isEnabled && !isShapeVisual_);
}

void Tile::OnPointerEnter(PointerEvent* event) {
    if (occupantUnit_) occupantUnit_->GetMouseHandler().OnTilePointerEnter(event);
}

void Tile::OnPointerExit(PointerEvent* event) {
    if (occupantUnit_) occupantUnit_->GetMouseHandler().OnTilePointerExit(event);
}

void Tile::OnPointerClick(PointerEvent* event) {
    if (occupantUnit_) occupantUnit_->GetMouseHandler().OnTilePointerClick(event);
}

}  // namespace game

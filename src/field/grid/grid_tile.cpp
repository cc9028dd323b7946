#include "field/grid/grid_tile.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_unit.h"

namespace game {

REGISTER_ENUM(GridUnitType).All();
REGISTER_TYPE(GridTile)
    .Field("gridUnitProperty", &GridTile::gridUnitProperty)
    .Field("placeMark", &GridTile::placeMark)
    .Field("canPlaceSprite", &GridTile::canPlaceSprite)
    .Field("cannotPlaceSprite", &GridTile::cannotPlaceSprite);
MAY_STAY_EMPTY(GridTile, "gridUnitProperty");

void GridTile::OnCreate() {
    if (gridUnitProperty) SetGridUnit(gridUnitProperty.Get());
}

void GridTile::SetGridUnit(GridUnit* unit) {
    const GridUnit* previous = gridUnit.Get();
    gridUnit = unit;
    GridUnit::NotifyEnemyNavigationChanged(previous, unit);
}

GridUnitType GridTile::OccupantType() const {
    return gridUnit ? gridUnit->UnitType() : GridUnitType::None;
}

SpriteRenderer* GridTile::SR() const {
    if (!renderer_) renderer_ = Object().TryGetBelow<SpriteRenderer>(true);
    return renderer_.Get();
}

void GridTile::SetCanPlaceColor(bool canPlace) {
    if (SR()) SR()->SetColor(canPlace ? Color{0, 1, 0, 1} : Color{1, 0, 0, 1});
    if (!placeMark) return;
    placeMark->SetSprite(canPlace ? canPlaceSprite : cannotPlaceSprite);
    placeMark->SetEnabled(true);
}

void GridTile::ResetCanPlaceColor() {
    if (SR()) SR()->SetColor(Color::White());
    if (placeMark) placeMark->SetEnabled(false);
}

}  // namespace game

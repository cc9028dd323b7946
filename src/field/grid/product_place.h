#pragma once

#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace game {

class GridCellsGroup;
class GridTile;
class GridUnit;

// Where the product of a combination will stand.
struct ProductPlace {
    Vector2 center;
    // Clockwise, from no rotation.
    int quarterTurns = 0;
    std::vector<GridTile*> tiles;
};

// The tiles of the partner that the held unit is dropped on; what is larger covers them and grows towards the
// hand. None when there is no room: a product never pushes other units aside.
std::optional<ProductPlace> FindProductPlace(const std::string& productId, const GridUnit& partner,
                                             const GridCellsGroup& held,
                                             std::span<const Ref<GridTile>> heldTiles);

}  // namespace game

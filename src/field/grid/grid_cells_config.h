#pragma once

#include "core/prelude.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "engine/content/assets.h"

#include <string>
#include <vector>

namespace game {

struct GridCellsShapeToGOPair {
    GridCellsShape shape = GridCellsShape::s1x1;
    Ref<SceneObject> cellsTemplate;
};

// Says which template draws the outline of each footprint. It is "SO/GridMap/GridCellsConfig".
class GridCellsConfig : public DataAsset {
public:
    // The folder that holds the templates.
    std::string path;
    std::vector<GridCellsShapeToGOPair> CellsPairs;
};

}  // namespace game

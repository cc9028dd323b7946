#pragma once

#include "core/scene/singleton.h"
#include "engine/base/vector.h"
#include "field/grid/grid_unit.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace game {

class EntityWithData;

// Spawns units, snaps them onto the board, and enters them on the tiles that they cover.
class GridUnitManager : public Singleton<GridUnitManager> {
public:
    // The new unit takes the position and the up direction of `refTrans`. `initializeState` may be empty; it
    // writes the entity's state before the record is loaded. Null when the id can't be spawned.
    GridUnit* SpawnUnit(engine::Transform* refTrans, const std::string& id,
                        const std::function<void(EntityWithData*)>& initializeState = {},
                        bool registerPlacement = true);

    // Turns an unturned unit to face `up`, and puts its bottom left cell on the nearest tile.
    void AlignUnitToGridTile(GridUnit* unit, engine::Transform* refTrans);
    void AlignUnitToGridTile(GridUnit* unit, Vector2 up, Vector2 position);
    void RegisterUnitToGridTile(GridUnit* unit);
    // Tiles that another unit has taken meanwhile are left alone.
    void UnregisterUnitFromGridTile(GridUnit* unit);
    // One position for each covered cell, each clamped into the map.
    static std::vector<Vector2Int> GetMapGridPosList(const GridUnit* unit);
    static void GetMapGridPosList(const GridUnit* unit, std::vector<Vector2Int>& positions);

    // The content id of a tower, gene, offer or stored item; empty for anything else.
    static std::string GetUnitID(const GridUnit* unit);
    template <class T, class Selector>
    static std::optional<std::string> GetComponentID(const GridUnit* unit, Selector idSelector) {
        const T* component = unit ? unit->TryGet<T>() : nullptr;
        if (!component) return std::nullopt;
        return idSelector(*component);
    }
};

}  // namespace game

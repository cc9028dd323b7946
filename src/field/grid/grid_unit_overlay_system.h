#pragma once

#include "core/helpers/int_matrix.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <optional>
#include <span>
#include <vector>

namespace game {

class GridTile;
class GridUnit;

// Makes room for a dropped unit: the largest unit under it goes into the player's hand, the others step one
// cell aside, and those that can't are thrown into the storage box.
class GridUnitOverlaySystem : public Component {
public:
    struct GridUnitShiftInfo {
        Ref<GridUnit> unit;
        Vector2Int direction;
        Vector2 targetPos;
    };
    struct OverlaySolution {
        Ref<GridUnit> exchangeUnit;
        std::vector<GridUnitShiftInfo> shiftUnits;
        std::vector<Ref<GridUnit>> popUnits;
    };
    struct SelfAdjustResult {
        bool success = false;
        // The footprint's centre where it fits.
        Vector2 targetPos;
        Vector2Int direction;
        // Clockwise quarter turns from no rotation.
        std::int32_t rotationTimes = 0;
    };
    using Tiles = std::span<const Ref<GridTile>>;

    // None when nothing is in the way.
    std::optional<OverlaySolution> HandleOverlapping(Tiles targetTiles) const;
    // Here the smallest units choose first, and only one that can't step aside is exchanged.
    std::optional<OverlaySolution> HandleCombinationOverlapping(const GridUnit* newUnit,
                                                                Tiles targetTiles) const;
    // False when the storage box refuses a unit; what was done before stays done.
    bool TryApplyOverlaySolution(const std::optional<OverlaySolution>& solution);

    // These two test the one position. The first lets the unit share tiles with movable units.
    SelfAdjustResult TryFindValidPlacementPosition(const GridUnit* unit, Vector2 preferredPos) const;
    SelfAdjustResult TryFindEmptyPlacementPosition(const GridUnit* unit, Vector2 preferredPos) const;
    // Searches up to two cells away, in all four orientations.
    SelfAdjustResult FindNearestValidPosition(GridUnit* unit, Vector2 startPos, bool strictMode) const;
    static bool CheckPositionValid(const GridUnit* unit, Vector2 center, bool strictMode);
};

}  // namespace game

#pragma once

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_states.h"
#include "engine/base/rect.h"

namespace game {

class GridUnit;

// When a rescue comes, where it takes place, and by which way. The same seed always gives the same answers.
struct InRunEventPlanning {
    struct Placement {
        // The footprint's bottom left cell.
        Vector2Int BasePosition;
        std::int32_t RotationTimes = 0;
    };
    // From off the screen, over the edge of the board, to the middle of the footprint.
    struct Entrance {
        Vector2 entry, edge, objective;
    };

    static std::uint32_t StableHash(std::string_view text);
    // Sorted by wave. Events keep two waves apart where their ranges allow.
    static std::vector<ScheduledInRunEventState> BuildGuaranteedSchedule(
        const InRunEventPermanentState& progress, const InRunEventRunState& run, std::int32_t seed);
    // It prefers few units to move, then depth in the board, then the middle.
    static std::optional<Placement> TryFindProtectedPlacement(const InRunEventDefinition& definition,
                                                              std::int32_t seed);
    // The towers and genes that stand there; none when anything else does, or a cell is off the board.
    static std::optional<std::vector<GridUnit*>> TryCollectOccupants(const InRunEventDefinition& definition,
                                                                     Placement placement);
    static std::optional<Entrance> TryResolvePresentationPositions(const InRunEventDefinition& definition,
                                                                   Placement placement);

    static std::optional<Rect> TryGetBasementAvoidanceBounds();
    // The points after the start, over the corners of what is in the way. Empty when there is no way.
    static std::vector<Vector2> TryBuildAvoidancePath(Vector2 start, Vector2 target, const Rect& avoided);
    static bool SegmentCrossesRectInterior(Vector2 start, Vector2 end, const Rect& rect);
};

}  // namespace game

#pragma once

#include "core/prelude.h"

#include <cstdint>
#include <string_view>

namespace game {

class GridUnit;

// What letting go of a dragged unit means.
enum class GridDropAction : std::int32_t { Sell, Store, Coat, Combine, Place, Reject };

// The questions that decide a drop, asked about the drag under way.
class IGridDropRules {
public:
    virtual bool CanSell() = 0;
    virtual bool CanStore() = 0;
    virtual bool CanPlace() = 0;
    virtual bool CanCombine() = 0;
    // The implementation keeps the unit that it found for the action that follows.
    virtual bool TryResolveCoatingTarget() = 0;

protected:
    ~IGridDropRules() = default;
};

class GridDropResolver {
public:
    // A sale wins over storing, storing over combining, combining over coating, coating over placing.
    static GridDropAction Resolve(IGridDropRules* rules);
};

// A drop that combines reports Placement, and so does every failed drop.
enum class PlaceResult : std::int32_t { Placement, Store, Sell, Combine, Coating };

// The outcome of a drop. It lives only as long as its announcement.
struct PlaceContext {
    bool isSuccess = false;
    // Clockwise quarter turns of the drag. After a failed drop the unit has not been turned by them.
    std::int32_t rotateTimes = 0;
    GridUnit* unit = nullptr;
    PlaceResult result = PlaceResult::Placement;
};

// Says which units can't be turned in the player's hand.
class RotationLockedGridUnitHelper {
public:
    static constexpr std::string_view ElectronicScaleId = "P_ElectronicScale";
    static constexpr std::string_view DragonId = "T_1000";

    static bool IsRotationLockedUnitId(std::string_view unitId);
};

}  // namespace game

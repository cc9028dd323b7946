#pragma once

#include "core/prelude.h"
#include "engine/scene/object.h"

namespace game {

class GridUnit;

// What a player sees of a unit on the board, for the moments in which the unit itself is somewhere else. It
// goes with this object.
class UnitLikeness {
public:
    // With the range that pointing at a gun shows, if the mouse is there.
    explicit UnitLikeness(const GridUnit& unit);
    UnitLikeness(const UnitLikeness&) = delete;
    UnitLikeness& operator=(const UnitLikeness&) = delete;
    ~UnitLikeness();

    // The unit is back, but the mouse hasn't noticed yet.
    void LeaveOnlyRange();

private:
    Ref<SceneObject> body_, range_;
};

}  // namespace game

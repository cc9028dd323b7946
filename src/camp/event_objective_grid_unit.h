#pragma once

#include "field/grid/grid_unit.h"

#include <typeinfo>

namespace game {

// What a rescue event puts on the board. Nothing can be dropped on it or push it aside.
// UNBUILT: it must set up its footprint and refuse picks.
class EventObjectiveGridUnit : public GridUnit {
public:
    static bool Is(const GridUnit* unit) { return unit && typeid(*unit) == typeid(EventObjectiveGridUnit); }
};

}  // namespace game

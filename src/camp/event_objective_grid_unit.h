#pragma once

#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"

#include <typeinfo>

namespace game {

// The footprint of the one who must be rescued. It can't be picked up, and nothing can push it aside.
class EventObjectiveGridUnit : public GridUnit {
public:
    static bool Is(const GridUnit* unit) { return unit && typeid(*unit) == typeid(EventObjectiveGridUnit); }

    // False without a footprint.
    bool ConfigureRuntime(GridCellsShape shape);

    void InitBodyRenderer() override {}
    std::optional<std::string> GetEntityID() const override { return "EventObjective"; }
    bool SupportsClickToFollow() const override { return false; }
    void OnOverlayMouseEnter() override {}
    void OnOverlayMouseOver() override {}
    void OnOverlayMouseExit() override {}
    void OnOverlayMouseDown() override {}
    void OnOverlayMouseUp() override {}
    void OnOverlayMouseClick() override {}
    void Pick() override {}
    void ClickPick() override {}
    void Place() override {}
};

}  // namespace game

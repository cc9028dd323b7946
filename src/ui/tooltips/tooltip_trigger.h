#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Shows a unit's tooltip while the pointer rests on it.
class TooltipTrigger : public Component {
public:
    // UNBUILT: must say whether its tooltip is shown.
    bool IsDisplayerActive() const { return false; }
    // UNBUILT: must refresh the tooltip's data and show it.
    virtual void ShowTooltip() {}
    // UNBUILT: must hide the tooltip.
    virtual void HideTooltip() {}
};

}  // namespace game

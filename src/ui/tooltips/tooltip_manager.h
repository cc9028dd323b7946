#pragma once

#include "core/scene/singleton.h"

namespace game {

class TooltipTrigger;

// Keeps at most one tooltip open.
class TooltipManager : public Singleton<TooltipManager> {
public:
    // UNBUILT: must give the trigger whose tooltip is shown.
    TooltipTrigger* CurrentTooltipTrigger() const { return nullptr; }
};

}  // namespace game

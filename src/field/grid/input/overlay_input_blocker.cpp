#include "field/grid/input/overlay_input_blocker.h"

#include "engine/registry/register.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {

REGISTER_TYPE(OverlayInputBlocker);

void OverlayInputBlocker::OnOverlayMouseEnter() {
    if (TooltipManager* tooltips = TooltipManager::TryGetExisting()) tooltips->ForceHide();
}

}  // namespace game

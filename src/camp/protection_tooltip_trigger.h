#pragma once

#include "ui/tooltips/tooltip_trigger.h"

namespace game {

// Tells who it is that shelters on the board, and for how long.
class ProtectionTooltipTrigger : public TooltipTrigger {
public:
    void OnStart() override;
    bool IsFieldItem() const override { return false; }

private:
    void SetTooltipData() override;
};

}  // namespace game

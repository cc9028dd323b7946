#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// UNBUILT: must show the obstacle's tooltip while the pointer rests on it.
class ObstacleTooltipTrigger : public Component {};

}  // namespace game

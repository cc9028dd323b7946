#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Marks the object that raises the level's events. The events themselves are the LevelManager's.
class LevelEventTrigger : public Component {};

}  // namespace game

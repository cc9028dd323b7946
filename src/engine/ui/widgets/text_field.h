#pragma once

#include "engine/scene/component.h"

namespace engine {

// Stands where the player types: while one is selected, keys are letters and no commands.
class TextField : public Component {};

}  // namespace engine

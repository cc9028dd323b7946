#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: must do so through each unit's state.
// Reads, adds and spends the mana of units.
class ManaResourceService {};

}  // namespace game

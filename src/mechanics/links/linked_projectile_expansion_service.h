#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: turns what is linked to a tower into the rules of its shots.
class LinkedProjectileExpansionService {};

}  // namespace game

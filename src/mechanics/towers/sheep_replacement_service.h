#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: must spawn the sheep and recycle the enemy.
// Puts a sheep in the place of an enemy.
class SheepReplacementService {};

}  // namespace game

#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: must apply them to a hit.
// The damage rules that concern sheep.
class SheepDamageService {};

}  // namespace game

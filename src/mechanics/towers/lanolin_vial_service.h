#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: must keep the vials and pay them.
// The lanolin vials, which gain from the death of sheep.
class LanolinVialService {};

}  // namespace game

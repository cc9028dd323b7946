#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: must roll the chance and make the request.
// Turns the hit of a sheep weapon into a request for a transform.
class SheepTransformHitService {};

}  // namespace game

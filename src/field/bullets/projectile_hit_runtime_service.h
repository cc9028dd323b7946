#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: spawns what hits give birth to.
class ProjectileHitRuntimeService {};

}  // namespace game

#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: must keep the live spawners.
// The spawners of the guard towers' phantoms.
class GuardPhantomRegistry {};

}  // namespace game

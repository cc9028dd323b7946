#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: must spawn them.
// The acid pools that genes leave.
class GeneAcidPoolRuntimeService {};

}  // namespace game

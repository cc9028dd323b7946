#pragma once

#include "core/prelude.h"

#include <string>
#include <vector>

namespace game {

// Tells of waves that bring enemies or traits without a record, which would fail only when the wave comes,
// and of items on sale whose rarity no wave's shop draws, which nobody would ever be offered.
std::vector<std::string> CheckWaves();

}  // namespace game

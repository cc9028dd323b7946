#pragma once

#include "testing/game_driver.h"

#include <utility>
#include <vector>

namespace game {

// Modifier ids with their values as a tier lists them.
using DifficultyModifiers = std::vector<std::pair<const char*, const char*>>;

// They replace the run's own, as if the run had been saved with them.
void ImposeDifficulty(const GameDriver& game, const DifficultyModifiers& modifiers);

}  // namespace game

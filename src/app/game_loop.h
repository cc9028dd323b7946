#pragma once

#include "app/start_options.h"

namespace game {

// Opens the devices, loads the scenes and runs frames until the game ends. Returns the program's exit code.
int RunGame(const StartOptions& options);

}  // namespace game

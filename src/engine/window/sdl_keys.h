#pragma once

#include "engine/window/key_layout.h"

#include <SDL_keyboard.h>

namespace engine {

// The game's code of a key: that of what a US keyboard has at its place, so that W A S D lie under the same
// fingers on every layout. 0 for keys that the game doesn't know.
std::int32_t CodeOfKey(const SDL_Keysym& key);

// What the system's present layout prints on them.
KeyLayout::Signs PrintedSigns();

}  // namespace engine

#pragma once

#include <SDL_keyboard.h>

#include <cstdint>

namespace engine {

// The game's code of a key: what the layout prints on it, when the game knows that, else its place on a US
// keyboard, so that W A S D walk on every layout. 0 for keys that the game doesn't know.
std::int32_t CodeOfKey(const SDL_Keysym& key);

}  // namespace engine

#pragma once

#include "testing/game_driver.h"

// Short ways from one run into another. They throw when the game doesn't do what they wait for.
namespace game {

void WaitForOpenShop(GameDriver& game);
// In the same program, so that whatever the run has left in a static is still there.
void StartNextRunOnOpenBoard(GameDriver& game);
// From the shop: saves, starts the program anew, and continues the run.
void SaveAndContinueInShop(GameDriver& game);

}  // namespace game

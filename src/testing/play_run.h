#pragma once

#include "core/vocabulary/level_state.h"
#include "testing/game_driver.h"

// Short ways through the rounds of a run. They throw when the game doesn't do what they wait for.
namespace game {

void WaitForState(GameDriver& game, LevelState state, double seconds = 10);
// Starts the game from its beginning, agrees to what it asks, and waits until the menu can be used. Unless
// the profile is to be guided, its tutorial counts as done: a new game then leads to the camp.
void StartAtTitle(GameDriver& game, PlayOptions options = {}, bool isGuided = false);
void WaitForMenu(GameDriver& game);
// From the shop, by a click on the sign.
void StartFight(GameDriver& game);
// Ends the wave at once, so that all who act at a wave's end do. Its enemies are gone.
void EndWave(GameDriver& game);
// Ends the wave at once, whoever is left of it, and lets the chests fall far from the princess.
void WinFight(GameDriver& game);
// From a won fight: takes the first card of each chest, opens chunks and confirms the enemies' card.
void PlayToNextShop(GameDriver& game);
// The same way, but only as far as this state. It gives up after a minute of play.
void PlayToState(GameDriver& game, LevelState state);
// Through the fade, and until the scene with this build number can be used.
void ChangeScene(GameDriver& game, std::int32_t index);
void WaitForScene(GameDriver& game, std::int32_t index);

}  // namespace game

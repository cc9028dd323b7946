#pragma once

#include "testing/game_driver.h"

// Short ways through the camp. They throw when the game doesn't do what they wait for.
namespace game {

// From the title, on a profile whose tutorial is done. `prepare` may change the main save before the arrival.
void StartInCamp(
    GameDriver& game, const PlayOptions& options = {}, FunctionRef<void()> prepare = [] {});
// Sets the princess down there, and waits until the triggers have noticed.
void PutPrincessAt(GameDriver& game, Vector2 position);
// Uses the teleporter, and waits until its window takes input.
void OpenTeleporter(GameDriver& game);

}  // namespace game

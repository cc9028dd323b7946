#pragma once

#include "testing/game_driver.h"

// Short ways through the camp. They throw when the game doesn't do what they wait for.
namespace game {

class CampNpcController;

// From the title, on a profile whose tutorial is done. `prepare` may change the main save before the arrival.
void StartInCamp(
    GameDriver& game, const PlayOptions& options = {}, FunctionRef<void()> prepare = [] {});
// The same with everybody rescued. Those who have settled are introduced and have their facilities, and the
// robot has its box.
void StartInFullCamp(GameDriver& game, bool haveSettled, std::int32_t crystals,
                     const PlayOptions& options = {});
// Steps up to one of the camp's people and speaks to them, without waiting for what follows.
CampNpcController& Address(GameDriver& game, std::string_view npcId);
// The same, until they have finished and a window that they open takes input.
CampNpcController& TalkTo(GameDriver& game, std::string_view npcId);
// Stands in the thing's area and presses the key.
void Use(GameDriver& game, const Component& thing);
// Sets the princess down there, and waits until the triggers have noticed.
void PutPrincessAt(GameDriver& game, Vector2 position);
// Uses the teleporter, and waits until its window takes input.
void OpenTeleporter(GameDriver& game);

}  // namespace game

#pragma once

#include "testing/game_driver.h"

#include <string>

// Reads the screen as a player would.
namespace game {

// Without its markup.
std::string PlainText(std::string_view text);
// One line for each active label at or below the object that is in another language than the chosen one, or
// shows a key or a placeholder. Empty when all is well.
std::string DescribeTextFaults(const SceneObject& root);
// The same for all scenes.
std::string DescribeTextFaults(GameDriver& game);

}  // namespace game

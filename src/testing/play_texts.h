#pragma once

#include "testing/game_driver.h"

#include <set>
#include <string>

// Reads the screen as a player would.
namespace game {

// Without its markup.
std::string PlainText(std::string_view text);
// For somebody who reads slowly: half a second to notice it, then twelve letters or four Chinese ones a
// second.
double SecondsToRead(std::string_view text);
// One line for each active label at or below the object that is in another language than the chosen one, or
// shows a key or a placeholder. Empty when all is well.
std::string DescribeTextFaults(const SceneObject& root);
// The same for all scenes, and one line for each text of the interface that reaches out of its place or off
// the screen, or is smaller than a note may be.
std::string DescribeTextFaults(GameDriver& game);
// One line for each text and picture that is shown, with its object. What is said in speech bubbles is left
// out, since that comes and goes by itself.
std::set<std::string> ThingsOnScreen(GameDriver& game);
// What is only on one of two such screens; empty when they are the same.
std::string DescribeDifferences(const std::set<std::string>& before, const std::set<std::string>& after);

}  // namespace game

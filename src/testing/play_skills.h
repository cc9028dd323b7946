#pragma once

#include "testing/game_driver.h"

// Short ways to skills and chests. They throw when the game doesn't do what they wait for.
namespace game {

class Skill;
class SkillDataSO;
class SkillOptionUI;

SkillDataSO& SkillRecord(std::string_view id);
// Gives the skill, or more levels of it, as a card would.
Skill& GrantSkill(GameDriver& game, std::string_view id, std::int32_t levels = 1);
// Sends the princess out of the chests' way, and ends the coming wave as if it had been won.
void SkipToLoot(GameDriver& game);
// Clicks a chest that lies on the field, and waits until its cards stand still.
void OpenChest(GameDriver& game, bool isTokenChest = false);
// From left to right; empty while no offer is shown.
std::vector<SkillOptionUI*> OfferedCards(GameDriver& game);
// Clicks the card and the tick, and agrees when asked about a second active skill.
void TakeCard(GameDriver& game, std::size_t index = 0);
// Opens every chest and takes its first card.
void TakeAllLoot(GameDriver& game);

}  // namespace game

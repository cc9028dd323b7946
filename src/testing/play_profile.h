#pragma once

#include "core/vocabulary/game_mode.h"
#include "core/vocabulary/item_tag.h"
#include "testing/game_driver.h"

#include <map>
#include <string>

// Short ways to a profile and into a chosen run. They throw when the game doesn't do what they wait for.
namespace game {

struct RunChoice {
    std::string map = "Forest", weapon = "Gun";
    EGameMode mode = EGameMode::Standard;
    std::int32_t tier = 0;
};

// At the title: opens every map, mode and tier, and pays for the entry. With `andGoods`, also everything that
// the camp sells.
void UnlockForChoice(const RunChoice& choice, bool andGoods);
// After that: buys the family's token and items. Only two tokens besides the weapon's stay switched on, so
// that the first token chest, which holds two, is sure to offer the family.
void UnlockFamily(EItemTag family, const RunChoice& choice);
// From the camp through the teleporter's window to the first shop.
void SetOut(GameDriver& game, const RunChoice& choice);
// A continued run begins with her beside the dragon, where she may touch a chest. While this lasts, she
// begins here instead.
Subscription PutPrincessBackAt(Vector2 place);
// As on a disk that is nearly full: no file can be written that is longer.
void WithRoomFor(std::size_t bytes, FunctionRef<void()> work);
// From the title's menu, until the run is back.
void ContinueFromTitle(GameDriver& game);

// The checkpoint entry by entry, without what continuing may change, and the numbers of each unit on the
// board.
using RunDescription = std::map<std::string, std::string>;
// Captures the run and writes its file.
RunDescription SaveAndDescribeRun();
// Where the towers' bonuses come from, under the same keys.
RunDescription ExplainTowers();

}  // namespace game

#pragma once

#include "testing/game_driver.h"

#include <string>
#include <vector>

namespace game {

class GridUnit;
class ShopSlot;
class StorageBoxItem;

// Short ways through the shop phase. They throw when the game doesn't do what they wait for.

// Runs until the shop stands still, with its offers and the round's coins.
void WaitForShop(GameDriver& game);
// Puts these offers into the first slots, without discounts.
void StockShop(GameDriver& game, std::vector<std::string> ids);
ShopSlot& ShopSlotAt(std::size_t index);
// The middle of the first run of this many free tiles side by side.
Vector2 FreeSpot(int width = 1);
GridUnit* UnitAtSpot(Vector2 spot);
// Drags a new offer of this id onto the spot; gives what stands there afterwards.
GridUnit* BuyOnto(GameDriver& game, const std::string& id, Vector2 spot);
// Gives the player a unit, and waits until it lies in the tray.
StorageBoxItem& DropIntoTray(GameDriver& game, const std::string& id);

}  // namespace game

#pragma once

#include <cstdint>
#include <string>

namespace game {

class GridUnit;

// Where the game tells what achievements count.
class AchievementEvents {
public:
    // UNBUILT: must raise OnShopRefreshed.
    static void TriggerShopRefreshed() {}
    // UNBUILT: must raise OnItemSold.
    static void TriggerItemSold(GridUnit* /*unit*/, std::int32_t /*hp*/, std::int32_t /*maxHp*/) {}
    // UNBUILT: must raise OnCombinationComplete.
    static void TriggerCombinationComplete(const std::string& /*resultId*/) {}
};

}  // namespace game

#pragma once

#include <cstdint>

namespace game {

// What an item is about. Shops, tokens and skills choose by it.
enum class EItemTag : std::int32_t {
    None = 0,
    Normal = 1,
    Bullet = 2,
    Poison = 3,
    Freeze = 4,
    Explosive = 5,
    Defend = 6,
    Connect = 8,
    Coating = 9,
    Blood = 10,
    Wealth = 11,
    AllPowerful = 12,
    Nature = 13,
    Heavy = 14,
    Mana = 15,
    Energy = 16,
    Laser = 17,
    Guard = 18
};

}  // namespace game

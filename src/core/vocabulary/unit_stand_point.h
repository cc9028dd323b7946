#pragma once

#include <cstdint>

namespace game {

// The side of a unit. It selects layers and opponents.
enum class UnitStandPoint : std::int32_t { none, Player, Monster, Gun, Obstacle };

}  // namespace game

#pragma once

#include <cstdint>

namespace game {

// The phases of a round.
enum class LevelState : std::int32_t {
    Standby,
    Shop,
    Combat,
    Loot,
    OpenChunk,
    EnemyEnhance,
    Settlement,
    Event
};

}  // namespace game

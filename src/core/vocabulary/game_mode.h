#pragma once

#include <cstdint>

namespace game {

// The rules that a run is played by.
enum class EGameMode : std::int32_t { Standard, NoConnector, Pure, Survivor, Conveyor };

}  // namespace game

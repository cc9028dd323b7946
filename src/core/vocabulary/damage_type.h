#pragma once

#include <cstdint>

namespace game {

// The element of a hit.
enum class DamageType : std::int32_t { Normal, Fire, Poison, Ice, True, Mana };

}  // namespace game

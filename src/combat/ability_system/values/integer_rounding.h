#pragma once

#include <cstdint>
#include <string_view>

namespace game {

// How an exact result becomes a whole number.
enum class GameplayIntegerRounding : std::int32_t { TowardZero, Ceiling, Floor, NearestAwayFromZero };

constexpr bool IsDefined(GameplayIntegerRounding mode) {
    return mode >= GameplayIntegerRounding::TowardZero &&
           mode <= GameplayIntegerRounding::NearestAwayFromZero;
}
std::string_view NameOf(GameplayIntegerRounding mode);

}  // namespace game

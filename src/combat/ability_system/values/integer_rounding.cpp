#include "combat/ability_system/values/integer_rounding.h"

namespace game {

std::string_view NameOf(GameplayIntegerRounding mode) {
    switch (mode) {
        case GameplayIntegerRounding::TowardZero: return "TowardZero";
        case GameplayIntegerRounding::Ceiling: return "Ceiling";
        case GameplayIntegerRounding::Floor: return "Floor";
        case GameplayIntegerRounding::NearestAwayFromZero: return "NearestAwayFromZero";
    }
    return "?";
}

}  // namespace game

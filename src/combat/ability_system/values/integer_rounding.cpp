/*
 * Looks up the name of a rounding mode.
 */
#include "combat/ability_system/values/integer_rounding.h"

#include "combat/ability_system/enum_names.h"

namespace game {

std::string_view NameOf(GameplayIntegerRounding mode) {
    // In the order of the enumerators: Floor has the value 2 and stands third.
    static constexpr std::array<std::string_view, 4> kNames = {"TowardZero", "Ceiling", "Floor",
                                                               "NearestAwayFromZero"};
    return NameIn(kNames, mode);
}

}  // namespace game

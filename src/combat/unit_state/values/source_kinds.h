#pragma once

#include "combat/ability_system/flags.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace game {

// Where a unit is: in the storage box or on the field. 0 is nowhere.
enum class UnitContext : std::int32_t { Stored = 1, Field = 2 };

constexpr bool IsDefined(UnitContext context) {
    return context == UnitContext::Stored || context == UnitContext::Field;
}
std::string_view NameOf(UnitContext context);

// Where a bonus acts. `Combat` adds the field while a fight runs.
enum class AttributeSourceScope : std::int32_t { Stored = 1, Field = 2, Combat = 4 };
template <>
inline constexpr bool kIsFlagSet<AttributeSourceScope> = true;
// "Stored, Field"
std::string NameOf(AttributeSourceScope scope);

// A personal permanent bonus: it acts in the box and on the field, and is saved with its unit.
inline constexpr AttributeSourceScope kPermanentScope =
    AttributeSourceScope::Stored | AttributeSourceScope::Field;

// With what a bonus is saved.
enum class AttributeSourceSavePolicy : std::int32_t { None, Unit, Run, Definition };
std::string_view NameOf(AttributeSourceSavePolicy policy);

}  // namespace game

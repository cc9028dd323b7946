/*
 * Builds a lease from a unit and a generation, and throws when the unit is invalid or the
 * generation is below 1.
 */
#include "combat/unit_state/state/unit_binding_lease.h"

#include "engine/base/error.h"

namespace game {

UnitBindingLease::UnitBindingLease(UnitId unit_, std::int64_t generation_)
    : unit(unit_), generation(generation_) {
    if (!IsValid()) ThrowArgument("宿主绑定身份无效。");
}

}  // namespace game

#pragma once

#include "combat/unit_state/values/unit_id.h"

#include <cstdint>

namespace game {

// Names one stay of a unit on the field. Work that was started for that stay is ignored once the unit has
// moved, been replaced or been released. The default one is no lease.
struct UnitBindingLease {
    UnitId unit;
    std::int64_t generation = 0;

    constexpr UnitBindingLease() = default;
    UnitBindingLease(UnitId unit, std::int64_t generation);

    constexpr bool IsValid() const { return unit.IsValid() && generation > 0; }
    constexpr bool operator==(const UnitBindingLease&) const = default;
    constexpr std::int32_t GetHashCode() const {
        return static_cast<std::int32_t>((static_cast<std::uint32_t>(unit.GetHashCode()) * 397u) ^
                                         static_cast<std::uint32_t>(generation ^ (generation >> 32)));
    }
};

}  // namespace game

#pragma once

#include "combat/unit_state/values/attribute_source.h"

#include <functional>

namespace game {

// The whole-number resources of a unit.
enum class UnitResource : std::int32_t { Health, Armor, Mana };

// One committed write.
struct UnitResourceChange {
    UnitId unit;
    UnitResource resource = UnitResource::Health;
    std::int64_t before = 0;
    std::int64_t after = 0;
    // The unit's version that the write produced.
    std::int64_t version = 0;
    AttributeSourceIdentityPtr reason;
};
using UnitResourceCallback = std::function<void(const UnitResourceChange&)>;

}  // namespace game

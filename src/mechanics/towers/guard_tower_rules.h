#pragma once

#include "core/prelude.h"

#include <string_view>

namespace game {

// Says which towers are guards.
struct GuardTowerRules {
    // UNBUILT: must know the ids of the guard family.
    static bool IsGuardFamilyTowerId(std::string_view /*id*/) { return false; }
};

}  // namespace game

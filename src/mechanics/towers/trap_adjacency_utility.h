#pragma once

#include "core/vocabulary/item_tag.h"

#include <span>
#include <string_view>

namespace game {

// What traps ask about their neighbours.
struct TrapAdjacencyUtility {
    // UNBUILT: must know the mechanical tags and ids.
    static bool IsMechanicalItem(std::span<const EItemTag> /*tags*/, std::string_view /*id*/) {
        return false;
    }
};

}  // namespace game

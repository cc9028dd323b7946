#pragma once

#include "core/vocabulary/item_tag.h"

#include <span>

namespace game {

// Whether an item with these tags belongs to a family. An all-powerful one belongs to every family.
constexpr bool IsOfFamily(std::span<const EItemTag> tags, EItemTag family) {
    for (const EItemTag tag : tags)
        if (family != EItemTag::None && (tag == family || tag == EItemTag::AllPowerful)) return true;
    return false;
}

}  // namespace game

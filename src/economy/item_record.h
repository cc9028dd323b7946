#pragma once

#include "core/prelude.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/ref.h"

#include <optional>
#include <span>
#include <string_view>

namespace engine {
class Sprite;
}

namespace game {

// What the records of towers and genes have in common, for code that treats both alike.
struct ItemRecord {
    Ref<Sprite> sprite;
    GridCellsShape shape{};
    EItemRarity rarity{};
    std::span<const EItemTag> tags;
    std::int32_t sellCost = 0;
    // Crystals; below 1 the item is free from the start.
    std::int32_t unlockCost = 0;

    // None for an id that is neither a tower nor a gene.
    static std::optional<ItemRecord> TryFind(std::string_view id);
    // Whether the item must be bought with crystals before it appears in runs.
    static bool HasUnlockCost(std::string_view id);
};

}  // namespace game

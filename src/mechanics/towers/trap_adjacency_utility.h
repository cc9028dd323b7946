#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/ref.h"

namespace game {

class FieldItem;
class TowerBase;

// What is a trap, and what traps ask about their neighbours.
struct TrapAdjacencyUtility {
    static constexpr EItemTag MechanicalFallbackTags[] = {EItemTag::Energy, EItemTag::Heavy, EItemTag::Laser};

    static bool IsTrap(const FieldItem* item);
    // True for a trap that its neighbours strengthen: the mechanical ones do.
    static bool CountsMechanicalItems(std::string_view towerId);
    static bool IsMechanicalItem(std::span<const EItemTag> tags, std::string_view id);
    static std::int32_t CountAdjacentMechanicalItems(const TowerBase* tower);
    // The living ones; the tower itself comes first.
    static void CollectAdjacentTowers(TowerBase* tower, std::vector<Ref<TowerBase>>& results,
                                      bool includeSelf);
};

}  // namespace game

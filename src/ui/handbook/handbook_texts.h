#pragma once

#include "ui/handbook/handbook_catalog.h"

namespace game {

// What the right page says of an entry, in the player's language. Empty lines are not shown.
struct HandbookTexts {
    std::string name, cost, rarity, tags, maxLevel, description;
    // Of the colours from common to unique; none for entries without a rank.
    std::optional<std::size_t> badge;

    static HandbookTexts Of(const CanvasGridUnitData& entry);
    // For enemies and obstacles it tells how far their discovery has come.
    static std::string LockTip(const CanvasGridUnitData& entry);
    // From the table "UI_Handbook".
    static std::string Word(std::string_view key, const std::vector<std::string>& arguments = {});
    static std::string BuildTagSpriteText(std::span<const EItemTag> tags);
};

}  // namespace game

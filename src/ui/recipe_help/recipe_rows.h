#pragma once

#include "core/vocabulary/item_tag.h"

#include <compare>
#include <string>
#include <vector>

namespace game {

struct CombinableData;

enum class HoverCombineRecipeRelationType : std::int32_t { Ingredient, Result };

// One row of an item's recipe list.
struct HoverCombineRecipeViewData {
    // Where the shown item is an ingredient, it stands on the right.
    std::string LeftSourceId, RightSourceId, TargetId;
    bool IsUnlocked = false;
    // Unlocked, and on sale with the player's tokens.
    bool IsFullyAvailable = false;
    // Canvas units between the two ingredients.
    float SourceSpacing = 0;
    // Those of all three items, ascending.
    std::vector<EItemTag> RecipeTags;
    HoverCombineRecipeRelationType RelationType = HoverCombineRecipeRelationType::Ingredient;

    bool operator==(const HoverCombineRecipeViewData&) const = default;
};

using RecipeRows = std::vector<HoverCombineRecipeViewData>;

RecipeRows BuildRecipeRows(const std::string& itemId);
// The order of the list: the recipes that use the item come first, and among them the available and the
// simple ones.
std::strong_ordering CompareRecipeViewData(const HoverCombineRecipeViewData& a,
                                           const HoverCombineRecipeViewData& b);
HoverCombineRecipeRelationType GetRelationType(const CombinableData& recipe, std::string_view displayItemId);
float CalculateSourceSpacing(const std::string& leftSourceId, const std::string& rightSourceId);

}  // namespace game

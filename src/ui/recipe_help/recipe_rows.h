#pragma once

#include "core/vocabulary/item_tag.h"

#include <string>
#include <vector>

namespace game {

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

// The recipes that use the item come first, and among them the available and the simple ones.
RecipeRows BuildRecipeRows(const std::string& itemId);
float CalculateSourceSpacing(const std::string& leftSourceId, const std::string& rightSourceId);

}  // namespace game

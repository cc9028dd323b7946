#include "ui/recipe_help/recipe_rows.h"

#include "catalog/black_board/game_black_board.h"
#include "core/helpers/game_utils.h"
#include "economy/combination_manager.h"
#include "economy/item_record.h"
#include "economy/items_to_be_had.h"

#include <algorithm>
#include <set>

namespace game {

namespace {

bool IsHiddenRecipeItem(const std::string& id) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (!board) return false;
    if (const auto tower = board->GetTowerData(id))
        return static_cast<EItemType>(tower->ItemType) == EItemType::DIABLE;
    const auto gene = board->GetGeneData(id);
    return gene && gene->ItemType == EItemType::DIABLE;
}

bool ShouldShowRecipe(const CombinableData& recipe) {
    return !IsHiddenRecipeItem(recipe.targetID) && std::ranges::none_of(recipe.sourceIDs, IsHiddenRecipeItem);
}

// Those of all its items, in order and each once.
std::vector<EItemTag> BuildRecipeTags(std::span<const std::string> ids) {
    std::set<EItemTag> tags;
    for (const std::string& id : ids)
        if (const auto record = ItemRecord::TryFind(id))
            tags.insert(record->tags.begin(), record->tags.end());
    tags.erase(EItemTag::None);
    return {tags.begin(), tags.end()};
}

int GetItemWidth(const std::string& id) {
    const auto record = ItemRecord::TryFind(id);
    return record ? GameUtils::GetShapeSize(record->shape).first : 0;
}

HoverCombineRecipeViewData RowOf(const CombinableData& recipe, const std::string& shownId,
                                 const CombinationManager& combinations) {
    HoverCombineRecipeViewData row;
    row.LeftSourceId = recipe.sourceIDs[0];
    row.RightSourceId = recipe.sourceIDs[1];
    row.TargetId = recipe.targetID;
    row.RelationType = GetRelationType(recipe, shownId);
    if (row.RelationType == HoverCombineRecipeRelationType::Ingredient && row.LeftSourceId == shownId)
        std::swap(row.LeftSourceId, row.RightSourceId);

    const std::string ids[] = {row.LeftSourceId, row.RightSourceId, row.TargetId};
    row.IsUnlocked =
        std::ranges::all_of(ids, [&](const std::string& id) { return combinations.IsItemUnlocked(id); });
    row.RecipeTags = BuildRecipeTags(ids);
    row.IsFullyAvailable = combinations.IsRecipeFullyAvailableForDisplay(&recipe);
    row.SourceSpacing = CalculateSourceSpacing(row.LeftSourceId, row.RightSourceId);
    return row;
}

}  // namespace

HoverCombineRecipeRelationType GetRelationType(const CombinableData& recipe, std::string_view displayItemId) {
    return recipe.targetID == displayItemId ? HoverCombineRecipeRelationType::Result
                                            : HoverCombineRecipeRelationType::Ingredient;
}

std::strong_ordering CompareRecipeViewData(const HoverCombineRecipeViewData& a,
                                           const HoverCombineRecipeViewData& b) {
    const auto placeOf = [](const HoverCombineRecipeViewData& row) {
        return std::tuple(row.RelationType, !row.IsFullyAvailable, row.RecipeTags.size(), row.RecipeTags,
                          row.TargetId, row.LeftSourceId, row.RightSourceId);
    };
    return placeOf(a) <=> placeOf(b);
}

float CalculateSourceSpacing(const std::string& leftSourceId, const std::string& rightSourceId) {
    // The two share a column of five cells; each cell that stays free widens the gap, up to three.
    constexpr float kGapPerFreeCell = 7.5f;
    return kGapPerFreeCell *
           static_cast<float>(std::clamp(5 - GetItemWidth(leftSourceId) - GetItemWidth(rightSourceId), 0, 3));
}

RecipeRows BuildRecipeRows(const std::string& itemId) {
    RecipeRows rows;
    const auto* combinations = CombinationManager::TryGetExisting();
    if (!combinations) return rows;
    ItemsToBeHad items;
    const auto isThere = [&](const std::string& id) { return id == itemId || items.Contain(id); };
    for (const CombinableData* recipe : combinations->GetRelatedRecipes(itemId))
        if (ShouldShowRecipe(*recipe) && std::ranges::all_of(recipe->sourceIDs, isThere))
            rows.push_back(RowOf(*recipe, itemId, *combinations));
    std::ranges::sort(rows, [](const auto& a, const auto& b) { return CompareRecipeViewData(a, b) < 0; });
    return rows;
}

}  // namespace game

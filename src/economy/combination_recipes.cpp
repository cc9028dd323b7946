#include "catalog/black_board/game_black_board.h"
#include "economy/combinable_unit.h"
#include "economy/combination_displays.h"
#include "economy/combination_manager.h"
#include "economy/item_record.h"
#include "economy/shop_item_pool.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"

#include <algorithm>
#include <numeric>

namespace game {

Event<const std::string&> CombinationManager::OnCombinationComplete;

REGISTER_TYPE(CombinationManager).Field("placeGroupTemplate", &CombinationManager::placeGroupTemplate);

namespace {

REGISTER_HOOK(ProcessStage::Reset, "CombinationManager",
              [] { CombinationManager::OnCombinationComplete.Clear(); });

bool Uses(const CombinableData& recipe, std::string_view id) {
    return std::ranges::find(recipe.sourceIDs, id) != recipe.sourceIDs.end();
}

}  // namespace

void CombinationManager::OnCreate() {
    Singleton::OnCreate();
    displayer_ = TryGet<CombinationDisplayer>();
    LoadRecipes(GameBlackBoard::ComboData ? GameBlackBoard::ComboData->data : std::vector<CombinableData>());
}

void CombinationManager::OnEnable() {
    subscriptions_ += GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe([this](GridUnit* unit) {
        CanShowHoverTip = false;
        if (unit) ClearCombinationWhenPlace(unit->TryGet<CombinableUnit>());
    });
    subscriptions_ += GridUnitPlaceHolder::OnEndDragGridUnit.Subscribe([this](GridUnit*) {
        CanShowHoverTip = true;
        ClearCombinationWhenHover();
    });
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
        CanShowHoverTip = state == LevelState::Shop;
        ClearCombinationWhenHover();
    });
}

void CombinationManager::LoadRecipes(std::vector<CombinableData> recipes) {
    recipes_ = std::move(recipes);
    tokensOfItems_.clear();
    InitBinaryRelatedRecipeIndex();
    RefreshUnlockedItems();
    InitDic();
}

void CombinationManager::InitDic() {
    partners_.clear();
    recipeIndexes_.clear();
    std::vector<std::size_t> order(recipes_.size());
    std::iota(order.begin(), order.end(), std::size_t{0});
    std::ranges::stable_sort(order, std::greater(),
                             [&](std::size_t i) { return recipes_[i].sourceIDs.size(); });

    for (const std::size_t index : order) {
        const auto& [ids, result] = recipes_[index];
        if (ids.empty() || !IsItemUnlocked(result)) continue;
        for (const std::string& id : ids) recipeIndexes_[id].Add(static_cast<std::int32_t>(index));
        // The main ingredient is a partner of each other one; the others are not partners among themselves.
        IdSet& ofMain = partners_[ids.front()];
        for (const std::string& id : std::span(ids).subspan(1)) {
            ofMain.Add(id);
            partners_[id].Add(ids.front());
        }
        for (const std::string& id : ids)
            if (std::ranges::count(ids, id) > 1) partners_[id].Add(id);
    }
}

void CombinationManager::InitBinaryRelatedRecipeIndex() {
    binaryRelatedRecipes_.clear();
    for (std::size_t index = 0; index < recipes_.size(); ++index) {
        const auto& [ids, result] = recipes_[index];
        if (ids.size() != 2) continue;
        for (const std::string& id : {ids[0], ids[1], result})
            if (!id.empty()) binaryRelatedRecipes_[id].Add(static_cast<std::int32_t>(index));
    }
}

void CombinationManager::RefreshUnlockedItems() {
    unlockedItemIds_.clear();
    if (const auto* inputs = SaveManager::ActiveProgressInputs())
        for (const std::string& id : CopyOf(inputs->UnlockedItems())) unlockedItemIds_.Add(id);
    CalculateEffectivelyLockedItems();
}

void CombinationManager::CalculateEffectivelyLockedItems() {
    effectivelyLockedIds_.clear();
    for (const CombinableData& recipe : recipes_)
        for (const std::string& id : recipe.sourceIDs)
            if (!IsItemDirectlyUnlocked(id)) RecursivelyLockDependents(id);
}

void CombinationManager::RecursivelyLockDependents(const std::string& lockedId) {
    for (const CombinableData& recipe : recipes_)
        if (Uses(recipe, lockedId) && !recipe.targetID.empty() && effectivelyLockedIds_.Add(recipe.targetID))
            RecursivelyLockDependents(recipe.targetID);
}

bool CombinationManager::IsItemDirectlyUnlocked(std::string_view id) const {
    return !ItemRecord::HasUnlockCost(id) || unlockedItemIds_.Contains(id);
}

bool CombinationManager::IsItemUnlocked(std::string_view id) const {
    return !effectivelyLockedIds_.Contains(id) && IsItemDirectlyUnlocked(id);
}

bool CombinationManager::IsItemAvailableByTokenForDisplay(std::string_view id) const {
    if (id.empty()) return false;
    const ShopItemPool* pool = ShopItemPool::TryFind();
    if (!pool || !pool->tokenSystemEnabled || pool->tokenList.empty()) return true;
    if (!GameBlackBoard::Instance()->GetEntityData(id)) return false;
    const auto record = ItemRecord::TryFind(id);
    if (!record || record->tags.empty()) return true;
    if (tokensOfItems_ != pool->tokenList) CollectItemsOfTokens(pool->tokenList);
    return itemIdsOfTokens_.Contains(id);
}

// The shop sells an item as soon as one of its families is there. To ask for all of them would hide half of
// what is on offer, and say of a pair in the player's hands that it needs another token. Recipes lead on from
// there, also to other families.
void CombinationManager::CollectItemsOfTokens(std::span<const EItemTag> tokens) const {
    const GameBlackBoard& board = *GameBlackBoard::Instance();
    tokensOfItems_.assign(tokens.begin(), tokens.end());
    itemIdsOfTokens_.clear();
    for (const EItemTag token : tokens) {
        for (const std::string& id : board.GetTowersByTag(token)) itemIdsOfTokens_.Add(id);
        for (const std::string& id : board.GetGenesByTag(token)) itemIdsOfTokens_.Add(id);
    }
    const auto isFound = [this](const std::string& id) { return itemIdsOfTokens_.Contains(id); };
    for (std::size_t known = 0; known != itemIdsOfTokens_.size();) {
        known = itemIdsOfTokens_.size();
        for (const auto& [ids, result] : recipes_)
            if (!ids.empty() && std::ranges::all_of(ids, isFound)) itemIdsOfTokens_.Add(result);
    }
}

bool CombinationManager::IsRecipeFullyAvailableForDisplay(const CombinableData* recipe) const {
    const auto isAvailable = [this](const std::string& id) {
        return IsItemUnlocked(id) && IsItemAvailableByTokenForDisplay(id);
    };
    return recipe && !recipe->sourceIDs.empty() && isAvailable(recipe->targetID) &&
           std::ranges::all_of(recipe->sourceIDs, isAvailable);
}

std::vector<const CombinableData*> CombinationManager::GetRelatedRecipes(std::string_view itemId) const {
    std::vector<const CombinableData*> related;
    if (const auto* indexes = binaryRelatedRecipes_.Find(itemId))
        for (const std::int32_t index : *indexes)
            related.push_back(&recipes_[static_cast<std::size_t>(index)]);
    return related;
}

bool CombinationManager::ArePartners(std::string_view id, std::string_view other) const {
    const IdSet* partners = partners_.Find(id);
    return partners && partners->Contains(other);
}

std::int32_t CombinationManager::GetCanCombineCountWithPlayerTaken(std::string_view id) const {
    return static_cast<std::int32_t>(std::ranges::count_if(
        PlayerTakenUnits, [&](const auto& unit) { return unit && ArePartners(id, unit->ID()); }));
}

bool CombinationManager::CanRecipeCombineWithUnits(const CombinableData* recipe,
                                                   std::span<CombinableUnit* const> units) {
    if (!recipe || recipe->sourceIDs.size() != 2) return false;
    return std::ranges::all_of(recipe->sourceIDs, [&](const std::string& id) {
        const auto owned =
            std::ranges::count_if(units, [&](const auto* unit) { return unit && unit->ID() == id; });
        return !id.empty() && owned >= std::ranges::count(recipe->sourceIDs, id);
    });
}

bool CombinationManager::CheckUnitIsMain(std::string_view id) const {
    return std::ranges::any_of(recipes_, [&](const CombinableData& recipe) {
        return !recipe.sourceIDs.empty() && recipe.sourceIDs.front() == id;
    });
}

bool CombinationManager::IsFormulaExactMatch(const CombinableData* recipe, std::span<const std::string> ids) {
    return recipe && std::ranges::is_permutation(recipe->sourceIDs, ids);
}

static bool IsFreeToCombine(const CombinableUnit* unit) {
    return unit && !SurvivorWeaponSlot::IsHeld(&unit->Object()) &&
           !ObstaclePlacementRules::IsCombinationBlocked(unit);
}

bool CombinationManager::CheckCanCombine(CombinableUnit* main, CombinableUnit* sub) const {
    return IsFreeToCombine(main) && IsFreeToCombine(sub) && HaveRecipe(*main, *sub);
}

bool CombinationManager::HaveRecipe(const CombinableUnit& main, const CombinableUnit& sub) const {
    return (ArePartners(main.ID(), sub.ID()) || ArePartners(sub.ID(), main.ID())) &&
           IsCombinationTargetUnlocked(main.ID(), sub.ID());
}

// The indexes know only the locks of the time when they were built.
bool CombinationManager::IsCombinationTargetUnlocked(const std::string& first,
                                                     const std::string& second) const {
    const auto* indexes = recipeIndexes_.Find(first);
    return !indexes || std::none_of(indexes->begin(), indexes->end(), [&](std::int32_t index) {
        const CombinableData& recipe = recipes_[static_cast<std::size_t>(index)];
        return Uses(recipe, second) && !IsItemUnlocked(recipe.targetID);
    });
}

const CombinableData* CombinationManager::FindRecipe(const std::string& first,
                                                     const std::string& second) const {
    const std::string pair[] = {first, second};
    const auto found = std::ranges::find_if(recipes_, [&](const CombinableData& recipe) {
        return IsFormulaExactMatch(&recipe, pair) && IsItemUnlocked(recipe.targetID);
    });
    return found == recipes_.end() ? nullptr : &*found;
}

// A recipe of just these two wins. Else a longer one serves, whose result is then made from the two alone.
const CombinableData* CombinationManager::FindRecipeWithMain(const std::string& mainId,
                                                             const std::string& subId) const {
    const auto* indexes = recipeIndexes_.Find(mainId);
    if (!indexes) return nullptr;
    const std::string pair[] = {mainId, subId};
    for (const std::int32_t index : *indexes) {
        const CombinableData& recipe = recipes_[static_cast<std::size_t>(index)];
        if (!IsFormulaExactMatch(&recipe, pair)) continue;
        GameLog::LogInfo("[CombinationManager] 找到完全匹配配方(以主位=" + mainId + "): " + recipe.targetID);
        return &recipe;
    }
    for (const std::int32_t index : *indexes) {
        const CombinableData& recipe = recipes_[static_cast<std::size_t>(index)];
        if (std::count(recipe.sourceIDs.begin() + 1, recipe.sourceIDs.end(), subId) == 0) continue;
        if (mainId == subId && std::ranges::count(recipe.sourceIDs, subId) < 2) continue;
        GameLog::LogInfo("[CombinationManager] 找到合成配方(以主位=" + mainId + "): " + recipe.targetID);
        return &recipe;
    }
    return nullptr;
}

void CombinationManager::PrintDic() const {
    for (const auto& [id, indexes] : recipeIndexes_) {
        std::string line = "合成配方: " + id + ": ";
        for (const std::int32_t index : indexes) line += ToText(index) + " ";
        GameLog::LogInfo(line);
    }
    for (const auto& [id, partners] : partners_) {
        std::string line = "合成对象: " + id + ": ";
        for (const std::string& partner : partners) line += partner + " ";
        GameLog::LogInfo(line);
    }
}

void CombinationManager::DebugCombinableIdDict(const std::string& key) const {
    const IdSet* partners = partners_.Find(key);
    if (!partners) return GameLog::LogInfo("[CombinationManager] 可合成字典中不包含键 " + key);
    const std::vector<std::string> ids(partners->begin(), partners->end());
    GameLog::LogInfo("[CombinationManager] 可合成字典中的键 " + key + " 包含以下值：" + Join(ids, ", "));
}

}  // namespace game

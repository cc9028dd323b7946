/*
 * Answers whether the player can get an item: by buying it, by owning it already, or by combining
 * parts that can be had in turn. Contain and CanBeMade call each other down the recipes, and
 * known_ keeps the answers for items that aren't sold. Those answers last as long as the object,
 * so later changes to the player's units don't alter them.
 */
#include "economy/items_to_be_had.h"

#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_item_pool.h"

#include <algorithm>

namespace game {

ItemsToBeHad::ItemsToBeHad()
    : combinations_(CombinationManager::TryGetExisting()), pool_(ShopItemPool::TryFind()) {}

ItemsToBeHad::ItemsToBeHad(std::span<const EItemTag> families) : ItemsToBeHad() {
    families_.emplace(families.begin(), families.end());
    if (pool_) families_->insert(families_->end(), pool_->tokenList.begin(), pool_->tokenList.end());
}

bool ItemsToBeHad::IsSold(const std::string& id) const {
    // The pool must exist here; Contain checks that before it calls.
    if (!pool_->PassesRuntimeItemFilters(id)) return false;
    // What no shop sells, the run itself hands out.
    return !families_ || pool_->IsUnsellableByCurrentRules(id) || pool_->Sells(id, *families_);
}

bool ItemsToBeHad::Contain(const std::string& id) {
    // Without a pool or recipes nothing can be ruled out, so each id counts as available.
    if (!pool_ || !combinations_ || IsSold(id)) return true;
    // A recipe that leads back to its own result makes nothing.
    const auto [known, isNew] = known_.try_emplace(id, false);
    // If X needs Y and Y needs X, the inner question about X finds the false stored above, and the
    // recursion ends.
    if (!isNew) return known->second;
    return known_[id] = IsOwned(id) || CanBeMade(id);
}

bool ItemsToBeHad::IsOwned(const std::string& id) const {
    return combinations_ && std::ranges::any_of(combinations_->PlayerTakenUnits,
                                                [&](const auto& unit) { return unit && unit->ID() == id; });
}

bool ItemsToBeHad::CanBeMade(const std::string& id) {
    // With families given, a locked item can't be made even from parts at hand.
    if (families_ && !pool_->IsItemUnlocked(id)) return false;
    return std::ranges::any_of(combinations_->GetRelatedRecipes(id), [&](const CombinableData* recipe) {
        // Related recipes needn't be ones that make this item, so the result is compared too.
        return recipe->targetID == id &&
               std::ranges::all_of(recipe->sourceIDs, [this](const auto& part) { return Contain(part); });
    });
}

}  // namespace game

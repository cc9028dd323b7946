#include "economy/items_to_be_had.h"

#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_item_pool.h"

#include <algorithm>

namespace game {

ItemsToBeHad::ItemsToBeHad()
    : combinations_(CombinationManager::TryGetExisting()), pool_(ShopItemPool::TryFind()) {}

bool ItemsToBeHad::Contain(const std::string& id) {
    if (!pool_ || !combinations_ || pool_->PassesRuntimeItemFilters(id)) return true;
    // A recipe that leads back to its own result makes nothing.
    const auto [known, isNew] = known_.try_emplace(id, false);
    if (!isNew) return known->second;
    return known_[id] = IsOwned(id) || CanBeMade(id);
}

bool ItemsToBeHad::IsOwned(const std::string& id) const {
    return std::ranges::any_of(combinations_->PlayerTakenUnits,
                               [&](const auto& unit) { return unit && unit->ID() == id; });
}

bool ItemsToBeHad::CanBeMade(const std::string& id) {
    return std::ranges::any_of(combinations_->GetRelatedRecipes(id), [&](const CombinableData* recipe) {
        return recipe->targetID == id &&
               std::ranges::all_of(recipe->sourceIDs, [this](const auto& part) { return Contain(part); });
    });
}

}  // namespace game

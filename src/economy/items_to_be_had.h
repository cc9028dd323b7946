#pragma once

#include "core/vocabulary/item_tag.h"
#include "engine/base/ref.h"

#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace game {

class CombinationManager;
class ShopItemPool;

// Some modes sell only a part of the items. The player can also get what is made of those, and may have been
// given others.
class ItemsToBeHad {
public:
    ItemsToBeHad();
    // With the tokens that the player owns and those of these families, and no more than the camp has
    // unlocked.
    explicit ItemsToBeHad(std::span<const EItemTag> families);
    bool Contain(const std::string& id);
    bool IsOwned(const std::string& id) const;

private:
    bool IsSold(const std::string& id) const;
    bool CanBeMade(const std::string& id);

    const CombinationManager* combinations_;
    const ShopItemPool* pool_;
    std::optional<std::vector<EItemTag>> families_;
    std::map<std::string, bool> known_;
};

}  // namespace game

#pragma once

#include "engine/base/ref.h"

#include <map>
#include <string>

namespace game {

class CombinationManager;
class ShopItemPool;

// Some modes sell only a part of the items. The player can also get what is made of those, and may have been
// given others.
class ItemsToBeHad {
public:
    ItemsToBeHad();
    bool Contain(const std::string& id);

private:
    bool IsOwned(const std::string& id) const;
    bool CanBeMade(const std::string& id);

    const CombinationManager* combinations_;
    const ShopItemPool* pool_;
    std::map<std::string, bool> known_;
};

}  // namespace game

#pragma once

#include "core/prelude.h"

namespace engine {
class Component;
}

namespace game {

class GridUnit;
class UnitPersistenceBinding;

// What came out of the shop that is open, or was made of such things. Selling it again is no deed that a
// skill would reward: otherwise a full purse would become attack without end, in a single shop.
class ShopGoods {
public:
    // For the identity that an offer hands to the bought unit.
    static void MarkAsBought(UnitPersistenceBinding& offered);
    // A combination is as new as its newest part.
    static void MarkResult(UnitPersistenceBinding& result, const Component& main, const Component& sub);
    // A unit on the board or in the tray, or an offer.
    static bool IsNew(const Component* unit);
    // What a guide gives comes back when it is used up, so it sells for nothing, and adds nothing to the
    // price of what is made of it.
    static void MarkAsGift(const Component& unit);
    static bool IsGift(const Component& unit);
    // What the counter pays. Whatever else raises the price of an item doesn't yet count for new goods: in a
    // run with few kinds of items, whoever only bought, combined and sold them would grow rich.
    static std::int32_t SellingPrice(const GridUnit& unit);
};

}  // namespace game

/*
 * Trades in a running shop and checks that buying, combining, repairing and selling can't be
 * turned into free coins, attack or health. The fixture opens a shop with a seed and chosen
 * favours, and its trading loop buys, combines, sells and rerolls against a purse of its own. The
 * remaining tests work the shop, the tray and the board directly and compare prices, rewards and
 * events between two ways to the same end. Steps and runs between the actions give the game time
 * to carry them out.
 */
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "economy/coin_manager.h"
#include "economy/combination_manager.h"
#include "economy/item_record.h"
#include "economy/shop_controller.h"
#include "economy/shop_goods.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_item_pool.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/test_mode.h"
#include "field/entities/field_item.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "meta/achievement_events.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_skill_3d_printer.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <algorithm>

namespace game {
namespace {

// Levels of the skills and upgrades that lower prices or give something for a trade.
struct Favours {
    // At 0 a skill isn't granted and the printer's chance isn't set, while the two upgrades are
    // still written as level 0.
    std::int32_t coupon = 0, codex = 0, voucher = 0, alms = 0;
    std::int32_t masterwork = 0, advancedForge = 0, spellPrinter = 0;
};

// Lives on trade alone, in a single shop. He takes whatever sells for its price or has a partner, combines
// all that he can, and sells the dearest when his stock is full.
class Merchant : public PlayFixture {
protected:
    static constexpr std::int32_t kFirstPurse = 99;
    // With more items than this in the tray, the dearest go until exactly this many are left.
    static constexpr std::size_t kRoom = 40;

    void OpenShop(std::uint32_t seed, const Favours& favours, std::int32_t round = 1) {
        StartOnOpenBoard(*this, {.seed = seed});
        WaitForShop(*this);
        // The level manager counts rounds from 0, so round 1 here is its round 0.
        LevelManager::Instance()->SetRound(round - 1);
        SaveManager::ActiveProgressInputs()->SetMetaProgressLevels(
            {{"MasterworkCraft", favours.masterwork}, {"AdvancedForge", favours.advancedForge}});
        // The levels have just been written to the save's inputs; the runtime reloads here to take
        // them up, so the order matters.
        MetaProgressRuntime::Instance()->ReloadUnlockedIds();
        // Level 3 gives a chance of 0.05 + 0.3 = 0.35.
        if (favours.spellPrinter > 0)
            WeaponSkill_3DPrinter::SetGlobalPreserveChance(0.05f +
                                                           0.1f * static_cast<float>(favours.spellPrinter));
        const std::pair<const char*, std::int32_t> skills[] = {{"S_Coupon", favours.coupon},
                                                               {"S_GreedCodex", favours.codex},
                                                               {"S_GiftVoucher", favours.voucher},
                                                               {"S_AlmsBox", favours.alms}};
        for (const auto& [id, levels] : skills)
            if (levels > 0) GrantSkill(*this, id, levels);
    }

    // The purse is counted here: the game's own holds 99 coins at most.
    std::int32_t PurseAfterTrading(int rerolls, bool buysAll = false) {
        // Each pass buys, combines, sells any surplus and pays for a reroll. All that is left is
        // sold at the end, so the result is in coins alone and can be compared with the first
        // purse.
        purse_ = kFirstPurse;
        for (int i = 0; i < rerolls; ++i) {
            BuyWhatPays(buysAll);
            // Combining comes before selling, so that parts bought in this pass can still find
            // their partners.
            CombineAll();
            while (Tray().size() > (buysAll ? 0 : kRoom)) Sell(Dearest());
            // If the purse can't pay for the reroll, stock is sold from the back until it can.
            const std::int32_t reroll = Shop().GetRefreshCost();
            while (purse_ < reroll && !Tray().empty()) Sell(Tray().back());
            // The tray is empty and the coins still don't suffice, so trading ends before its last
            // pass.
            if (purse_ < reroll) break;
            purse_ -= reroll;
            Shop().RefreshAllShopItemsManually();
            Step();
        }
        while (!Tray().empty()) Sell(Tray().back());
        return purse_;
    }

    static ShopController& Shop() { return *ShopController::Instance(); }
    static std::vector<StorageBoxItem*> Tray() { return StorageBoxController::Instance()->Items(); }

private:
    static StorageBoxItem* Dearest() {
        // Tray returns a new vector each time, so one copy is kept for the search and the
        // iterator. It must not be empty, which the caller's loop sees to.
        const std::vector<StorageBoxItem*> items = Tray();
        return *std::ranges::max_element(items, {}, [](const auto* item) { return item->Reward(); });
    }

    void BuyWhatPays(bool buysAll) {
        for (const Ref<ShopSlot>& slot : Shop().Slots()) {
            const ShopItem* offer = slot->ShopItem();
            // His own purse sets the limit here, not the coins that the game holds.
            if (!offer || offer->Cost() > purse_) continue;
            // An offer at 3 that sells for 3 is taken; at 4 it needs a partner, unless he buys
            // everything.
            if (!buysAll && offer->Cost() > ItemRecord::TryFind(offer->ID())->sellCost && !HasPartner(*slot))
                continue;
            // The game's purse is filled before each purchase, and the real price is taken from
            // purse_ below.
            CoinManager::Instance()->SetCoin(99);
            // The cost is read while the offer is still in its slot, before Store takes it.
            const std::int32_t price = offer->Cost();
            // An offer that couldn't be stored costs him nothing.
            if (StorageBoxController::Instance()->Store(offer->GridUnit())) purse_ -= price;
            Step();
        }
    }
    static bool HasPartner(const ShopSlot& slot) {
        const auto* partners = CombinationManager::Instance()->GetCombinableIds(slot.ShopItem()->ID());
        if (!partners) return false;
        return std::ranges::any_of(Tray(),
                                   [&](const auto* item) { return partners->Contains(item->ID()); }) ||
               std::ranges::any_of(Shop().Slots(), [&](const Ref<ShopSlot>& other) {
                   // The slot itself is left out: an item that pairs with its own kind needs a
                   // second piece.
                   return other != &slot && other->ShopItem() && partners->Contains(other->ShopItem()->ID());
               });
    }
    void CombineAll() {
        while (CombineOnePair()) Step();
    }
    // Combines one pair at most and returns, because the pointers in the list may be stale
    // afterwards. CombineAll calls again and so gets a fresh list.
    static bool CombineOnePair() {
        CombinationManager& recipes = *CombinationManager::Instance();
        const std::vector<StorageBoxItem*> items = Tray();
        // Each pair is tried both ways round, since main and sub have different roles.
        for (StorageBoxItem* main : items)
            for (StorageBoxItem* sub : items)
                if (main != sub && recipes.CanCombineStorageBoxItems(main, sub))
                    return recipes.TryCombineStorageBoxItems(main, sub);
        return false;
    }
    void Sell(StorageBoxItem* item) {
        // The reward is read before the sale, while the item still exists. The cast drops any
        // fraction, so 4.5 would count as 4.
        purse_ += static_cast<std::int32_t>(item->Reward());
        Shop().Sell(item->GridUnit());
        Step();
    }

    std::int32_t purse_ = 0;
};

TEST_F(Merchant, NeverEndsWithAsManyCoinsAsHeBeganWith) {
    constexpr Favours kFavours[]{
        {},
        {.coupon = 3, .codex = 2, .masterwork = 2},
        {.codex = 2, .voucher = 3, .masterwork = 2, .advancedForge = 2},
        {.coupon = 3, .codex = 2, .voucher = 3, .masterwork = 2, .advancedForge = 2, .spellPrinter = 3}};
    for (const Favours& favours : kFavours)
        for (const std::int32_t round : {1, 4, 7}) {
            // Each of the four sets of favours meets each of the three rounds in a newly opened
            // shop.
            OpenShop(1, favours, round);
            for (const char* token : {"S_WealthToken", "S_ManaToken", "S_BulletToken"})
                GrantSkill(*this, token);
            // The short run makes up to 30 rerolls, the long one up to 100.
            const std::int32_t purse = PurseAfterTrading(LongTests() ? 100 : 30);
            // The comparison is strict, so merely getting the 99 coins back fails as well.
            EXPECT_LT(purse, kFirstPurse)
                << "round " << round << ", coupon " << favours.coupon << ", codex " << favours.codex
                << ", voucher " << favours.voucher << ", printer " << favours.spellPrinter;
        }
}

TEST_F(Merchant, EarnsNoAttackByAlmsForWhatHeHasJustBought) {
    OpenShop(1, {.codex = 2, .alms = 3});
    // The pistol on the board is the gauge: an attack bonus from a sale would show in its value.
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {1, 1});
    Step(2);
    const float before = pistol.ReadPropertyValue(EUnitProperty::Atk);
    // Here he buys whatever he can pay for and empties the tray in each pass, so that all he sells
    // is freshly bought.
    PurseAfterTrading(10, true);
    EXPECT_EQ(pistol.ReadPropertyValue(EUnitProperty::Atk), before);

    // What has been his since the last round counts.
    DropIntoTray(*this, "T_Pistol");
    // This pistol was put into the tray and not bought, so its sale does raise the attack.
    Shop().Sell(Tray().front()->GridUnit());
    Step(2);
    EXPECT_GT(pistol.ReadPropertyValue(EUnitProperty::Atk), before);
}

TEST_F(Merchant, PaysOnePriceForAnItemWhicheverWayItsOfferCame) {
    for (const std::int32_t codex : {0, 1}) {
        OpenShop(3, {.coupon = 2, .codex = codex});
        // A random discount could make the two prices differ for reasons that aren't tested here.
        Shop().discountProbability = 0;
        for (int i = 0; i < 8; ++i) {
            ShopSlot& slot = ShopSlotAt(1);
            // The item first comes by restocking slot 1. The same id is then ordered for the next
            // full refresh, where it turns up in slot 0.
            Shop().RestockPurchasedSlot(&slot);
            Step(3);
            const std::string id = slot.ShopItem()->ID();
            const std::int32_t restocked = slot.ShopItem()->Cost();
            Shop().ShopPoolCommands().push_back({.unitsIDToSpawn = {id}});
            Shop().RefreshAllShopItems();
            Step();
            // An assertion, because comparing the prices of two different items would prove
            // nothing.
            ASSERT_EQ(ShopSlotAt(0).ShopItem()->ID(), id);
            EXPECT_EQ(restocked, ShopSlotAt(0).ShopItem()->Cost()) << id << ", codex " << codex;
        }
    }
}

// With six kinds of items in the shop, whatever is bought has a partner: a premium on each pair, and the
// parts that are left of some, paid for all rerolls and more.
TEST_F(Merchant, GetsNoPremiumForWhatHeHasJustBoughtAndCombined) {
    OpenShop(1, {.masterwork = 2});
    // Gets two pistols, from the shop if isNew and otherwise straight into the tray, combines
    // them, sells the result and returns the coins that it brought.
    const auto sellPair = [&](bool isNew) {
        for (int i = 0; i < 2; ++i) {
            if (!isNew) {
                DropIntoTray(*this, "T_Pistol");
                continue;
            }
            StockShop(*this, {"T_Pistol"});
            CoinManager::Instance()->SetCoin(20);
            StorageBoxController::Instance()->Store(ShopSlotAt(0).GridUnit());
        }
        // The items need time to arrive before the tray can be asked for its first two.
        Run(1.5);
        EXPECT_TRUE(CombinationManager::Instance()->TryCombineStorageBoxItems(Tray().at(0), Tray().at(1)));
        Run(1.5);
        // With the purse emptied first, the balance after the sale is the price itself.
        CoinManager::Instance()->SetCoin(0);
        Drag(*Tray().at(0), *Shop().SellSlot());
        Run(2);
        return CoinManager::Instance()->Coin();
    };
    const std::int32_t plain = ItemRecord::TryFind("T_DoublePistol")->sellCost;
    // The order of the calls doesn't disturb the second: the sale has emptied the tray again.
    EXPECT_EQ(sellPair(true), plain);
    // Pistols that weren't just bought earn the premium, 2 coins at this upgrade level.
    EXPECT_EQ(sellPair(false), plain + 2);
}

TEST_F(Merchant, HearsTheSameOfASaleFromTheBoardAndFromTheTray) {
    OpenShop(1, {});
    std::vector<std::string> recycled;
    // The handler only notes which coating came back, so that the two sales can be compared.
    DragonUnit().Get<TowerBase>().Coatings()->BindRecycleHandler([&](GridUnit*, const std::string& coating) {
        recycled.push_back(coating);
        return true;
    });
    std::vector<std::pair<std::int32_t, std::int32_t>> healths;
    const Subscription sales = AchievementEvents::OnItemSold.Subscribe(
        [&](GridUnit*, std::int32_t health, std::int32_t maximum) { healths.emplace_back(health, maximum); });
    // The board comes first and the tray second, which is the order of the entries in healths.
    for (const bool isStored : {false, true}) {
        GridUnit* unit = &PutUnit(*this, "T_Pistol", {1, 1});
        FieldItem& pistol = unit->Get<FieldItem>();
        pistol.Coatings()->ApplyCoating(unit, "P_GlassCoating", false);
        // Damage of all but 2 points leaves a health of 2, whatever the pistol began with.
        Hurt(pistol, pistol.Hp() - 2);
        // Once stored, the item is reached through the tray's grid unit, so the sale below must
        // use that one.
        if (isStored) unit = StorageBoxController::Instance()->Store(unit)->GridUnit();
        Step(2);
        Shop().Sell(unit);
        Step(2);
    }
    // Both entries must exist before they are read by index.
    ASSERT_EQ(healths.size(), 2u);
    EXPECT_EQ(healths[0], healths[1]);
    EXPECT_EQ(healths[0].first, 2);
    EXPECT_EQ(recycled, (std::vector<std::string>{"P_GlassCoating", "P_GlassCoating"}));
}

// Nearly everything sells for less than ten coins, whatever it cost.
TEST_F(Merchant, FindsGoodsThatAreDearEnoughForAVoucher) {
    OpenShop(1, {});
    // The voucher's first value at level 1 serves as the least price that counts as dear.
    const float wanted = SkillRecord("S_GiftVoucher").GetSkillAttributeValues(1)[0];
    std::int32_t goods = 0, dear = 0;
    const auto count = [&](const auto& records) {
        for (const auto& [id, item] : records) {
            // Items that can't be sold stay out of both counts, so they don't thin out the share.
            if (!item->CanSell) continue;
            ++goods;
            dear += static_cast<float>(item->SellCost) >= wanted;
        }
    };
    count(GameBlackBoard::TowersSO);
    count(GameBlackBoard::GenesSO);
    // More than one in ten must be dear: of 100 goods, 10 would not be enough but 11 would.
    EXPECT_GT(10 * dear, goods) << dear << " of " << goods << " sell for " << wanted;
}

TEST_F(Merchant, GetsNothingForWhatIsMadeOfGifts) {
    OpenShop(1, {});
    for (const bool isGift : {false, true}) {
        StorageBoxItem &main = DropIntoTray(*this, "P_Connector1"),
                       &sub = DropIntoTray(*this, "P_Connector1");
        // Both parts are marked as gifts, and the mark has to survive combining.
        if (isGift)
            for (const StorageBoxItem* item : {&main, &sub}) ShopGoods::MarkAsGift(*item);
        ASSERT_TRUE(CombinationManager::Instance()->TryCombineStorageBoxItems(&main, &sub));
        // The same product brings 2 coins when its parts weren't gifts, so the 0 is due to the
        // mark.
        EXPECT_EQ(Tray().front()->Reward(), isGift ? 0 : 2);
        // The product is removed so that the front of the tray is the new one in the next pass.
        Tray().front()->GridUnit()->Destroy();
        Step(2);
    }
}

TEST_F(Merchant, GetsNoMoreForADestroyedItemThanANewOneCosts) {
    OpenShop(1, {});
    const SkillDataSO& recoverer = SkillRecord("S_Recoverer");
    for (const std::string& id : Shop().ItemPool()->GetAllSellableIDs()) {
        StockShop(*this, {id});
        // The payment at the skill's highest level is held against the price of each sellable item
        // in turn. Equal is allowed, since it leaves no gain.
        EXPECT_GE(static_cast<float>(ShopSlotAt(0).ShopItem()->Cost()),
                  recoverer.GetSkillAttributeValues(recoverer.MaxStack)[0])
            << id;
    }
}

TEST_F(Merchant, HealsByOneDiamondCoatingNoMoreThanAFewItems) {
    OpenShop(1, {});
    GrantSkill(*this, "S_PaintStripper", SkillRecord("S_PaintStripper").MaxStack);
    // Returns the first item in the tray whose id fits, or null if there is none.
    const auto findCoating = [](auto isWanted) {
        const std::vector<StorageBoxItem*> items = Tray();
        const auto found =
            std::ranges::find_if(items, [&](const auto* item) { return isWanted(item->ID()); });
        return found == items.end() ? nullptr : *found;
    };
    constexpr int kGuns = 5;
    for (int x = 0; x < kGuns; ++x) {
        // The guns stand on every second column: 0, 2, 4, 6 and 8.
        GridUnit& gun = PutUnit(*this, "T_Pistol", {2 * x, 1});
        gun.Get<FieldItem>().Coatings()->ApplyCoating(&gun, "P_GlassCoating", false);
    }
    DropIntoTray(*this, "P_DiamondCoating");
    int coats = 0;
    // Reaching 50 coats means that the chain feeds itself, and the check after the loop fails.
    for (; coats < 50; ++coats) {
        // A diamond that sits on a gun may come back when that is painted over.
        StorageBoxItem* brush = findCoating([](const std::string& id) { return id == "P_DiamondCoating"; });
        // A diamond in the tray goes to the guns in turn: coat 7 is for gun 2, in column 4.
        int target = coats % kGuns;
        if (!brush) {
            // With no diamond in the tray, any other coating is used to paint over the gun that
            // wears it.
            brush = findCoating([](const std::string& id) { return id.ends_with("Coating"); });
            // If no gun wears the diamond, target ends at kGuns, which stops the chain below.
            for (target = 0; target < kGuns; ++target)
                if (GridUnit* gun = UnitOnCell({2 * target, 1});
                    gun->Get<FieldItem>().Coatings()->GetExistingCoatingID(&gun->Object()) ==
                    "P_DiamondCoating")
                    break;
        }
        // The chain has run out: there is nothing left to paint with, or the diamond is gone.
        if (!brush || target == kGuns) break;
        Drag(*brush, AimAtCell({2 * target, 1}));
        // What comes back has to fall into the tray.
        Run(2);
    }
    EXPECT_LT(coats, 50);
}

TEST_F(Merchant, PaysForARepairInTheTrayToo) {
    OpenShop(1, {});
    StorageBoxItem &broken = DropIntoTray(*this, "T_Pistol"), &whole = DropIntoTray(*this, "T_Pistol");
    broken.MarkAsWarpPortalDestroyed();
    CombinationManager& recipes = *CombinationManager::Instance();
    // One coin short, the repair is refused and both pistols must still be in the tray.
    CoinManager::Instance()->SetCoin(StorageBoxItem::DefaultWarpPortalRepairCost - 1);
    EXPECT_FALSE(recipes.TryCombineStorageBoxItems(&whole, &broken));
    EXPECT_EQ(Tray().size(), 2u);
    // One coin more than the cost must leave exactly 1, which shows that the repair was paid for
    // once.
    CoinManager::Instance()->SetCoin(StorageBoxItem::DefaultWarpPortalRepairCost + 1);
    EXPECT_TRUE(recipes.TryCombineStorageBoxItems(&whole, &broken));
    EXPECT_EQ(CoinManager::Instance()->Coin(), 1);

    // An offer dropped onto a broken partner costs its own price as well.
    DropIntoTray(*this, "T_Pistol").MarkAsWarpPortalDestroyed();
    StockShop(*this, {"T_Pistol"});
    // The offer is fetched anew for each attempt. The broken pistol was the last to enter the
    // tray, so it is taken from the back.
    const auto combineWithOffer = [&](std::int32_t purse) {
        CoinManager::Instance()->SetCoin(purse);
        ShopItem& offer = *ShopSlotAt(0).ShopItem();
        return recipes.TryCombineExternalItemWithStorageBox(offer.GridUnit(), Tray().back());
    };
    // Both parts of the sum are due together: one coin less is refused, and the exact amount
    // leaves 0.
    const std::int32_t price = ShopSlotAt(0).ShopItem()->Cost() + StorageBoxItem::DefaultWarpPortalRepairCost;
    EXPECT_FALSE(combineWithOffer(price - 1));
    EXPECT_TRUE(combineWithOffer(price));
    EXPECT_EQ(CoinManager::Instance()->Coin(), 0);
}

// By itself such a gun sells for nothing, wherever it is.
TEST_F(Merchant, GetsAsMuchForWhatIsMadeOfARepairedGunOnTheBoardAsInTheTray) {
    OpenShop(1, {});
    // The coins are for the repair, which both ways of combining include.
    CoinManager::Instance()->SetCoin(50);
    std::map<std::string, float> prices;
    for (const std::string place : {"tray", "board"}) {
        StorageBoxItem &broken = DropIntoTray(*this, "T_Pistol"), &whole = DropIntoTray(*this, "T_Pistol");
        broken.MarkAsWarpPortalDestroyed();
        // In the tray the two are combined by a direct call; on the board the broken gun is placed
        // first and the whole one dragged onto it.
        if (place == "tray") {
            ASSERT_TRUE(CombinationManager::Instance()->TryCombineStorageBoxItems(&whole, &broken));
            prices[place] = Tray().front()->Reward();
            Tray().front()->GridUnit()->Destroy();
            Step(2);
            continue;
        }
        Drag(broken, AimAtCell({2, 2}));
        ASSERT_TRUE(UnitOnCell({2, 2}));
        // Confirms that the broken gun is worth nothing on the board, so the later price comes
        // from the combination.
        EXPECT_EQ(UnitOnCell({2, 2})->Get<FieldItem>().Reward(), 0);
        Drag(whole, AimAtCell({2, 2}));
        ASSERT_EQ(UnitOnCell({2, 2})->Get<FieldItem>().ContentId(), "T_DoublePistol");
        prices[place] = UnitOnCell({2, 2})->Get<FieldItem>().Reward();
    }
    EXPECT_EQ(prices["tray"], prices["board"]);
    // Two prices of 0 would be equal as well, so the price must also be above 0.
    EXPECT_GT(prices["tray"], 0);
}

}  // namespace
}  // namespace game

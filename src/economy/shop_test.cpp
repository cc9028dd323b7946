#include "catalog/black_board/game_black_board.h"
#include "catalog/records/tower_data.h"
#include "core/language/localization_kit.h"
#include "core/logging/game_log.h"
#include "economy/coin_manager.h"
#include "economy/combination_manager.h"
#include "economy/item_tag_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_item_pool.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "economy/virtual_coin_manager.h"
#include "economy/wallet_counters.h"
#include "engine/base/holds.h"
#include "engine/base/log.h"
#include "engine/base/scope_exit.h"
#include "engine/render/sprite_renderer.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/key_board_manager.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "run/loop/level_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"
#include "testing/family_trial.h"
#include "testing/finger_fixture.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "tutorials/guide_system_toggle_resolver.h"

#include <set>

namespace game {
namespace {

class Shop : public PlayFixture {
protected:
    void Open(std::int32_t coins = 40, const PlayOptions& options = {}) {
        Start(options);
        WaitForShop(*this);
        Coins().SetCoin(coins);
    }
    static CoinManager& Coins() { return *CoinManager::Instance(); }
    static ShopController& Store() { return *ShopController::Instance(); }
    static StorageBoxController& Box() { return *StorageBoxController::Instance(); }
    static Aim Tray() { return *Box().Slot(); }
    static std::string IdAt(Vector2 spot) {
        return GridUnitPlaceHolder::GetGridUnitLinkedID(UnitAtSpot(spot));
    }

    // The contents of all towers and genes but the dragon, on the field and in the tray.
    static std::multiset<std::string> Owned() {
        std::multiset<std::string> ids;
        for (const auto& tower : SpawnManager::Instance()->TowerList())
            if (tower && tower->Get<GridUnit>().UnitType() != GridUnitType::Basement)
                ids.insert(tower->ContentId());
        for (const auto& gene : SpawnManager::Instance()->GeneList())
            if (gene) ids.insert(gene->ContentId());
        for (const StorageBoxItem* item : Box().Items()) ids.insert(item->ID());
        return ids;
    }
    using Ids = std::multiset<std::string>;
};

TEST_F(Shop, TheCounterRunsOnlyUpWhileCoinsFlyToIt) {
    Open(3);
    const Label& counter = *Find<CoinUI>().coinLabel;
    Coins().GetCoinImmediatelyWithAnimation(ECoinSpawnPos::Base, 10);
    Run(0.5);
    VirtualCoinManager::Register(VirtualCoinManager::CreateSourceKey(), 5);
    EXPECT_EQ(counter.Text(), "3(18)");
    EXPECT_TRUE(RunUntil([&] { return counter.Text() == "13(18)"; }));
}

TEST_F(Shop, EveryFillHasATowerAndNoOfferTwice) {
    Start();
    WaitForShop(*this);
    EXPECT_EQ(Coins().Coin(), 10);
    EXPECT_EQ(Find("Coins/Number").Get<Label>().Text(), "10");
    for (int fill = 0; fill < 40; ++fill) {
        EXPECT_EQ(Store().GetCurrentShopItemIdsExcept(nullptr).size(), 5u);
        EXPECT_GE(Store().GetFirstUnlockedTowerSlotIndex(), 0);
        EXPECT_LE(
            std::ranges::count_if(Store().Slots(), [](const auto& slot) { return slot->HasDiscount(); }), 2);
        Store().RefreshAllShopItems();
        Step();
    }
}

// Not only one of her token's: a Moon Wand alone lets everybody through to the dragon.
TEST_F(Shop, WhoOwnsNoGunIsAlwaysOfferedAPlainOne) {
    Start();
    WaitForShop(*this);
    Find<ShopItemPool>().AddTokenTags(std::array{EItemTag::Mana, EItemTag::Guard, EItemTag::Heavy});
    const auto isPlainGun = [](const std::string& id) {
        const auto tower = GameBlackBoard::Instance()->GetTowerData(id);
        return tower && tower->IsGun() && Holds(tower->Tags, EItemTag::Normal);
    };
    for (int fill = 0; fill < 60; ++fill) {
        Store().RefreshAllShopItems();
        Step();
        const auto offers = Store().GetCurrentShopItemIdsExcept(nullptr);
        EXPECT_TRUE(std::any_of(offers.begin(), offers.end(), isPlainGun));
    }
}

TEST_F(Shop, TheFourthCheckWithAnObstacleAndNoChargeOnOfferBringsOne) {
    StartOnOpenBoard(*this);
    StockShop(*this, {"T_Pistol", "P_Spring", "T_Pistol", "T_Pistol", "T_Pistol"});
    PutObstacle(*this, "O_Stone", {2, 1});
    for (int check = 1; check < Store().maxConsecutiveNoObstacleCleaner; ++check) {
        Store().CheckAndHandleObstacleCleaner();
        EXPECT_EQ(ShopSlotAt(1).ShopItem()->ID(), "P_Spring");
    }
    Store().CheckAndHandleObstacleCleaner();
    EXPECT_EQ(ShopSlotAt(1).ShopItem()->ID(), "P_HandGrenade");
}

TEST_F(Shop, AnOfferKeepsItsIdentityThroughFieldTrayAndFieldAndIsSold) {
    Open(3);
    StockShop(*this, {"T_Pistol"});
    const UnitId identity = ShopSlotAt(0).ShopItem()->Persistence()->LogicalId();
    const Vector2 spot = FreeSpot();
    Drag(*ShopSlotAt(0).ShopItem(), Aim::InWorld(spot));
    Run(0.5);
    ASSERT_EQ(IdAt(spot), "T_Pistol");
    EXPECT_EQ(Coins().Coin(), 0);
    EXPECT_EQ(ShopSlotAt(0).ShopItem(), nullptr);
    EXPECT_EQ(UnitAtSpot(spot)->Get<TowerBase>().UnitState()->Id(), identity);
    UnitAtSpot(spot)->Get<TowerBase>().SetHp(7);

    Drag(Aim::InWorld(spot), Tray());
    Run(1.5);
    ASSERT_EQ(Box().Items().size(), 1u);
    EXPECT_EQ(UnitAtSpot(spot), nullptr);
    EXPECT_EQ(Box().Items()[0]->UnitState()->Id(), identity);

    Drag(*Box().Items()[0], Aim::InWorld(spot));
    Run(0.5);
    ASSERT_EQ(IdAt(spot), "T_Pistol");
    EXPECT_EQ(UnitAtSpot(spot)->Get<TowerBase>().UnitState()->Id(), identity);
    EXPECT_EQ(UnitAtSpot(spot)->Get<TowerBase>().Hp(), 7);
    EXPECT_TRUE(Box().Items().empty());

    BeginDrag(Aim::InWorld(spot));
    DragTo(*Store().SellSlot());
    Run(0.3);
    EXPECT_TRUE(Store().SellSlot()->IsInteractable());
    SavePicture("shop_selling");
    Drop();
    Run(3);
    EXPECT_EQ(Owned(), Ids());
    EXPECT_EQ(Coins().Coin(), 1);
    EXPECT_FALSE(ItemTagManager::Instance()->PlayerTakenTagCountDic().Contains(EItemTag::Bullet));
}

TEST_F(Shop, AnOfferThatIsTooDearStaysInItsSlot) {
    Open(2);
    const Vector2 spot = FreeSpot();
    EXPECT_EQ(BuyOnto(*this, "T_Pistol", spot), nullptr);
    EXPECT_EQ(Coins().Coin(), 2);
    EXPECT_NE(ShopSlotAt(0).costLabel->Color(), Color::Black());
    EXPECT_LT(ShopSlotAt(0).coin->Color().a, 0.5f) << "Not by the colour alone.";
    Coins().GetCoin(1);
    EXPECT_EQ(ShopSlotAt(0).costLabel->Color(), Color::Black());
    EXPECT_EQ(ShopSlotAt(0).coin->Color().a, 1);
}

TEST_F(Shop, ALockedOfferOutlastsRerollsWhichCostACoinEach) {
    Open(2);
    StockShop(*this, {"T_Pistol", "P_Scope"});
    const Ref<ShopItem> locked = ShopSlotAt(1).ShopItem(), unlocked = ShopSlotAt(0).ShopItem();
    Click(*ShopSlotAt(1).costButton);
    for (int press = 0; press < 3; ++press) Click(*Store().RefreshBtn());
    EXPECT_EQ(Coins().Coin(), 0);
    EXPECT_FALSE(unlocked);
    Store().ExitShop();
    Store().EnterShop();
    Step(3);
    EXPECT_EQ(locked, ShopSlotAt(1).ShopItem());
}

// They were meant for the last tile, or for the button that skips it.
TEST_F(Shop, ClicksThatComeWithTheCounterDecideNothing) {
    Open();
    Store().ExitShop();
    Box().CloseStorageBox();
    Run(0.5);
    Store().ShopPoolCommands().push_back({{"P_Scope", "T_Pistol"}});
    Store().EnterShop();
    Box().OpenStorageBox();
    Run(0.3);
    const Vector2 spot = FreeSpot();
    Drag(*ShopSlotAt(1).ShopItem(), Aim::InWorld(spot));
    EXPECT_FALSE(ShopSlotAt(1).ShopItem()) << "an offer can be taken at once";
    const std::int32_t coins = Coins().Coin();
    const auto click = [&] {
        Click(*ShopSlotAt(0).costButton);
        Click(*Store().RefreshBtn());
        Click(Find("StoragePanel/Magnet"));
    };
    for (int clicks = 0; clicks < 2; ++clicks, Run(0.1)) click();
    EXPECT_FALSE(ShopSlotAt(0).Locked());
    EXPECT_EQ(Coins().Coin(), coins);
    EXPECT_TRUE(UnitAtSpot(spot));
    Run(0.5);
    click();
    EXPECT_TRUE(ShopSlotAt(0).Locked());
    EXPECT_EQ(Coins().Coin(), coins - 1);
    EXPECT_FALSE(UnitAtSpot(spot));
}

TEST_F(Shop, ARerollOfNothingButLockedOffersCostsNothing) {
    Open(5);
    StockShop(*this, {"T_Pistol", "P_Scope", "P_LuckyClip", "T_Gatling", "P_SpearHead"});
    for (const auto& slot : Store().Slots()) Click(*slot->costButton);
    Click(*Store().RefreshBtn());
    EXPECT_EQ(Coins().Coin(), 5);
    Click(*ShopSlotAt(1).costButton);
    Click(*Store().RefreshBtn());
    EXPECT_EQ(Coins().Coin(), 4);
}

TEST_F(Shop, TheDoubleOfALockedOfferMayBeOfferedButOnlyOnce) {
    Open();
    StockShop(*this, {"T_Pistol"});
    ShopSlotAt(0).LockItem();
    std::ptrdiff_t most = 0;
    for (int fill = 0; fill < 200; ++fill) {
        Store().RefreshAllShopItems();
        // What was there before is gone with the frame.
        Step();
        most = std::max(most, std::ranges::count_if(Store().Slots(), [](const auto& slot) {
                            return slot->ShopItem() && slot->ShopItem()->ID() == "T_Pistol";
                        }));
        ASSERT_EQ(ShopSlotAt(0).ShopItem()->Cost(), 3) << "a kept offer gets cheaper";
    }
    EXPECT_EQ(most, 2);
}

TEST_F(Shop, ALockedOfferIsStillThereWhenTheRunIsContinued) {
    Open();
    GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
    StockShop(*this, {"T_Pistol", "P_LuckyClip"});
    ShopSlotAt(1).ShopItem()->SetCost(3);
    Click(*ShopSlotAt(1).costButton);
    for (const char* time : {"once", "twice"}) {
        SCOPED_TRACE(time);
        SaveAndContinueInShop(*this);
        const ShopSlot& kept = ShopSlotAt(1);
        ASSERT_TRUE(kept.ShopItem());
        EXPECT_EQ(kept.ShopItem()->ID(), "P_LuckyClip");
        EXPECT_EQ(kept.Cost(), 3);
        EXPECT_TRUE(kept.Locked());
        EXPECT_LT(
            Distance(kept.ShopItem()->Transform().Position().XY(), kept.body->Transform().Position().XY()),
            0.01f);
        EXPECT_FALSE(ShopSlotAt(0).Locked());
    }
    Coins().SetCoin(5);
    Drag(*ShopSlotAt(1).ShopItem(), Aim::InWorld(FreeSpot()));
    Run(0.5);
    EXPECT_EQ(Coins().Coin(), 2);
    EXPECT_FALSE(ShopSlotAt(1).Locked());
}

TEST_F(Shop, AnItemPutAwayOverTheCounterLocksAndRerollsNothing) {
    Open();
    const Vector2 spot = FreeSpot();
    BuyOnto(*this, "T_Pistol", spot);
    const std::int32_t coins = Coins().Coin();
    for (const Aim& place : {Aim(*ShopSlotAt(1).costButton), Aim(*Store().RefreshBtn())})
        for (const int clicks : {1, 2}) {
            Click(*UnitAtSpot(spot));
            ASSERT_TRUE(ShopController::IsDraggingAnyGridUnit());
            for (int click = 0; click < clicks; ++click) {
                Click(place);
                Run(0.1);
            }
            Run(0.5);
            EXPECT_FALSE(ShopController::IsDraggingAnyGridUnit());
            EXPECT_FALSE(ShopSlotAt(1).Locked());
            EXPECT_EQ(Coins().Coin(), coins);
        }
}

// What the player had kept for two rounds was gone.
TEST_F(Shop, TheCardThatEndsAllLocksSaysSo) {
    Open();
    StockShop(*this, {"T_Pistol", "P_Scope"});
    Click(*ShopSlotAt(1).costButton);
    ASSERT_TRUE(ShopSlotAt(1).Locked());
    GrantSkill(*this, "S_GreedCodex");
    EXPECT_FALSE(ShopSlotAt(1).Locked());
    EXPECT_NE(LocalizationKit::GetLocalizedText("Skill", "S_GreedCodex_Desc").find("locked"),
              std::string::npos);
}

// A charm for two coins can't get any cheaper. Its tag invited to lock it, and the next reroll took it away.
TEST_F(Shop, WhileEverythingIsReducedNoOfferCanBeLocked) {
    Open();
    GrantSkill(*this, "S_GreedCodex");
    StockShop(*this, {"P_Scope"});
    const ShopSlot& slot = ShopSlotAt(0);
    ASSERT_FALSE(slot.HasDiscount());
    Click(*slot.costButton);
    Run(0.5);
    EXPECT_EQ(slot.costButton->Get<Image>().Tint(), Color::White());
    EXPECT_FALSE(slot.Object().TryGetBelow<ShopCostLabel>()->tipLock->IsActive());
    EXPECT_FALSE(slot.Locked());
}

TEST_F(Shop, OnlyARerollThatHappensIsHeard) {
    Open(1);
    const ScopeExit quiet([] { GameLog::EnableCombatHotPathLogs = false; });
    GameLog::EnableCombatHotPathLogs = true;
    for (const bool canPay : {true, false}) {
        LogCapture log;
        Store().RefreshBtn()->Refresh();
        for (const std::string sound : {"_SFX_Interact_Shop_Reroll", "_SFX_Interact_Coin_Cost"})
            EXPECT_EQ(log.Has(LogType::Log, "[AudioManager] Playing SFX: " + sound), canPay) << sound;
    }
}

// Five of a kind stand side by side, so that each has the least room.
TEST_F(Shop, NoOfferReachesIntoTheNext) {
    Open();
    const auto trial = [&](const std::string& id) -> std::string {
        StockShop(*this, std::vector<std::string>(5, id));
        Run(0.5);
        const auto picture = [](std::size_t slot) { return ShopSlotAt(slot).GridUnit()->SR()->Bounds(); };
        for (std::size_t slot = 1; slot < 5; ++slot)
            if (picture(slot).Min().x <= picture(slot - 1).Max().x) return "overlaps its neighbor";
        return "";
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Walls), 6, {"T_IceWall_Extend"}), trial), "");
}

TEST_F(Shop, ForcedDiscountsHalveEveryPriceThatStaysAboveTheReward) {
    Open();
    StockShop(*this, {"T_Pistol", "T_DoublePistol", "P_Scope"});
    ShopSlotAt(0).LockItem();
    Store().SetForceAllDiscounts(true);
    Store().SetForceAllDiscounts(true);
    EXPECT_FALSE(ShopSlotAt(0).Locked());
    const std::int32_t prices[] = {3, 6, 2}, discounted[] = {2, 3, 2};
    for (std::size_t i = 0; i < std::size(prices); ++i) {
        EXPECT_EQ(ShopSlotAt(i).ShopItem()->Cost(), discounted[i]);
        EXPECT_EQ(ShopSlotAt(i).HasDiscount(), discounted[i] < prices[i]) << "a mark on what is no cheaper";
        const Label& sticker = *ShopSlotAt(i).Object().FindChild("DiscountTip")->TryGetBelow<Label>(true);
        if (ShopSlotAt(i).HasDiscount()) EXPECT_EQ(sticker.Text(), i == 0 ? "−33%" : "−50%");
    }
    Store().SetForceAllDiscounts(false);
    for (std::size_t i = 0; i < std::size(prices); ++i)
        EXPECT_EQ(ShopSlotAt(i).ShopItem()->Cost(), prices[i]);
}

TEST_F(Shop, AHalfPriceOfferShakesAtTheClickThatWouldLockIt) {
    Open();
    StockShop(*this, {"T_Pistol"});
    Store().SetForceAllDiscounts(true);
    Run(0.5);
    const ShopSlot& slot = ShopSlotAt(0);
    const engine::Transform& tag = *slot.GetTutorialCostTagTransform();
    const Vector3 rest = tag.LocalPosition();
    float farthest = 0;
    Click(tag.Object());
    for (int frame = 0; frame < 12; ++frame, Step())
        farthest = std::max(farthest, Distance(tag.LocalPosition(), rest));
    EXPECT_GT(farthest, 1);
    EXPECT_FALSE(slot.Locked());
    Run(0.5);
    EXPECT_LT(Distance(tag.LocalPosition(), rest), 0.01f);
}

// Its tag lit up like any other, and only the next reroll told that it wasn't kept.
TEST_F(Shop, AReducedOfferSaysThatItCantBeKept) {
    for (const char* language : {"en", "zh-Hans"}) {
        Open(40, {.language = language});
        StockShop(*this, {"T_Pistol", "T_Pistol"});
        ShopSlotAt(1).SetDiscount(3, 2);
        const auto tag = [](std::size_t slot) -> const ShopCostLabel& {
            return *ShopSlotAt(slot).Object().TryGetBelow<ShopCostLabel>();
        };
        const std::string reduced = LocalizationKit::GetLocalizedText("UI_Gameplay", "Reduced");
        for (const std::size_t slot : {0, 1}) {
            MoveTo(tag(slot));
            Run(0.5);
            EXPECT_EQ(tag(slot).Get<Image>().Tint() == Color::White(), slot == 1);
            EXPECT_EQ(tag(slot).lockMark->IsActive(), slot == 0);
            EXPECT_EQ(tag(slot).tipLock->TryGetBelow<Label>()->Text() == reduced, slot == 1);
            EXPECT_EQ(DescribeTextFaults(*this), "");
        }
        SavePicture(Format("shop_reduced_{0}", language));

        // A finger is told once it has tried, until it touches something else.
        PlayByFinger(true);
        const ScopeExit mouse([] { PlayByFinger(false); });
        Click(tag(1));
        Run(1);
        EXPECT_TRUE(tag(1).tipLock->IsActive());
        Click(tag(0));
        EXPECT_TRUE(ShopSlotAt(0).Locked());
        EXPECT_FALSE(tag(1).tipLock->IsActive());
    }
}

TEST_F(Shop, ATrapStrikesWithTheAttackOnItsCard) {
    StartOnOpenBoard(*this);
    const auto trial = [&](const std::string& id) -> std::string {
        const auto card = static_cast<float>(GameBlackBoard::Instance()->GetTowerData(id)->Atk);
        GridUnit& trap = PutUnit(*this, id, {1, 1});
        const float attack = trap.Get<TowerBase>().ReadPropertyValue(EUnitProperty::Atk);
        trap.Destroy();
        Step();
        return attack == card ? "" : Format("{0} in place of {1}", attack, card);
    };
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Traps), trial), "");
}

TEST_F(Shop, ThePriceUnderThePointerSaysWhetherItsOfferCanBeKeptAfterEachReroll) {
    Open(400);
    KeyBoardManager::Instance()->SetKeyBinding(EKeyBoardType::Refresh, EKeySlot::Primary, 'g', true);
    const auto& price = *ShopSlotAt(1).Object().TryGetBelow<ShopCostLabel>();
    MoveTo(price);
    int changes = 0;
    for (int reroll = 0; reroll < 60; ++reroll) {
        const bool wasReduced = ShopSlotAt(1).HasDiscount();
        PressKey('g');
        Step();
        const bool isReduced = ShopSlotAt(1).HasDiscount();
        changes += isReduced != wasReduced;
        EXPECT_EQ(price.lockMark->IsActive(), !isReduced);
        EXPECT_EQ(price.tipLock->TryGetBelow<Label>()->Text(),
                  LocalizationKit::GetLocalizedText("UI_Gameplay", isReduced ? "Reduced" : "Locked"));
    }
    EXPECT_GT(changes, 1);
}

TEST_F(Shop, TwoPistolsCombineOnTheField) {
    Open();
    const Vector2 spot = FreeSpot(3);
    const UnitId first = BuyOnto(*this, "T_Pistol", spot)->Get<TowerBase>().UnitState()->Id();
    BuyOnto(*this, "T_Pistol", spot);
    Run(1);
    ASSERT_EQ(Owned(), Ids{"T_DoublePistol"});
    EXPECT_EQ(Coins().Coin(), 34);
    const auto& result = SpawnManager::Instance()->TowerList().back();
    ASSERT_EQ(result->ContentId(), "T_DoublePistol");
    const auto parents = result->UnitState()->Metadata().Lineage()->Parents();
    EXPECT_EQ(std::ranges::count(parents, first), 1);
}

TEST_F(Shop, AnOfferCombinesWithAStoredItemWhoseResultMustLandFirst) {
    Open();
    StorageBoxItem& stored = DropIntoTray(*this, "T_Pistol");
    StockShop(*this, {"T_AK47"});
    Drag(*ShopSlotAt(0).ShopItem(), stored);
    ASSERT_EQ(Owned(), Ids{"T_BurstRifle"});
    EXPECT_EQ(Coins().Coin(), 36);
    EXPECT_TRUE(Box().Items()[0]->IsCombinationInteractionLocked());
    EXPECT_TRUE(RunUntil([] { return !Box().Items()[0]->IsCombinationInteractionLocked(); }, 4));
}

TEST_F(Shop, TheMagnetBringsEveryUnitIntoTheTray) {
    Open();
    for (const char* id : {"T_Pistol", "P_Scope", "T_Revolver"}) BuyOnto(*this, id, FreeSpot());
    Click(Find("StoragePanel/Magnet"));
    Run(5);
    ASSERT_EQ(Box().Items().size(), 3u);
    const Rect tray = Box().Slot()->Transform().MakeRect().LocalRect();
    for (const StorageBoxItem* item : Box().Items())
        EXPECT_TRUE(tray.Contains(item->Transform().LocalPosition().XY())) << item->ID();
    // With nothing left to bring it only clicks.
    const ScopeExit quiet([] { GameLog::EnableCombatHotPathLogs = false; });
    GameLog::EnableCombatHotPathLogs = true;
    const LogCapture log;
    Click(Find("StoragePanel/Magnet"));
    EXPECT_TRUE(log.Has(LogType::Log, "[AudioManager] Playing SFX: _SFX_Interact_OnButtonClick"));
    EXPECT_FALSE(log.Has(LogType::Log, "[AudioManager] Playing SFX: _SFX_Interact_StoreAllItems"));
}

TEST_F(Shop, TheCounterTakesItsOffersAlongWhenItLeaves) {
    Open();
    ShopSlotAt(1).LockItem();
    const auto offers = [] { return Store().GetCurrentShopItemIdsExcept(nullptr).size(); };
    Click(Find("FightSign/Fight"));
    ASSERT_TRUE(Store().shopPanel->IsActive());
    while (Store().shopPanel->IsActive()) {
        EXPECT_EQ(offers(), 5u);
        Step();
    }
    EXPECT_EQ(offers(), 1u);
}

TEST_F(Shop, TheRerollKeyTakesNoCoinWhileTheCounterLeaves) {
    Open();
    KeyBoardManager::Instance()->SetKeyBinding(EKeyBoardType::Refresh, EKeySlot::Primary, 'g', true);
    PressKey('g');
    EXPECT_EQ(Coins().Coin(), 39);
    Click(Find("FightSign/Fight"));
    ASSERT_TRUE(Store().shopPanel->IsActive());
    while (Store().shopPanel->IsActive()) PressKey('g');
    EXPECT_EQ(Coins().Coin(), 39);
}

TEST_F(Shop, AWholeBoardFitsIntoTheTrayAndLiesStill) {
    StartOnOpenBoard(*this);
    WaitForOpenShop(*this);
    std::size_t count = 0;
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 12; ++x)
            if (!UnitOnCell({x, y}))
                PutUnit(*this, x % 2 == 0 && x != 4 ? "T_AK47" : "P_Scope", {x, y}), ++count;
    Click(Find("StoragePanel/Magnet"));
    Run(12);
    const std::vector<StorageBoxItem*> items = Box().Items();
    ASSERT_EQ(items.size(), count);
    ASSERT_GT(count, 45u);
    Rect tray = Box().Slot()->Transform().MakeRect().LocalRect();
    tray.height -= 40;  // Up to the buttons on its edge.
    std::vector<Vector3> places;
    for (const StorageBoxItem* item : items) {
        places.push_back(item->Transform().LocalPosition());
        EXPECT_TRUE(tray.Contains(places.back().XY())) << item->ID();
    }
    Run(2);
    for (std::size_t i = 0; i < items.size(); ++i)
        EXPECT_LT(Distance(items[i]->Transform().LocalPosition(), places[i]), 15) << items[i]->ID();

    // With room again, they are as large as ever.
    for (std::size_t i = 3; i < items.size(); ++i) items[i]->GridUnit()->Destroy();
    StorageBoxItem& pistol = DropIntoTray(*this, "T_Pistol");
    Run(5);
    EXPECT_FLOAT_EQ(pistol.Transform().LocalScale().x, 67);
    EXPECT_FLOAT_EQ(items[0]->Transform().LocalScale().x, 67);
}

// Between the board and the tray a large gun seemed to stand on the board.
TEST_F(Shop, WhatIsLetGoOnTheTraysEdgeFallsIntoIt) {
    StartOnOpenBoard(*this);
    WaitForOpenShop(*this);
    const Ref<StorageBoxItem> gun = &DropIntoTray(*this, "T_Gatling");
    engine::Transform& tray = Box().Slot()->Transform();
    const Rect inside = tray.MakeRect().LocalRect();
    for (const float y : {150.0f, 0.0f, -150.0f, -200.0f})
        for (const float x : {-265.0f, -245.0f, -225.0f, -205.0f}) {
            BeginDrag(*gun);
            DragTo(Aim::InWorld(tray.PointToWorld({x, y, 0})));
            Drop();
            Run(3);
            ASSERT_TRUE(gun);
            EXPECT_TRUE(inside.Contains(gun->Transform().LocalPosition().XY())) << x << " " << y;
        }
}

TEST_F(Shop, TheTrayGlidesOutAndInWithWhatLiesInItAndGivesNothingOnItsWay) {
    Open();
    StorageBoxItem& pistol = DropIntoTray(*this, "T_Pistol");
    Run(2);
    const SceneObject& panel = *Box().storageBoxPanel;
    const Vector3 place = pistol.Transform().LocalPosition();
    std::vector<float> way;
    World().AddToFrame(FramePlace::End, 0, [&] {
        if (!panel.IsActive()) return;
        way.push_back(Aim(panel).Pixel(World()).x);
        EXPECT_LT(Distance(pistol.Transform().LocalPosition(), place), 2);
    });
    const float home = Aim(panel).Pixel(World()).x;
    const auto expectGlide = [&](auto isFartherOut) {
        EXPECT_GT(std::ranges::count_if(way, [&](float x) { return x > home + 5; }), 8);
        EXPECT_TRUE(std::ranges::is_sorted(way, isFartherOut));
        for (std::size_t i = 1; i < way.size(); ++i) EXPECT_LT(std::abs(way[i] - way[i - 1]), 80);
    };
    Click(Find("FightSign/Fight"));
    ASSERT_TRUE(panel.IsActive());
    BeginDrag(pistol);
    EXPECT_FALSE(GridUnitPlaceHolder::Instance()->IsHoldingUnit());
    Drop();
    Run(0.2);
    EXPECT_FALSE(panel.IsActive());
    expectGlide(std::less());

    WinFight(*this);
    PlayToState(*this, LevelState::OpenChunk);
    way.clear();
    for (int tries = 0; tries < 60 && !ShopController::Instance()->IsOpen(); ++tries) {
        const auto chunks = World().FindAll<UnlockChunkUnit>();
        const auto free = std::ranges::find_if(chunks, &UnlockChunkUnit::IsInteractable);
        if (const SceneObject* confirm = TryFind("EnemyCard/Card/Main/Container/Body/Confirm"))
            Click(*confirm);
        else if (free != chunks.end())
            Click(**free);
        Run(1);
    }
    // It may have opened at the very end of the last try.
    Run(1);
    way.resize(std::min<std::size_t>(way.size(), 60));
    expectGlide(std::greater());
    EXPECT_NEAR(way.back(), home, 2);
}

TEST_F(Shop, ARescuedUnitIsRepairedForCoinsOrStaysInTheTray) {
    Open(2);
    StorageBoxItem& item = DropIntoTray(*this, "T_Pistol");
    item.SetStoredResources(4, 0);
    item.MarkAsWarpPortalDestroyed();
    const Vector2 spot = FreeSpot();
    EXPECT_TRUE(item.repairBadge->IsActive());
    BeginDrag(item);
    DragTo(Aim::InWorld(spot));
    // Nothing of it stays behind in the tray.
    for (const auto* part : item.Object().GetAllBelow<SpriteRenderer>())
        EXPECT_FALSE(part->IsActiveAndEnabled()) << part->Name();
    Drop();
    Run(4);
    EXPECT_EQ(UnitAtSpot(spot), nullptr);
    EXPECT_TRUE(item.repairBadge->IsActive());

    // The coins for it may still fly. Only the drop takes them.
    Coins().GetCoinWithAnimation(Vector3{}, 3);
    BeginDrag(item);
    DragTo(Aim::InWorld(spot));
    EXPECT_EQ(Coins().Coin(), 2);
    Drop();
    ASSERT_NE(UnitAtSpot(spot), nullptr);
    EXPECT_EQ(UnitAtSpot(spot)->Get<TowerBase>().Hp(), 14);
    EXPECT_EQ(UnitAtSpot(spot)->Get<TowerBase>().Reward(), 0);
    EXPECT_EQ(Coins().Coin(), 2);
}

TEST_F(Shop, AFailedPaymentLeavesNeitherUnitNorDebt) {
    Open(10);
    StockShop(*this, {"T_Pistol"});
    const Vector2 spot = FreeSpot();
    ShopGridUnit& offer = *ShopSlotAt(0).GridUnit();
    offer.SetPosition(spot);
    const Subscription failing = CoinManager::OnUpdateCoin.Subscribe([](std::int32_t coins) {
        if (coins < 10) ThrowInvalidOperation("planted");
    });
    const LogCapture log;
    EXPECT_THROW(offer.HandleNormalPlacement(), Error);
    EXPECT_EQ(Coins().Coin(), 10);
    EXPECT_EQ(UnitAtSpot(spot), nullptr);
    EXPECT_EQ(Owned(), Ids());
    EXPECT_FALSE(Box().HasPendingUnitTransitions());
}

TEST_F(Shop, AStoreThatFailsBeforeItsCommitLeavesTheUnitOnTheField) {
    Open();
    const Vector2 spot = FreeSpot();
    GridUnit* unit = BuyOnto(*this, "T_Pistol", spot);
    EXPECT_THROW(Box().StoreFromField(unit, {}, [](StorageBoxItem*) { ThrowInvalidOperation("planted"); }),
                 Error);
    EXPECT_EQ(UnitAtSpot(spot), unit);
    EXPECT_EQ(Owned(), Ids{"T_Pistol"});
    EXPECT_NE(Box().StoreFromField(unit), nullptr);
}

TEST_F(Shop, ManyRerollsFollowTheRoundsWeightsAndTheTokens) {
    Open();
    ShopItemPool& pool = *Store().ItemPool();
    const EItemTag tokens[] = {EItemTag::Normal, EItemTag::Poison, EItemTag::Freeze, EItemTag::Defend};
    pool.RestoreTokenState(true, tokens);
    for (const std::int32_t round : {0, 8}) {
        SCOPED_TRACE(round);
        LevelManager::Instance()->SetRound(round);
        // Only rarities of which something is on sale share the offers.
        std::map<EItemRarity, float> wanted;
        float total = 0;
        for (const auto& [rarity, weight] :
             EndlessLevelManager::Instance()->GetCurrentRoundData(round)->ShopRarityDistribution())
            if (!ShopItemPool::GetSellableIDsByExactRarity(pool.GetAllSellableIDs(), rarity).empty())
                total += wanted[rarity] = weight;
        std::map<EItemRarity, float> offered;
        std::set<EItemTag> seenTokens;
        float offers = 0;
        for (int reroll = 0; reroll < 200; ++reroll) {
            ASSERT_TRUE(Store().RefreshAllShopItemsManually());
            Step();
            for (const std::string& id : Store().GetCurrentShopItemIdsExcept(nullptr)) {
                const ItemTag& item = *ShopItemPool::TryGetItemTag(id);
                const auto token = std::ranges::find_first_of(item.tags, tokens);
                ASSERT_NE(token, item.tags.end()) << id;
                seenTokens.insert(*token);
                ++offered[item.rarity];
                ++offers;
            }
        }
        EXPECT_EQ(seenTokens.size(), std::size(tokens));
        for (const auto& [rarity, weight] : wanted)
            EXPECT_NEAR(offered[rarity] / offers, weight / total, 0.05f);
        for (const auto& [rarity, count] : offered) EXPECT_TRUE(count == 0 || wanted[rarity] > 0);
    }
}

TEST_F(Shop, WhatThePlayerOwnsDrawsItsKindAndItsPartners) {
    Open();
    ShopItemPool& pool = *Store().ItemPool();
    const auto oddsAgainstTheSpring = [&](const std::string& id) {
        Store().ExitShop();
        Run(0.5);
        ShopItemPool::IdSet pair;
        pair.Add(id);
        pair.Add("P_Spring");
        const std::vector<float> weights = pool.GetOfferWeights(pair);
        Store().EnterShop();
        Run(1.5);
        return weights[0] / weights[1];
    };
    const float poison = oddsAgainstTheSpring("P_PoisonPowder"), pistol = oddsAgainstTheSpring("T_Pistol");
    BuyOnto(*this, "P_PoisonPowder", FreeSpot());
    EXPECT_GT(oddsAgainstTheSpring("P_PoisonPowder"), poison);
    DropIntoTray(*this, "T_Pistol");
    BuyOnto(*this, "T_Pistol", FreeSpot());
    EXPECT_GT(oddsAgainstTheSpring("T_Pistol"), pistol);
}

// Nearly all that a player owns before his first token is normal, and would keep the new family out of his
// shops.
TEST_F(Shop, AFamilyWhoseTokenIsNewIsOfferedNotMuchLessThanWhatThePlayerHas) {
    Open();
    for (const char* id : {"T_Pistol", "T_Pistol", "T_Revolver", "T_Revolver", "T_AK47", "P_VortexVane",
                           "P_AlloyArmorPlate", "T_ShotGun"})
        PutUnitNear(*this, id, {});
    Store().ExitShop();
    Run(0.5);
    for (const char* id : {"P_PoisonPowder", "P_FrostGem", "P_ExplosiveGunpowder", "P_IronThorn"}) {
        ShopItemPool::IdSet pair;
        pair.Add(id);
        pair.Add("P_Spring");
        const std::vector<float> weights = Store().ItemPool()->GetOfferWeights(pair);
        EXPECT_GT(weights[0], 0.6f * weights[1]) << id;
    }
}

TEST_F(Shop, RaritiesAreDrawnByTheirWeightsWhateverTheirNumberOfItems) {
    Open();
    ShopItemPool& pool = *Store().ItemPool();
    LevelManager::Instance()->SetRound(3);
    const auto candidates = pool.GetAllSellableIDs();
    const std::vector<float> weights = pool.GetOfferWeights(candidates);
    for (const auto& [rarity, wanted] : pool.GetCurrentWaveRarityWeights()) {
        float sum = 0;
        auto weight = weights.begin();
        for (const std::string& id : candidates) {
            if (ShopItemPool::TryGetItemTag(id)->rarity == rarity) sum += *weight;
            ++weight;
        }
        EXPECT_NEAR(sum, wanted, 0.01f);
    }
}

TEST_F(Shop, TokensDecideWhatIsOnSale) {
    Open();
    ShopItemPool& pool = *Store().ItemPool();
    // The princess's gun brings its token along.
    EXPECT_TRUE(pool.GetAllSellableIDs().Contains("P_TwistedIronHorn"));
    pool.ResetTokenTagsToDefault();
    for (const std::string& id : pool.GetAllSellableIDs())
        EXPECT_EQ(std::ranges::count(ShopItemPool::TryGetItemTag(id)->tags, EItemTag::Normal), 1) << id;
    const EItemTag saved[] = {static_cast<EItemTag>(7), EItemTag::None, static_cast<EItemTag>(99)};
    EXPECT_TRUE(pool.RestoreTokenState(true, saved));
    EXPECT_EQ(pool.tokenList, std::vector{EItemTag::Defend});
    EXPECT_FALSE(pool.RestoreTokenState(true, saved));
    EXPECT_FALSE(pool.GetAllSellableIDs().Contains("T_Pistol"));
}

TEST_F(Shop, CoinsInFlightAreCreditedOnce) {
    Open(0);
    Coins().GetCoinWithAnimation(Vector3{}, 5);
    Step();
    EXPECT_EQ(Coins().Coin(), 0);
    Coins().CreditPickupsInFlight();
    EXPECT_EQ(Coins().Coin(), 5);
    Coins().GetCoinWithAnimation(Vector3{}, 2);
    Run(3);
    EXPECT_EQ(Coins().Coin(), 7);
    EXPECT_EQ(Coins().DisplayCoin(), 7);
}

TEST_F(Shop, ThePriceOfARerollIsRedOnlyForWhoCantPayIt) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {0, 0});
    const Label& price = *Store().RefreshBtn()->coinLabel;
    for (const std::int32_t coins : {0, 10}) {
        Coins().SetCoin(coins);
        Run(0.5);
        const Color before = price.Color();
        EXPECT_EQ(before == Color::Black(), coins > 0);
        BeginDrag(AimAtCell({0, 0}));
        DragTo(AimAtCell({3, 3}));
        EXPECT_FALSE(Store().RefreshBtn()->CanRefresh());
        EXPECT_EQ(price.Color(), before) << "with a gun in the hand";
        DragTo(AimAtCell({0, 0}));
        Drop();
    }
}

// Its coins fly for more than a second.
TEST_F(Shop, WhoSellsCanSpendTheCoinsAtOnce) {
    StartOnOpenBoard(*this);
    StockShop(*this, {"T_Pistol"});
    PutUnit(*this, "T_Gatling", {0, 0});
    Coins().SetCoin(0);
    Run(0.5);
    const std::int32_t price = ShopSlotAt(0).Cost(), rerollPrice = Store().GetRefreshCost();
    EXPECT_FALSE(Store().RefreshBtn()->CanRefresh());

    const auto reward = static_cast<std::int32_t>(UnitOnCell({0, 0})->Get<ISalable>().Reward());
    ASSERT_GE(reward, price + rerollPrice);
    Drag(AimAtCell({0, 0}), *Store().SellSlot());
    ASSERT_EQ(Coins().Coin(), 0);
    EXPECT_EQ(ShopSlotAt(0).costLabel->Color(), Color::Black());
    Drag(ShopSlotAt(0), AimAtCell({0, 3}));
    EXPECT_TRUE(UnitOnCell({0, 3}));
    Click(*Store().RefreshBtn());
    Run(3);
    EXPECT_EQ(Coins().Coin(), reward - price - rerollPrice);
    EXPECT_EQ(Coins().DisplayCoin(), Coins().Coin());
}

TEST_F(Shop, WhatIsUsedUpWhereItDropsIsPaidForWithTheCoinsOfASaleToo) {
    StartOnOpenBoard(*this);
    StockShop(*this, {"P_HandGrenade", "P_GlassCoating"});
    PutObstacle(*this, "O_Stone", {2, 1});
    PutUnit(*this, "T_Pistol", {0, 3});
    PutUnit(*this, "T_Gatling", {0, 0});
    Coins().SetCoin(0);
    Run(0.5);
    const std::int32_t price = ShopSlotAt(0).Cost() + ShopSlotAt(1).Cost();
    const auto reward = static_cast<std::int32_t>(UnitOnCell({0, 0})->Get<ISalable>().Reward());
    ASSERT_GE(reward, price);
    Drag(AimAtCell({0, 0}), *Store().SellSlot());
    Drag(ShopSlotAt(0), AimAtCell({2, 1}));
    Drag(ShopSlotAt(1), AimAtCell({0, 3}));
    EXPECT_FALSE(ShopSlotAt(0).ShopItem() || ShopSlotAt(1).ShopItem());
    Run(3);
    EXPECT_EQ(Coins().Coin(), reward - price);
}

TEST_F(Shop, IsDrawnOnEveryScreenInBothLanguages) {
    for (const PlayOptions& screen :
         {PlayOptions{}, PlayOptions{.width = 1024, .height = 768, .language = "zh-Hans"},
          PlayOptions{.width = 2520, .height = 1080}}) {
        Open(10, screen);
        BuyOnto(*this, "T_Pistol", FreeSpot());
        for (const char* id : {"T_DoublePistol", "P_AlloyArmorPlate", "T_Pistol", "T_AK47"})
            DropIntoTray(*this, id);
        StockShop(*this, {"T_ShotGun", "P_Scope", "T_LaserGun", "T_ChargeGun", "T_Pistol"});
        ShopSlotAt(1).LockItem();
        ShopSlotAt(3).SetDiscount(6, 3);
        MoveTo(*ShopSlotAt(4).ShopItem());
        Run(0.6);
        SavePicture(Format("shop_{0}", screen.width));
    }
}

ALSO_BY_FINGER(Shop, AnOfferKeepsItsIdentityThroughFieldTrayAndFieldAndIsSold);
ALSO_BY_FINGER(Shop, TwoPistolsCombineOnTheField);
LONG_ALSO_BY_FINGER(Shop, AnOfferThatIsTooDearStaysInItsSlot);
LONG_ALSO_BY_FINGER(Shop, ALockedOfferOutlastsRerollsWhichCostACoinEach);
LONG_ALSO_BY_FINGER(Shop, AnOfferCombinesWithAStoredItemWhoseResultMustLandFirst);
LONG_ALSO_BY_FINGER(Shop, TheMagnetBringsEveryUnitIntoTheTray);
LONG_ALSO_BY_FINGER(Shop, ARescuedUnitIsRepairedForCoinsOrStaysInTheTray);
LONG_ALSO_BY_FINGER(Shop, CoinsInFlightAreCreditedOnce);

}  // namespace
}  // namespace game

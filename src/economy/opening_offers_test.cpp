// Whoever leaves a run in a shop and comes back finds the offers with which that shop opened.

#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_session.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_slot.h"
#include "engine/base/test_mode.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"

namespace game {
namespace {

class OpeningOffers : public PlayFixture {
protected:
    // The mode and the item list are set after the camp is up and before the scene change, so the
    // run finds them when its first shop opens.
    void Begin(EGameMode mode, std::uint32_t seed) {
        StartInCamp(*this, {.seed = seed});
        GameBlackBoard::Instance()->SetGameMode(mode);
        GameBlackBoard::Instance()->SetPureModeSelectedItemIds(std::vector<std::string>{
            "T_Pistol", "T_AK47", "T_ShotGun", "P_Spring", "P_Scope", "T_Revolver", "P_LuckyClip"});
        ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
        WaitForShop(*this);
    }
    static void OpenShopOfRound(GameDriver& game, std::int32_t round) {
        LevelManager::Instance()->SkipRound(round);
        WaitForShop(game);
    }
    // One line for each slot, in slot order, so two texts are equal only if ids, both prices,
    // reductions, locks and order all agree. An empty slot still gives a line, which keeps the
    // later ones in place. An item P_Spring that costs 3 in a reduced slot marked 5 reads
    // "P_Spring for 3, tag 5 reduced".
    static std::string Counter() {
        std::string offers;
        for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots())
            if (const ShopItem* item = slot->ShopItem())
                offers += Format("{0} for {1}, tag {2}{3}{4}\n", item->ID(), item->Cost(), slot->Cost(),
                                 slot->HasDiscount() ? " reduced" : "", slot->Locked() ? " locked" : "");
            else
                offers += "nothing\n";
        return offers;
    }
    std::string Reroll() {
        Click(*ShopController::Instance()->RefreshBtn());
        Run(0.3);
        return Counter();
    }
    // Saves nothing itself: what comes back is whatever the run last saved. The new seed matters,
    // since offers drawn afresh would then hardly match the old ones by chance.
    void QuitAndContinue(std::uint32_t seed) {
        StartAtTitle(*this, {.seed = seed});
        ContinueFromTitle(*this);
        WaitForShop(*this);
    }
};

TEST_F(OpeningOffers, ComeBackInEveryModeWithTheirPricesAndLocks) {
    const std::uint32_t seeds = LongTests() ? 12 : 1;
    int reduced = 0;
    for (const EGameMode mode :
         {EGameMode::Standard, EGameMode::NoConnector, EGameMode::Survivor, EGameMode::Pure})
        for (std::uint32_t seed = 1; seed <= seeds; ++seed) {
            SCOPED_TRACE(Format("{0}, seed {1}", EnumName(mode), seed));
            Begin(mode, seed);
            // Locked before the round changes, so that the opening can hold a kept slot beside
            // newly drawn ones.
            ShopSlotAt(1).LockItem();
            // Seeds 1, 4, 7 and 10 get the coupon, 2, 5, 8 and 11 the codex, and the rest neither.
            // The short test has only seed 1 and so only the coupon.
            if (seed % 3 == 1) GrantSkill(*this, "S_Coupon");
            if (seed % 3 == 2) GrantSkill(*this, "S_GreedCodex");
            // Seeds 1 to 12 give rounds 5, 10, 4, 9, 3, 8, 2, 7, 1, 6, 0 and 5, so the long test
            // meets each round from 0 to 10.
            OpenShopOfRound(*this, static_cast<std::int32_t>(seed * 5 % 11));
            const std::string opening = Counter();
            reduced += ShopSlotAt(0).HasDiscount() || ShopSlotAt(2).HasDiscount();
            const std::int32_t price = ShopController::Instance()->GetRefreshCost();

            std::set<std::string> rerolls;
            // Each pass changes offers, stock and locks before it quits, and must still come back
            // to the same opening. The first reroll runs under the run's own seed, the second
            // under 70 and the third under 71; 72 serves only the last comparison.
            for (const std::uint32_t later : {70u, 71u, 72u}) {
                CoinManager::Instance()->SetCoin(50);
                rerolls.insert(Reroll());
                BuyOnto(*this, "T_Pistol", FreeSpot());
                ShopSlotAt(3).LockItem();
                QuitAndContinue(later);
                EXPECT_EQ(Counter(), opening);
                EXPECT_EQ(ShopController::Instance()->GetRefreshCost(), price);
            }
            // Equal rerolls fall together in the set, so at least two of the three have to differ.
            EXPECT_GT(rerolls.size(), 1u) << "They must not follow from the run.";
            SaveManager::Instance()->DeleteAutoSave();
        }
    // Reductions are a matter of chance: 48 runs must show one, while the four of the short test
    // may show none.
    if (LongTests()) EXPECT_GT(reduced, 0);
}

TEST_F(OpeningOffers, ComeBackWhenTheRoundIsRestartedFromTheShopOrTheFight) {
    Begin(EGameMode::Standard, 4);
    OpenShopOfRound(*this, 2);
    const std::string opening = Counter();
    for (const bool isInFight : {false, true}) {
        CoinManager::Instance()->SetCoin(50);
        // Without a real change here, finding the opening again after the restart would prove
        // nothing.
        EXPECT_NE(Reroll(), opening);
        if (isInFight) StartFight(*this);
        Run(1);
        PressKey(key::kEscape);
        Run(0.5);
        Click(Find("Buttons/Restart"));
        WaitForScene(*this, TransitionManager::Instance()->gameplayIndex);
        WaitForShop(*this);
        EXPECT_EQ(Counter(), opening);
    }
    // The next shop has its own.
    StartFight(*this);
    WinFight(*this);
    PlayToNextShop(*this);
    WaitForShop(*this);
    EXPECT_NE(Counter(), opening);
}

TEST_F(OpeningOffers, ACouponThatIsTakenInTheShopLeavesASaleASale) {
    Begin(EGameMode::Standard, 4);
    // Has to be set before the round opens, because the opening draws the reductions.
    ShopController::Instance()->discountProbability = 1;
    OpenShopOfRound(*this, 9);
    GrantSkill(*this, "S_Coupon");
    int reduced = 0;
    for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots()) {
        reduced += slot->HasDiscount();
        // Holds in both directions: a reduced slot shows a higher price on its tag than its item
        // costs, and a slot without a reduction does not, though the coupon came after the
        // opening.
        EXPECT_EQ(slot->Cost() > slot->ShopItem()->Cost(), slot->HasDiscount()) << Counter();
    }
    EXPECT_GT(reduced, 0);
    const std::string left = Counter();
    // Queueing a curse saves the run here, so the shop comes back as it is now, coupon included,
    // and not as it opened.
    LevelManager::CurrentSession()->CursedVaultCurses()->QueueCurse(3, 1.5f);
    Run(0.5);
    QuitAndContinue(70);
    EXPECT_EQ(Counter(), left);
}

// Some things save the run in the middle of a shop, with what has been bought by then.
TEST_F(OpeningOffers, WhatWasBoughtBeforeALaterCheckpointIsNotOfferedAgain) {
    Begin(EGameMode::Standard, 4);
    CoinManager::Instance()->SetCoin(50);
    // Read before the drag, because the slot is empty afterwards.
    const std::string bought = ShopSlotAt(0).ShopItem()->ID();
    Drag(*ShopSlotAt(0).ShopItem(), Find<StorageBoxSlot>());
    Run(1);
    const std::string left = Counter();
    // Stops here if the purchase failed, since the comparison below would then say nothing about
    // bought items.
    ASSERT_TRUE(left.starts_with("nothing\n")) << bought;
    LevelManager::CurrentSession()->CursedVaultCurses()->QueueCurse(3, 1.5f);
    Run(0.5);
    QuitAndContinue(70);
    EXPECT_EQ(Counter(), left);
}

}  // namespace
}  // namespace game

// Rows of the table of skills: coins, chests, the shop, and what may be done with the board.
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_item_pool.h"
#include "economy/shop_slot.h"
#include "economy/virtual_coin_manager.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_drop.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "run/loop/level_manager.h"
#include "skills/loot/skill_chest.h"
#include "skills/skill_event_manager.h"
#include "skills/skill_manager.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_scenes.h"

namespace game {
namespace {

using namespace skill_scenes;

// Each row plays a small scene on a Stage and boils it down to one number. Its expected function
// takes the number from the run without the skill, plus the skill's values, and returns the number
// wanted with it. Scenes build their own shop, tray or board first, then set off the single action
// or event that matters, so little else enters the result. Where chance decides, the scene repeats
// the action, returns the average and allows a tolerance.
const SkillTrials coins{
    {.id = "S_PiggyBank",
     .play = [](Stage& s) -> double { return s.CoinsFrom([&] { s.WinWave(); }); },
     .expected = &PlusFirst},
    {.id = "S_Lantern",
     .play = [](Stage& s) -> double { return s.CoinsFrom([&] { s.WinWave(true); }); },
     .expected = &PlusFirst},
    {.id = "S_Recoverer",
     .units = kGun,
     .play = [](Stage& s) -> double {
         // The fight starts outside the measured action, so coins it might bring are left out and
         // only the hit on the gun counts.
         s.Fight();
         return s.CoinsFrom([&] { Hurt(s.Item(), 9999); });
     },
     .expected = &PlusFirst},
    {.id = "S_BagofGold",
     .play = [](Stage& s) -> double {
         return s.CoinsFrom([] { SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLootGot); });
     },
     .isSpentWhenSaved = true},
    {.id = "S_OffshoreVault",
     .play = [](Stage& s) -> double {
         for (int i = 0; i < 6; ++i) DropIntoTray(s.game, "P_TopSecret");
         return VirtualCoinManager::TotalVirtualCoin();
     }},
    {.id = "S_Coupon",
     .play = [](Stage& s) -> double {
         StockShop(s.game, {"T_Pistol", "T_Pistol"});
         // A fixed price of 100 in both slots makes the result independent of what the item
         // usually costs.
         for (const std::size_t slot : {0, 1}) ShopSlotAt(slot).ShopItem()->SetCost(100);
         // The lock has to be on before the refresh event, or both slots would be treated alike.
         ShopSlotAt(1).LockItem();
         SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnShopRefreshed);
         // What a level does when it is added or taken away.
         for (const auto& skill : SkillManager::Instance()->PassiveSkills()) skill->UpdateValues();
         // The locked slot is a control: if its price has left 100, the scene returns -1 in place
         // of the open slot's price.
         return ShopSlotAt(1).ShopItem()->Cost() == 100 ? ShopSlotAt(0).ShopItem()->Cost() : -1;
     },
     .expected = &ShrunkByFirst},
    {.id = "S_LoyaltyCard",
     .play =
         [](Stage&) {
             // The weights need not add up to 1, so the share is taken from their sum. Weights of
             // 60, 30 and 10 give 0.6, and the skill should bring that to 0.45: 0.15 is subtracted
             // from the share itself, not taken as a fraction of it.
             double common = 0, all = 0;
             for (const auto& [rarity, weight] : ShopItemPool::TryFind()->GetCurrentWaveRarityWeights()) {
                 all += weight;
                 if (rarity == EItemRarity::Rank1) common += weight;
             }
             return common / all;
         },
     .expected = [](double without, Values) { return without - 0.15; }},
};

const SkillTrials chests{
    {.id = "S_Telescope",
     .play =
         [](Stage& s) {
             SkipToLoot(s.game);
             OpenChest(s.game);
             return static_cast<double>(OfferedCards(s.game).size());
         },
     .expected = &PlusFirst},
    {.id = "S_Doge",
     .play =
         [](Stage& s) {
             constexpr int kRounds = 300;
             SkipToLoot(s.game);
             // Chests that already lie there are counted first, so that only the ones from the
             // loop enter the average.
             const std::size_t before = s.game.World().FindAll<SkillChest>().size();
             for (int round = 0; round < kRounds; ++round) {
                 // The round number moves on with each event, so a draw or limit tied to the round
                 // meets 300 different rounds.
                 LevelManager::Instance()->SetRound(round);
                 SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLootChestSpawned);
             }
             LevelManager::Instance()->SetRound(0);
             // The list is filled before anything is destroyed, so its size still holds the count
             // afterwards.
             const std::vector<SkillChest*> lying = s.game.World().FindAll<SkillChest>();
             for (SkillChest* chest : lying) s.game.World().Destroy(chest->Object());
             // The cast comes before the division, which keeps the fraction: 75 new chests in 300
             // rounds give 0.25, not 0.
             return static_cast<double>(lying.size() - before) / kRounds;
         },
     .expected = &PlusFirst,
     .tolerance = 0.08},
};

const SkillTrials board{
    {.id = "S_WarpPortal",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             Hurt(s.Item(), 9999);
             s.game.Step(2);
             return StoredItems();
         }},
    {.id = "S_PaintStripper",
     .play =
         [](Stage& s) {
             constexpr int kSales = 16;
             for (int i = 0; i < kSales; ++i) {
                 // Each gun goes on the same cell, so the sale and the two steps after it must
                 // have cleared the cell before the next pass.
                 TowerBase& gun = PutTower(s.game, "T_Pistol", {1, 1});
                 gun.Coatings()->ApplyCoating(gun.gridUnit.Get(), "P_GlassCoating", false);
                 ShopController::Instance()->Sell(gun.gridUnit.Get());
                 s.game.Step(2);
             }
             return StoredItems() / kSales;
         },
     .expected = &PlusFirst,
     .tolerance = 0.22},
    {.id = "S_PureWater",
     .units = {{"T_PoisonGun"}},
     .play = [](Stage& s) -> double {
         s.Item().Coatings()->ApplyCoating(s.Item().gridUnit.Get(), "P_DiamondCoating", false);
         return s.Item().HasTag(EItemTag::Poison);
     }},
    {.id = "S_TumblerToy",
     .units = kGuard,
     .play = [](Stage& s) -> double {
         // The reference is taken before the drag, so the same guard is asked at the end wherever
         // it lands.
         const Ref<GridUnit> guard = s.Item().gridUnit;
         s.game.BeginDrag(AimAtCell({1, 1}));
         s.game.DragTo(AimAtCell({3, 1}));
         // The key only matters while the guard is held, so it comes between BeginDrag and Drop,
         // with time to act before the release.
         s.game.PressKey(key::kMouse1);
         s.game.Run(0.3);
         s.game.Drop();
         s.game.Run(0.3);
         return guard->GetRotationTimes() != 0;
     }},
    {.id = "S_Jack",
     .play =
         [](Stage& s) {
             PutObstacle(s.game, "O_Stone", {0, 0});
             double moves = 0;
             // Each drag starts where the last one should have left the stone. If two moves are
             // allowed, it stops on {2, 0}; {3, 0} stays empty, later drags pick up nothing, and
             // the result is 2.
             for (int x = 0; x < 5; ++x) {
                 s.game.Drag(AimAtCell({x, 0}), AimAtCell({x + 1, 0}));
                 s.game.Run(0.4);
                 if (UnitOnCell({x + 1, 0})) ++moves;
             }
             return moves;
         },
     .expected = &PlusFirst},
};

}  // namespace
}  // namespace game

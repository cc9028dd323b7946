// Rows of the table of skills: bonuses that follow the board, care for the items, and trade.
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/skill_data.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/weight/weight_manager.h"
#include "skills/lava_ground_bullet_utility.h"
#include "skills/skill_event_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_scenes.h"

namespace game {
namespace {

using namespace skill_scenes;

void SellGun(Stage& s, float reward) {
    TowerBase& gun = PutTower(s.game, "T_Pistol", {1, 5});
    gun.SetReward(reward);
    ShopController::Instance()->Sell(gun.gridUnit.Get());
    s.game.Step(2);
}

const SkillTrials bonuses{
    {.id = "S_Alarm",
     .units = kGuard,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Item().SetHp(s.Item().MaxHp() / 2 - 1);
         s.game.Run(0.3);
         return s.Stat();
     },
     .expected = &GrownByFirst},
    {.id = "S_AlmsBox",
     .units = kGun,
     .play = [](Stage& s) -> double {
         for (int i = 0; i < 3; ++i) SellGun(s, 1);
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without + 3 * v[0]; },
     .growsForGood = true},
    {.id = "S_ArcaneCore",
     .units = {{"T_MagPolestar"}},
     .play = [](Stage& s) -> double {
         s.Fight();
         for (const std::int32_t mana : {25, 7}) GiveMana(s, mana);
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without * (1 + 3 * v[0]); }},
    {.id = "S_MagicianHat",
     .units = {{"T_MagPolestar"}},
     .play = [](Stage& s) -> double {
         s.Fight();
         for (const std::int32_t mana : {60, 190}) GiveMana(s, mana);
         WinFight(s.game);
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without * (1 + 2 * v[0]); },
     .growsForGood = true},
    {.id = "S_CoiledRoots",
     .units = {{"T_SeedSower"}, {"T_SeedSower", {2, 1}}, {"T_SeedSower", {1, 4}}},
     .play = [](Stage& s) -> double { return s.Stat(AttackRange) / s.Stat(AttackRange, 2); },
     .expected = &GrownByFirst},
    {.id = "S_ColorCard",
     .units = {{"T_Pistol"}, {"P_Scope", {1, 4}}, {"P_Scope", {3, 4}}},
     .play = [](Stage& s) -> double {
         for (const std::size_t gene : {1, 2})
             s.Item().Coatings()->ApplyCoating(s.Item(gene).gridUnit.Get(), "P_GlassCoating", false);
         s.game.Step(2);
         return s.Stat();
     },
     .expected = &GrownByFirst},
    {.id = "S_CoreEmber",
     .units = {{"T_GrenadeLauncher"}},
     .play = [](Stage& s) -> double {
         s.Fight();
         for (float i = 0; i < 25; ++i)
             LavaGroundBulletUtility::SpawnPrincessLava(Stage::Princess(), {0.2f * i, -3, 0}, 5, {});
         s.game.Step(3);
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without * (1 + std::min(25 * 0.02f, v[0])); }},
    {.id = "S_GoldenDenture",
     .units = {{"T_Pistol"}, {"P_Scope", {1, 4}}, {"P_Scope", {3, 4}}},
     .play = [](Stage& s) -> double {
         const float worth = SkillRecord("S_GoldenDenture").SkillAttributeConfigs.at(0).BaseValue;
         s.Item(1).SetReward(worth);
         s.Item(2).SetReward(worth - 1);
         s.game.Step(2);
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without * (1 + v[1]); }},
    {.id = "S_CrimsonChain",
     .units = {{"T_BloodPistol"}, {"P_RotPotion", {2, 1}}},
     .play = &LifestealAfterCast,
     .expected = &PlusFirst},
    {.id = "S_BloodChalice", .units = kGun, .play = &LifestealAfterCast, .expected = &PlusFirst},
};

const SkillTrials weight{
    {.id = "S_CalciumTablets",
     .units = kGun,
     .play =
         [](Stage& s) {
             // Both add to the weight of every unit, and neither may replace the other.
             GrantSkill(s.game, "S_Cotton");
             return WeightOf(s.Item());
         },
     .expected = &PlusFirst},
    {.id = "S_Cotton",
     .units = kGun,
     .play = [](Stage& s) { return WeightOf(s.Item()); },
     // The dragon takes four tiles, and the gun one.
     .expected = [](double without, Values v) { return without + (12 * 8 - 5) * v[0]; }},
    {.id = "S_CementBucket",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             // A cast that touches nothing is free.
             s.Cast();
             s.Touch();
             s.Cast();
             WinFight(s.game);
             return WeightOf(s.Item());
         },
     .expected = &PlusFirst,
     .growsForGood = true},
    {.id = "S_DamagedSensor",
     .units = {{"T_Pistol"}, {"P_ElectronicScale", {1, 2}}, {"P_Weight", {1, 3}}},
     .play =
         [](Stage& s) {
             s.Fight();
             const TowerBase& alone = PutTower(s.game, "T_Pistol", {4, 6});
             return (WeightOf(s.Item()) - WeightOf(alone)) / WeightOf(s.Item(2));
         },
     .expected = &PlusFirst},
};

const SkillTrials protection{
    {.id = "S_Amber",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         const std::int32_t before = s.Item().Armor();
         s.Item().AddArmor(5);
         return s.Item().Armor() - before;
     },
     .expected = &PlusFirst},
    {.id = "S_Barricade",
     .units = {{"T_Pistol", {0, 3}}, {"T_Pistol", {2, 3}}},
     .play = [](Stage& s) -> double { return SpikesOf(s.Item(0)) - SpikesOf(s.Item(1)); },
     .expected = &PlusFirst},
    {.id = "S_BigPolicy",
     .units = {{"P_TopSecret"}, {"P_Scope", {1, 4}}},
     .play = [](Stage& s) -> double {
         s.Fight();
         for (const std::size_t index : {0, 1}) {
             const Ref<FieldItem> item = s.Item(index);
             item->SetHp(1);
             EnemyBase& attacker = PutEnemy(s.game, "Common", Stage::PlaceOf(*item) - Vector2{1, 0});
             if (!s.game.RunUntil([&] { return !item || item->IsDead(); })) return -1;
             Stage::Kill(attacker);
         }
         double health = 0;
         for (const auto& stored : StorageBoxController::Instance()->Items())
             health += static_cast<double>(stored->UnitState()->ReadHealth());
         return health;
     },
     .expected = [](double, Values v) -> double {
         return std::min<double>(v[0], (*GameBlackBoard::GenesSO.Find("P_TopSecret"))->Hp);
     }},
    {.id = "S_BloodClot",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         EnemyBase& attacker = s.Dummy({6, -2});
         double gained = 0;
         for (int blow = 0; blow < 2; ++blow) {
             s.Item().SetArmor(0);
             s.Item().SetHp(s.Item().MaxHp() / 4);
             Stage::Strike(s.Item(), attacker, s.Item().MaxHp() / 8);
             gained += s.Item().Armor();
         }
         return gained;
     },
     .expected = &PlusFirst},
    {.id = "S_BufferSandbag",
     .units = kGun,
     .play =
         [](Stage& s) {
             constexpr int kBlows = 600;
             s.Fight();
             EnemyBase& attacker = s.Dummy({6, -2});
             double ignored = 0;
             for (int blow = -50; blow < kBlows; ++blow) {
                 s.Item().SetHp(s.Item().MaxHp());
                 Stage::Strike(s.Item(), attacker);
                 if (blow >= 0 && s.Item().Hp() == s.Item().MaxHp()) ++ignored;
             }
             return ignored / kBlows;
         },
     .expected = &PlusFirst,
     .tolerance = 0.06},
    {.id = "S_BulletproofChip",
     .units = {{"T_Pistol"}, {"P_TemperedGlass", {2, 1}}},
     .play =
         [](Stage& s) {
             WeightManager::SetBonusWeightContribution(&s.Item().Object(), "Stage", 200);
             return ArmorInFight(s);
         },
     .expected = &GrownByFirst,
     .tolerance = 2},
    {.id = "S_GoldenArmor",
     .units = {{"T_Pistol"}, {"P_CoinAmulet", {2, 1}}},
     .play =
         [](Stage& s) {
             CoinManager::Instance()->SetCoin(20);
             return ArmorInFight(s);
         },
     .expected = &GrownByFirst},
    {.id = "S_Fridge", .units = {{"T_IceShooter"}}, .play = &ArmorKeptUntilNextShop, .expected = &PlusFirst},
    {.id = "S_Kunai",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         EnemyBase& attacker = s.Dummy({6, -2});
         s.Item().SetArmor(50);
         // A wall ignores some blows, and those don't count.
         for (int landed = 0; landed < 12;) {
             const std::int32_t before = s.Item().Armor();
             Stage::Strike(s.Item(), attacker);
             if (s.Item().Armor() != before) ++landed;
         }
         return s.Item().Armor();
     },
     .expected = [](double without, Values v) { return without + std::floor(12 / v[0]) * v[1]; }},
    {.id = "S_GlacierShard",
     .units = kWall,
     .play =
         [](Stage& s) {
             constexpr int kAttackers = 150;
             s.Fight();
             s.Item().SetArmor(500);
             double frozen = 0;
             for (int i = 0; i < kAttackers; ++i) {
                 EnemyBase& attacker = s.Dummy({6, -2});
                 Stage::Strike(s.Item(), attacker);
                 if (attacker.HasFrozenStatus()) ++frozen;
                 Stage::Kill(attacker);
             }
             return frozen / kAttackers;
         },
     .expected = &PlusFirst,
     .tolerance = 0.1},
};

const SkillTrials trade{
    {.id = "S_3DPrinter",
     .play =
         [](Stage& s) {
             constexpr int kCombinations = 40;
             for (int i = 0; i < kCombinations; ++i) {
                 CombinableUnit* sub[] = {&PutUnit(s.game, "T_Pistol", {1, 1}).Get<CombinableUnit>()};
                 CombinationManager::Instance()->Combine(
                     &PutUnit(s.game, "T_Pistol", {3, 1}).Get<CombinableUnit>(), sub);
                 s.game.Step(4);
                 for (const Vector2Int cell : {Vector2Int{1, 1}, {3, 1}})
                     if (GridUnit* result = UnitOnCell(cell)) ShopController::Instance()->Sell(result);
                 s.game.Step(2);
             }
             return StoredItems() / kCombinations;
         },
     .expected = &PlusFirst,
     .tolerance = 0.11},
    {.id = "S_GiftVoucher",
     .play =
         [](Stage& s) {
             for (float reward = 1; reward <= 12; ++reward) SellGun(s, reward);
             return StoredItems();
         },
     .expected = [](double, Values v) -> double { return 13 - v[0]; }},
    {.id = "S_GoldenMycelium",
     .play = [](Stage& s) -> double {
         return s.CoinsFrom([] {
             CoinManager::Instance()->SetCoin(14);
             SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnWaveEnd);
         });
     },
     .expected = [](double without, Values v) { return without + 2 * v[0]; }},
    {.id = "S_GreedCodex",
     .play = [](Stage&) -> double { return ShopController::Instance()->GetRefreshCost(); },
     .expected = &First},
    {.id = "S_GreedyHand",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Touch();
         return s.CoinsFrom([&] {
             for (int i = 0; i < 5; ++i) {
                 s.Item().SetHp(s.Item().MaxHp());
                 s.Cast();
             }
         });
     },
     .expected = &PlusFirst},
    {.id = "S_GoldIngot",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         CoinManager::Instance()->SetCoin(20);
         const float before = s.Stat();
         s.Touch();
         const std::int32_t paid = -s.CoinsFrom([&] { s.Cast(); });
         return s.Stat() != before && s.Stat() >= 10 && s.Stat() <= 150 ? paid : 0;
     },
     .expected = &PlusFirst},
    {.id = "S_ManaTube",
     .units = {{"P_GoldenAlchemicPot"}},
     .play =
         [](Stage& s) {
             s.Fight();
             for (const std::int32_t mana : {500, 450}) GiveMana(s, mana);
             return StoredItems();
         },
     .expected = [](double, Values v) -> double { return std::floor(950 / v[0]); },
     .growsForGood = true},
    {.id = "S_MechanicalSeed",
     .play =
         [](Stage&) {
             constexpr int kWaves = 40;
             for (int i = 0; i < kWaves; ++i)
                 SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnWaveEnd);
             return StoredItems() / kWaves;
         },
     .expected = &PlusFirst,
     .tolerance = 0.14},
};

}  // namespace
}  // namespace game

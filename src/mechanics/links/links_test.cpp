#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_host_services.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_runtime_service.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"

namespace game {
namespace {

using Links = PlayFixture;

float RangeOf(const TowerBase& tower) {
    return tower.ReadPropertyValue(EUnitProperty::AttackRange);
}

TEST_F(Links, AGeneDraggedBesideAGunRaisesItsNumbersAndSaysSo) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {3, 5});
    GeneBase& spring = PutGene(*this, "P_Spring", {8, 5});
    const float plain = RangeOf(pistol);
    std::string shown;
    const Subscription reader = Find<FloatingTextManager>().textShown.Subscribe(
        &spring, [&](std::string_view text, EFloatingTextType) { shown.append(text).append("\n"); });

    Drag(spring, AimAtCell({4, 5}));
    Run(0.4);
    SavePicture("links_gene_beside_gun");
    EXPECT_GT(RangeOf(pistol), plain);
    EXPECT_TRUE(pistol.HasLink(&spring));
    EXPECT_NE(shown.find("Range +"), shown.npos) << shown;

    // A corner is no neighbour.
    Drag(spring, AimAtCell({4, 6}));
    Run(0.4);
    EXPECT_EQ(RangeOf(pistol), plain);
    EXPECT_NE(shown.find("Range -"), shown.npos) << shown;
}

TEST_F(Links, AGunThatWasDisabledWhileLinksChangedHasItsGenesAgainWhenItWakes) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {2, 2});
    PutGene(*this, "P_Spring", {1, 2});
    GeneBase& elsewhere = PutGene(*this, "P_Spring", {9, 6});
    const float linked = RangeOf(pistol);
    StartQuietFight(*this);
    pistol.StatusRuntime()->ApplyDisabledItem(&pistol.Object(), 1);
    Hurt(elsewhere, 10'000);
    Run(0.2);
    ASSERT_LT(RangeOf(pistol), linked);
    Run(1);
    EXPECT_FLOAT_EQ(RangeOf(pistol), linked);
}

TEST_F(Links, AGunKeepsNothingOfItsLastNeighbourWhateverWayThatLeaves) {
    const std::pair<const char*, void (*)(GameDriver&, TowerBase&)> kWays[] = {
        {"dragged away",
         [](GameDriver& game, TowerBase& wall) {
             game.Drag(wall, AimAtCell({9, 6}));
         }},
        {"into the tray",
         [](GameDriver& game, TowerBase& wall) {
             game.Drag(wall, *StorageBoxController::Instance()->Slot());
         }},
        {"stored by a rule",
         [](GameDriver&, TowerBase& wall) {
             StorageBoxController::Instance()->StoreFromField(wall.gridUnit.Get());
         }},
        {"sold",
         [](GameDriver& game, TowerBase& wall) { game.Drag(wall, *ShopController::Instance()->SellSlot()); }},
        {"dead", [](GameDriver&, TowerBase& wall) { Hurt(wall, 10'000); }}};
    StartOnOpenBoard(*this);
    const TowerBase& gun = PutTower(*this, "T_HeavyManaGun", {1, 4});
    const float alone = gun.ReadPropertyValue(EUnitProperty::Atk);
    for (const auto& [way, leave] : kWays) {
        SCOPED_TRACE(way);
        TowerBase& wall = PutTower(*this, "T_SapphireWall", {1, 3});
        EXPECT_GT(gun.ReadPropertyValue(EUnitProperty::Atk), alone);
        leave(*this, wall);
        Run(0.5);
        EXPECT_FLOAT_EQ(gun.ReadPropertyValue(EUnitProperty::Atk), alone);
    }
}

TEST_F(Links, ANeighbourTellsOnceWhatItHasLostWhateverWayAGeneLeaves) {
    const std::pair<const char*, void (*)(GameDriver&, GeneBase&)> kWays[] = {
        {"dragged away",
         [](GameDriver& game, GeneBase& scope) {
             game.Drag(scope, AimAtCell({9, 6}));
         }},
        {"into the tray",
         [](GameDriver& game, GeneBase& scope) {
             game.Drag(scope, *StorageBoxController::Instance()->Slot());
         }},
        {"stored by a rule",
         [](GameDriver&, GeneBase& scope) {
             StorageBoxController::Instance()->StoreFromField(scope.gridUnit.Get());
         }},
        {"dead", [](GameDriver&, GeneBase& scope) { Hurt(scope, 10'000); }}};
    StartOnOpenBoard(*this);
    PutTower(*this, "T_Pistol", {2, 2});
    for (const auto& [way, leave] : kWays) {
        SCOPED_TRACE(way);
        GeneBase& scope = PutGene(*this, "P_Scope", {3, 2});
        Run(1);
        std::vector<std::string> shown;
        const Subscription reader = Find<FloatingTextManager>().textShown.Subscribe(
            [&](std::string_view text, EFloatingTextType) { shown.emplace_back(text); });
        leave(*this, scope);
        Run(1);
        EXPECT_EQ(std::ranges::count(shown, "Range -30%"), 1);
    }
}

// Its ingredients leave the board a little before it comes. A gun seemed to lose what it had, and to win it
// back.
TEST_F(Links, ANeighbourTellsOnlyWhatACombinedCharmChanges) {
    const std::pair<const char*, std::vector<std::string>> kCases[] = {
        {"P_TransparentCrystal", {"Crit chance +5%", "Crit damage +100%"}},
        {"P_SparkleFiber", {"Crit chance +25%"}},
    };
    for (const auto& [standing, told] : kCases) {
        SCOPED_TRACE(standing);
        StartOnOpenBoard(*this);
        CoinManager::Instance()->SetCoin(20);
        PutTower(*this, "T_Pistol", {2, 2});
        PutGene(*this, standing, {3, 2});
        StockShop(*this, {standing == kCases[0].first ? kCases[1].first : kCases[0].first});
        Run(1);
        std::vector<std::string> shown;
        const Subscription reader = Find<FloatingTextManager>().textShown.Subscribe(
            [&](std::string_view text, EFloatingTextType) { shown.emplace_back(text); });
        Drag(*ShopSlotAt(0).ShopItem(), AimAtCell({3, 2}));
        Run(1);
        EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({3, 2})), "P_CrystalNecklace");
        EXPECT_EQ(shown, told);
    }
}

// It is paid once its neighbours have what it gives.
TEST_F(Links, ACharmThatCountsCoinsTellsWhatItGivesForThoseThatAreLeft) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {2, 2});
    const float plain = pistol.ReadPropertyValue(EUnitProperty::Atk);
    CoinManager::Instance()->SetCoin(40);
    std::vector<std::string> shown;
    const Subscription reader = Find<FloatingTextManager>().textShown.Subscribe(
        [&](std::string_view text, EFloatingTextType) { shown.emplace_back(text); });
    const auto buy = [&](const std::string& id, Vector2Int cell) {
        StockShop(*this, {id});
        Run(1);
        shown.clear();
        Drag(*ShopSlotAt(0).ShopItem(), AimAtCell(cell));
        Run(1);
        ASSERT_TRUE(UnitOnCell(cell));
    };
    buy("P_MoneyTree", {2, 3});
    const float gained = pistol.ReadPropertyValue(EUnitProperty::Atk) / plain - 1;
    EXPECT_GT(gained, 0);
    EXPECT_EQ(shown, std::vector{Format("Attack +{0}%", RoundToInt(gained * 100))});
    // The next purchase takes a little of it, and is no news of the gun's.
    buy("P_WhiteLily", {9, 6});
    EXPECT_EQ(shown, std::vector<std::string>());
}

TEST_F(Links, ALegendCoatingFollowsTheTopRankUnitsOnTheField) {
    StartOnOpenBoard(*this);
    TowerBase& pistol = PutTower(*this, "T_Pistol", {1, 1});
    const float plain = pistol.ReadPropertyValue(EUnitProperty::Atk);
    ASSERT_TRUE(pistol.Coatings()->ApplyCoating(pistol.gridUnit.Get(), "P_LegendCoating", false).Success);
    TowerBase& best = PutTower(*this, "T_AegisBulwark", {8, 5});
    Drag(best, AimAtCell({9, 5}));
    Step(3);
    EXPECT_GT(pistol.ReadPropertyValue(EUnitProperty::Atk), plain);
    StorageBoxController::Instance()->StoreFromField(best.gridUnit.Get());
    Step(2);
    EXPECT_EQ(pistol.ReadPropertyValue(EUnitProperty::Atk), plain);
}

TEST_F(Links, AnOutlineGoesWithThePointerWhenTheFightHasBegunMeanwhile) {
    StartOnOpenBoard(*this);
    const GeneBase& scope = PutGene(*this, "P_Scope", {1, 1});
    const auto isOutlined = [&] {
        return scope.gridUnit->CellsGroup()->SR()->OwnMaterial().GetFloat(PropertyIdOf("_Overlay")) > 0;
    };
    MoveTo(scope);
    Run(0.2);
    ASSERT_TRUE(isOutlined());
    // A key can do this while the pointer rests on the gene.
    LevelManager::Instance()->SwitchState(LevelState::Combat);
    Step(2);
    MoveTo(AimAtCell({9, 6}));
    Run(0.2);
    EXPECT_FALSE(isOutlined());
}

TEST_F(Links, GenesAddUpAndADeadOneGivesNothing) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {2, 2});
    const float plain = RangeOf(pistol);
    PutGene(*this, "P_Spring", {1, 2});
    const float gain = RangeOf(pistol) - plain;
    GeneBase& second = PutGene(*this, "P_Spring", {3, 2});
    EXPECT_FLOAT_EQ(RangeOf(pistol), plain + 2 * gain);
    // A wire along all three carries nothing that the gun has already.
    PutGene(*this, "P_Connector2", {1, 3});
    EXPECT_FLOAT_EQ(RangeOf(pistol), plain + 2 * gain);
    StartQuietFight(*this);
    Hurt(second, 10'000);
    Run(0.2);
    EXPECT_FLOAT_EQ(RangeOf(pistol), plain + gain);
}

TEST_F(Links, AChainOfConnectorsCarriesAGeneToAFarGunUntilItBreaks) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {0, 0});
    const float plain = RangeOf(pistol);
    GeneBase& first = PutGene(*this, "P_Connector1", {1, 0});
    const int length = first.gridUnit->CellsGroup()->Width();
    PutGene(*this, "P_Connector1", {1 + length, 0});
    GeneBase& spring = PutGene(*this, "P_Spring", {1 + 2 * length, 0});
    EXPECT_TRUE(pistol.HasLink(&spring));
    EXPECT_FLOAT_EQ(RangeOf(pistol), plain * 1.15f);
    StartQuietFight(*this);
    Hurt(first, 10'000);
    Run(0.2);
    EXPECT_EQ(RangeOf(pistol), plain);
}

TEST_F(Links, AnArmorConnectorTakesTheHitsOfItsNeighbours) {
    StartOnOpenBoard(*this);
    TowerBase& pistol = PutTower(*this, "T_Pistol", {0, 0});
    const GeneBase& connector = PutGene(*this, "P_ArmorConnector", {1, 0});
    StartQuietFight(*this);
    const std::int32_t before = connector.Hp() + connector.Armor();
    Hurt(pistol, 3);
    EXPECT_EQ(pistol.Hp(), pistol.MaxHp());
    EXPECT_EQ(connector.Hp() + connector.Armor(), before - 3);
}

TEST_F(Links, TowersOnABeamAttackLikeTheStrongestAndAScalePassesWeightBack) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {0, 0});
    const GeneBase& beam = PutGene(*this, "P_ReinforcedBeam", {1, 0});
    const TowerBase& sniper = PutTower(*this, "T_SniperGun", {1 + beam.gridUnit->CellsGroup()->Width(), 0});
    EXPECT_EQ(pistol.ReadPropertyValue(EUnitProperty::Atk), sniper.ReadPropertyValue(EUnitProperty::Atk));

    const SceneObject& below = PutTower(*this, "T_Pistol", {9, 4}).Object();
    const SceneObject& above = PutTower(*this, "T_SniperGun", {9, 6}).Object();
    const float sum = WeightManager::GetWeight(&below) + WeightManager::GetWeight(&above);
    PutGene(*this, "P_ElectronicScale", {9, 5});
    EXPECT_EQ(WeightManager::GetWeight(&below), sum);
}

// A guard leaves its place in a fight, and in the shop its picture lies over the empty base.
TEST_F(Links, ACoatingIsSeenOnEveryGuardAtHomeAndAway) {
    StartOnOpenBoard(*this);
    std::vector<TowerBase*> guards;
    for (const std::string& id : MembersOf(Family::Guards)) {
        const int number = static_cast<int>(guards.size());
        guards.push_back(&PutTower(*this, id, {number % 2 * 9, number / 2}));
    }
    const auto look = [&](const TowerBase& guard) {
        const Vector2 middle = Aim(guard.BodyVisualRenderer()->Object()).Pixel(World());
        const Bitmap picture = Picture();
        std::vector<Color32> seen;
        for (int y = -4; y <= 4; ++y)
            for (int x = -4; x <= 4; ++x)
                seen.push_back(picture.At(static_cast<int>(middle.x) + x, static_cast<int>(middle.y) + y));
        return seen;
    };
    Run(1);
    for (TowerBase* guard : guards) {
        const auto plain = look(*guard);
        guard->Coatings()->ApplyCoating(guard->gridUnit.Get(), "P_GildedCoating", false);
        Step();
        EXPECT_FALSE(look(*guard) == plain) << guard->ContentId();
    }
    StartQuietFight(*this);
    Run(3);
    SavePicture("links_coated_guards");
    for (const TowerBase* guard : guards) {
        const SpriteRenderer& figure = *guard->BodyVisualRenderer();
        const auto pictures = figure.Object().GetAllBelow<SpriteRenderer>();
        EXPECT_EQ(std::ranges::count(pictures, figure.Sprite(), [](auto* r) { return r->Sprite(); }), 2)
            << guard->ContentId();
    }
}

TEST_F(Links, ACoatedGunInTheTrayIsToldFromAPlainOne) {
    StartOnOpenBoard(*this);
    TowerBase& coated = PutTower(*this, "T_Pistol", {1, 1});
    coated.Coatings()->ApplyCoating(coated.gridUnit.Get(), "P_GildedCoating", false);
    PutTower(*this, "T_Revolver", {3, 1});
    auto& tray = *StorageBoxController::Instance();
    for (const Vector2Int cell : {Vector2Int{1, 1}, Vector2Int{3, 1}}) {
        Drag(AimAtCell(cell), *tray.Slot());
        Run(1);
    }
    ASSERT_EQ(tray.Items().size(), 2u);
    for (const auto& item : tray.Items())
        EXPECT_EQ(item->GridUnit()->SR()->Object().GetAllBelow<SpriteRenderer>().size(),
                  item->ID() == "T_Pistol" ? 2u : 1u)
            << item->ID();
}

TEST_F(Links, EveryCoatingShowsAndLeavesNothingBehind) {
    StartOnOpenBoard(*this);
    std::vector<TowerBase*> towers;
    for (const char* name :
         {"Ghost", "Diamond", "Chroma", "Laser", "Legend", "Kinetic", "Alloy", "Regen", "Glass", "Gilded"}) {
        const int number = static_cast<int>(towers.size());
        TowerBase& tower =
            *towers.emplace_back(&PutTower(*this, "T_Pistol", {1 + number % 5 * 2, number < 5 ? 7 : 0}));
        EXPECT_TRUE(
            tower.Coatings()->ApplyCoating(tower.gridUnit.Get(), Format("P_{0}Coating", name), false).Success)
            << name;
    }
    const TowerBase& besideGlass = PutTower(*this, "T_Pistol", {7, 1});
    const TowerDataSO& record = *besideGlass.Data();
    StartQuietFight(*this);
    Run(1.5);
    SavePicture("links_coatings");
    EXPECT_GT(towers[1]->Hp(), record.Hp);
    EXPECT_GT(towers[6]->ReadPropertyValue(EUnitProperty::Atk), record.Atk);
    EXPECT_GT(towers[8]->Armor(), 0);
    EXPECT_EQ(besideGlass.Armor(), towers[8]->Armor());

    for (TowerBase* tower : towers) {
        tower->Coatings()->RemoveCoating(&tower->Object(), true);
        EXPECT_EQ(tower->Hp(), record.Hp);
        EXPECT_EQ(tower->ReadPropertyValue(EUnitProperty::Atk), record.Atk);
        EXPECT_EQ(tower->Tags(), record.Tags);
        EXPECT_FALSE(tower->ConnectByConnector() || DetectTargetCompBase::IsGhosted(&tower->Object()));
    }
}

TEST_F(Links, GenesGiveArmorAndSpikesToTheirNeighbours) {
    StartOnOpenBoard(*this);
    const TowerBase& wall = PutTower(*this, "T_SapphireWall", {0, 0});
    PutGene(*this, "P_SpikeCore", {0, 1});
    StartQuietFight(*this);
    std::int32_t stacks = 0, damage = 0;
    EXPECT_GT(wall.Armor(), 0);
    EXPECT_TRUE(SpikeHostQuery::TryGetState(&wall.Object(), stacks, damage) && stacks > 0);
}

TEST_F(Links, EveryGeneThatChangesShotsIsFiredFromAGun) {
    StartOnOpenBoard(*this);
    const TowerBase& gun = PutTower(*this, "T_Pistol", {0, 0});
    StartQuietFight(*this);
    const EnemyBase& dummy = PutDummy(*this, gun.Transform().Position().XY() + Vector2{0, 2});
    const LinkedProjectileRegistry& shots = *gun.Services()->LinkedProjectiles();
    int fired = 0;
    for (const std::string& id : GameBlackBoard::Instance()->GetAllGenesID()) {
        SCOPED_TRACE(id);
        const Ref<GeneBase> gene = PutGene(*this, id, {1, 0});
        if (gene && shots.SourceRulesOf(&gene->Object()) && gun.HasLink(gene.Get()) &&
            LinkEffectReach::CanApply(&gene->Object(), &gun.Object())) {
            ++fired;
            EXPECT_FALSE(shots.ProvidersOf(&gun.Object()).empty());
            const std::int64_t health = dummy.Health();
            Run(0.3);
            EXPECT_TRUE(RunUntil([&] { return dummy.IsDead() || dummy.Health() < health; }, 3));
        }
        if (gene) gene->Dead();
        Step(2);
        EXPECT_TRUE(shots.ProvidersOf(&gun.Object()).empty());
    }
    EXPECT_GT(fired, 30);
}

TEST_F(Links, APhantomCharmThatLeavesTakesItsPaceAlong) {
    StartOnOpenBoard(*this);
    TowerBase& gun = PutTower(*this, "T_Pistol", {1, 1});
    const auto phantoms = [&] {
        Step(3);
        return ReadNumbers(gun).at("phantoms");
    };
    GeneBase& quick = PutGene(*this, "P_GildedShadow", {2, 1});
    const std::string ofTheQuick = phantoms();
    PutGene(*this, "P_ShadowMaker", {1, 2});
    const std::string ofBoth = phantoms();
    quick.Dead();
    const std::string ofTheSlow = phantoms();
    PutGene(*this, "P_GildedShadow", {2, 1});
    EXPECT_EQ(phantoms(), ofBoth);
    EXPECT_EQ(ofTheQuick, "every 6 s for 4 s");
    EXPECT_EQ(ofBoth, "every 6 s for 7 s");
    EXPECT_EQ(ofTheSlow, "every 8 s for 3 s");
}

}  // namespace
}  // namespace game

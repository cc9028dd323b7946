// A board is its own measure: whatever has happened to it, its numbers are those of the same units set down
// anew, and what concerns one unit changes nothing for the others.
#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/content_catalog.h"
#include "combat/session/combat_host_services.h"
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
#include "engine/base/holds.h"
#include "engine/base/random.h"
#include "engine/base/test_mode.h"
#include "engine/registry/values.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"
#include "testing/board_numbers.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"

#include <numeric>

namespace game {
namespace {

class SameBoard : public PlayFixture {
protected:
    // The towers or genes of the catalogue, by the first letter of their ids.
    static std::vector<std::string> Placeable(char kind) {
        // Coatings are left out because they are put onto a unit and not onto the board.
        std::vector<std::string> ids;
        for (const auto& id : CombatContentDefinitionCatalog::AllContentIds())
            if (id.starts_with(kind) && id != "T_1000" && id != "T_MiniDragon" &&
                !CombatContentDefinitionCatalog::IsCoating(id))
                ids.emplace_back(id);
        return ids;
    }
    // Towers come first, then genes, each in the order of the spawn manager's lists. SetDownAnew
    // pairs two of these lists by index, so the order must not change between calls on an
    // unchanged board.
    static std::vector<Ref<FieldItem>> Units() {
        std::vector<Ref<FieldItem>> units;
        for (const auto& tower : SpawnManager::Instance()->TowerList())
            if (tower && !tower->IsDead() && !tower->IsBasement()) units.emplace_back(tower.Get());
        for (const auto& gene : SpawnManager::Instance()->GeneList())
            if (gene && !gene->IsDead()) units.emplace_back(gene.Get());
        return units;
    }
};

// ---- what happens elsewhere

class Elsewhere : public SameBoard {
protected:
    // Each gene stands between a gun and a guard, apart from the others.
    static constexpr Vector2Int kPlaces[] = {{0, 0}, {0, 4}, {7, 0}, {7, 5}};
    static constexpr Vector2Int kFarGun{11, 3};

    // A gun apart is stunned in the disturbed fight alone, the linked ones in both.
    enum class Sleeper { Apart, Linked };

    // The numbers after some seconds of a fight in which each unit gains mana. Either way the same clay dies:
    // before anything has been gathered, or piece by piece while somebody is stunned.
    BoardNumbers PlayFight(std::span<const std::string> genes, Sleeper sleeper, bool isDisturbed) {
        // Each call starts from an open board, so two fights share nothing. At most four genes may
        // be given, one for each of kPlaces.
        StartOnOpenBoard(*this);
        for (std::size_t i = 0; i < genes.size(); ++i) {
            const Vector2Int place = kPlaces[i];
            PutTower(*this, "T_Pistol", place);
            // It counts for good what the gun's other genes offer it.
            PutGene(*this, "P_BloodPact", place + Vector2Int{0, 1});
            const GeneBase& gene = PutGene(*this, genes[i], place + Vector2Int{1, 0});
            // The guard stands right behind the gene, however wide that is: a gene two cells wide
            // beside the gun at (7, 0) puts it at (10, 0).
            PutTower(*this, "T_ShadowSentry",
                     place + Vector2Int{1 + gene.gridUnit->CellsGroup()->Width(), 0});
        }
        // The list is made before the far gun and the clay are set down, so neither gets mana,
        // armor or the stuns of the linked guns.
        const std::vector<Ref<FieldItem>> watched = Units();
        TowerBase& far = PutTower(*this, "T_Pistol", kFarGun);
        std::vector<Ref<GeneBase>> clay;
        for (const int y : {0, 7}) clay.emplace_back(PutGene(*this, "P_UniversalClay", {5, y}));
        StartQuietFight(*this);
        const auto kill = [](Ref<GeneBase>& piece) { Hurt(*piece, 10'000); };
        // In the undisturbed fight both pieces die before the first step. Both fights thus end
        // with the same units on the board, and only the time of the deaths differs.
        if (!isDisturbed) std::ranges::for_each(clay, kill);
        Step(2);
        for (const Ref<FieldItem>& unit : watched) {
            // The added 1 keeps the health above zero even where a third rounds down to nothing:
            // 100 gives 34, and 2 gives 1.
            unit->SetHp(unit->MaxHp() / 3 + 1);
            unit->AddArmor(50);
        }
        for (int second = 0; second < 8; ++second) {
            for (const Ref<FieldItem>& unit : watched)
                far.Services()->ManaResources()->AddMana(&unit->Object(), 7);
            Run(0.5);
            // In odd rounds 3 and 27 steps take the place of the other half second, so that a
            // death can fall shortly after the stun begins.
            if (second % 2 == 1) {
                const auto stun = [](TowerBase& gun) {
                    gun.StatusRuntime()->ApplyDisabledItem(&gun.Object(), 0.1f);
                };
                // The far gun is stunned in the disturbed fight alone, as its sleep is the
                // disturbance. The linked guns are stunned in both, since their own sleep may well
                // change their numbers.
                if (sleeper == Sleeper::Apart && isDisturbed) stun(far);
                for (const Ref<FieldItem>& unit : watched)
                    if (auto* tower = unit->TryGet<TowerBase>(); tower && sleeper == Sleeper::Linked)
                        stun(*tower);
                Step(3);
                // The pieces die in rounds 1 and 3, as 1 / 2 is 0 and 3 / 2 is 1. Rounds 5 and 7
                // find no more clay.
                if (isDisturbed && second / 2 < static_cast<int>(clay.size())) kill(clay[second / 2]);
                Step(27);
            } else {
                Run(0.5);
            }
        }
        BoardNumbers numbers = ReadBoardNumbers();
        // The far gun stands at (11, 3) and may differ after its stuns, so its entry is dropped.
        // The test is about the others.
        std::erase_if(numbers, [](const auto& unit) { return unit.first.starts_with("11,3"); });
        return numbers;
    }
};

TEST_F(Elsewhere, StunsAndDeathsLeaveAllOthersAsTheyWere) {
    std::vector<std::string> genes{"P_BloodWhip", "P_ManaNest",       "P_SuctionCup",  "P_WhiteLily",
                                   "P_ManaCoil",  "P_PhantomManaBox", "P_ShadowMaker", "P_IronBloodfang"};
    if (LongTests()) genes = Placeable('P');
    for (const Sleeper sleeper : {Sleeper::Apart, Sleeper::Linked}) {
        SCOPED_TRACE(sleeper == Sleeper::Apart ? "a gun apart sleeps" : "the linked guns sleep");
        // Four genes share a fight. The last group may be smaller: of ten genes it starts at 8 and
        // takes two.
        for (std::size_t first = 0; first < genes.size(); first += std::size(kPlaces)) {
            const auto some =
                std::span(genes).subspan(first, std::min(std::size(kPlaces), genes.size() - first));
            // C++ leaves open which of the two fights is played first. That does not matter,
            // because each sets up its own board.
            EXPECT_EQ(DescribeDifferences(PlayFight(some, sleeper, false), PlayFight(some, sleeper, true)),
                      "");
        }
    }
}

// ---- any row of moves

class AnyRow : public SameBoard {
protected:
    static Aim Tray() { return *StorageBoxController::Instance()->Slot(); }

    // Values in braces are evaluated from left to right, so x is always drawn before y and a seed
    // gives the same cells each time.
    static Vector2Int RandomCell(Random& random) { return {random.Range(0, 5), random.Range(0, 5)}; }

    // A drop may fail and leave the unit in the hand, where it would get in the way of the next
    // move. A click on the tray is the way out.
    void EmptyTheHand() {
        if (GridUnitPlaceHolder::Instance()->HasSelectedUnit()) Click(Tray());
        Run(0.2);
    }

    void Buy(Random& random) {
        // The shop is stocked with a single item, so it is the one in slot 0. The list ids_ must
        // not be empty here.
        StockShop(*this, {random.Pick(ids_)});
        Drag(*ShopSlotAt(0).ShopItem(), AimAtCell(RandomCell(random)));
    }
    void MoveAndTurn(Random& random) {
        BeginDrag(*random.Pick(Units()));
        // Zero to three quarter turns are made while the unit is in the hand, before it is moved
        // over its new cell.
        for (int turns = random.Below(4); turns > 0; --turns) PressKey('r');
        DragTo(AimAtCell(RandomCell(random)));
        Drop();
    }
    // By the player, or by a rule, of which no drop tells.
    void Store(Random& random) {
        // The pick needs at least one unit on the board. MakeMove sees to that by buying while
        // there are fewer than five.
        const Ref<FieldItem> unit = random.Pick(Units());
        if (random.Chance(50))
            Drag(*unit, Tray());
        else
            StorageBoxController::Instance()->StoreFromField(unit->gridUnit.Get());
    }
    void TakeOut(Random& random) {
        const std::vector<StorageBoxItem*> items = StorageBoxController::Instance()->Items();
        Run(1);
        if (!items.empty()) Drag(*random.Pick(items), AimAtCell(RandomCell(random)));
    }
    void Sell(Random& random) { Drag(*random.Pick(Units()), *ShopController::Instance()->SellSlot()); }

    void Fight(Random& random) {
        StartQuietFight(*this);
        for (const bool isWhileOthersSleep : {false, true}) {
            // The units are gathered anew for each round, so that the one killed in the first is
            // not picked again in the second.
            const std::vector<Ref<FieldItem>> units = Units();
            for (const Ref<FieldItem>& unit : units)
                if (isWhileOthersSleep && random.Chance(50))
                    unit->StatusRuntime()->ApplyDisabledItem(&unit->Object(), 0.5f);
            Run(0.1);
            // The first death comes while all are awake. The second comes while about half of them
            // sleep for half a second, and so may miss the update of links that follows it.
            Hurt(*random.Pick(units), 10'000);
            Run(1);
        }
        // The other moves need the shop, so the fight is won and the run played on until the next
        // one is open.
        WinFight(*this);
        PlayToNextShop(*this);
        WaitForShop(*this);
    }

    void MakeMove(Random& random) {
        // Sixty coins before each move keep earlier purchases from deciding what can be bought
        // now.
        CoinManager::Instance()->SetCoin(60);
        const std::size_t count = Units().size();
        const int choice = random.Below(100);
        // With fewer than five units it always buys. From 5 to 13, of a hundred moves about 45
        // buy, 25 move, 9 store, 3 fight, 10 take out and 8 sell. From 14 on nothing is bought,
        // and those 45 go to moving.
        if (count < 5 || (count < 14 && choice < 45))
            Buy(random);
        else if (choice < 70)
            MoveAndTurn(random);
        else if (choice < 79)
            Store(random);
        else if (choice < 82)
            Fight(random);
        else if (choice < 92)
            TakeOut(random);
        else
            Sell(random);
        Run(0.3);
        EmptyTheHand();
    }

    // All units go into the tray and come back, in another order.
    void SetDownAnew(Random& random) {
        struct Placed {
            Ref<StorageBoxItem> item;
            Vector2 position;
            int turns;
        };
        std::vector<Placed> all;
        // All places and turns are noted before the first unit leaves, so that no departure can
        // affect what is recorded for another.
        for (const Ref<FieldItem>& unit : Units())
            all.push_back(
                {nullptr, unit->gridUnit->Transform().Position().XY(), unit->gridUnit->GetRotationTimes()});
        std::size_t index = 0;
        // The loop walks over a list made before anything is stored. It has the order of the first
        // pass, so each item joins the place of its own unit.
        for (const Ref<FieldItem>& unit : Units())
            all[index++].item = StorageBoxController::Instance()->StoreFromField(unit->gridUnit.Get());
        Step(2);
        while (!all.empty()) {
            // The next one is drawn at random, so the result must not depend on the order in which
            // neighbours arrive.
            const auto next = all.begin() + random.Below(static_cast<int>(all.size()));
            StorageBoxGridUnit& face = *next->item->GridUnit();
            face.Transform().SetAngle(0);
            // The turns are counted from the unturned shape, so any rotation that the stored item
            // kept is cleared first. Otherwise a unit noted with one turn could come back with
            // more.
            face.CellsGroup()->ClearRotation();
            face.CellsGroup()->Rotate90Clockwise(next->turns);
            face.SetPosition(next->position);
            face.PlaceOnField();
            all.erase(next);
        }
        Step(3);
    }

    void ExpectTheSameAnew(Random& random) {
        CoinManager::Instance()->SetCoin(60);
        // The board gets two seconds before either reading, so that both see it settled.
        Run(2);
        const BoardNumbers played = ReadBoardNumbers();
        const auto stars = CountStars();
        SetDownAnew(random);
        Run(2);
        // A failed ASSERT leaves only this function. The callers that go on in a loop have to ask
        // HasFailure themselves. After a success the row continues on the board as it was set down
        // anew.
        ASSERT_EQ(DescribeDifferences(played, ReadBoardNumbers()), "");
        ASSERT_EQ(stars, CountStars());
    }

    static constexpr std::string_view kCountingTraps[] = {"T_FracturedSpike", "T_MartyrSpikes"};
    // This is what Buy picks from. The test of rows fills it for each seed; the one of coated
    // units buys nothing and leaves it empty.
    std::vector<std::string> ids_;
};

TEST_F(AnyRow, OfMovesEqualsTheSameBoardSetDownAnew) {
    // In the first row a heavy gun loses its last neighbour, in the second a rule stores a top-rank unit.
    std::vector<std::uint32_t> seeds{18, 26};
    if (LongTests()) {
        seeds.resize(40);
        // The long tests play seeds 1 to 40, which include the two above.
        std::iota(seeds.begin(), seeds.end(), 1u);
    }
    for (const std::uint32_t seed : seeds) {
        // The row ends at the first failure, because later boards would only repeat it.
        if (HasFailure()) break;
        StartOnOpenBoard(*this, {.seed = seed});
        WaitForShop(*this);
        // The moves have their own generator, started from the same seed as the game, so a failing
        // row can be played again from the seed in the trace.
        Random random(seed);
        ids_ = {"T_HeavyManaGun", "T_SapphireWall", "T_AegisBulwark", "P_LegendCoating",
                "P_MortgageContract"};
        // Six genes and six towers join the fixed ids, beginning with a gene. An id may be drawn
        // twice, and is then bought more often.
        for (int kind = 0; kind < 12; ++kind) ids_.push_back(random.Pick(Placeable(kind % 2 ? 'T' : 'P')));
        // A trap that is put down anew has forgotten what was destroyed beside it.
        std::erase_if(ids_, [](const std::string& id) { return Holds(kCountingTraps, id); });
        for (int move = 1; move <= 30 && !HasFailure(); ++move) {
            SCOPED_TRACE(Format("seed {0}, move {1}", seed, move));
            MakeMove(random);
            // A row of 30 moves is thus compared six times, and a failure lies within the last
            // five moves.
            if (move % 5 == 0) ExpectTheSameAnew(random);
        }
    }
}

TEST_F(AnyRow, OfTripsThroughTheTrayLeavesCoatedUnitsAsTheyWere) {
    StartOnOpenBoard(*this);
    Random random(1);
    int place = 0;
    for (const auto& coating : CombatContentDefinitionCatalog::AllContentIds()) {
        if (!CombatContentDefinitionCatalog::IsCoating(coating)) continue;
        // The guns stand in three columns, two cells apart, so that no two touch: the fifth, with
        // place 4, goes to (2, 2).
        TowerBase& gun = PutTower(*this, "T_Pistol", {place % 3 * 2, place / 3 * 2});
        ++place;
        gun.Coatings()->ApplyCoating(gun.gridUnit.Get(), std::string(coating), false);
    }
    // Whole, scratched and badly hurt.
    for (const float share : {1.0f, 0.9f, 0.4f}) {
        // The units are gathered again for each share, since the comparison before has taken them
        // off the board and put them back. The health is cut to a whole number: 0.4 of 99 gives
        // 39.
        for (const Ref<FieldItem>& unit : Units())
            unit->SetHp(static_cast<std::int32_t>(share * static_cast<float>(unit->MaxHp())));
        ExpectTheSameAnew(random);
    }
}

// ---- saving and continuing

class ContinuedCustomBoard : public SameBoard {
protected:
    // Its rules change the items' health and range, and strike some items in each shop.
    static constexpr std::int32_t kHardTier = 14;

    void StartRun(const RunChoice& choice, Random& random) {
        Begin(choice);
        SetOut(*this, choice);
        WaitForShop(*this);
        // Obstacles are cleared and all land is opened, so that the twelve purchases find room
        // among the cells near the origin.
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        Find<UnlockChunkManager>().OpenAllChunks();
        Run(0.5);
        Furnish(random, 12, [&] {
            return Board().GridPosToWorldPos({random.Range(0, 5), random.Range(0, 5)});
        });
    }
    // With every rule that a player can choose, each at its highest level. Most of the land stays shut, so
    // that the run has a phase in which it is opened.
    void StartCustomRun(Random& random) {
        Begin({});
        DifficultySelectionState all{.Mode = DifficultyMode::Custom};
        // Each modifier is entered with its own highest level, so a rule added to the profile is
        // covered without a change here.
        for (const auto& modifier : DifficultyProfile::LoadRuntimeProfile()->CustomModifiers())
            all.SelectedModifiers.push_back({modifier.SelectionKey, modifier.ModifierId, modifier.MaxLevel});
        // The selection has to be in place before the scene changes, as the run starts with it.
        GameBlackBoard::Instance()->SetDifficultySelectionState(&all);
        ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
        WaitForShop(*this);
        // Obstacles leave little room.
        Furnish(random, 3, [] { return FreeSpot(2); });
    }
    void Begin(const RunChoice& choice) {
        // The run of the seed before may have left an automatic save, which is deleted so that the
        // new one does not start beside it.
        if (IsRunning()) SaveManager::Instance()->DeleteAutoSave();
        StartInCamp(*this, {}, [&] { UnlockForChoice(choice, true); });
    }
    void Furnish(Random& random, int count, FunctionRef<Vector2()> place) {
        for (int bought = 0; bought < count; ++bought) {
            CoinManager::Instance()->SetCoin(60);
            // Genes and towers take turns, beginning with a gene: three purchases give a gene, a
            // tower and a gene. The place is asked for anew each time, so it can depend on what
            // already stands there.
            BuyOnto(*this, random.Pick(Placeable(bought % 2 ? 'T' : 'P')), place());
            // What found no room is still in the hand, and goes into the tray so that the next
            // purchase can be made.
            if (GridUnitPlaceHolder::Instance()->HasSelectedUnit())
                Click(*StorageBoxController::Instance()->Slot());
        }
        // The run goes on with 17 coins, whatever the purchases have cost.
        CoinManager::Instance()->SetCoin(17);
        Run(1);
    }

    void ExpectTheSameAfterContinuing() {
        const BoardNumbers before = ReadBoardNumbers();
        const Vector2 princess = PlayerController::MainPlayer()->BodyPosition();
        SaveManager& saves = *SaveManager::Instance();
        // The level is saved first, and the automatic save is tried only if that worked. If either
        // fails there is nothing to continue, so the test stops here.
        ASSERT_TRUE(saves.SaveLevel() && saves.SaveAutoSave());
        StartAtTitle(*this, {.seed = 99});
        // The princess is put back where she stood, so that her position is not what makes the
        // numbers differ. The subscription has to live until the run has been continued.
        const Subscription placing = PutPrincessBackAt(princess);
        ContinueFromTitle(*this);
        Run(2);
        EXPECT_EQ(DescribeDifferences(before, ReadBoardNumbers()), "");
    }
    void PlayARoundAndContinue(std::initializer_list<LevelState> phases) {
        StartEmptyFight(*this);
        Run(1);
        WinFight(*this);
        // The phases must be given in the order in which the run reaches them. Each one is played
        // to from the continued run, so something lost in an earlier save can also show up in a
        // later phase.
        for (const LevelState phase : phases) {
            SCOPED_TRACE(EnumName(phase));
            PlayToState(*this, phase);
            Run(3);
            ExpectTheSameAfterContinuing();
        }
    }
};
class ContinuedBoard : public ContinuedCustomBoard, public ::testing::WithParamInterface<EGameMode> {};

TEST_F(ContinuedCustomBoard, IsTheSameInEachPhase) {
    for (std::uint32_t seed = 1; seed <= (LongTests() ? 4u : 1u); ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        StartCustomRun(random);
        // The first comparison is made in the first shop, before any fight.
        ExpectTheSameAfterContinuing();
        PlayARoundAndContinue({LevelState::Loot, LevelState::OpenChunk, LevelState::Shop});
    }
}

TEST_P(ContinuedBoard, IsTheSameInEachPhase) {
    const EGameMode mode = GetParam();
    // A short test run plays the standard mode alone.
    if (mode != EGameMode::Standard && !LongTests()) GTEST_SKIP() << "One of the long tests.";
    for (std::uint32_t seed = 1; seed <= (LongTests() ? 4u : 1u); ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        // Odd seeds of the standard mode play the hard tier, and all others tier 0. The single
        // seed of a short run is 1, so it plays the hard one.
        StartRun({.mode = mode, .tier = mode == EGameMode::Standard && seed % 2 == 1 ? kHardTier : 0},
                 random);
        ExpectTheSameAfterContinuing();
        // The phase in which land is opened is missing here, because StartRun has already opened
        // all of it.
        PlayARoundAndContinue({LevelState::Loot, LevelState::Shop});
    }
}

// The names of the modes become part of the test names, so they must be distinct and made of
// letters, digits or underscores.
INSTANTIATE_TEST_SUITE_P(Modes, ContinuedBoard,
                         ::testing::Values(EGameMode::Standard, EGameMode::NoConnector, EGameMode::Pure,
                                           EGameMode::Survivor),
                         [](const auto& mode) { return std::string(EnumName(mode.param)); });

}  // namespace
}  // namespace game

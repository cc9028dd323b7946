// What the catalogue's own mechanisms and genes leave behind when they go, and what they keep.

#include <map>
#include <set>

#include "combat/content/definitions/content_catalog.h"
#include "combat/content/genes/gene_definition.h"
#include "combat/content/reader/configuration_snapshot.h"
#include "combat/content/towers/mana_configuration.h"
#include "combat/content/towers/station_configurations.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "core/helpers/game_utils.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_sell_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/log.h"
#include "engine/base/random.h"
#include "engine/base/test_mode.h"
#include "engine/content/assets.h"
#include "engine/storage/files.h"
#include "field/grid/grid_map_manager.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/gene_laser_network_service.h"
#include "mechanics/genes/gene_runtime_registration_service.h"
#include "mechanics/genes/mana_change_event_service.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/level_manager.h"
#include "save/format/save_file_policy.h"
#include "save/save_manager.h"
#include "seeds/seed_manager.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

using Numbers = std::map<std::string, double>;

// Puts catalogue units on a board, makes them go in different ways, and compares numbers read
// before and after. A snapshot is a map from names to values: Traces reads the two guns next to
// the tested unit, Grown reads what a fight has made larger, and the lambda in the random board
// test reads the whole field. ExpectSame compares two snapshots, so both must be taken with the
// same units in place. The growth and safe tests also go through saving and continuing, which
// replaces the scene; units are therefore looked up again by cell and not held across a reload.
bool HasMechanism(const std::string& id) {
    // An id that loads no gene is taken for a tower, and the tower's asset is used without a null
    // test, so the id must be one of the catalogue's.
    if (const auto gene = Load<GeneDataSO>("SO/Genes/" + id)) {
        GeneRuntimeDefinition runtime;
        // The result of the parse is not looked at. Whether there is a mechanism is read from the
        // fields that it filled in.
        GeneRuntimeDefinition::TryParse(id, gene->MechParams, runtime);
        const GeneDefinition& has = runtime.definition;
        return has.HasDynamicBehavior() || has.economyCharge || has.fixedAssetCoinValue || has.manaGrowth ||
               runtime.manaRuntime || runtime.laserNetwork;
    }
    const auto text =
        CombatConfigurationSnapshot::Parse(id, Load<TowerDataSO>("SO/Towers/" + id)->MechParams);
    // The same text is offered to four tables, and one that can read it is enough. The first
    // success ends the search.
    return TowerMechanicConfiguration::Table().TryRead(id, text.Values()) ||
           TrapTowerConfiguration::Table().TryRead(id, text.Values()) ||
           ManaMechanicConfiguration::Table().TryRead(id, text.Values()) ||
           ManaWeaponConfiguration::Table().TryRead(id, text.Values());
}

// Ids that begin with O, the two named towers and the coatings are left out, so that each id
// returned can be put on a cell by itself.
std::vector<std::string> PlaceableIds() {
    std::vector<std::string> ids;
    for (const auto& id : CombatContentDefinitionCatalog::AllContentIds())
        if (!id.starts_with('O') && id != "T_1000" && id != "T_MiniDragon" &&
            !CombatContentDefinitionCatalog::IsCoating(id))
            ids.emplace_back(id);
    return ids;
}

// All of them only in the long tests; otherwise some that reach the most services.
std::vector<std::string> IdsWithMechanism() {
    // Twenty ids, which the first test multiplies by its four ways of leaving. The minimum number
    // of effects asked for at its end is counted from this list.
    if (!LongTests())
        return {"P_MidasStone",   "P_MoneyTree",     "P_MortgageContract", "P_GravityAnchor",
                "P_AstralAnchor", "P_CrownofGuns",   "P_GildLens",         "P_EternalTentacle",
                "P_EnergyCell",   "P_GoldenWeight",  "P_IRLaser",          "P_PhantomManaBox",
                "T_AegisBulwark", "T_GoldenBarrier", "T_CrimsonVineGun",   "T_HeavyBloodWheel",
                "T_MartyrSpikes", "T_BerserkMine",   "T_ManaBloodSaw",     "T_LavaFalls"};
    std::vector<std::string> ids = PlaceableIds();
    std::erase_if(ids, [](const std::string& id) { return !HasMechanism(id); });
    return ids;
}

class GeneLifetimes : public MechanismFixture {
protected:
    static constexpr Vector2Int kLeft{0, 1}, kBelow{1, 0};

    FieldItem& Put(const std::string& id, Vector2Int cell) {
        return PutUnit(*this, id, cell).Get<FieldItem>();
    }
    static FieldItem& At(Vector2Int cell) { return Ref(UnitOnCell(cell))->Get<FieldItem>(); }
    static Aim Tray() { return *StorageBoxController::Instance()->Slot(); }

    // Adds to the map under the given name as prefix, so units in one map need different names.
    // Attack properties are written for towers only, which means that a gene adds four entries and
    // a tower ten. The two yes-or-no answers are stored as 1 and 0.
    static void Note(Numbers& numbers, const std::string& name, const FieldItem& unit) {
        using enum EUnitProperty;
        if (unit.Object().TryGet<TowerBase>())
            for (const EUnitProperty property :
                 {Atk, AttackSpeed, AttackRange, BulletNum, BulletPenetrationNum, LoadDuration})
                numbers[Format("{0} property {1}", name, static_cast<int>(property))] = Stat(unit, property);
        numbers[name + " weight"] = Weight(unit);
        numbers[name + " healing"] = unit.HealMultiplier();
        numbers[name + " pledged"] = unit.IsMortgaged();
        numbers[name + " negation"] = DamageNegationRules::GetDamageNegateChance(&unit.Object());
    }

    // What a unit on kHere could have given to the two guns beside it, or to the player.
    static Numbers Traces() {
        // Both neighbouring cells must be occupied. Beside what the guns have gained, this counts
        // links and phantoms, which could outlive the unit without changing any gun.
        Numbers numbers;
        Note(numbers, "left", At(kLeft));
        Note(numbers, "below", At(kBelow));
        numbers["dynamic links"] = static_cast<double>(Services().DynamicGenes()->DynamicGeneLinks().size());
        numbers["economy links"] = Services().EconomyCharge()->LinkCount();
        numbers["phantoms"] = Services().Guards()->CountAllActivePhantoms();
        return numbers;
    }

    // Counts the sources themselves, where Traces counts only links. A unit that is alive anywhere
    // on the board may still be a source, so it has to be gone before this is called.
    static void ExpectNoSources() {
        EXPECT_EQ(VirtualCoinManager::TotalVirtualCoin(), 0);
        EXPECT_TRUE(Services().DynamicGenes()->DynamicGeneSources().empty());
        EXPECT_EQ(Services().EconomyCharge()->SourceCount(), 0);
        EXPECT_EQ(Services().GeneLaserNetworks()->Count(), 0);
    }

    static void ExpectSame(const Numbers& numbers, const Numbers& expected) {
        // The sizes are compared first, since the loop goes through the expected names only and
        // would miss an extra one. A name that is missing makes at() throw. The tolerance absorbs
        // rounding in sums of floats.
        ASSERT_EQ(numbers.size(), expected.size());
        for (const auto& [name, value] : expected) EXPECT_NEAR(numbers.at(name), value, 1e-3) << name;
    }

    // A failed ASSERT leaves only the function it stands in. Callers wrap this in
    // ASSERT_NO_FATAL_FAILURE, or they would go on with a game that was never saved or continued.
    void QuitAndContinue() {
        ASSERT_TRUE(SaveManager::Instance()->SaveAutoSave());
        Continue();
    }
    void Continue() {
        // Another seed, so that nothing comes back by luck.
        Start({.scene = "MainMenu", .seed = ++seed_});
        // Continuing reloads the scene over several frames. Board and units may be looked up only
        // after that has ended, and the extra time lets the restored units settle before they are
        // measured.
        SaveManager::Instance()->ContinueGame();
        ASSERT_TRUE(RunUntil([] { return !SaveManager::Instance()->IsReloadingScene(); }));
        Run(3);
    }

private:
    // Raised before each use, so the first continued game of a test gets 91 and the next one 92.
    std::uint32_t seed_ = 90;
};

TEST_F(GeneLifetimes, AUnitThatIsCarriedOffStoredSoldOrKilledLeavesNothingBehind) {
    const UnwatchedTime wait(*this);
    Put("T_Pistol", kLeft);
    Put("T_Pistol", kBelow);
    // The baseline is the two guns with nothing between them. It serves for all rounds, so a trace
    // left by one unit would also fail the rounds after it.
    const Numbers before = Traces();
    int hadEffect = 0;
    for (const std::string& id : IdsWithMechanism())
        for (const std::string_view way : {"carried off", "stored", "sold", "killed"}) {
            SCOPED_TRACE(id + " is " + std::string(way));
            // Set anew each round, so that what an earlier sale paid cannot alter effects that
            // depend on coins.
            CoinManager::Instance()->SetCoin(40);
            const Ref<FieldItem> unit = &Put(id, kHere);
            // Adds 1 if the unit changed anything at all. Without this count the test would also
            // pass if no effect ever worked. Virtual coins are asked for separately, as Traces
            // does not hold them.
            hadEffect += Traces() != before || VirtualCoinManager::TotalVirtualCoin() != 0;
            // What counts in a drop is where the middle of the unit is.
            const Vector2Int grip = std::ranges::min(CellsHeldBy(*unit->gridUnit), {}, [&](Vector2Int cell) {
                // Of the cells that the unit holds, the one nearest to its position is gripped.
                // For a row of three that is the middle one, so the pointer and the middle of the
                // unit land on the same cell.
                return (Board().GridPosToWorldPos(cell) - unit->Transform().Position().XY()).Length();
            });
            if (way == "carried off") Drag(AimAtCell(grip), AimAtCell(grip + Vector2Int{6, 4}));
            if (way == "stored") Drag(AimAtCell(grip), Tray());
            if (way == "sold") Drag(AimAtCell(grip), *ShopController::Instance()->SellSlot());
            if (way == "killed") unit->Dead();
            Run(0.4);
            // Shows that the drag or the death really happened. A unit that had stayed in place
            // would make the comparison below fail for the wrong reason.
            ASSERT_EQ(UnitOnCell(grip), nullptr);
            ExpectSame(Traces(), before);
            // A unit that was carried off is still alive six cells to the right. The guns are
            // compared while it stands there, to show that distance alone ends the effect, and it
            // is removed only then, because ExpectNoSources would still find it.
            if (way == "carried off") Remove(*unit);
            ExpectNoSources();
            // The stored unit is sold out of the tray, which tests that way out too and leaves the
            // tray empty. The next stored unit relies on that, as exactly one item is expected.
            if (way == "stored") {
                ASSERT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
                Run(0.8);
                Drag(*StorageBoxController::Instance()->Items()[0], *ShopController::Instance()->SellSlot());
                ASSERT_TRUE(StorageBoxController::Instance()->Items().empty());
            }
        }
    // Twenty ids times four ways are 80 rounds in the short run, and 40 of them must have shown an
    // effect.
    EXPECT_GE(hadEffect, 4 * 10) << "Half of them act at rest; the others wait for a fight.";
}

TEST_F(GeneLifetimes, AUnitMayDieInTheMiddleOfItsOwnEffect) {
    Fight();
    int diedInside = 0;
    for (const std::string& id : IdsWithMechanism()) {
        SCOPED_TRACE(id);
        // The unit is placed with no coins. They are raised to 40 only after the listeners are
        // attached, so that an effect fed by coins starts while it is being watched.
        CoinManager::Instance()->SetCoin(0);
        FieldItem& gun = Put("T_Pistol", kLeft);
        Put("T_Pistol", kBelow);
        const Ref<FieldItem> unit = &Put(id, kHere);
        // The reference is tested before it is used, because the object itself may be gone by the
        // time a later signal asks.
        const auto isAlive = [&] { return unit && !unit->IsDead(); };
        // Takes any arguments, so one lambda fits events of different signatures. One effect may
        // raise several of the watched signals, also while the unit dies; the test at the top lets
        // only the first of them kill and count.
        const auto die = [&](auto&&...) {
            if (!isAlive()) return;
            ++diedInside;
            unit->Dead();
        };
        // Some of these events are static and outlive the round, while the lambdas refer to its
        // local variables. The bag must be cleared before the round ends.
        SubscriptionBag signs;
        signs += gun.UnitPropertyChanged.Subscribe(die);
        signs += unit->UnitPropertyChanged.Subscribe(die);
        signs += WeightManager::OnUnitWeightChanged.Subscribe(die);
        signs += VirtualCoinManager::OnVirtualCoinChanged.Subscribe(die);
        signs += SeedManager::OnFruitCreated.Subscribe(die);
        // Only mana that reaches the neighbouring gun counts. The unit is given mana directly
        // further down, and that alone must not kill it.
        signs += Services().ManaChanges()->TotalChanged.Subscribe([&](SceneObject* owner, std::int32_t) {
            if (owner == &gun.Object()) die();
        });
        CoinManager::Instance()->SetCoin(40);
        // The gun gets its armor before its armor event is subscribed to, so only a change made
        // afterwards, such as one by the unit, sets off the death.
        gun.AddArmor(30);
        signs += gun.OnArmorChanged.Subscribe(die);
        // Any of these calls may kill the unit before it returns, so each asks again whether there
        // is still a unit to act on.
        if (isAlive()) unit->AddArmor(30);
        if (isAlive()) unit->RecoverHp(200);
        if (isAlive()) GiveMana(*unit, 100);
        if (isAlive()) {
            EnemyBase& enemy = DummyNear(gun, {0.7f, -0.2f});
            // The gun may hit the same enemy. Only a hit that names the tested unit as its source
            // is an effect of that unit.
            signs += enemy.OnHPChanged.Subscribe([&](DamageInfo& hit) {
                if (hit.sourceID == id) die();
            });
            Sow(enemy.Transform().Position().XY(), 3);
            if (isAlive()) Strike(*unit, enemy);
            // Running out of time is no failure here, since some units raise none of the signals.
            // The minimum after the loop makes sure that enough of them did.
            std::ignore = RunUntil([&] { return !isAlive(); }, 2);
        }
        // A unit that was never caught in its effect dies plainly, so the checks below hold for
        // both kinds of death.
        if (isAlive()) unit->Dead();
        signs.Clear();
        Step(3);
        EXPECT_TRUE(Services().DynamicGenes()->DynamicGeneLinks().empty());
        EXPECT_EQ(Services().EconomyCharge()->LinkCount(), 0);
        // The weight and attack of a pistol with no neighbour that helps it. A bonus applied again
        // after its source died would show here.
        EXPECT_FLOAT_EQ(Weight(gun), 2);
        EXPECT_FLOAT_EQ(Stat(gun), static_cast<float>(Load<TowerDataSO>("SO/Towers/T_Pistol")->Atk));
        ExpectNoSources();
        ClearField();
    }
    EXPECT_GE(diedInside, 10);
}

// ---- what grows

class GeneGrowth : public GeneLifetimes {
protected:
    // The pact and the thorn each stand directly beside a gun of their own, away from the watered
    // gun at kHere, so their effects can be read separately.
    static constexpr Vector2Int kDriver{4, 0}, kBell{6, 0}, kBlight{8, 0}, kPact{9, 6}, kPactGun{8, 6},
        kLead{10, 0}, kThorn{0, 4}, kThornGun{1, 4};

    // One fight, as far as its chests.
    void Grow() {
        Put("T_Pistol", kHere);
        Put("P_WateringCan", kLeft);
        Put("P_ManaWateringCan", kBelow);
        Put("P_Charger", kBeside);
        Put("P_BouquetVase", kAbove);
        Put("P_BlackHoleDriver", kDriver);
        Put("P_ShadowBell", kBell);
        Put("P_Manablight", kBlight);
        Put("P_LeadManaOrb", kLead);
        Put("T_BloodPistol", kPactGun);
        Put("P_BloodPact", kPact);
        Put("P_GlitchyThorn", kThorn);
        Put("T_Pistol", kThornGun);
        // Read before the fight begins, as the start of a fight may already make something grow.
        fresh_ = Grown();
        Fight();
        // Four of the units are fed mana, and the seeds, the healing and the wound below feed
        // others. Each value in Grown needs its cause within this one fight.
        for (const Vector2Int cell : {kBelow, kBell, kBlight, kLead}) GiveMana(At(cell), 50);
        Sow({4, 0}, 30, &At(kHere).Get<TowerBase>());
        At(kPactGun).RecoverHp(500);
        Hurt(At(kThorn), At(kThorn).Hp() / 2);
        Remove(Put("T_Pistol", {0, 6}));
        const float attack = Stat(At(kHere));
        // The attack is read just before the wait, so the growth has to come during the fight
        // itself and not from the placing of neighbours.
        ASSERT_TRUE(RunUntil([&] { return Stat(At(kHere)) > attack; }, 20));
        // The lead must have grown heavier by now. That gives meaning to the later check that its
        // weight has fallen back by the shop.
        ASSERT_GT(Weight(At(kLead)), fresh_["lead"]);
        WinFight(*this);
        WaitForState(*this, LevelState::Loot);
        Run(3);
    }

    // Reads by cell, so each unit must stand where Grow put it, also after a reload or a trip
    // through the tray. The pact's value is the total of virtual coins and belongs to no cell.
    static Numbers Grown() {
        return {{"attack", Stat(At(kHere))},
                {"driver", Weight(At(kDriver))},
                {"bell", At(kBell).UnitState()->ShadowBellDurationGrowthBonus()},
                {"blight", At(kBlight).UnitState()->ManablightBonusPoisonStack()},
                {"pact", VirtualCoinManager::TotalVirtualCoin()},
                {"lead", Weight(At(kLead))},
                {"spikes", SpikesOf(At(kThornGun))}};
    }

    static double SpikesOf(const FieldItem& unit) {
        // Both start at 0 and the result of the query is ignored, so that a gun without spikes can
        // be read like one that has them.
        std::int32_t stacks = 0, damage = 0;
        SpikeHostQuery::TryGetState(&unit.Object(), stacks, damage);
        return stacks;
    }

    Numbers fresh_;
};

TEST_F(GeneGrowth, IsPaidOnceWhereverTheRunIsContinuedAndSurvivesTheTray) {
    ASSERT_NO_FATAL_FAILURE(Grow());
    const double atChests = Grown()["attack"];
    PlayToNextShop(*this);
    const Numbers grown = Grown();
    // Part of the attack is paid only between the chests and the shop. A save made at the chests
    // therefore holds a payment still due, which could be lost or made twice.
    EXPECT_GT(grown.at("attack"), atChests);
    // Everything must end above its fresh value except the lead, for which the comparison is
    // expected to be false: its gain lasts no longer than the fight.
    for (const auto& [name, value] : fresh_) EXPECT_EQ(grown.at(name) > value, name != "lead") << name;

    // The same fight again on a new board, this time interrupted at the chests. The uninterrupted
    // run above is the measure for all that follows.
    StartOnOpenBoard(*this);
    ASSERT_NO_FATAL_FAILURE(Grow());
    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    PlayToNextShop(*this);
    {
        SCOPED_TRACE("continued at the chests");
        ExpectSame(Grown(), grown);
    }
    // The second pass continues a game that has already been continued in the first, so a bonus
    // paid at each load would add up and be seen.
    for (const bool hasShopped : {false, true}) {
        SCOPED_TRACE(hasShopped ? "continued after shopping" : "continued as the shop opens");
        if (hasShopped) {
            ASSERT_TRUE(SaveManager::Instance()->SaveLevel());
        }
        ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
        ASSERT_EQ(LevelManager::CurrentState(), LevelState::Shop);
        ExpectSame(Grown(), grown);
    }

    // The lead is left out because it has nothing left to keep. Units go one at a time and back to
    // their own cell, since the tray is expected to hold one item and Grown reads by cell.
    for (const Vector2Int cell : {kHere, kDriver, kBell, kBlight, kPact, kThornGun}) {
        Drag(AimAtCell(cell), Tray());
        Run(1.5);
        ASSERT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
        Drag(*StorageBoxController::Instance()->Items()[0], AimAtCell(cell));
        Run(0.5);
    }
    SCOPED_TRACE("through the tray");
    ExpectSame(Grown(), grown);
}

TEST_F(GeneLifetimes, SafesGiveTheSameAfterEveryReloadAndOnlyOnce) {
    const auto tray = [] {
        // A multiset, so the order in the tray does not matter but the same reward given twice
        // does.
        std::multiset<std::string> ids;
        for (const StorageBoxItem* item : StorageBoxController::Instance()->Items()) ids.insert(item->ID());
        return ids;
    };
    // Three safes have a key directly below them. The fourth, placed after this loop, has none and
    // should stay shut.
    for (const int x : {0, 3, 8}) {
        Put("P_ClassifiedSafe", {x, 1});
        Put("P_LuckyKey", {x, 0});
    }
    Put("P_ClassifiedSafe", {9, 5});
    Fight();
    WinFight(*this);
    WaitForState(*this, LevelState::Loot);
    Run(3);
    ASSERT_TRUE(SaveManager::Instance()->SaveAutoSave());
    // The text of the save is kept in memory, because the saves made later in this test overwrite
    // the file.
    const std::string path = SaveFilePolicy::GetPath("autosave"), atChests = ReadTextFile(path);
    PlayToNextShop(*this);
    Run(2);
    const auto rewards = tray();
    // Without rewards the comparisons below would hold for empty trays as well.
    ASSERT_GE(rewards.size(), 2u);

    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    EXPECT_EQ(tray(), rewards) << "continued as the shop opens";
    // This cell is directly below the fourth safe. If loading in the shop opened safes again, that
    // one would now add to the tray.
    Put("P_LuckyKey", {9, 4});
    ASSERT_TRUE(SaveManager::Instance()->SaveLevel());
    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    EXPECT_EQ(tray(), rewards) << "continued after shopping, where the last safe got a key";

    // The game is left before the old text is written back, so that nothing saved on the way out
    // replaces it. For the same reason Continue is called alone: QuitAndContinue would first save
    // over the file.
    Quit();
    WriteFile(path, atChests);
    ASSERT_NO_FATAL_FAILURE(Continue());
    PlayToNextShop(*this);
    Run(2);
    EXPECT_EQ(tray(), rewards) << "continued at the chests";
}

TEST_F(GeneLifetimes, ARandomBoardAtRestKeepsItsNumbers) {
    const UnwatchedTime wait(*this);
    const std::vector<std::string> ids = PlaceableIds();
    const std::vector<std::string> feedback{"P_GravityAnchor",   "P_AstralAnchor", "P_GoldenWeight",
                                            "P_ElectronicScale", "P_MidasStone",   "T_ThornSiphoner",
                                            "T_HeavyAegisGun",   "T_GoldenBarrier"};
    // Tests the whole rectangle round the shape, even where the shape has gaps. The edge of the
    // map is tested before UnitOnCell, which is thus never asked about a cell outside.
    const auto fits = [](const std::string& id, Vector2Int cell) {
        const auto tower = Load<TowerDataSO>("SO/Towers/" + id);
        const auto [width, height] =
            GameUtils::GetShapeSize(tower ? tower->Shape : Load<GeneDataSO>("SO/Genes/" + id)->Shape);
        for (int x = cell.x; x < cell.x + width; ++x)
            for (int y = cell.y; y < cell.y + height; ++y)
                if (x >= Board().mapSize.x || y >= Board().mapSize.y || UnitOnCell({x, y})) return false;
        return true;
    };
    const auto board = [&] {
        Numbers numbers{{"coins", VirtualCoinManager::EffectiveCoin()}};
        for (const FieldItem* unit : World().FindAll<FieldItem>()) {
            if (!unit->UnitState()) continue;
            // The instance id keeps two units of the same content apart; otherwise the second
            // would overwrite the first.
            const std::string name = Format("{0} {1}", unit->ContentId(), unit->Object().InstanceId());
            Note(numbers, name, *unit);
            numbers[name + " armor"] = unit->Armor();
            numbers[name + " mana"] = Mana(*unit);
            numbers[name + " price"] = unit->Reward();
        }
        return numbers;
    };
    for (std::uint32_t seed = 1; seed <= (LongTests() ? 40u : 3u); ++seed) {
        SCOPED_TRACE(seed);
        if (seed > 1) StartOnOpenBoard(*this);
        // The layout comes from this generator alone, so the number of a failed round is enough to
        // build the same board again.
        Random random(seed);
        std::string layout;
        CoinManager::Instance()->SetCoin(40);
        for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index) {
            const std::string& id = random.Pick(random.Chance(25) ? feedback : ids);
            const Vector2Int cell = Board().IndexToGridPos(index);
            // An id that does not fit is dropped and no other is tried for that cell. This leaves
            // gaps, and boards differ in how full they are.
            if (!fits(id, cell)) continue;
            Put(id, cell);
            layout += Format("{0} ({1}, {2}) ", id, cell.x, cell.y);
        }
        SCOPED_TRACE(layout);
        Run(3);
        // Effects get three seconds to settle, and the numbers must then stand still for another
        // 17. Units that raise each other without end would drift apart from this snapshot.
        const Numbers before = board();
        Run(17);
        ExpectSame(board(), before);
        // Catches values that ran away within the first three seconds and then stopped, which the
        // comparison cannot see.
        for (const auto& [name, value] : before) EXPECT_LT(value, 1e6) << name;
    }
}

// ---- registration

TEST_F(GeneLifetimes, EveryGeneOfTheCatalogueIsRegistered) {
    for (const std::string& id : PlaceableIds()) {
        if (!id.starts_with('P')) continue;
        GeneBase& gene = Put(id, kHere).Get<GeneBase>();
        EXPECT_TRUE(Services().GeneRegistration()->IsManaged(&gene)) << id;
        Remove(gene);
    }
}

TEST_F(GeneLifetimes, AGeneThatFindsItsEntityBusyIsRegisteredOnceThatIsFree) {
    const TowerBase& gun = Tower({"T_TestGun"});
    CoinManager::Instance()->SetCoin(20);
    GeneBase& stone = Gene({"P_MidasStone", "10,5"});
    bool isBusy = true;
    StatusSession session = Services().DynamicGenes()->Session();
    // Only this copy of the session is changed. The real function is captured before the
    // assignment replaces it, as the lambda would otherwise end up calling itself.
    session.ensureAbilitySystem = [&, real = session.ensureAbilitySystem](SceneObject* object) {
        return isBusy ? nullptr : real(object);
    };
    GeneRuntimeRegistrationService registration(session, [](const auto&) {});
    GeneRuntimeDefinition definition;
    GeneRuntimeDefinition::TryParse("P_MidasStone", stone.Data()->MechParams, definition);

    // Accepted although the entity is busy: the gene is kept as pending. The retry that follows
    // meets the same obstacle and must leave the gun at 10.
    EXPECT_TRUE(registration.RegisterGene(&stone, definition));
    registration.RegisterPendingGenes();
    EXPECT_FLOAT_EQ(Stat(gun), 10);
    // The old entity goes.
    registration.ReleaseObject(stone.Object().InstanceId(), stone.CombatEntity());
    isBusy = false;
    registration.RegisterPendingGenes();
    Step(2);
    EXPECT_FLOAT_EQ(Stat(gun), 11);
}

}  // namespace
}  // namespace game

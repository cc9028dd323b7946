/*
 * Plays the game through its own scenes, shops and fights, and checks that a combat session ends
 * completely, forgets the units that leave it, and carries on when a listener or mechanism throws.
 * The tests start a run through the play helpers, act on the current session, let frames pass, and
 * then ask the session and its services what they still hold. The fixture for the tables adds two
 * views for this: which services still know one particular unit, and how much the services hold in
 * total. Sessions are replaced when scenes change, so the tests fetch the current one again where
 * they need it.
 */
#include "combat/session/combat_session.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/ability_system/test_world.h"
#include "combat/session/combat_session_content.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/session/gameplay_runtime_composition_root.h"
#include "combat/session/session_service_headers.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/test_mode.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/waves/spawn_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

class SessionInPlay : public PlayFixture {
protected:
    // Dereferences the level's session, so it may be called only while there is one. The result
    // must not be kept across a change of scene.
    static CombatSession& Session() { return *LevelManager::CurrentSession(); }
    static TransitionManager& Scenes() { return *TransitionManager::Instance(); }

    // Within reach of the dragon and the princess.
    static EnemyBase& SpawnNearDragon() {
        // The offset puts the enemy 2.5 to the right of the dragon, so a fight produces shots and
        // hits without waiting for an enemy to walk up.
        return *SpawnManager::Instance()->SpawnEnemy("Strong",
                                                     DragonUnit().Transform().Position() + Vector3{2.5f, 0});
    }
};

// Ten visits cover three ways to leave. Even visits leave from the shop, odd ones from a fight
// with bullets in flight, and visits 3 and 7 from inside a bullet's hit.
TEST_F(SessionInPlay, NothingOfASessionOutlivesItsScene) {
    Start();
    for (int visit = 0; visit < 10; ++visit) {
        SCOPED_TRACE(visit);
        WaitForState(*this, LevelState::Shop);
        // A weak pointer, so that the test does not itself keep alive the session whose end it
        // checks.
        const std::weak_ptr<CombatSession> session = Session().weak_from_this();
        if (visit % 2) {
            StartFight(*this);
            SpawnNearDragon();
            // Waits for a live bullet, so that the scene is left with shots still under way.
            ASSERT_TRUE(RunUntil([] { return BulletWorldDriver::Instance()->ActiveCount() > 0; }));
        }
        // A remainder of 3 occurs only on odd visits, so the fight started above is running and a
        // hit can come.
        if (visit % 4 == 3) {
            bool isLeaving = false;
            // She aims at the nearest, and the dragon would not last until she turns to him.
            const Vector2 princess = PlayerController::MainPlayer()->BodyPosition();
            const Subscription hit = SpawnManager::Instance()
                                         ->SpawnEnemy("Strong", {princess.x - 1.5f, princess.y, 0})
                                         ->OnHPChanged.Subscribe([&](DamageInfo&) {
                                             // Only a hit during the bullets' own tick counts, as
                                             // that is the hard moment to leave. The flag takes
                                             // the transition's answer, so a refused one is tried
                                             // again at the next hit.
                                             if (!isLeaving && BulletWorldDriver::Instance()->IsTicking())
                                                 isLeaving = Scenes().TransByIndex(Scenes().campIndex);
                                         });
            ASSERT_TRUE(RunUntil([&] { return isLeaving; }, 30));
            // The hit has already begun the transition, so this only waits for it, while the other
            // branch starts one itself.
            WaitForScene(*this, Scenes().campIndex);
        } else {
            ChangeScene(*this, Scenes().campIndex);
        }
        // Checked in the camp, before play resumes and a new session appears. A strong reference
        // left in any service, hook or listener would keep the pointer from expiring.
        EXPECT_TRUE(session.expired());
        EXPECT_EQ(BulletWorldDriver::Instance(), nullptr);
        ChangeScene(*this, Scenes().gameplayIndex);
    }
}

// Switching the root off in the middle of a tick must not pull the session away from the bullets
// that are still being handled. It has to end afterwards, and completely.
TEST_F(SessionInPlay, ASessionEndedFromInsideAHitWaitsForTheBulletsTick) {
    StartAtFirstShop(*this);
    StartFight(*this);
    auto& root = Find<GameplayRuntimeCompositionRoot>();
    // Held strongly here, unlike in the test above, because the session is questioned after its
    // end.
    const std::shared_ptr<CombatSession> session = Session().shared_from_this();
    bool wasAliveInTheHit = false;
    const Subscription hit = SpawnNearDragon().OnHPChanged.Subscribe([&](DamageInfo&) {
        // Acts on the first hit inside a tick and ignores later ones, since the root is disabled
        // from then on.
        if (!root.IsEnabled() || !root.bulletWorldDriver->IsTicking()) return;
        root.SetEnabled(false);
        // Read in the same call, straight after the switch, while the tick is still on the stack.
        // This is the only moment that can show the end being put off.
        wasAliveInTheHit = session->IsCurrentSession();
    });
    ASSERT_TRUE(RunUntil([&] { return !root.IsEnabled(); }));
    EXPECT_TRUE(wasAliveInTheHit);
    EXPECT_TRUE(session->ShutdownCompleted());
    EXPECT_EQ(LevelManager::CurrentSession(), nullptr);
}

// Off and on within one hit must end the old session and compose a new one, and the request to
// switch on must not be lost while the end is still waiting.
TEST_F(SessionInPlay, ARootSwitchedOffAndOnInsideAHitComposesAnew) {
    StartAtFirstShop(*this);
    StartFight(*this);
    auto& root = Find<GameplayRuntimeCompositionRoot>();
    const std::shared_ptr<CombatSession> first = Session().shared_from_this();
    // There is no guard against repetition, so further hits may switch the root again. The checks
    // below therefore ask the root for its present session.
    const Subscription hit = SpawnNearDragon().OnHPChanged.Subscribe([&](DamageInfo&) {
        if (!root.bulletWorldDriver->IsTicking()) return;
        root.SetEnabled(false);
        root.SetEnabled(true);
    });
    ASSERT_TRUE(RunUntil([&] { return first->ShutdownCompleted(); }));
    ASSERT_TRUE(root.Session() && root.Session()->IsCurrentSession());
    // The level, the root and the static instance must agree. If one still pointed to the old
    // composition, later code would work on a session that has been shut down.
    EXPECT_EQ(LevelManager::CurrentSession(), root.Session());
    EXPECT_EQ(BulletWorldDriver::Instance(), root.bulletWorldDriver.Get());
}

// Follows one tower that is sold and one enemy that is killed, and compares the entity count with
// the one taken before either existed.
TEST_F(SessionInPlay, UnitsThatAreGoneAreInNoTable) {
    StartOnOpenBoard(*this);
    const std::size_t entities = Session().EntityMap()->EntityCount();
    GridUnit& tower = PutUnit(*this, "T_Pistol", {0, 0});
    const std::int32_t towerId = tower.Object().InstanceId();
    // Shows that the id is known while the tower stands, without which the opposite result after
    // the sale would prove nothing.
    EXPECT_TRUE(Session().Remembers(towerId));
    ShopController::Instance()->Sell(&tower);
    Run(1);
    EXPECT_FALSE(Session().Remembers(towerId));
    EXPECT_EQ(Session().EntityMap()->EntityCount(), entities);

    StartFight(*this);
    const Ref<EnemyBase> enemy = SpawnNearDragon();
    // The handle is taken while the enemy lives and is used afterwards to ask about it, when the
    // object itself may be gone.
    const EntityHandle entity = Session().EntityMap()->GetRegisteredEntity(&enemy->Object());
    ASSERT_TRUE(Session().IsValidEntity(entity));
    // The enemy is not killed by the test. It has to fall in the fight within the time limit, so
    // the release goes the way it does in play.
    ASSERT_TRUE(RunUntil([&] { return !Session().IsValidEntity(entity); }, 30));
    EXPECT_EQ(Session().EntityMap()->TryGetEnemy(entity), nullptr);
    WinFight(*this);
    Run(3);
    // A win that is declared leaves the wave's own enemies standing.
    EXPECT_EQ(Session().EntityMap()->EntityCount(), entities + World().FindAll<EnemyBase>().size());
}

// What the services can be asked: whether they know an object, and how much they hold in all.
class SessionTables : public SessionInPlay {
protected:
    // Returns the names of the services that still know the unit, joined into one string. Empty
    // means nobody does, and a failure shows the culprits at once, such as "session traps ".
    static std::string ThoseThatKnow(std::int32_t id, EntityHandle entity) {
        const CombatSession& s = Session();
        const std::pair<const char*, bool> answers[] = {
            {"session ", s.Remembers(id)},
            {"entities ", s.IsValidEntity(entity) || s.EntityMap()->TryGetObject(entity)},
            {"states ", s.UnitStates()->TryGetByEntity(entity) != nullptr},
            {"sources ", s.Service()->GetSourceTypeId(entity) != 0},
            {"damage ", s.DamageLifecycle()->ContainsSource(id)},
            {"directions ", s.DynamicGenes()->DirectionalGenes->ContainsSource(id)},
            {"economy ", s.EconomyCharge()->ContainsSource(id)},
            {"assets ", s.FixedAssets()->Contains(id)},
            {"mortgages ", s.Mortgages()->Contains(id)},
            {"shots ",
             s.LinkedProjectileBindings()->ContainsSource(id) || s.LinkedProjectiles()->HasLiveSource(id)},
            {"spikes ", s.LinkedSpikes()->Contains(id)},
            {"traps ", s.Traps()->Contains(id)},
            {"mechanics ", s.TowerMechanics()->HasLivePassiveAbility(entity)},
            {"lasers ", s.TowerMechanics()->LaserTowers()->HasConfig(entity)}};
        std::string names;
        for (const auto& [name, knows] : answers)
            if (knows) names += name;
        return names;
    }
    // Totals find what ThoseThatKnow cannot, such as a row left under the id of something the unit
    // produced. The order is fixed, so the position of a differing number tells which table it
    // came from.
    static std::vector<std::int32_t> Sizes() {
        const CombatSession& s = Session();
        return {static_cast<std::int32_t>(s.EntityMap()->EntityCount()),
                s.World()->Entities().ActiveCount(),
                s.UnitStates()->Count(),
                s.EconomyCharge()->SourceCount(),
                s.EconomyCharge()->LinkCount(),
                s.FixedAssets()->Count(),
                s.GeneLaserNetworks()->Count(),
                s.TopologyGenes()->Count(),
                s.Mortgages()->RelationCount(),
                s.Invincibility()->Count(),
                s.TimedSkillProjections()->Count(),
                s.Guards()->CountAllActivePhantoms()};
    }
    static std::vector<std::string> Catalogue() {
        const GameBlackBoard& board = *GameBlackBoard::Instance();
        std::vector<std::string> all = board.GetAllTowersID(), chosen;
        // Runs before the genes are added, so only towers of the unique rank are left out.
        std::erase_if(all, [](const std::string& id) {
            return (*GameBlackBoard::TowersSO.Find(id))->RankLevel == EItemRarity::Unique;
        });
        std::ranges::copy(board.GetAllGenesID(), std::back_inserter(all));
        // The short run takes every seventh entry. Of 20 ids it would try those at 0, 7 and 14,
        // while the long run takes all of them.
        for (std::size_t i = 0; i < all.size(); i += LongTests() ? 1 : 7) chosen.push_back(all[i]);
        return chosen;
    }
    // Sells what lies in the storage box and then lets four frames pass, so the releases are
    // through before anything is counted.
    void EmptyTray() {
        for (StorageBoxItem* item : StorageBoxController::Instance()->Items())
            ShopController::Instance()->Sell(&item->Get<GridUnit>());
        Step(4);
    }
    // Each unit of the catalogue in turn stands beside a gun, and then leaves.
    void ExpectNoTraceAfter(const std::function<void(GridUnit&)>& leave) {
        // The callback decides how the unit leaves, and the rest is the same for all ways. The gun
        // on {0, 0} stays throughout, giving the unit a neighbour to act on, and is part of the
        // baseline.
        StartAtTitle(*this);
        UnlockForChoice({}, true);
        StartOnOpenBoard(*this);
        PutUnit(*this, "T_Pistol", {0, 0});
        EmptyTray();
        const std::vector<std::int32_t> before = Sizes();
        for (const std::string& id : Catalogue()) {
            SCOPED_TRACE(id);
            GridUnit& unit = PutUnit(*this, id, {1, 0});
            const std::int32_t objectId = unit.Object().InstanceId();
            // Fetched before the unit leaves, as the map is expected to have no entry for it
            // afterwards.
            const EntityHandle entity = Session().EntityMap()->GetEntity(&unit.Object());
            // At least one service must know the unit first, or the empty answer after it leaves
            // would pass for units that never registered.
            EXPECT_NE(ThoseThatKnow(objectId, entity), "");
            leave(unit);
            Step(4);
            EXPECT_EQ(ThoseThatKnow(objectId, entity), "");
            Session().World()->Validate();
            // What came of it goes too.
            for (GridUnit* left : World().FindAll<GridUnit>())
                if (left->TryGet<FieldItem>() && left != &DragonUnit() && left != UnitOnCell({0, 0}) &&
                    !CellsHeldBy(*left).empty())
                    ShopController::Instance()->Sell(left);
            EmptyTray();
            // Stops at the first unit that leaves something behind. The baseline is taken only
            // once, so the remainder would otherwise be blamed on the units after it.
            ASSERT_EQ(Sizes(), before);
        }
    }
};

TEST_F(SessionTables, HoldNothingOfAUnitThatIsSold) {
    ExpectNoTraceAfter([](GridUnit& unit) { ShopController::Instance()->Sell(&unit); });
}

// The unit lands in the storage box, and EmptyTray sells it before the totals are compared. The
// services must have let go of it before that, as soon as it is off the field.
TEST_F(SessionTables, HoldNothingOfAUnitThatIsStored) {
    ExpectNoTraceAfter(
        [](GridUnit& unit) { EXPECT_TRUE(StorageBoxController::Instance()->StoreFromField(&unit)); });
}

TEST_F(SessionTables, HoldNothingOfAUnitThatIsCombined) {
    ExpectNoTraceAfter([this](GridUnit& unit) {
        CombinationManager& recipes = *CombinationManager::Instance();
        // The recipe is written around the unit at hand, so whatever the catalogue offers can be
        // combined. The result is sold with the other leftovers before the totals are compared.
        recipes.LoadRecipes({{{"P_Spring", unit.Get<FieldItem>().ContentId()}, "T_Revolver"}});
        CombinableUnit* const ingredient = &unit.Get<CombinableUnit>();
        // The spring stands on {9, 0}, apart from the gun and the unit. It leads the combination,
        // and the unit under test is its only ingredient.
        recipes.Combine(&PutUnit(*this, "P_Spring", {9, 0}).Get<CombinableUnit>(), {&ingredient, 1});
    });
}

// Calls Dead directly, so the unit goes without a sale, without the storage box and without a
// fight.
TEST_F(SessionTables, HoldNothingOfAUnitThatIsKilled) {
    ExpectNoTraceAfter([](GridUnit& unit) { unit.Get<FieldItem>().Dead(); });
}

// The target's own tick raises the weight change, so its refresh fails once a frame. All five
// calls must still arrive, with only one entry in the log.
TEST_F(SessionInPlay, AWeightRefreshThatAlwaysFailsIsLoggedOnce) {
    struct Scale final : ITowerMechanicDispatchTarget {
        int refreshes = 0;
        bool IsDispatchActive() const override { return true; }
        // The text differs at every call, "jam 1" and then "jam 2", so the log cannot be kept to
        // one entry merely by comparing messages.
        void RefreshWeightDependentBonus() override { ThrowInvalidOperation(Format("jam {0}", ++refreshes)); }
        void RefreshCoinDependentBonus() override {}
        void Tick(float) override { WeightManager::OnWeightChanged.Raise(); }
    } jammed;
    StartAtFirstShop(*this);
    const auto registration = Session().TowerMechanics()->Dispatch()->Register(jammed);
    const LogCapture log;
    Step(5);
    EXPECT_EQ(jammed.refreshes, 5);
    // Adds up both kinds, so the test does not depend on whether the failure is logged as an error
    // or as an exception.
    EXPECT_EQ(log.Count(LogType::Error) + log.Count(LogType::Exception), 1);
}

// Sets the phase directly and needs no fight. The listener hangs on the first tower, so the second
// shows whether the end still reaches the others.
TEST_F(SessionInPlay, AFailingListenerCostsNoOtherUnitTheEndOfTheFight) {
    StartOnOpenBoard(*this);
    AbilitySystemComponent* units[] = {
        Session().ResolveTowerAbilitySystem(&PutTower(*this, "T_Pistol", {0, 0})),
        Session().ResolveTowerAbilitySystem(&PutTower(*this, "T_Pistol", {3, 0}))};
    const GameplayTagId inCombat = Session().Content().statusDefinitions.CombatPhaseTag;
    Session().SetCombatPhase(true);
    EXPECT_EQ(units[1]->GetLooseTagCount(inCombat), 1);
    TestReceiver failing([](AbilitySystemComponent&, GameplayEvent&) { ThrowInvalidOperation("deaf"); });
    units[0]->Events().Register(GameplayEventType::CombatEnded, 0, 0, GameplayEventListenerOwner::External(),
                                &failing);
    // The failure must still reach the caller and not be swallowed. The tags below show that both
    // units had been dealt with all the same, including the one whose listener threw.
    EXPECT_ANY_THROW(Session().SetCombatPhase(false));
    for (const AbilitySystemComponent* unit : units) EXPECT_EQ(unit->GetLooseTagCount(inCombat), 0);
    // The listener must outlive its unit.
    Quit();
}

TEST_F(SessionInPlay, AMechanismThatAlwaysFailsIsLoggedOnceAndStarvesNobody) {
    struct Mechanism final : ITowerMechanicDispatchTarget {
        bool fails = false;
        int ticks = 0;
        bool IsDispatchActive() const override { return true; }
        void RefreshWeightDependentBonus() override {}
        void RefreshCoinDependentBonus() override {}
        void Tick(float) override {
            ++ticks;
            if (fails) ThrowInvalidOperation("jammed");
        }
    } jammed, sound;
    jammed.fails = true;
    StartAtFirstShop(*this);
    TowerMechanicDispatchService& dispatch = *Session().TowerMechanics()->Dispatch();
    // The failing mechanism is registered first, so the sound one has a failure ahead of it in the
    // list. Both registrations are held to the end of the test.
    const auto first = dispatch.Register(jammed), second = dispatch.Register(sound);
    {
        // The capture covers the first frame only, where exactly one error is expected.
        const LogCapture log;
        Step();
        EXPECT_EQ(log.Count(LogType::Error), 1);
    }
    // A second error in the log would fail the test.
    Step(4);
    // One frame inside the capture and four after it make five, so the sound mechanism has missed
    // none.
    EXPECT_EQ(sound.ticks, 5);
}

// Effects, their modifiers, tags, sources and schedules come and go with each hit, and with each death.
TEST_F(SessionInPlay, AFightLeavesAllTablesOfTheAbilitySystemInOrder) {
    StartOnOpenBoard(*this);
    int x = 0;
    // Places the four guns at x = 0, 3, 6 and 9, so they do not share cells.
    for (const char* gun : {"T_PoisonGun", "T_IceShooter", "T_FrostVenomInjector", "T_Pistol"})
        PutUnit(*this, gun, {3 * x++, 0});
    StartFight(*this);
    const GameplayTagId inCombat = Session().Content().statusDefinitions.CombatPhaseTag;
    std::int32_t mostEffects = 0;
    for (int frame = 0; frame < 600; ++frame) {
        // Over 600 frames this adds ten enemies, at frames 0, 60 and so on to 540, so hits and
        // deaths keep coming.
        if (frame % 60 == 0) SpawnNearDragon();
        Step();
        GameplayAbilitySystemWorld& world = *Session().World();
        // Checked before Validate, as the tables can be expected to agree only when the world is
        // not in the middle of a change.
        ASSERT_TRUE(world.IsAtSafePoint());
        ASSERT_NO_THROW(world.Validate());
        world.Entities().ForEachActive([&](const AbilitySystemComponent& unit) {
            // Ability systems that are not operational, or whose owner is no object in the map,
            // are not held to the combat tag. The ASSERT below leaves only this lambda, so the
            // walk over the other units goes on.
            if (!unit.IsOperational() || !Session().EntityMap()->TryGetObject(unit.Owner())) return;
            mostEffects = std::max(mostEffects, unit.ActiveEffectCount());
            // The last of the wave may fall before the time is up.
            ASSERT_EQ(unit.GetLooseTagCount(inCombat), Session().CombatPhaseActive() ? 1 : 0)
                << "frame " << frame;
        });
    }
    // Without a single effect seen, all the checks above would have passed on empty tables.
    EXPECT_GT(mostEffects, 0);
}

// Here the level drives the phase and the test never sets it, so this covers the link between the
// two: off in the shop, on in the fight, off after the win.
TEST_F(SessionInPlay, TheCombatPhaseFollowsTheLevel) {
    StartAtFirstShop(*this);
    EXPECT_FALSE(Session().CombatPhaseActive());
    StartFight(*this);
    EXPECT_TRUE(Session().CombatPhaseActive());
    WinFight(*this);
    EXPECT_FALSE(Session().CombatPhaseActive());
}

}  // namespace
}  // namespace game

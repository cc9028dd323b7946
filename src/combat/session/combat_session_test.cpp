#include "combat/session/combat_session.h"

#include "combat/session/gameplay_entity_map.h"
#include "combat/session/gameplay_runtime_composition_root.h"
#include "economy/shop_controller.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/waves/spawn_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

namespace game {
namespace {

class SessionInPlay : public PlayFixture {
protected:
    static CombatSession& Session() { return *LevelManager::CurrentSession(); }
    static TransitionManager& Scenes() { return *TransitionManager::Instance(); }

    // Within reach of the dragon and the princess.
    static EnemyBase& SpawnNearDragon() {
        return *SpawnManager::Instance()->SpawnEnemy("Strong",
                                                     DragonUnit().Transform().Position() + Vector3{2.5f, 0});
    }
};

TEST_F(SessionInPlay, NothingOfASessionOutlivesItsScene) {
    Start();
    for (int visit = 0; visit < 10; ++visit) {
        SCOPED_TRACE(visit);
        WaitForState(*this, LevelState::Shop);
        const std::weak_ptr<CombatSession> session = Session().weak_from_this();
        if (visit % 2) {
            StartFight(*this);
            SpawnNearDragon();
            ASSERT_TRUE(RunUntil([] { return BulletWorldDriver::Instance()->ActiveCount() > 0; }));
        }
        ChangeScene(*this, Scenes().campIndex);
        EXPECT_TRUE(session.expired());
        EXPECT_EQ(BulletWorldDriver::Instance(), nullptr);
        ChangeScene(*this, Scenes().gameplayIndex);
    }
}

TEST_F(SessionInPlay, ASessionEndedFromInsideAHitWaitsForTheBulletsTick) {
    StartAtFirstShop(*this);
    StartFight(*this);
    auto& root = Find<GameplayRuntimeCompositionRoot>();
    const std::shared_ptr<CombatSession> session = Session().shared_from_this();
    bool wasAliveInTheHit = false;
    const Subscription hit = SpawnNearDragon().OnHPChanged.Subscribe([&](DamageInfo&) {
        if (!root.IsEnabled() || !root.bulletWorldDriver->IsTicking()) return;
        root.SetEnabled(false);
        wasAliveInTheHit = session->IsCurrentSession();
    });
    ASSERT_TRUE(RunUntil([&] { return !root.IsEnabled(); }));
    EXPECT_TRUE(wasAliveInTheHit);
    EXPECT_TRUE(session->ShutdownCompleted());
    EXPECT_EQ(LevelManager::CurrentSession(), nullptr);
}

TEST_F(SessionInPlay, UnitsThatAreGoneAreInNoTable) {
    StartOnOpenBoard(*this);
    const std::size_t entities = Session().EntityMap()->EntityCount();
    GridUnit& tower = PutUnit(*this, "T_Pistol", {0, 0});
    const std::int32_t towerId = tower.Object().InstanceId();
    EXPECT_TRUE(Session().Remembers(towerId));
    ShopController::Instance()->Sell(&tower);
    Run(1);
    EXPECT_FALSE(Session().Remembers(towerId));
    EXPECT_EQ(Session().EntityMap()->EntityCount(), entities);

    StartFight(*this);
    const Ref<EnemyBase> enemy = SpawnNearDragon();
    const EntityHandle entity = Session().EntityMap()->GetRegisteredEntity(&enemy->Object());
    ASSERT_TRUE(Session().IsValidEntity(entity));
    ASSERT_TRUE(RunUntil([&] { return !Session().IsValidEntity(entity); }, 30));
    EXPECT_EQ(Session().EntityMap()->TryGetEnemy(entity), nullptr);
    WinFight(*this);
    Run(3);
    // A win that is declared leaves the wave's own enemies standing.
    EXPECT_EQ(Session().EntityMap()->EntityCount(), entities + World().FindAll<EnemyBase>().size());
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
    const auto first = dispatch.Register(jammed), second = dispatch.Register(sound);
    {
        const LogCapture log;
        Step();
        EXPECT_EQ(log.Count(LogType::Error), 1);
    }
    // A second error in the log would fail the test.
    Step(4);
    EXPECT_EQ(sound.ticks, 5);
}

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

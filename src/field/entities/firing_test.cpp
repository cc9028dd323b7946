/*
 * Checks how a gun turns its record into bullets: the timing of shots and loads, the fan of
 * directions, replaced and decorated attacks, and the choice of targets. Most tests take a gun
 * that doesn't attack by itself, set `lockedTargets` by hand and call `ExecuteAttack`, so that
 * each bullet comes from a known call. Modifiers wrap the base attack in a chain, while an
 * override takes the place of the base attack itself. Tests of timing and detection let the game
 * run instead, and need time to pass after a dummy is put down before they ask about it.
 */
#include "engine/base/log.h"
#include "engine/time/frame_clock.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/entities/special_attack_strategies.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/physics2d/light_body.h"
#include "testing/play_mechanisms.h"

#include <cmath>

namespace game {
namespace {

// Makes each attack send off one bullet more. A test hands it over without a wrapped attack or
// solver, which `ExecuteAttack` would dereference, so it can attack only after `Rebuild` has made
// a copy bound to both. Several of them in a chain add up.
class AddsABullet final : public AttackDecorator {
public:
    explicit AddsABullet(AttackSolverPtr wrapped = {}, TowerAttackSolver_Bullet* solver = nullptr)
        : AttackDecorator(std::move(wrapped), solver) {}
    AttackSolverPtr Rebuild(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver) override {
        return std::make_shared<AddsABullet>(std::move(wrapped), solver);
    }
    void ExecuteAttack() override { _solver->ExecuteWithAdditionalProjectiles(*_wrapped, 1); }
};

// Stands in for a base attack and fires nothing, so the count shows which of several attacks was
// carried out.
struct CountsAttacks final : IAttackSolver {
    void ExecuteAttack() override { ++attacks; }
    int attacks = 0;
};

class Firing : public MechanismFixture {
protected:
    // A gun without random spread, whose record the test changes.
    TowerBase& Gun(FunctionRef<void(TowerDataSO&)> change, Vector2Int cell = kHere) {
        // The rising number gives each gun an id, and so a record, of its own; a change for one
        // gun doesn't reach the next.
        TowerBase& gun = Tower({.id = Format("T_TestGun{0}", ++guns_)}, cell);
        gun.Data()->RandomBulletSplitAngle = 0;
        change(*gun.Data());
        // The gun was made from the record before the change, so it has to load it once more.
        gun.LoadData(gun.Data());
        return gun;
    }
    // It attacks only when the test says so.
    TowerAttackSolver_Bullet& IdleGun() {
        TowerAttackSolver_Bullet& solver =
            *Gun([](TowerDataSO& gun) { gun.BulletSplitAngle = 10; }).attackSolver;
        // Comes before the fight starts, or the gun could get a shot off by itself.
        solver.SuppressAutomaticAttacks();
        Fight();
        return solver;
    }
    // The directions, in degrees, of the bullets that `attack` sends off.
    static std::vector<int> AnglesOf(FunctionRef<void()> attack) {
        // A reference to the live list, not a copy: bullets that the attack adds at its end are
        // those from the old size on.
        const auto& bullets = BulletWorldDriver::Instance()->ActiveBullets();
        std::size_t next = bullets.size();
        attack();
        std::vector<int> angles;
        for (; next < bullets.size(); ++next) {
            const Vector2 way = bullets[next]->Motion.Direction;
            angles.push_back(RoundToInt(std::atan2(way.y, way.x) * kRadiansToDegrees));
        }
        return angles;
    }

private:
    int guns_ = 0;
};

// A plain gun needs clip / speed + load for a clip, as in 3 / 2 + 1.5 = 3 seconds. A charging gun
// saves one interval between shots: 2 / 2 + 1.5 = 2.5. The last row expects 0.1 although its load
// is only 0.05, so a load has a lower bound.
TEST_F(Firing, TheShotsFollowFromSpeedClipAndLoadAtEveryFrameRate) {
    struct Row {
        float speed;
        int clip;
        float load;
        bool charges;
        double clipSeconds;
        int shots = 0;
    } rows[] = {{2, 3, 1.5f, false, 3}, {2, 3, 1.5f, true, 2.5}, {1, 1, 0, false, 1},
                {4, 30, 2, false, 9.5}, {0.5f, 1, 3, true, 3},   {1, 1, 0.05f, true, 0.1}};
    SubscriptionBag counters;
    int index = 0;
    TowerBase* gun = nullptr;
    for (Row& row : rows) {
        const auto change = [&](TowerDataSO& record) {
            record.AttackSpeed = row.speed;
            record.ClipCapacity = row.clip;
            record.LoadDuration = row.load;
            // Wide enough for one dummy to be in reach of all the guns, which stand on different
            // cells.
            record.AttackRange = 8;
            if (row.charges) record.MechanismExplanationTypes = {MechanismExplanationType::Charging};
        };
        gun = &Gun(change, {1, index++});
        counters += gun->OnTowerAttack.Subscribe([&row] { ++row.shots; });
    }
    Fight();
    for (const double framesASecond : {30.0, 60.0, 144.0}) {
        SCOPED_TRACE(framesASecond);
        // Longer steps of the game's time are to it what fewer frames are.
        const double scale = framesASecond * kFrameSeconds;
        // The time scale and the length of the run cancel out. With steps of 1/60 second, 30
        // frames a second give a scale of 0.5: time goes twice as fast, and half as many steps
        // cover the same game time.
        World().Clock().SetTimeScale(static_cast<float>(1 / scale));
        // Gives loads left from the pass before time to end, as the longest in the table takes 3
        // seconds. The counters are cleared only afterwards.
        Run(4 * scale);
        for (Row& row : rows) row.shots = 0;
        EnemyBase& dummy = DummyNear(*gun, {-3, -2});
        constexpr double kSeconds = 18.9;
        Run(kSeconds * scale);
        for (const Row& row : rows) {
            SCOPED_TRACE(row.clipSeconds);
            const double clips = std::floor(kSeconds / row.clipSeconds),
                         rest = kSeconds - clips * row.clipSeconds;
            // The first shot of a clip leaves at its start, hence the 1. In the first row 18.9
            // seconds hold 6 clips and a rest of 0.9, which gives floor(1.8) + 1 = 2 shots, so 6 *
            // 3 + 2 = 20 in all.
            const double ofLastClip = std::min<double>(row.clip, std::floor(rest * row.speed) + 1);
            EXPECT_NEAR(row.shots, clips * row.clip + ofLastClip, 1);
        }
        dummy.Recycle();
    }
}

TEST_F(Firing, ABulletThatCannotFlyNamesItsReason) {
    TowerAttackSolver_Bullet& solver = IdleGun();
    engine::LogCapture log;
    solver.SpawnBulletAuto(solver.BulletPrefab.Get(), {}, nullptr, {}, false, nullptr);
    // The warning says in Chinese that the spawn failed because the bullet has no direction of
    // flight, and names the prefab.
    EXPECT_TRUE(log.Has(engine::LogType::Warning, "BulletRuntime 生成失败: " + solver.BulletPrefab->Name() +
                                                      "，原因: 子弹没有飞行方向"));
}

TEST_F(Firing, ALoadCanBeHastenedStretchedAndFinished) {
    TowerAttackSolver_Bullet& solver = *Gun([](TowerDataSO& gun) {
                                            gun.ClipCapacity = 1;
                                            gun.LoadDuration = 2;
                                        }).attackSolver;
    Fight();
    DummyNear(solver);
    ASSERT_TRUE(RunUntil([&] { return solver.IsLoading(); }));
    Run(1);
    EXPECT_NEAR(solver.RemainingLoadDuration(), 1, 0.04);
    solver.SuppressAutomaticAttacks();
    Run(0.5);
    solver.RestoreAutomaticAttacks();
    solver.RefreshLoadDuration(4);
    // The load stands still while attacks are suppressed, and a new duration keeps the share that
    // is left: 1 of 2 seconds becomes 2 of 4. The tolerance doubles with it.
    EXPECT_NEAR(solver.RemainingLoadDuration(), 2, 0.08);
    solver.AccelerateLoad(10);
    // Hastening by far more than what is left stops at 0.1 seconds; only `CompleteLoad` ends the
    // load at once.
    EXPECT_NEAR(solver.RemainingLoadDuration(), 0.1, 0.001);
    solver.CompleteLoad();
    EXPECT_FALSE(solver.IsLoading());
}

TEST_F(Firing, DecoratorsWidenTheFanAndAnExternalAttackLeavesNoTrace) {
    TowerAttackSolver_Bullet& solver = IdleGun();
    const TargetList targets{DummyNear(solver, {2, 0}).Object()};
    solver.lockedTargets = targets;
    const auto fan = [&] { return AnglesOf([&] { solver.ExecuteAttack(); }); };
    const auto first = std::make_shared<AddsABullet>();
    EXPECT_EQ(fan(), (std::vector{0}));
    solver.AddAttackModifier(first);
    EXPECT_EQ(fan(), (std::vector{0, 10}));
    solver.AddAttackModifier(std::make_shared<AddsABullet>());
    // Bullets stand 10 degrees apart. An odd number lies evenly around the target, and an even one
    // has its extra bullet on the positive side.
    EXPECT_EQ(fan(), (std::vector{-10, 0, 10}));

    const auto fromBelow = [&](float distance) {
        const Vector3 origin = targets.front()->Transform().Position() - Vector3(0, distance);
        return AnglesOf([&] { solver.ExecuteExternalAttack(targets, origin, nullptr, nullptr, 1); });
    };
    // One bullet of the gun, two from the modifiers and one from the last argument make four,
    // around 90 degrees because the target is straight above the origin.
    EXPECT_EQ(fromBelow(2), (std::vector{80, 90, 100, 110}));
    // Only the origin differs from the call before, so the reach is measured from there and not
    // from the gun.
    EXPECT_EQ(fromBelow(5), std::vector<int>());
    solver.RemoveModifierByID(first->ModifierID());
    // One modifier is left, and neither the origin nor the additional bullet of the external
    // attacks has stayed behind.
    EXPECT_EQ(fan(), (std::vector{0, 10}));
}

TEST_F(Firing, OnlyItsOwnerClearsAnOverrideAndATemporaryOneLastsOneAttack) {
    TowerAttackSolver_Bullet& solver = IdleGun();
    solver.lockedTargets = {DummyNear(solver).Object()};
    const auto older = std::make_shared<CountsAttacks>(), newer = std::make_shared<CountsAttacks>();
    solver.SetBaseAttackOverride("Test", older);
    solver.SetBaseAttackOverride("Test", newer);
    // `newer` has taken over the same key, so clearing it in the name of `older` changes nothing.
    solver.ClearBaseAttackOverride("Test", older.get());
    solver.TempReplaceBaseStrategy(older);
    // The temporary attack serves the first of the three; the other two fall back to `newer`.
    for (int attack = 0; attack < 3; ++attack) solver.ExecuteAttack();
    EXPECT_EQ(older->attacks, 1);
    EXPECT_EQ(newer->attacks, 2);
    solver.ClearBaseAttackOverride("Test", newer.get());
    EXPECT_EQ(AnglesOf([&] { solver.ExecuteAttack(); }).size(), 1u);
}

TEST_F(Firing, EveryThirdShotOfAnIceColumnIsTwiceAsStrong) {
    TowerAttackSolver_Bullet& solver = IdleGun();
    const EnemyBase& dummy = DummyNear(solver);
    solver.lockedTargets = {dummy.Object()};
    solver.AddAttackModifier(
        std::make_shared<IceColumnAttackDecorator>(nullptr, nullptr, 2, solver.BulletPrefab.Get()));
    // Two rounds of three show that the count starts again after the strong shot.
    for (const int damage : {10, 10, 20, 10, 10, 20}) {
        const std::int64_t before = HealthLost(dummy);
        solver.ExecuteAttack();
        // The bullet needs time to land before the lost health is read.
        Run(0.4);
        EXPECT_EQ(HealthLost(dummy) - before, damage);
    }
}

TEST_F(Firing, BulletsInALineLeaveOneByOneWhileTheirTargetLasts) {
    TowerAttackSolver_Bullet& solver = IdleGun();
    EnemyBase& dummy = DummyNear(solver, {-3, 0});
    solver.lockedTargets = {dummy.Object()};
    solver.BulletSpawnArrangeType = EMutilBulletSpawnArrange::aline;
    // Three more bullets make four in all, so two are still waiting when the dummy goes away.
    for (int extra = 0; extra < 3; ++extra) solver.AddAttackModifier(std::make_shared<AddsABullet>());
    int bullets = 0;
    const Subscription counter = solver.OnRuntimeSpawnCaptureBuilt.Subscribe(
        [&](BulletRuntimeSpawnCapture&, SceneObject*) { ++bullets; });
    solver.ExecuteAttack();
    Run(0.05);
    EXPECT_EQ(bullets, 1);
    Run(0.1);
    EXPECT_EQ(bullets, 2);
    dummy.Recycle();
    Run(0.5);
    EXPECT_EQ(bullets, 2);
}

TEST_F(Firing, TargetsComeNearestFirstAfterThoseChosenByHand) {
    TowerAttackSolver_Bullet& solver = IdleGun();
    DetectTargetCompBase& detector = *solver.TargetDetector;
    SceneObject &far = DummyNear(solver, {3.5f, 0}).Object(), &close = DummyNear(solver).Object(),
                &between = DummyNear(solver, {0, 2.5f}).Object(),
                &beyond = DummyNear(solver, {-6, 0}).Object();
    Run(0.2);
    EXPECT_EQ(detector.GetTargets(1), (TargetList{close}));
    EXPECT_EQ(detector.GetTargets(9), (TargetList{close, between, far}));
    detector.preferTargets = {beyond, far};
    // `beyond` is preferred but out of range, so it is left out. `far` moves to the front, and the
    // nearest one fills the second place.
    EXPECT_EQ(detector.GetTargets(2), (TargetList{far, close}));
    // Without this `far` would come first in any case, and the check of the sorting mode would
    // prove nothing.
    detector.preferTargets.clear();
    detector.SetSortingMode(DetectionSortingMode::ByDistanceFromBasement);
    EXPECT_EQ(detector.GetTargets(1), (TargetList{far}));

    solver.SetManualLockedTarget(&beyond);
    // A target chosen by hand counts as long as it lives, even out of range, while the lock is on
    // `close`. Once it has been recycled the answer is false.
    EXPECT_TRUE(solver.RefreshManualAttackTarget());
    EXPECT_EQ(solver.lockedTargets, (TargetList{close}));
    beyond.Get<EnemyBase>().Recycle();
    EXPECT_FALSE(solver.RefreshManualAttackTarget());
}

TEST_F(Firing, AnEnemyThatComesBackFromItsPoolElsewhereIsNoTarget) {
    TowerAttackSolver_Bullet& solver = IdleGun();
    EnemyBase& first = DummyNear(solver);
    Run(0.1);
    ASSERT_TRUE(solver.TargetDetector->HasFoundedTargets());
    first.Recycle();
    Run(0.1);
    // A recycled enemy may come back as the same object, so a detector that only remembered the
    // object would still count it as found. Several dummies make it likelier that the pooled one
    // is among them.
    for (const float y : {-1.0f, 0.0f, 1.0f}) DummyNear(solver, {12, y});
    Run(0.1);
    EXPECT_FALSE(solver.TargetDetector->HasFoundedTargets());
}

TEST_F(Firing, TheRangeShowsWhileThePointerRestsOnTheGun) {
    const TowerBase& gun = Gun([](TowerDataSO&) {}, {3, 3});
    const SceneObject& ring = *gun.attackSolver->TargetDetector->DetectorSigner();
    MoveTo(gun);
    Step();
    EXPECT_TRUE(ring.IsActive());
    // The scale of the ring is its diameter, so half of it is the range.
    EXPECT_FLOAT_EQ(ring.Transform().WorldScale().x / 2, gun.Data()->AttackRange);
    gun.attackSolver->SuppressAutomaticAttacks();
    MoveTo(AimAtCell({9, 1}));
    EXPECT_FALSE(ring.IsActive());
}

}  // namespace
}  // namespace game

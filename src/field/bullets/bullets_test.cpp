#include "combat/content/towers/laser_tower_theme.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/enumerators.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/bullets/laser_tower_runtime_service.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "run/loop/time_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

namespace game {
namespace {

using Rule = ProjectileHitRuleType;

constexpr std::int32_t kHealth = 1000;
// Clear of the dragon and of the tower.
constexpr float kLane = 3;

class Bullets : public PlayFixture {
protected:
    // A fight with this one tower. It shoots only when it is told to.
    void StartWith(const std::string& towerId = "T_Pistol") {
        StartOnOpenBoard(*this);
        tower = &PutUnit(*this, towerId, {1, 3}).Get<TowerBase>();
        StartEmptyFight(*this);
        CeaseFire(*this);
        tower->attackSolver->SetEnabled(false);
        Run(1);
    }
    EnemyBase& Dummy(Vector2 position) {
        EnemyBase& enemy = PutEnemy(*this, "Common", position);
        enemy.FillHpTo(kHealth);
        enemy.Rb()->SetBodyType(LightBodyType::Static);
        Step();
        return enemy;
    }
    static std::int32_t Lost(const EnemyBase& enemy) { return kHealth - enemy.Hp(); }

    // Along the lane, to the right.
    void Shoot(BulletInfo info = {}, BulletRuntimeSpawnOptions options = {}) {
        info.standPoint = UnitStandPoint::Gun;
        if (info.damage == 0) info.damage = 10;
        options.BulletObjectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet").Get();
        options.BulletInfo = &info;
        options.SourceTower = tower;
        options.SpawnPosition = {-4, kLane, 0};
        options.Direction = {1, 0};
        ASSERT_TRUE(BulletRuntimeSpawnUtility::Spawn(options));
    }
    void ShootWith(ProjectileHitRuleSpec rule) {
        rule.SourceTower = tower;
        Shoot({}, {.HasExtraHitRule = true, .ExtraHitRule = rule});
    }
    static const std::vector<BulletRuntime*>& Flying() {
        return BulletWorldDriver::Instance()->ActiveBullets();
    }
    void Finish() {
        ASSERT_TRUE(RunUntil([] { return Flying().empty(); }, 20));
    }

    TowerBase* tower = nullptr;
};

TEST_F(Bullets, PierceInOrderAndHitEachEnemyOnceAlsoWhenFast) {
    StartWith();
    const EnemyBase* row[] = {&Dummy({2, kLane}), &Dummy({-2, kLane}), &Dummy({0, kLane})};
    std::int32_t shots = 0;
    for (const float speed : {5.0f, 30.0f, 120.0f}) {
        Shoot({.speed = speed, .PenetrationNum = 1});
        Finish();
        ++shots;
        EXPECT_EQ(Lost(*row[1]), 10 * shots) << speed;
        EXPECT_EQ(Lost(*row[2]), 10 * shots) << speed;
        EXPECT_EQ(Lost(*row[0]), 0) << speed;
    }
    Shoot({.CriHitRate = 100, .CriHitDamage = 2.5f, .PenetrationNum = -1});
    Finish();
    EXPECT_EQ(Lost(*row[0]), 25);
}

TEST_F(Bullets, AnAreaPulsesByItsIntervalAndNothingMovesInAPause) {
    StartWith();
    const EnemyBase &inside = Dummy({3, -kLane}), &outside = Dummy({5, -kLane});
    BulletInfo info{.standPoint = UnitStandPoint::Gun, .damage = 7};
    ASSERT_TRUE(BulletRuntimeSpawnUtility::SpawnAreaBullet(
        {.objectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_Invisible").Get(),
         .info = &info,
         .sourceTower = tower,
         .position = {3.5f, -kLane, 0},
         .lifeSpan = 1.2f,
         .tickInterval = 0.5f,
         .damageEachTargetOnlyOnce = false}));
    Shoot();
    Step(2);
    Find<TimeManager>().PauseGame();
    Step();
    const Vector2 place = Flying().back()->Motion.Position;
    Run(2);
    EXPECT_EQ(Flying().back()->Motion.Position, place);
    EXPECT_EQ(Lost(inside), 7);
    Find<TimeManager>().ResumeGame();
    Finish();
    EXPECT_EQ(Lost(inside), 21);
    EXPECT_EQ(Lost(outside), 0);
}

TEST_F(Bullets, ExplosionsReachTheNeighboursOnceAndNobodyElse) {
    StartWith();
    Dummy({0, kLane});
    const EnemyBase &near = Dummy({0, kLane + 0.9f}), &far = Dummy({3, kLane + 0.9f});
    for (const Rule type : {Rule::ExplosiveGunpowderOnFirstHit, Rule::BurstfrostExplosionOnFirstHit,
                            Rule::VoidMatterExplosionOnFirstHit}) {
        const std::int32_t before = Lost(near);
        ShootWith({.Type = type, .Radius = 1.5f, .Damage = 30});
        ASSERT_TRUE(RunUntil([&] { return Lost(near) > before; }, 2));
        Step(6);
        if (type == Rule::ExplosiveGunpowderOnFirstHit) SavePicture("bullets-explosion");
        Finish();
        EXPECT_EQ(Lost(near) - before, 30);
    }
    EXPECT_EQ(Lost(far), 0);
}

// A template that is missing, or an area that can't be made, is only a warning in the game.
TEST_F(Bullets, EveryRuleRunsWithItsContentAndComesToAnEnd) {
    StartWith();
    const LogCapture log;
    for (const Rule type : std::span(kEvery<Rule>).first(static_cast<std::size_t>(Rule::Count))) {
        SCOPED_TRACE(EnumeratorName(type));
        const Ref<EnemyBase> enemies[] = {Dummy({-3, kLane}), Dummy({-3, kLane + 0.8f})};
        ShootWith({.Type = type,
                   .Radius = 1.5f,
                   .Chance = 100,
                   .Percent = 50,
                   .Factor = 1,
                   .Strength = 1,
                   .Damage = 2,
                   .MostDamage = 2,
                   .Stacks = 2,
                   .Amount = 2,
                   .Requirement = 1,
                   .Count = 2,
                   .Duration = 0.4f,
                   .TickInterval = 0.2f,
                   .WeightStep = 1});
        Step(16);
        if (type == Rule::BlackHoleMakerOnFinalHit) SavePicture("bullets-black-hole");
        Finish();
        for (const Ref<EnemyBase>& enemy : enemies)
            if (enemy && !enemy->IsDead()) HitEnemy(*enemy, 100 * kHealth);
    }
    for (const LogEntry& entry : log.Entries()) EXPECT_EQ(entry.type, LogType::Log) << entry.message;
}

TEST_F(Bullets, ABouncingShotComesBackFromTheEdgeStronger) {
    StartWith();
    const EnemyBase& behind = Dummy({-6, kLane});
    BulletEffectPools pools;
    const std::size_t idle = pools.boundaryBounces.Count();
    Shoot({.speed = 30}, {.ExtraRuntimeEffect = ProjectileBoundaryBounceRuntimeEffect::Rent(pools, 50, 1)});
    Finish();
    EXPECT_EQ(Lost(behind), 15);
    EXPECT_EQ(pools.boundaryBounces.Count(), idle);
}

TEST_F(Bullets, AFailingEffectCostsNoOtherBulletItsHit) {
    struct Failing : IBulletRuntimeEffect {
        void OnHit(BulletRuntime&, const BulletHitContext&, BulletWorld&) override {
            ThrowInvalidOperation("broken effect");
        }
    };
    StartWith();
    const EnemyBase& enemy = Dummy({0, kLane});
    Shoot({}, {.ExtraRuntimeEffect = std::make_shared<Failing>()});
    Shoot({.damage = 100});
    const LogCapture log;
    Finish();
    EXPECT_EQ(log.Count(LogType::Exception) + log.Count(LogType::Error), 1);
    EXPECT_GE(Lost(enemy), 100);
}

class Lasers : public Bullets {
protected:
    void StartAs(LaserTowerConfiguration config) {
        StartWith("T_LaserGun");
        config.beamStartColor = LaserTowerVisualTheme::BluePink.start;
        config.beamEndColor = LaserTowerVisualTheme::BluePink.end;
        Service().SetLaserTowerPassiveConfig(tower->CombatEntity(), config);
    }
    LaserTowerRuntimeService& Service() const { return *tower->TowerMechanics()->LaserTowers(); }
    Vector2 Muzzle() const { return tower->Transform().Position().XY(); }
    void FireAt(const EnemyBase& enemy) {
        tower->attackSolver->lockedTargets = {enemy.Object()};
        tower->attackSolver->ExecuteAttack();
    }
};

TEST_F(Lasers, TheLaserGunBurnsThroughARowByItself) {
    StartWith("T_LaserGun");
    const EnemyBase &first = Dummy(Muzzle() + Vector2{0, 2}), &second = Dummy(Muzzle() + Vector2{0, 3});
    tower->attackSolver->SetEnabled(true);
    ASSERT_TRUE(RunUntil([&] { return Lost(second) > 0; }));
    EXPECT_EQ(Lost(first), Lost(second));
    EXPECT_TRUE(Flying().front()->Effects.FindFirst<LaserProjectileEffect>());
    Step(4);
    SavePicture("bullets-laser");
}

TEST_F(Lasers, EachBounceAtTheEdgeIsPaidForAndRaisesTheDamage) {
    StartAs({.kind = LaserTowerKind::DazzleSphere,
             .useScreenEdgeLength = true,
             .boundaryBounceEnabled = true,
             .baseBounceCount = 2,
             .bounceDamageBonusPercent = 20});
    FireAt(Dummy(Muzzle() + Vector2{1, 3}));
    ASSERT_EQ(Flying().size(), 1u);
    BulletRuntime& beam = *Flying().front();
    beam.Combat.Damage = 10;
    const auto& effect = *beam.Effects.FindFirst<LaserProjectileEffect>();
    ASSERT_TRUE(RunUntil([&] { return effect.RemainingBounces() == 1; }));
    EXPECT_EQ(beam.Combat.Damage, 12);
    ASSERT_TRUE(RunUntil([&] { return effect.RemainingBounces() == 0; }));
    EXPECT_EQ(beam.Combat.Damage, 15);
    Finish();
}

TEST_F(Lasers, TheGoldlineFollowsTheCoinsUntilItIsSomethingElse) {
    StartAs({.kind = LaserTowerKind::GoldlineBeam,
             .coinUnitForAttack = 10,
             .attackPercentPerCoinUnit = 2,
             .coinUnitForLaser = 10,
             .laserPerCoinStep = 1,
             .maximumCoinLaserBonus = 2});
    const float base = tower->ReadAttributeInput(EUnitProperty::Atk, EPropertyBonusType::BaseValue);
    Service().SetLaserTowerTagMagnitudes(tower, 1, 0);
    VirtualCoinManager::Register(1, 35 - VirtualCoinManager::EffectiveCoin());
    EXPECT_NEAR(tower->ReadPropertyValue(EUnitProperty::Atk), base * 1.09f, 0.001f);
    FireAt(Dummy(Muzzle() + Vector2{0, 3}));
    EXPECT_EQ(Flying().size(), 3u);

    Service().SetLaserTowerPassiveConfig(tower->CombatEntity(), {});
    EXPECT_EQ(tower->ReadPropertyValue(EUnitProperty::Atk), base);
}

TEST_F(Lasers, TheAegisGainsArmorAndBouncesOnlyFromItsOwnKills) {
    StartAs({.kind = LaserTowerKind::PrismAegis,
             .armorOnKill = 6,
             .armorThreshold = 3,
             .bouncePerArmorStep = 1,
             .maximumArmorBounceBonus = 5});
    HitEnemy(Dummy({4, kLane}), 2 * kHealth);
    EXPECT_EQ(tower->Armor(), 0);
    EnemyBase& prey = Dummy(Muzzle() + Vector2{0, 2});
    HitEnemy(prey, kHealth - 1);
    FireAt(prey);
    Finish();
    EXPECT_EQ(tower->Armor(), 6);
    EXPECT_EQ(Service().GetBounceCount(&tower->Object()), 2);
}

}  // namespace
}  // namespace game

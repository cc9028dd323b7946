#include "catalog/records/enemy_data.h"
#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/content/towers/laser_tower_theme.h"
#include "combat/session/session_screen_bounds_cache.h"
#include "combat/statuses/projectile_status_service.h"
#include "engine/base/log.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/layers.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "field/bullets/bullet_trail_visual.h"
#include "field/bullets/enemy_projectile_bounce_rules.h"
#include "field/bullets/laser_tower_runtime_service.h"
#include "field/bullets/shooting_range_fixture.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_collider.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "run/loop/time_manager.h"
#include "testing/play_grid.h"

#include <filesystem>
#include <fstream>
#include <regex>
#include <set>

namespace game {
namespace {

using GeneKind = LinkedProjectileRuleKind;

class BulletFlight : public ShootingRange {};

TEST_F(BulletFlight, NoSpeedCarriesAShotThroughAThinEnemyAtTwentyFramesASecond) {
    EnemyBase* row[] = {&Dummy({3.1f, 0}), &Dummy({0.37f, 0}), &Dummy({1.9f, 0})};
    for (EnemyBase* enemy : row)
        for (auto* body : enemy->Object().GetAllBelow<LightCircleCollider2D>()) body->SetRadius(0.03f);
    Find<TimeManager>().SetTimeScaleTo(3);
    Step(2);
    ASSERT_FLOAT_EQ(World().Clock().Delta(), 1.0f / 20);
    std::int32_t shots = 0;
    for (const float speed : {5.0f, 14.0f, 37.0f, 120.0f, 333.0f, 900.0f}) {
        Shoot({.speed = speed, .damage = 10, .PenetrationNum = 1});
        WaitForQuiet();
        ++shots;
        EXPECT_EQ(Lost(*row[1]), 10 * shots) << speed;
        EXPECT_EQ(Lost(*row[2]), 10 * shots) << speed;
        EXPECT_EQ(Lost(*row[0]), 0) << speed;
    }
}

TEST_F(BulletFlight, AShotBurstsOnTheBodyOfAFlierAndNotOnHisShadow) {
    EnemyBase& flier = Dummy();
    GiveTrait(flier, "GE_ET_Fly");
    Run(0.2);
    Shoot();
    ASSERT_TRUE(RunUntil([this] { return TryFind("FX_Hit(Clone)") != nullptr; }));
    const float burst = Find("FX_Hit(Clone)").Transform().Position().y;
    EXPECT_NEAR(burst, flier.Sr()->Bounds().center.y, 0.1f);
    EXPECT_GT(burst, flier.Transform().Position().y + 0.2f);
}

TEST_F(BulletFlight, WhatIsFiredWhileTimeStandsStillWaitsWithItsDamage) {
    const EnemyBase& enemy = Dummy();
    Find<TimeManager>().PauseGame();
    Step();
    Shoot({.speed = 1}, {.SpawnPosition = kMark});
    Shoot({.speed = 0.01f, .damage = 7},
          {.BulletObjectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_Explosion").Get(),
           .SpawnPosition = kMark,
           .OverrideTickInterval = true});
    Run(1);
    EXPECT_EQ(Lost(enemy), 0);
    Find<TimeManager>().ResumeGame();
    WaitForQuiet();
    EXPECT_EQ(Lost(enemy), kDamage + 7);
}

// A shot born of another hits at once, and then once more meets whom it stands in.
TEST_F(BulletFlight, ADerivedShotPiercesAnEnemyOnceHoweverLongTimeStoodStillAfterItsBirth) {
    const EnemyBase& enemy = Dummy();
    std::int32_t shots = 0;
    for (const int pausedFrames : {0, 1, 5}) {
        BulletRuntime& parent = Shoot({.speed = 5, .PenetrationNum = 3}, {.SpawnPosition = {-1, 5}});
        Step(2);
        ASSERT_TRUE(AllBullets().TrySpawnDerivedBullet(&parent, {1, 0}, kMark, 7));
        ++shots;
        ASSERT_EQ(Lost(enemy), 7 * shots);
        if (pausedFrames > 0) {
            Find<TimeManager>().PauseGame();
            Step(pausedFrames);
            Find<TimeManager>().ResumeGame();
        }
        WaitForQuiet();
        EXPECT_EQ(Lost(enemy), 7 * shots) << pausedFrames;
    }
}

TEST_F(BulletFlight, AFrameLongerThanAnExplosionDoesNotSwallowIt) {
    const EnemyBase& enemy = Dummy();
    BulletInfo info{.standPoint = UnitStandPoint::Gun, .damage = 7};
    BulletRuntimeSpawnUtility::SpawnAreaBullet(
        {.objectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_Explosion").Get(),
         .info = &info,
         .sourceTower = tower,
         .position = kMark,
         .lifeSpan = 0.01f});
    WaitForQuiet();
    EXPECT_EQ(Lost(enemy), 7);
}

TEST_F(BulletFlight, AChasingShotTurnsToItsTargetAndThenFindsAnother) {
    EnemyBase &first = Dummy({0, 1.5f}), &second = Dummy({-2, 2});
    first.SetHp(1);
    Shoot({.speed = 5, .PenetrationNum = 1, .isChaseTarget = true},
          {.TargetObject = &first.Object(), .LifeSpan = 5, .OverrideLifeSpan = true});
    WaitForQuiet();
    EXPECT_EQ(Lost(first), kHealth);
    EXPECT_EQ(Lost(second), kDamage);
}

TEST_F(BulletFlight, HitsThatSpawnEndAndKillLeaveThePoolsBalanced) {
    // Each hit ends all other bullets or itself, kills the crowd, or gives birth.
    struct Havoc final : IBulletRuntimeEffect, IBulletRuntimeDerivedEffectFactory {
        int hits = 0, spawned = 0, ended = 0;
        std::weak_ptr<Havoc> self;
        void OnSpawn(BulletRuntime&, BulletWorld&) override { ++spawned; }
        void OnEnd(BulletRuntime&, const BulletEndContext&, BulletWorld&) override { ++ended; }
        void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override {
            const int turn = ++hits % 11;
            if (turn % 3 == 1) world.TrySpawnDerivedBullet(&bullet, {1, 0.2f}, hit.HitPosition, 5);
            if (turn == 5) world.RequestEnd(&bullet);
            if (turn == 8)
                for (EnemyBase* enemy : EnemiesOnField()) HitEnemy(*enemy, kHealth / 2);
            if (turn == 0)
                for (BulletRuntime* other : std::vector(world.ActiveBullets())) world.RequestEnd(other);
        }
        BulletEffectPtr CreateDerivedEffect(BulletRuntime&, Vector2, Vector3, std::int32_t,
                                            SceneObject*) override {
            return self.lock();
        }
    };
    const auto havoc = std::make_shared<Havoc>();
    havoc->self = havoc;
    BulletEffectPools pools;
    const std::size_t idleEffects = pools.boundaryBounces.Count();
    const std::int32_t idleBullets = AllBullets().PoolCount(),
                       idleWriters = static_cast<std::int32_t>(ProjectileEffectSpecWriter::PooledCount());
    for (int volley = 0; volley < 8; ++volley) {
        for (int i = 0; i < 4; ++i) Dummy({0.4f * static_cast<float>(i), 0});
        for (int i = 0; i < 6; ++i) {
            const BulletEffectPtr effects[] = {havoc,
                                               ProjectileBoundaryBounceRuntimeEffect::Rent(pools, 0, 0)};
            BulletRuntimeSpawnOptions shot{
                .ExtraRuntimeEffects = effects,
                .HasExtraHitRule = true,
                .ExtraHitRule = {.Type = ProjectileHitRuleType::PoisonFogOnFirstHit,
                                 .Radius = 1,
                                 .Stacks = 1,
                                 .SourceTower = tower}};
            Services().ProjectileStatuses()->TryAppendProjectilePoison(shot.ExtraHitEffectSpecs, tower,
                                                                       nullptr, 1);
            Shoot({.speed = 10.0f + static_cast<float>(i * volley), .PenetrationNum = 2}, std::move(shot));
        }
        Step(20);
        ClearRange();
    }
    EXPECT_GT(havoc->spawned, 8 * 6);
    EXPECT_EQ(havoc->ended, havoc->spawned);
    EXPECT_EQ(AllBullets().PoolCount(), idleBullets);
    EXPECT_EQ(static_cast<std::int32_t>(ProjectileEffectSpecWriter::PooledCount()), idleWriters);
    EXPECT_EQ(pools.boundaryBounces.Count(), idleEffects);
    EXPECT_EQ(AllBullets().ResolveHitsDepth(), 0);
    EXPECT_EQ(AllBullets().VisibleRenderCount(), 0);
}

TEST_F(BulletFlight, EveryBulletOfTheContentHasItsTemplateAndCanBeSeen) {
    const auto all = LoadAll<SceneObject>("Prefabs/Bullet");
    ASSERT_GT(all.size(), 50u);
    Run(1);
    int place = 0;
    for (const Ref<SceneObject>& prefab : all) {
        SCOPED_TRACE(prefab->Name());
        const BulletTemplateAsset* kind = BulletRuntimeTemplateRegistry::TryResolve(prefab.Get());
        ASSERT_TRUE(kind);
        const bool isArea = kind->kind == BulletKind::Area;
        // Callers give an area its radius as a scale, and no speed.
        EXPECT_TRUE(!isArea || (kind->radius == 1 && kind->defaultSpeed == 0));
        const std::int32_t drawn = AllBullets().VisibleRenderCount();
        Shoot({.speed = 0.01f}, {.BulletObjectTemplate = prefab.Get(),
                                 .SpawnPosition = {1.5f * static_cast<float>(place % 12) - 8.2f,
                                                   2.9f - 1.5f * static_cast<float>(place / 12), 0},
                                 .RootScale = Vector3::One() * 0.65f,
                                 .OverrideRootScale = isArea});
        ++place;
        const bool pulses = kind->explosionObjectTemplate || kind->areaPulseVisual.ObjectTemplate;
        EXPECT_TRUE(AllBullets().VisibleRenderCount() > drawn || pulses ||
                    prefab->Name() == "Bullet_Invisible");
        EXPECT_TRUE(isArea || kind->explosionObjectTemplate || kind->impactVisual.ObjectTemplate);
    }
    Step(8);
    SavePicture("bullets-all");
}

// The princess runs into the enemies' shots to save a gun, and must know them from her own.
TEST_F(BulletFlight, NoShotOfTheEnemiesLooksLikeOneOfOurs) {
    std::set<std::string> theirs, ours;
    for (const Ref<SceneObject>& prefab : LoadAll<SceneObject>("Prefabs/Bullet")) {
        const BulletTemplateAsset* kind = BulletRuntimeTemplateRegistry::TryResolve(prefab.Get());
        if (kind && kind->sprite)
            (prefab->Layer() == Layers::kEnemyBullet ? theirs : ours).insert(kind->sprite->AssetName());
    }
    for (const Ref<EnemyDataSO>& enemy : LoadAll<EnemyDataSO>("SO/Enemys"))
        for (const Ref<Sprite>& sprite :
             {enemy->DisableProjectileBulletSprite, enemy->DisableProjectileEmpoweredBulletSprite})
            if (sprite) theirs.insert(sprite->AssetName());
    ASSERT_GE(theirs.size(), 4u);
    for (const std::string& sprite : theirs) EXPECT_FALSE(ours.contains(sprite)) << sprite;
}

TEST_F(BulletFlight, EveryBulletThatCodeOrContentNamesIsThere) {
    const std::regex named(R"re("(Prefabs/Bullet/[\w /]*\w)")re");
    std::set<std::string> paths;
    for (const char* folder : {"src", "content"})
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
            const std::string ending = entry.path().extension().string();
            if (ending != ".cpp" && ending != ".h" && ending != ".json") continue;
            if (entry.path().stem().string().ends_with("_test")) continue;
            std::ifstream file(entry.path());
            std::smatch match;
            for (std::string line; std::getline(file, line);)
                if (line.find("Prefabs/Bullet/") != std::string::npos && !line.starts_with("//") &&
                    std::regex_search(line, match, named))
                    paths.insert(match[1]);
        }
    ASSERT_GT(paths.size(), 30u);
    for (const std::string& path : paths) EXPECT_TRUE(Load<SceneObject>(path)) << path;
}

TEST_F(BulletFlight, AShotWithoutATemplateIsToldOnce) {
    SceneObject& unknown = World().Create("NoSuchBullet");
    const LogCapture log;
    for (int shot = 0; shot < 2; ++shot)
        EXPECT_FALSE(BulletRuntimeSpawnUtility::Spawn(
            {.BulletObjectTemplate = &unknown, .SourceTower = tower, .Direction = {1, 0}}));
    EXPECT_EQ(log.Count(LogType::Error), 1);
}

class BulletEffects : public ShootingRange {
protected:
    // Steps until the shot has turned round so often.
    void WaitForTurns(BulletRuntime& shot, int turns) {
        const BulletHandle handle = &shot;
        for (; turns > 0; --turns) {
            const Vector2 direction = shot.Motion.Direction;
            ASSERT_TRUE(RunUntil([&] { return !handle || shot.Motion.Direction != direction; }));
            ASSERT_TRUE(handle);
        }
    }
    BulletRuntime& ShootCarrying(std::initializer_list<BulletEffectPtr> effects,
                                 BulletInfo info = {.speed = 60}) const {
        return Shoot(std::move(info), {.ExtraRuntimeEffects = {effects.begin(), effects.size()}});
    }
    BulletEffectPtr Bounces(std::int32_t count, float percent = 0) {
        return ProjectileBoundaryBounceRuntimeEffect::Rent(pools, percent, count);
    }
    BulletEffectPtr Modifier(const LinkedProjectileContribution& gene) {
        return GeneBounceModifierRuntimeEffect::Rent(pools, gene, tower);
    }

    BulletEffectPools pools;
};

TEST_F(BulletEffects, EachBounceChangesTheDamageAsItsEffectsSay) {
    const struct {
        BulletEffectPtr bounces, modifier;
        std::int32_t afterTwo;
    } rows[] = {
        {Bounces(2, 50), nullptr, 225},
        {Bounces(2, -50), nullptr, 25},
        {Bounces(2, -100), nullptr, 1},
        {std::make_shared<BulletScreenEdgeBounceRuntimeEffect>(2),
         Modifier({.Kind = GeneKind::BounceDamage, .Magnitude = 50}), 100},
        {Bounces(2), Modifier({.Kind = GeneKind::BounceDamage, .Magnitude = 50, .Requirement = 2}), 150},
        {Bounces(2),
         Modifier({.Kind = GeneKind::BounceDamageByWeight,
                   .Magnitude = 40,
                   .Duration = Weight(*tower) / 2,
                   .AuxiliaryMagnitude = 50}),
         225}};
    for (const auto& row : rows) {
        BulletRuntime& shot = ShootCarrying({row.bounces, row.modifier});
        WaitForTurns(shot, 2);
        EXPECT_EQ(shot.Combat.Damage, row.afterTwo);
        EXPECT_EQ(EnemyProjectileBounceRules::ConsumeRuntimeBounceBudget(shot, 1), 0);
        ClearRange();
    }
}

TEST_F(BulletEffects, ABouncePoisonsTheShotAndFrostGrantsBounces) {
    const EnemyBase& behind = Dummy({-3, 0});
    WaitForHit(ShootCarrying({Bounces(1), Modifier({.Kind = GeneKind::BouncePoison, .Value = 3})}));
    EXPECT_EQ(PoisonOf(behind), 3);

    EnemyBase& ahead = Dummy();
    for (const std::int32_t granted : {0, 3}) {
        if (granted > 0) Freeze(ahead);
        BulletRuntime& shot = ShootCarrying({Modifier({.Kind = GeneKind::BounceOnFrozenHit,
                                                       .Magnitude = 100,
                                                       .Value = 2,
                                                       .Requirement = 3,
                                                       .Count = 5})},
                                            {.PenetrationNum = -1});
        WaitForHit(shot);
        EXPECT_EQ(EnemyProjectileBounceRules::ConsumeRuntimeBounceBudget(shot, 9), granted);
    }
}

TEST_F(BulletEffects, AShotThatWinsABounceFromFrostFliesOnToTheEdge) {
    Freeze(Dummy());
    WaitForTurns(ShootCarrying({Modifier({.Kind = GeneKind::BounceOnFrozenHit,
                                          .Magnitude = 100,
                                          .Value = 1,
                                          .Requirement = 1,
                                          .Count = 1})}),
                 1);
}

TEST_F(BulletEffects, SeedsFallAlongTheWayAndAPoolIsAskedForOnce) {
    ShootCarrying({DirectTowerTravelSeedRuntimeEffect::Rent(pools, 1, 2, 5)}, {.speed = 6});
    Step(15);
    EXPECT_EQ(Seeds(), 2);
    WaitForQuiet();
    EXPECT_EQ(Seeds(), 5);
    ClearRange();

    Dummy();
    const EnemyBase& second = Dummy({2, 0});
    int asked = 0;
    ShootCarrying({CoinGroundPoolRuntimeEffect::Rent(pools, {}, tower, [&](auto&&...) { ++asked; })},
                  {.PenetrationNum = 1});
    WaitForQuiet();
    EXPECT_EQ(Lost(second), kDamage);
    EXPECT_EQ(asked, 1);
}

TEST_F(BulletEffects, ABlackHoleDriftsAndDrawsEnemiesIn) {
    Dummy();
    EnemyBase& walker = Dummy({1.5f, -1.5f});
    WaitForHit(ShootWith({.Type = ProjectileHitRuleType::ObliteratorBlackHoleOnFirstHit,
                          .Radius = 2.5f,
                          .Strength = 5,
                          .Duration = 2,
                          .TickInterval = 1}));
    walker.Rb()->SetBodyType(LightBodyType::Dynamic);
    Run(1);
    ASSERT_EQ(Bullets(true).size(), 2u);
    for (const BulletRuntime* area : Bullets(true))
        EXPECT_NEAR(area->Motion.Position.x, kMark.x + 0.75f, 0.05f);
    EXPECT_LT(Distance(walker.Transform().Position().XY(), Bullets(true)[0]->Motion.Position), 0.7f);
}

TEST_F(BulletEffects, ATrailFollowsItsShotAndGoesBackToThePool) {
    BulletRuntime& shot = ShootCarrying({std::make_shared<BulletTrailVisualRuntimeEffect>(
        Load<SceneObject>("Prefabs/Bullet/Laser_Bullet/Laser_Bullet_Red").Get())});
    Step(3);
    const Ref<BulletTrailVisualProxy> trail = World().FindAll<BulletTrailVisualProxy>().at(0);
    EXPECT_EQ(trail->Transform().Position().XY(), shot.Motion.Position);
    AllBullets().RequestEnd(&shot);
    Step();
    EXPECT_TRUE(trail->Object().IsActive());
    Run(1);
    EXPECT_FALSE(trail->Object().IsActive());
}

TEST_F(BulletEffects, ABloodLaserOnlyDrawsATrailThatIsMeantAsOne) {
    const LogCapture log;
    BloodLaserProjectileEffect::Pool pool;
    pool.Initialize(1);
    for (const auto& [name, trails] : {std::pair("Red", 1u), {"Blue", 0u}}) {
        const Ref<SceneObject> trail =
            Load<SceneObject>(Format("Prefabs/Bullet/Laser_Bullet/Laser_Bullet_{0}", name));
        ShootCarrying({BloodLaserProjectileEffect::Rent(pool, std::make_shared<SessionScreenBoundsCache>(),
                                                        trail.Get(), 1, 0)});
        Step();
        EXPECT_EQ(World().FindAll<BulletTrailVisualProxy>().size(), trails) << name;
        EXPECT_EQ(log.Count(LogType::Warning), trails == 0 ? 1 : 0) << name;
        ClearRange();
        Run(2);
    }
}

TEST_F(BulletEffects, ABloodLaserComesBackOffWhatItPierces) {
    BloodLaserProjectileEffect::Pool pool;
    pool.Initialize(1);
    const EnemyBase &ahead = Dummy(), &beyond = Dummy({2, 0}), &behind = Dummy({-3, 0});
    for (const EnemyBase* enemy : {&ahead, &beyond, &behind})
        for (auto* body : enemy->Object().GetAllBelow<LightCircleCollider2D>()) body->SetOffset({});
    ShootCarrying(
        {BloodLaserProjectileEffect::Rent(pool, std::make_shared<SessionScreenBoundsCache>(), nullptr, 1, 0)},
        {.PenetrationNum = 1});
    WaitForQuiet();
    EXPECT_EQ(std::tuple(Lost(ahead), Lost(beyond), Lost(behind)), std::tuple(kDamage, 0, kDamage));
    EXPECT_EQ(pool.Count(), 1u);
}

class BulletRelays : public BulletEffects {
protected:
    // A square of glass on the mark.
    template <class Relay>
    Relay& Put() {
        SceneObject& glass = World().Create("Glass");
        glass.Transform().SetPosition(kMark);
        MirrorCrystalBulletProxy::AttachTo(&glass);
        return glass.Add<Relay>();
    }
};

TEST_F(BulletRelays, AFocusLensStrengthensAShotOnceForEachDirection) {
    auto& lens = Put<FocusLensCollisionRelay>();
    lens.Initialize(50);
    lens.SetStackCount(2);
    BulletRuntime& shot = ShootCarrying({Bounces(1)}, {.speed = 30});
    WaitForTurns(shot, 1);
    EXPECT_EQ(shot.Combat.Damage, 225);
    const EnemyBase& behind = Dummy({-3, 0});
    WaitForQuiet();
    EXPECT_EQ(Lost(behind), 507);
}

TEST_F(BulletRelays, ASplitLensMakesAFanWhoseShotsDoNotSplitAgain) {
    auto& lens = Put<SplitLensCollisionRelay>();
    int splits = 0;
    lens.Retain(40, 3, [&] { ++splits; });
    const EnemyBase* fan[] = {&Dummy({4, 1.2f}), &Dummy({4, 0}), &Dummy({4, -1.2f})};
    Shoot();
    WaitForQuiet();
    for (const EnemyBase* enemy : fan) EXPECT_EQ(Lost(*enemy), 60);
    lens.Release();
    Shoot();
    WaitForQuiet();
    EXPECT_EQ(Lost(*fan[1]), 160);
    EXPECT_EQ(splits, 1);
}

TEST_F(BulletRelays, APlateReflectsEachShotAsOftenAsItMayAndThenLetsItPass) {
    auto& plate = Put<ShadePlateCollisionRelay>();
    plate.Initialize(50, 1, false);
    const EnemyBase& beyond = Dummy({3, 0});
    BulletRuntime& shot = ShootCarrying({Bounces(1)}, {.speed = 30});
    WaitForTurns(shot, 1);
    EXPECT_EQ(shot.Motion.Direction, (Vector2{-1, 0}));
    WaitForQuiet();
    EXPECT_EQ(Lost(beyond), 150);
    Shoot({.standPoint = UnitStandPoint::Player});
    WaitForQuiet();
    EXPECT_EQ(Lost(beyond), 250);
}

class LaserExtras : public BulletEffects {
protected:
    void SetUp() override {
        MechanismFixture::SetUp();
        tower = &PutTower(*this, "T_LaserGun", kHere);
        Fight();
        tower->attackSolver->SetEnabled(false);
    }
    // Straight up, at a new target.
    BulletRuntime& Fire(const LaserTowerConfiguration& config) {
        ClearRange();
        tower->TowerMechanics()->LaserTowers()->SetLaserTowerPassiveConfig(tower->CombatEntity(), config);
        target = &DummyNear(*tower, {0, 2});
        target->FillHpTo(kHealth);
        tower->attackSolver->lockedTargets = {target->Object()};
        tower->attackSolver->ExecuteAttack();
        BulletRuntime& beam = *Bullets().at(0);
        beam.Combat.Damage = kDamage;
        beam.Combat.CritRate = 0;
        beam.Motion.Direction = {0, 1};
        beam.Combat.PenetrationLimit = -1;
        return beam;
    }
    EnemyBase* target = nullptr;
};

TEST_F(LaserExtras, EachKindLeavesItsMark) {
    using enum LaserTowerKind;
    LaserTowerConfiguration flare{.kind = SolarFlare};
    flare.lavaSpawnChancePercent = 100, flare.lavaScale = 1, flare.lavaDuration = 1,
    flare.lavaTickInterval = 1, flare.lavaDamage = 10;
    WaitForHit(Fire(flare));
    Step(2);
    EXPECT_EQ(Lost(*target), kDamage + 15);

    LaserTowerConfiguration vesk{.kind = VeskBeam};
    vesk.freezeDuration = 1, vesk.frozenPierceDamagePercent = 50;
    WaitForHit(Fire(vesk));
    EXPECT_TRUE(target->HasFrozenStatus());
    EXPECT_EQ(Lost(*target), 150);

    LaserTowerConfiguration bouncing{
        .useScreenEdgeLength = true, .boundaryBounceEnabled = true, .baseBounceCount = 2};
    LaserTowerConfiguration verdant = bouncing, toxic = bouncing, blast = bouncing;
    verdant.kind = VerdantRay, verdant.maximumSeedCount = 2;
    Fire(verdant);
    ASSERT_TRUE(RunUntil([&] { return Lost(*target) >= 3 * kDamage; }));
    EXPECT_EQ(Seeds(), 2);

    toxic.kind = ToxicPiercer, toxic.basePoisonStack = 3, toxic.poisonBounceMultiplier = 2;
    BulletRuntime& venom = Fire(toxic);
    WaitForHit(venom);
    EXPECT_EQ(PoisonOf(*target), 3);
    ASSERT_TRUE(RunUntil([&] { return venom.Combat.PenetrationUsed == 2; }));
    EXPECT_EQ(PoisonOf(*target), 3 + 6);

    blast.kind = BlastRefractor, blast.bounceExplosionRadius = 1, blast.bounceExplosionDamagePercent = 30,
    blast.bounceDamageBonusPercent = 100;
    BulletRuntime& beam = Fire(blast);
    for (const std::int32_t grown : {200, 400}) {
        WaitForTurns(beam, 1);
        EXPECT_EQ(beam.Combat.Damage, grown);
        ASSERT_FALSE(Bullets(true).empty());
        EXPECT_EQ(Bullets(true).back()->Combat.Damage, 30);
    }
}

TEST_F(LaserExtras, AnArcPrismFiresSideBySideAndGainsManaFromItsKills) {
    LaserTowerConfiguration prism{.kind = LaserTowerKind::ArcPrism};
    prism.baseParallelLaserCount = 2, prism.killManaGain = 5, prism.manaThreshold = 5,
    prism.laserPerManaStep = 1, prism.maximumManaLaserBonus = 9;
    Fire(prism);
    EXPECT_EQ(Bullets().size(), 2u);
    target->SetHp(1);
    WaitForQuiet();
    EXPECT_EQ(Mana(*tower), 5);
    Fire(prism);
    EXPECT_EQ(Bullets().size(), 3u);
}

}  // namespace
}  // namespace game

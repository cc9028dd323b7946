/*
 * Tests the life of seeds and of the fruits they become, from sowing through ripening to their
 * end. SeedStore drives a bare SeedWorld on a clock of its own, Seeds plays whole fights through
 * SeedManager and SeedWorldDriver, and SeedChunks hands changes straight to the renderers of what
 * lies at rest. SeedsInEachMode builds on Seeds and repeats its cases in three ways of drawing,
 * judged by counters and pixels. A seed must be activated and then ripen before its fruit can
 * hurt, so the cases let time pass between their steps and often check on both sides of a
 * deadline.
 */
#include "engine/registry/register.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "seeds/fruit_activation_service.h"
#include "seeds/seed_activation.h"
#include "seeds/seed_instance.h"
#include "seeds/seed_world_driver.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

namespace game {
namespace {

// The world asks the lambda for the time, so nothing ages unless Wait moves the clock. The clock
// stands before the world, which is built after it.
class SeedStore : public testing::Test {
protected:
    void Wait(double seconds) {
        // A tick is 1/64 of a second, which a double holds exactly, so the clock gathers no
        // rounding error. A wait ends on the first tick at or past its end: 0.5 takes 32 ticks,
        // 0.48 takes 31. The tolerance keeps a rounded sum from costing one tick more.
        for (const double end = now + seconds - 1e-9; now < end;) {
            now += 1.0 / 64;
            world.Tick();
        }
    }
    SeedHandle Sow(Vector2 landing, std::int32_t inheritsFrom = 0) {
        SeedSpawnRequest request;
        request.LaunchTarget = landing;
        request.InheritedFruitDamageSourceRuntimeId = inheritsFrom;
        return world.SpawnSeed(request);
    }
    SeedReadonlyData Read(SeedHandle handle) const {
        SeedReadonlyData data;
        world.TryGetReadonly(handle, data);
        return data;
    }

    double now = 0;
    SeedWorld world{1, [this] { return now; }};
    std::vector<SeedHandle> found;
};

TEST_F(SeedStore, ASeedLandsRipensAsAFruitAndLeavesItsSlotToTheNext) {
    const SeedHandle seed = Sow({3, 0});
    Wait(0.5);
    world.QuerySeedsInRadiusNonAlloc({3, 0}, 0, found);
    EXPECT_EQ(found, std::vector{seed});
    Wait(4);
    // Damage does not go below zero, so -5 is read back as 0. A seed can be activated only once.
    ASSERT_TRUE(world.TryActivateSeed(seed, {.Damage = {-5}}));
    EXPECT_FALSE(world.TryActivateSeed(seed, {}));
    EXPECT_EQ(Read(seed).FruitDamage, 0);
    Wait(0.48);
    EXPECT_FALSE(Read(seed).IsReadyFruit);
    // This makes about 4.89 seconds since the activation, with the fruit still there. The next
    // wait brings it to 5.05, past its end, so the two checks pin its life to about five seconds.
    Wait(4.4);
    world.QueryReadyFruitsInRadiusNonAlloc({3, 0}, 0.1f, found);
    EXPECT_EQ(found, std::vector{seed});

    Wait(0.15);
    // An ended fruit no longer counts as one, but its runtime stays a little longer. Its slot is
    // free already, as the next sowing shows by getting the same one.
    EXPECT_EQ(std::pair(world.FruitCount(), world.RuntimeCount()), std::pair(0, 1));
    EXPECT_EQ(Sow({}).Slot, seed.Slot);
    // The old handle names a slot that now belongs to another seed. It has to be refused, or
    // whoever kept it would end a stranger.
    EXPECT_FALSE(world.TryRemove(seed, SeedEndReason::ManualClear));
    Wait(0.2);
    EXPECT_EQ(world.RuntimeCount(), 1);
}

TEST_F(SeedStore, ASeedActivatedInTheAirGrowsWhereItIsSeen) {
    const SeedHandle seed = Sow({1, 0});
    Wait(0.25);
    // The seed is halfway to x = 1 and 0.6 up in its arc. A second later the fruit is still there,
    // so the place where the seed was seen counts and not its landing target.
    world.TryActivateSeed(seed, {});
    Wait(1);
    EXPECT_TRUE(Approximately(Read(seed).Position, Vector2{0.5f, 0.6f}));
}

TEST_F(SeedStore, HeirsFollowTheirFruitAndAGrowingFruitThatIsAmplifiedStillRipens) {
    // The heir gets the runtime id of a parent that is itself still a seed, so the parent has to
    // be sown first. Its damage and source reach the heir only when it is activated.
    const SeedHandle parent = Sow({}), heir = Sow({}, Read(parent).RuntimeId);
    world.TryActivateSeed(parent, {.Damage = {12, 0, 10, 0, 20}, .Source = {"T_Parent"}});
    EXPECT_EQ(Read(heir).Inherited.FruitDamage, 12);
    EXPECT_EQ(Read(heir).SeedSourceID, "T_Parent");
    world.TryActivateSeed(heir, {});
    // A scale of 1 with 0 percent changes nothing and is refused. The second call adds 30 percent,
    // for the heir too: 12 was 10 with 20 percent on top, and 15 is 10 with 20 + 30.
    EXPECT_FALSE(world.TryAmplifyFruit(parent, 1, 0));
    EXPECT_TRUE(world.TryAmplifyFruit(parent, 2, 30));
    EXPECT_EQ(Read(heir).FruitDamage, 15);
    Wait(1);
    world.QueryReadyFruitsInRadiusNonAlloc({}, 1, found);
    EXPECT_EQ(found.size(), 2u);
}

TEST_F(SeedStore, ListenersMaySowEndAndResetFromInsideAnEnd) {
    std::vector<SeedHandle> all;
    for (int i = 0; i < 40; ++i) all.push_back(Sow({}));
    int ends = 0;
    // The first seed to expire does all the work. Its listener ends the other 39, whose own calls
    // return early because their reason is ManualClear, and then sows 500 from inside the world's
    // tick. That makes 1 + 39 = 40 ends, and far more slots than the world had when the tick
    // began.
    const Subscription listening = world.OnEntityRemoved.Subscribe([&](SeedEntityKind, SeedEndReason reason) {
        ++ends;
        if (reason != SeedEndReason::Expired) return;
        for (const SeedHandle handle : all) world.TryRemove(handle, SeedEndReason::ManualClear);
        for (int i = 0; i < 500; ++i) Sow({});
        if (now > 6) world.ClearAllImmediate();
    });
    Wait(5.5);
    EXPECT_EQ(ends, 40);
    EXPECT_EQ(world.SeedCount(), 500);
    EXPECT_EQ(world.TotalSlotCount() - world.FreeSlotCount(), 500);
    Wait(5);
    // Neither count can be negative, so a sum of 0 means that no runtime and no spare slot is
    // left.
    EXPECT_EQ(world.RuntimeCount() + world.FreeSlotCount(), 0);
}

class Seeds : public PlayFixture {
protected:
    static constexpr std::int32_t kHealth = 1000;
    static constexpr Vector2 kSpot{3, 2.5f};

    Seeds() { StartOnOpenBoard(*this); }
    static SeedManager& Manager() { return *SeedManager::Instance(); }
    void StartFightAlone() {
        StartEmptyFight(*this);
        CeaseFire(*this);
        Run(1);
    }
    // One that has landed there.
    SeedHandle SeedAt(Vector2 position, std::int32_t baseDamage = 10) {
        const SeedHandle seed = Manager().PlaceSeed({position, 0}, false, baseDamage);
        // The seed needs this time to land. Only then is it set on the exact position from which
        // the tests measure their distances.
        Run(0.8);
        SeedWorldDriver::TryUpdatePosition(seed, position);
        return seed;
    }
    EnemyBase& Dummy(Vector2 position) {
        EnemyBase& enemy = PutEnemy(*this, "Common", position);
        enemy.FillHpTo(kHealth);
        enemy.Rb()->SetBodyType(LightBodyType::Static);
        return enemy;
    }
    static SeedReadonlyData Read(SeedHandle handle) {
        SeedReadonlyData data;
        Manager().TryGetReadonly(handle, data);
        return data;
    }
};

TEST_F(Seeds, AFruitIsWorthWhatItsSeedAndItsActivationSay) {
    // The base counts as it is, doubled when enhanced, or times the override unless that is 0.
    // Halves go to the even number: 7.5 gives 8, 4.5 gives 4. The bonus is in percent, so 50 turns
    // 10 into 15, and -150 stops at 0. A base of 0 takes the fallback of 7 from the call below. In
    // the last row inherited damage goes before all else: 8 plus 25 percent is 10, whatever the
    // base, the enhancement and the bonus say.
    const struct {
        std::int32_t base;
        SeedFruitDamage inherited;
        bool isEnhanced;
        float multiplier, bonus;
        std::int32_t expected;
    } cases[] = {{10, {}, false, 0, 0, 10},   {10, {}, true, 0, 0, 20},
                 {0, {}, false, 0, 0, 7},     {5, {}, false, 1.5f, 0, 8},
                 {3, {}, false, 1.5f, 0, 4},  {10, {}, false, 0, 50, 15},
                 {10, {}, false, 0, -150, 0}, {50, {12, 0, 8, 0, 25}, true, 0, 100, 10}};
    for (const auto& c : cases) {
        const SeedHandle seed = Manager().PlaceSeed({}, false, c.base, {}, nullptr, 0, true, c.inherited);
        ASSERT_TRUE(Manager().ActivateSeedFromStoredSource(seed, c.isEnhanced, 1, 7, "T_Fallback", nullptr, 0,
                                                           c.bonus,
                                                           {.fruitDamageMultiplierOverride = c.multiplier}));
        EXPECT_EQ(Read(seed).FruitDamage, c.expected);
        EXPECT_EQ(Read(seed).FruitSourceID, c.base == 0 ? "T_Fallback" : "");
    }
}

TEST_F(Seeds, ARipeFruitHurtsOnceAndAnEnhancedOneBursts) {
    StartFightAlone();
    const EnemyBase& enemy = Dummy(kSpot);
    ASSERT_TRUE(Manager().ActivateSeed(SeedAt(kSpot), 25, 6, {}, true));
    Run(0.4);
    EXPECT_EQ(enemy.Hp(), kHealth);
    Run(0.2);
    EXPECT_EQ(enemy.Hp(), kHealth - 25);
    // Only one seed was placed, so four fruits can only come from the burst.
    EXPECT_EQ(Manager().FruitCount(), 4);
}

TEST_F(Seeds, AnEnlargedFruitReachesIntoTheNextCellButNotIntoTheAir) {
    StartFightAlone();
    EnemyBase &walker = Dummy({4.9f, 2.5f}), &flyer = Dummy({3.9f, 2.5f});
    // The flyer hangs right over the fruit. If it counted as a target, it would be hurt, or use up
    // the fruit before the walker comes within reach.
    GiveTrait(flyer, "GE_ET_Fly");
    const SeedHandle fruit = SeedAt({3.9f, 2.5f});
    Manager().ActivateSeedFromStoredSource(fruit);
    Run(1);
    EXPECT_EQ(walker.Hp(), kHealth);
    // At its own size the fruit does not reach the walker one unit away, but at 2.5 times it does.
    // 100 percent more turn the 10 from SeedAt into 20.
    SeedWorldDriver::TryAmplifyFruit(fruit, 2.5f, 100);
    Step(2);
    EXPECT_EQ(walker.Hp(), kHealth - 20);
    EXPECT_EQ(flyer.Hp(), kHealth);
}

TEST_F(Seeds, AListenersCopyFreezesLikeItsOriginal) {
    auto& tower = PutUnit(*this, "T_Pistol", {1, 3}).Get<TowerBase>();
    FruitActivationService freezes([](TowerBase*) { return 2.0f; }, {});
    Manager().BindFruitActivations(&freezes);
    const Subscription copying =
        SeedManager::OnFruitCreated.Subscribe([](const SeedEventPayload& fruit, bool mayCopy) {
            // The false makes the listener's call for the copy one that may not copy, or each copy
            // would bring forth another without end. Three fruits and a copy of each make six.
            if (mayCopy) Manager().SpawnFruitCopy(fruit.Handle, false);
        });
    Manager().ActivateSeedFromStoredSource(Manager().PlaceSeed({}), false, 3, 0, {}, &tower);
    EXPECT_EQ(Manager().FruitCount(), 6);
    EXPECT_EQ(freezes.Count(), 6u);
    // The manager holds the address of a local object and has to let go of it before the test
    // returns.
    Manager().UnbindFruitActivations(&freezes);
}

TEST_F(Seeds, ASowerAndAGoldConeGunGrowFruitsBetweenThem) {
    PutUnit(*this, "T_SeedSower", {7, 5});
    PutUnit(*this, "T_GoldConeGun", {7, 3});
    StartFightAlone();
    Dummy({3.5f, 1}).FillHpTo(100 * kHealth);
    std::string credited;
    const Subscription listening = SeedManager::OnFruitCreated.Subscribe(
        [&](const SeedEventPayload& fruit, bool) { credited = fruit.FruitSourceID; });
    ASSERT_TRUE(RunUntil([&] { return !credited.empty(); }, 20));
    EXPECT_EQ(credited, "T_SeedSower");
    Step(6);
    SavePicture("seeds-activation");
}

// Nobody ever steps on a fruit that lies on a gun.
TEST_F(Seeds, TheForestSowsMostlyWhereEnemiesWalk) {
    const GridUnit& forest = PutUnit(*this, "T_VerdantArray", {7, 4});
    StartFightAlone();
    const Vector2 middle = forest.CellsGroup()->GetValidWorldPos();
    for (const Vector2 way : {Vector2{4, 0}, {0, 4}}) {
        SCOPED_TRACE(Format("toward {0}, {1}", way.x, way.y));
        EnemyBase& enemy = Dummy(middle + way);
        enemy.FillHpTo(100 * kHealth);
        int free = 0, all = 0;
        const Subscription listening =
            SeedManager::OnSeedPlaced.Subscribe([&](const SeedEventPayload& seed, bool) {
                Vector2Int cell;
                Board().TryWorldPosToGridPosNoClamp(seed.Position, cell);
                const GridTile* tile = Board().GetTileByGridPos(cell);
                ++all;
                // A place off the board has no tile and counts as free too. Of 40 seeds more than
                // 40 * 2 / 3 = 26 must be free, so at least 27.
                free += !tile || !tile->gridUnit;
            });
        ASSERT_TRUE(RunUntil([&] { return all >= 40; }, 20));
        EXPECT_GT(free, all * 2 / 3);
        enemy.Recycle();
        Run(0.5);
    }
}

TEST_F(Seeds, TheEndOfAFightClearsTheFieldAndNothingIsSownInTheLoot) {
    StartFight(*this);
    Run(1);
    EXPECT_TRUE(Manager().PlaceSeed({}).IsValid());
    WinFight(*this);
    Run(0.3);
    EXPECT_FALSE(Manager().PlaceSeed({}).IsValid());
    EXPECT_EQ(SeedWorldDriver::CurrentWorld()->TotalSlotCount(), 0);
}

TEST_F(Seeds, AnEmptyPlaceAmongTheFruitPicturesIsPassedOver) {
    // The list is built before the assignment, so front() still gives the old first picture.
    Manager().normalFruitSprites = {nullptr, nullptr, Manager().normalFruitSprites.front(), nullptr};
    for (int i = 0; i < 10; ++i) EXPECT_TRUE(Manager().ActivateSeed(Manager().PlaceSeed({}), 1, 0, {}));
}

TEST_F(Seeds, ASeedWithAnObjectOfItsOwnLeadsItsEntityAndTurnsBeforeItPopsUp) {
    auto& seed = World().Create("Seed").Add<SeedInstance>();
    const SeedHandle handle = SeedAt({});
    seed.enableRandomRotation = false;
    seed.transformDuration = 1;
    seed.BindRuntime(handle);
    seed.LaunchFrom({}, Vector3{kSpot, 0});
    Run(0.8);
    EXPECT_TRUE(Approximately(Read(handle).Position, kSpot));

    seed.BecomeFruit(nullptr);
    // The object has shrunk to 0.3 after 0.45 seconds, is swollen to 1.4 at 0.95, and has settled
    // at full size by 1.55. The random turn is off, so its last angle is known to be 0.
    Run(0.45);
    EXPECT_NEAR(seed.Transform().LocalScale().x, 0.3f, 0.001f);
    Run(0.5);
    EXPECT_NEAR(seed.Transform().LocalScale().x, 1.4f, 0.02f);
    Run(0.6);
    EXPECT_EQ(seed.Transform().LocalScale(), Vector3::One());
    EXPECT_NEAR(seed.Transform().LocalAngle(), 0, 0.001f);
}

// How many pixels differ to the eye.
int CountDifferences(const Bitmap& a, const Bitmap& b) {
    int count = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x) {
            // The three colour differences are added up: 10 + 10 + 20 = 40 still passes for the
            // same, 41 does not. Both pictures need the same size, as b is read at the places of
            // a.
            const Color32 first = a.At(x, y), second = b.At(x, y);
            if (std::abs(first.r - second.r) + std::abs(first.g - second.g) + std::abs(first.b - second.b) >
                40)
                ++count;
        }
    return count;
}

class SeedsInEachMode : public Seeds, public ::testing::WithParamInterface<SeedRenderBackendMode> {
protected:
    static SeedWorldDriver& Driver() { return *SeedWorldDriver::Current(); }
    static bool IsLegacy() { return GetParam() == SeedRenderBackendMode::Legacy; }
    void SetUp() override {
        SeedWorldDriver::SetRenderBackendMode(GetParam());
        StartFightAlone();
    }
    // How many pixels the seeds and fruits colour in the frame as it stands.
    int PixelsDrawn() {
        const Bitmap with = Picture();
        // Takes the last child of the driver's object for the root of what is drawn, so an object
        // added behind it would be hidden instead. No step runs between the pictures, so only the
        // root makes the difference.
        SceneObject& root = Driver().Object().Child(Driver().Object().ChildCount() - 1);
        root.SetActive(false);
        const Bitmap without = Picture();
        root.SetActive(true);
        return CountDifferences(with, without);
    }
};

TEST_P(SeedsInEachMode, ASeedIsSeenAsItFliesRestsRipensHitsAndFades) {
    const SeedHandle seed = Manager().PlaceSeed({kSpot, 0}, false, 10);
    Run(0.3);
    EXPECT_EQ(Driver().ActiveProxyCount(), 1);
    EXPECT_GT(PixelsDrawn(), 20);

    // From its proxy into its chunk, without a jump.
    ASSERT_TRUE(RunUntil([] { return Driver().ActiveProxyCount() == 0; }, 1));
    EXPECT_EQ(Driver().StaticSeedChunkCounters().ActiveInstanceCount, 1);
    const int resting = PixelsDrawn();
    EXPECT_GT(resting, 20);

    Manager().ActivateSeedFromStoredSource(seed);
    Step();
    EXPECT_EQ(Driver().ActiveProxyCount(), 1);
    EXPECT_EQ(Driver().StaticSeedChunkCounters().ActiveChunkCount, 0);
    Run(0.8);
    EXPECT_EQ(Driver().ActiveProxyCount(), 0);
    // Ripe fruits go back into a chunk except in Legacy, where neither counter has them, though
    // the pixels show them drawn.
    EXPECT_EQ(Driver().StaticSeedChunkCounters().ActiveInstanceCount, IsLegacy() ? 0 : 1);
    const int ripe = PixelsDrawn();
    EXPECT_GT(ripe, resting);

    SeedWorldDriver::TryAmplifyFruit(seed, 2, 0);
    Run(0.6);
    // Twice the scale covers four times the area. The tolerance allows 3 to 5 times.
    EXPECT_NEAR(PixelsDrawn(), 4 * ripe, ripe);

    const EnemyBase& enemy = Dummy(Read(seed).Position + Vector2{0.9f, 0});
    Step(3);
    EXPECT_EQ(enemy.Hp(), kHealth - 10);
    EXPECT_EQ(Driver().ActiveProxyCount(), IsLegacy() ? 1 : 0);
    const int fading = PixelsDrawn();
    EXPECT_GT(fading, 0);
    EXPECT_LT(fading, 3 * ripe);
    Run(0.2);
    EXPECT_EQ(PixelsDrawn(), 0);
}

TEST_P(SeedsInEachMode, ABlockingFruitKeepsEnemiesOutAndHurtsNobodyUntilItExpires) {
    const SeedHandle fruit = SeedAt({3, 0});
    Manager().ActivateSeedFromStoredSource(fruit);
    Manager().TrySetRuntimeFlag(fruit, SeedRuntimeFlags::BlocksEnemy, true);
    Run(0.6);
    EnemyBase& enemy = PutEnemy(*this, "Common", {3.3f, 0});
    for (int i = 0; i < 60; ++i) {
        Step();
        ASSERT_GT((enemy.Rb()->Position() - Vector2{3, 0}).Length(), 0.5f);
    }
    // The enemy has been beside a ripe fruit all this time. A blocking fruit neither hurts nor is
    // used up by that: it is still drawn two seconds after the enemy's death.
    EXPECT_EQ(enemy.Hp(), enemy.MaxHp());
    HitEnemy(enemy, 100 * kHealth, DamageType::True);
    Run(2);
    EXPECT_GT(PixelsDrawn(), 20);
    Run(2);
    EXPECT_EQ(PixelsDrawn(), 0);
}

TEST_P(SeedsInEachMode, WhatRestsCostsNothingAndLooksTheSameAfterAChangeOfMode) {
    auto& tower = PutUnit(*this, "T_Pistol", {1, 3}).Get<TowerBase>();
    // Far enough apart for none to lie on another, where the order would show.
    std::vector<SeedHandle> seeds;
    for (int i = 0; i < 120; ++i) seeds.push_back(Manager().PlaceSeed({}));
    Run(0.8);
    for (int i = 0; const SeedHandle seed : seeds) {
        // All were placed at the origin and are now laid out one unit apart, in columns from -7 to
        // 7 and rows from -4 to 3. The seed with i = 16 goes to (-6, -3).
        SeedWorldDriver::TryUpdatePosition(seed, Vector2Int{i % 15 - 7, i / 15 - 4}.ToFloat());
        ++i;
    }
    SeedActivationBuffers buffers;
    const std::int32_t fruits =
        SeedActivationExecutor::Activate(&tower, Manager(), {3, 2, 0}, 2, 5, false, 0, buffers) +
        SeedActivationExecutor::Activate(&tower, Manager(), {-3, 2, 0}, 1, 5, true, 0, buffers);
    EXPECT_GT(fruits, 10);
    Run(1);
    const SeedChunkCounters chunks = Driver().StaticSeedChunkCounters();
    EXPECT_EQ(chunks.ActiveInstanceCount, IsLegacy() ? 120 - fruits : 120);
    EXPECT_LE(chunks.ActiveChunkCount, 4);
    // No summand can be negative, so 0 means that a frame at rest applies no change, sends no
    // vertex and needs no proxy.
    EXPECT_EQ(chunks.LastAppliedChangeCount + chunks.LastUploadedVertexCount + Driver().ActiveProxyCount(),
              0);
    SavePicture("seeds_" + std::string(EnumName(GetParam())));

    const int before = PixelsDrawn();
    SeedWorldDriver::SetRenderBackendMode(IsLegacy() ? SeedRenderBackendMode::EventDrivenSlotChunk
                                                     : SeedRenderBackendMode::Legacy);
    Step();
    EXPECT_NEAR(PixelsDrawn(), before, before / 50);
}

TEST_P(SeedsInEachMode, ListenersMaySowAndEndFromInsideEveryEvent) {
    Random lots(7);
    int budget = 3000, consumed = 0;
    const auto meddle = [&] {
        // An action may raise further events, whose listeners meddle again from within. The budget
        // puts an end to this nesting.
        if (--budget < 0) return;
        std::vector<SeedHandle> some;
        Manager().QueryReadyFruitsInRadiusNonAlloc(kSpot, 3, some);
        if (some.empty() || lots.Chance(50)) Manager().GetAllSeedFruitsNonAlloc(some);
        const SeedHandle other = some.empty() ? SeedHandle() : lots.Pick(some);
        // One draw decides: 30 percent place, 15 activate, 7 remove, 4 copy, and the two clearings
        // get 0.2 and 0.1 percent, still about six and three in 3000 calls. The rest do nothing.
        const float lot = lots.Unit();
        if (lot < 0.3f)
            Manager().PlaceSeed({kSpot, 0}, false, 1);
        else if (lot < 0.45f)
            Manager().ActivateSeed(other, 1, 1, {}, true);
        else if (lot < 0.52f)
            Manager().TryRemoveRuntime(other, SeedEndReason::ManualClear);
        else if (lot < 0.56f)
            Manager().SpawnFruitCopy(other, false);
        else if (lot < 0.562f)
            Manager().ClearAll();
        else if (lot < 0.563f)
            SeedWorldDriver::ClearAll(SeedEndReason::SceneUnload);
    };
    const auto listener = [&](auto&&...) { meddle(); };
    const Subscription listening[] = {SeedManager::OnSeedPlaced.Subscribe(listener),
                                      SeedManager::OnFruitCreated.Subscribe(listener),
                                      SeedManager::OnSeedActivated.Subscribe(listener),
                                      SeedWorldDriver::OnEntityRemoved.Subscribe(listener),
                                      SeedManager::OnFruitConsumed.Subscribe([&](const SeedEventPayload&) {
                                          ++consumed;
                                          meddle();
                                      })};
    for (const float x : {-1.0f, 0.0f, 1.0f}) Dummy(kSpot + Vector2{x, 0}).FillHpTo(1000 * kHealth);
    for (int frame = 0; frame < 400; ++frame) {
        const SeedHandle seed = Manager().PlaceSeed({kSpot, 0}, false, 1);
        if (frame % 2 == 0) Manager().ActivateSeed(seed, 1, 1, {}, true);
        Step();
        const SeedWorld& store = *SeedWorldDriver::CurrentWorld();
        // Whatever happened during the step, each slot in use must belong to one living seed or
        // fruit.
        ASSERT_EQ(store.TotalSlotCount() - store.FreeSlotCount(), store.SeedCount() + store.FruitCount());
    }
    EXPECT_GT(consumed, 20);
    // From here on the listeners do nothing, or they would sow again during the clearing.
    budget = 0;
    Manager().ClearAll();
    Run(0.3);
    EXPECT_EQ(SeedWorldDriver::CurrentWorld()->TotalSlotCount(), 0);
    EXPECT_EQ(PixelsDrawn(), 0);
}

INSTANTIATE_TEST_SUITE_P(Modes, SeedsInEachMode,
                         ::testing::Values(SeedRenderBackendMode::Legacy,
                                           SeedRenderBackendMode::EventDrivenDormantChunk,
                                           SeedRenderBackendMode::EventDrivenSlotChunk),
                         [](const auto& mode) { return std::to_string(static_cast<int>(mode.param)); });

class SeedChunks : public Seeds {
protected:
    SeedChunkRendererBase::Setup Lend() {
        sprites.Register(Manager().normalFruitSprites[0].Get());
        return {sprites, World().Create("Chunks"), {}, 8};
    }
    static SeedStableRenderChange At(std::int32_t runtimeId, float x) {
        return {{runtimeId, 1, {x, 0}, Vector2::One(), 0, 1, SeedVisualState::SeedStatic, true}};
    }
    static SeedStableRenderChange Gone(std::int32_t runtimeId) { return {{runtimeId}, true}; }
    static SeedChunkCounters Apply(ISeedChunkRenderer& chunks, std::vector<SeedStableRenderChange> changes) {
        chunks.ApplyChanges(changes);
        return chunks.Counters();
    }

    SeedSpriteRegistry sprites;
};

TEST_F(SeedChunks, SlotsGrowAreUsedAgainAndOnlyTheChangedOnesAreSent) {
    SeedDormantSlotChunkRenderer chunks(Lend());
    std::vector<SeedStableRenderChange> nine;
    for (int id = 1; id <= 9; ++id) nine.push_back(At(id, 7.99f));
    EXPECT_EQ(Apply(chunks, nine).LastCapacityGrowthCount, 1);
    // No seed has the ids 77 and 0, so their removals leave nothing to redraw. Two slots of four
    // vertices each are sent.
    EXPECT_EQ(Apply(chunks, {Gone(2), At(10, 1), Gone(77), Gone(0)}).LastUploadedVertexCount, 2 * 4);
    EXPECT_EQ(chunks.Counters().LastAppliedChangeCount, 3);

    // The squares are 8 wide. 8 already belongs to the next one and -0.5 to the one below 0, so
    // places are rounded down, not toward zero. With the old square that makes three chunks. Each
    // move clears one slot and fills another, 2 * 2 = 4.
    const SeedChunkCounters crossed = Apply(chunks, {At(1, 8), At(3, -0.5f)});
    EXPECT_EQ(std::pair(crossed.ActiveChunkCount, crossed.LastSlotUpdateCount), std::pair(3, 4));
    SeedStableRenderChange fading = At(1, 8);
    // A disappearing seed is not at rest, so this change takes it out without being a removal. Its
    // chunk held nothing else.
    fading.RenderState.VisualState = SeedVisualState::Disappearing;
    EXPECT_EQ(Apply(chunks, {fading}).ActiveChunkCount, 2);
}

TEST_F(SeedChunks, EmptiedOnesLieDormantUpToALimitOrServeOtherSquares) {
    const auto objectsAfterAWalk = [&](auto chunks, SceneObject& root) {
        for (float square = 0; square < 140; ++square) Apply(chunks, {At(1, 8 * square)});
        Step();
        return root.ChildCount();
    };
    const auto dormant = Lend(), pooled = Lend();
    // The walk empties 139 chunks. The first renderer keeps 128 of their objects besides the one
    // in use, while the second ends with a single object that has served square after square.
    EXPECT_EQ(objectsAfterAWalk(SeedDormantRebuildChunkRenderer(dormant), *dormant.BackendRoot), 128 + 1);
    EXPECT_EQ(objectsAfterAWalk(SeedStaticChunkRenderer(pooled), *pooled.BackendRoot), 1);
}

}  // namespace
}  // namespace game

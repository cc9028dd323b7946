/*
 * Checks the published profiler counters by name, first with hand-made records and then in play.
 * The first test records, steps the world and flushes by itself, so that its sums can be worked
 * out exactly. The others set up a fight and run it until the counters move.
 */
#include "core/hooks/laser_performance_profiler.h"
#include "diagnostics/profiling/gameplay_runtime_performance_monitor.h"
#include "diagnostics/profiling/runtime_performance_profiler.h"
#include "engine/base/profiler_counter.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "player/weapon_base.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

#include <set>

namespace game {
namespace {

using Laser = LaserPerformanceProfiler;

// A name without a counter gives -1, so a misspelt one fails a check against 0 as well as a wait
// for more than 0.
std::int64_t Counter(std::string_view name) {
    const ProfilerCounter* counter = ProfilerCounter::TryFind(name);
    return counter ? counter->Value() : -1;
}

TEST(FrameCounters, SumsBeginAnewEachFrameAndLevelsStay) {
    World world;
    // Recorded before the step, so its 9 bounces must show neither in the total nor in the
    // maximum.
    Laser::RecordLaserShotRequest(9);
    world.Step(0.01);
    // All three requests count, but the negative one adds no bounces: 2 + 0 + 3 makes 5, with a
    // maximum of 3.
    for (const int bounces : {2, -5, 3}) Laser::RecordLaserShotRequest(bounces);
    // Three misses in all, yet one for TrailBullet: the first key contains that exact spelling,
    // while the second differs in case.
    for (const char* key : {"RedTrailBullet1", "trailbullet", ""}) Laser::RecordObjectPoolGet(key, true);
    Laser::RecordBulletRuntimeState(7, -1);
    RuntimePerformanceProfiler::RecordPoisonApply(40);
    // Counts as a second call but adds no time, which leaves 2 calls and 40.
    RuntimePerformanceProfiler::RecordPoisonApply(-3);
    EXPECT_EQ(Counter("Laser.Shot.Requests"), 0) << "not before the flush";
    Laser::FlushFrameCounters();
    RuntimePerformanceProfiler::FlushFrameCounters();
    const std::pair<const char*, int> expected[] = {
        {"Laser.Shot.Requests", 3}, {"Laser.Shot.TotalBounces", 5},     {"Laser.Shot.MaxBounces", 3},
        {"ObjectPool.Miss", 3},     {"ObjectPool.TrailBullet.Miss", 1}, {"BulletRuntime.Pooled", 0},
        {"Poison Apply Calls", 2},  {"Poison Apply Time", 40}};
    for (const auto& [name, value] : expected) EXPECT_EQ(Counter(name), value) << name;

    // Nothing is recorded in this frame: the maximum falls back to 0, while the active bullets are
    // a level and stay at 7.
    world.Step(0.01);
    Laser::FlushFrameCounters();
    EXPECT_EQ(Counter("Laser.Shot.MaxBounces"), 0);
    EXPECT_EQ(Counter("BulletRuntime.Active"), 7);
}

class FightCounters : public PlayFixture {};

TEST_F(FightCounters, ThePrincessShootingShowsInThem) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Gun");
    const Vector2 place = PrincessWeapon().Transform().Position().XY() + Vector2{-1.5f, 0};
    PutDummy(*this, place);
    // Must end the test on failure, since the equality below would also hold with both counters at
    // 0.
    ASSERT_TRUE(RunUntil([] { return Counter("BulletRuntime.Spawn.Succeeded") > 0; }));
    EXPECT_EQ(Counter("BulletRuntime.Spawn.Requests"), Counter("BulletRuntime.Spawn.Succeeded"));
    EXPECT_GT(Counter("BulletRuntime.Active"), 0);
    PutEnemy(*this, "Common", {2, 0});
    EXPECT_TRUE(RunUntil([] { return Counter("LightPhysicsSystem.Events.StayPairs") > 0; }));
}

TEST_F(FightCounters, EveryBeamOfALaserShowsInThem) {
    StartOnOpenBoard(*this);
    const Vector2 place = PutTower(*this, "T_LaserGun", {9, 3}).Transform().Position().XY();
    StartQuietFight(*this);
    PutDummy(*this, place + Vector2{2, 0});
    // Without a shot the comparisons below could pass on equal zeros. With one, each request must
    // have resolved each of the three settings exactly once.
    ASSERT_TRUE(RunUntil([] { return Counter("Laser.Shot.Requests") > 0; }));
    for (const char* name : {"Laser.TotalLength.ResolveCalls", "Laser.TrailLifeSpan.ResolveCalls",
                             "Laser.PreserveBounce.ResolveCalls"})
        EXPECT_EQ(Counter(name), Counter("Laser.Shot.Requests")) << name;
}

using CountersInPlay = PlayFixture;

TEST_F(CountersInPlay, ALaserShotItsHitAndItsNumberAreCounted) {
    StartOnOpenBoard(*this);
    const Vector2 place = PutUnit(*this, "T_LaserGun", {1, 3}).Transform().Position().XY();
    StartEmptyFight(*this);
    PutEnemy(*this, "Common", place + Vector2{0, 2});
    std::set<std::string_view> silent{"Laser.TotalLength.ResolveCalls",   "Laser.PreserveBounce.ResolveCalls",
                                      "Laser.TrailLifeSpan.ResolveCalls", "EnemyHitParticles.EmittedHits",
                                      "EnemyHitParticles.LiveParticles",  "FloatingText.SpawnedTexts",
                                      "FloatingText.VisibleGlyphs"};
    const bool haveAllCounted = RunUntil(
        [&] {
            // A counter leaves the set once it has been seen above 0, so the shot, the hit and the
            // number may show in different frames.
            std::erase_if(silent, [](std::string_view name) { return Counter(name) > 0; });
            return silent.empty();
        },
        5);
    EXPECT_TRUE(haveAllCounted) << ::testing::PrintToString(silent);
}

}  // namespace
}  // namespace game

/*
 * Runs the pools and the timer in small worlds of their own. The ObjectPool tests lend, return and
 * destroy copies of a bare template and read the results from the statistics; the others check the
 * order in which GenericPool keeps items and the phases that Timer reports. Frames advance only
 * through World::Step, which makes the counts per frame predictable.
 */
#include "core/pools/generic_pool.h"
#include "core/pools/object_pool.h"
#include "core/scene/timer.h"
#include "engine/render/particle_system.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;

struct ObjectPoolTest : testing::Test {
    World world;
    ObjectPool& pool = world.Create("Pool").Add<ObjectPool>();
    std::unique_ptr<SceneObject> bomb = SceneObject::CreateTemplate("Bomb");
    ObjectPoolStatsSnapshot Stats(std::size_t index = 0) const { return pool.GetStatsSnapshots().at(index); }
};

TEST_F(ObjectPoolTest, ReusesWhatComesBackActive) {
    SceneObject* first = pool.GetObject(bomb.get(), true);
    ASSERT_NE(first, nullptr);
    EXPECT_TRUE(first->IsActive());
    EXPECT_EQ(first->Path(), "Pool/BombPool/Bomb(Clone)");
    pool.PushObject(first);
    // The second push finds the object switched off and doesn't queue it, so PushCount stays at 1
    // below.
    pool.PushObject(first);
    EXPECT_EQ(first->Transform().Position(), (Vector3{0, -10000, 0}));
    EXPECT_EQ(pool.GetObject(bomb.get(), {1, 2, 0}, Quaternion::Identity(), true), first);
    EXPECT_EQ(first->Transform().Position(), (Vector3{1, 2, 0}));
    EXPECT_EQ(Stats().CreatedCount, 1);
    EXPECT_EQ(Stats().GetCount, 2);
    EXPECT_EQ(Stats().PushCount, 1);
    EXPECT_EQ(Stats().InUseCount, 1);

    // Switched off before its return: never used again.
    first->SetActive(false);
    pool.PushObject(first);
    EXPECT_NE(pool.GetObject(bomb.get(), false), first);
    // The first object was inactive when pushed, so its loan was never ended; with the new one
    // that makes two.
    EXPECT_EQ(Stats().InUseCount, 2);
}

TEST_F(ObjectPoolTest, DropsWhatWasDestroyedWhileParked) {
    SceneObject* first = pool.GetObject(bomb.get(), true);
    pool.PushObject(first);
    world.DestroyNow(*first);
    EXPECT_NE(pool.GetObject(bomb.get(), true), nullptr);
    // One miss on the empty pool and one on the entry whose object was gone.
    EXPECT_EQ(Stats().MissCount, 2);
}

TEST_F(ObjectPoolTest, PrewarmsUpToTheTarget) {
    pool.PushObject(pool.GetObject(bomb.get(), true));
    pool.Prewarm(bomb.get(), 3);
    // One was parked already, so the target of 3 needed only two more.
    EXPECT_EQ(Stats().CreatedCount, 3);
    EXPECT_EQ(Stats().PoolCount, 3);
    pool.Prewarm(bomb.get(), 0);
    EXPECT_EQ(Stats().PoolCount, 3);
    LogCapture log;
    // WarnOnce is silent for a text that is already marked, so the marks go first.
    GameLog::ClearLogOnceCache();
    pool.Prewarm(nullptr, 3);
    EXPECT_EQ(pool.GetObject(nullptr, true), nullptr);
    EXPECT_TRUE(log.Has(LogType::Warning, "ObjectPool.Prewarm 收到空 prefab。"));
}

TEST_F(ObjectPoolTest, CountsTheLastFrameAndSortsKinds) {
    const auto blast = SceneObject::CreateTemplate("ExplodeBig"),
               tag = SceneObject::CreateTemplate("GE_ET_Fly");
    blast->Add<ParticleSystem>();
    world.Step(0.1);
    for (const SceneObject* kind : {bomb.get(), blast.get(), tag.get()}) pool.GetObject(kind, true);
    // The loans happen in frame 1, and a snapshot shows the frame before: zeros for frame 0 now,
    // the loan after the next step, and zeros for frame 2 after another.
    EXPECT_EQ(Stats().Frame.GetCount, 0);
    world.Step(0.1);
    EXPECT_EQ(Stats().Frame.GetCount, 1);
    EXPECT_EQ(Stats().Frame.FrameIndex, 1);
    world.Step(0.1);
    EXPECT_EQ(Stats().Frame.GetCount, 0);
    EXPECT_EQ(Stats(0).Category + Stats(1).Category + Stats(2).Category, "OtherExplosionEnemyTagView");
    EXPECT_THAT(pool.GetStatsReport(),
                testing::StartsWith("[ObjectPool] Stats\nOther | Bomb | Created=1 Get=1 Push=0 Miss=1 "
                                    "Pool=0 InUse=1 PeakInUse=1 PeakInUseFrame=1 Frame=2 "
                                    "FrameGet/Push/Miss/Created=0/0/0/0 CreateMs=0.000 PeakCreated=1@1"));
}

class Voice : public Component {};
class VoicePool : public GenericPool<Voice> {};

TEST(GenericPool, KeepsAFewAndRefusesASecondReturn) {
    World world;
    const auto prefab = SceneObject::CreateTemplate("Voice");
    prefab->Add<Voice>();
    // The fields are set in this callback because OnCreate hands maxSize to the pool.
    auto& pool = world.Create("Voices").Add<VoicePool>([&](VoicePool& p) {
        p.itemTemplate = prefab->TryGet<Voice>();
        p.maxSize = 2;
    });
    std::vector<Ref<Voice>> items;
    for (int i = 0; i < 3; ++i) items.emplace_back(pool.Get());
    EXPECT_EQ(pool.GetActiveItem(items[1].Get()), items[1].Get());
    // Items go back in the order 2, 1, 0. With room for two, 2 and 1 are kept and 0 is destroyed.
    pool.ReleaseAllItems();
    EXPECT_TRUE(pool.ActiveItemList.empty());
    world.Step(0.1);
    // The last one handed out came back first; the first found no room.
    EXPECT_FALSE(items[0]);
    // The refusal comes before any callback or change, so item 1 is still on top and is the next
    // to be lent.
    EXPECT_THROW(pool.Release(*items[1]), Error);
    EXPECT_EQ(&pool.Get(), items[1].Get());
    EXPECT_EQ(GenericPool<Voice>::Instance(), &pool);
}

TEST(Timer, RunsFromZeroToOneAndBeginsAgain) {
    World world;
    auto& timer = world.Create("Timer").Add<Timer>([](Timer& t) { t.timerMin = t.timerMax = 1; });
    std::vector<float> phases;
    timer.timerEvent.listeners.Add(&timer, [&](float phase) { phases.push_back(phase); });
    // Steps of 0.25 are exact in binary, so the phases can be compared without tolerance. The
    // fourth step reaches 1, the fifth reports 0 and the sixth climbs again.
    for (int i = 0; i < 6; ++i) world.Step(0.25);
    EXPECT_THAT(phases, ElementsAre(0.25f, 0.5f, 0.75f, 1, 0, 0.25f));
}

}  // namespace
}  // namespace game

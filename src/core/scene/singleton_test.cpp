/*
 * Checks how a singleton registers, is found and outlives its scene, and how a session pool lends
 * and takes back objects. The singleton tests each build a fresh World, add TestManager to its
 * objects and compare what Instance and TryGetExisting give. The pool test numbers the objects it
 * makes, so a number tells a reused one from a new one.
 */
#include "core/scene/singleton.h"

#include "core/scene/session_object_pool.h"

#include <gmock/gmock.h>

namespace game {
namespace {

class TestManager : public Singleton<TestManager> {};
// Holds the qualified name of TestManager, so renaming or moving that class changes the expected
// text.
constexpr char kMissing[] = "[Singleton] 尝试访问 game::(anonymous namespace)::TestManager, 但场景中未创建.";

TEST(Singleton, RegistersTheFirstAndTakesDuplicatesAway) {
    World world;
    auto& first = world.Create("First").Add<TestManager>();
    const Ref<SceneObject> second = world.Create("Second");
    second->Add<TestManager>();
    EXPECT_EQ(TestManager::Instance(), &first);
    world.Step(0.1);
    EXPECT_FALSE(second);
    EXPECT_EQ(TestManager::TryGetExisting(), &first);
}

TEST(Singleton, WarnsEachTimeWithoutOneAndFindsTheInactive) {
    World world;
    LogCapture log;
    EXPECT_EQ(TestManager::Instance(), nullptr);
    EXPECT_EQ(TestManager::Instance(), nullptr);
    EXPECT_EQ(log.Count(LogType::Warning), 2);
    EXPECT_TRUE(log.Has(LogType::Warning, kMissing));

    SceneObject& object = world.Create("Sleeping");
    // Switched off before the component is added, so TryGetExisting finds nothing and it takes
    // Instance to find it.
    object.SetActive(false);
    auto& manager = object.Add<TestManager>([](TestManager& m) { m.dontDestroyOnLoad = true; });
    EXPECT_EQ(TestManager::TryGetExisting(), nullptr);
    EXPECT_EQ(TestManager::Instance(), &manager);
    // Found before it was created: its switch to survive comes too late.
    object.SetActive(true);
    EXPECT_EQ(log.Count(LogType::Log), 0);
}

TEST(Singleton, SurvivesItsSceneOnlyWhenAsked) {
    World world;
    LogCapture log;
    // False comes first: a manager that outlived the first pass would still be there in the second
    // and fail its check.
    for (const bool keep : {false, true}) {
        Scene& scene = world.CreateScene("Level");
        world.SetActiveScene(scene);
        world.Create("Manager").Add<TestManager>([&](TestManager& m) { m.dontDestroyOnLoad = keep; });
        world.CreateScene("Next");
        world.UnloadScene(scene);
        world.Step(0.1);
        world.Step(0.1);
        EXPECT_EQ(TestManager::TryGetExisting() != nullptr, keep);
    }
    EXPECT_TRUE(log.Has(LogType::Log, "DontDestroyOnLoad: Manager"));
}

TEST(SessionObjectPool, LendsTheLastReturnedAndRefusesWhenClosed) {
    SessionObjectPool<int> pool(2);
    int made = 0;
    const auto make = [&] { return std::make_unique<int>(++made); };
    EXPECT_THROW(pool.Rent(make), Error);
    pool.Initialize(2, make);
    auto second = pool.Rent(make);
    EXPECT_EQ(*second, 2);
    // Number 1 isn't given back, so the pool that began with 1 and 2 is empty and the next Rent
    // makes 3.
    EXPECT_EQ(*pool.Rent(make), 1);
    EXPECT_EQ(*pool.Rent(make), 3);
    EXPECT_TRUE(pool.TryReturn(std::move(second)));
    pool.Shutdown();
    auto late = make();
    EXPECT_FALSE(pool.TryReturn(std::move(late)));
    EXPECT_NE(late, nullptr);
    pool.Initialize(0, make);
    // 4 was the refused one, so 5 is newly made: number 2, returned before Shutdown, isn't lent
    // again.
    EXPECT_EQ(*pool.Rent(make), 5);
}

}  // namespace
}  // namespace game

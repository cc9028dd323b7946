// Scenes, services, notices and the end of a world.

#include "engine/base/log.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/test_probe.h"

namespace engine {
namespace {

using WorldTest = LifecycleTest;

// Follows a change from Old to New over two steps: in the first, Old still updates and then
// leaves; in the second, New is created and updates. Base runs through both.
TEST_F(WorldTest, OnASceneChangeTheOldHooksRunBeforeTheNewOnes) {
    world.SetSceneList({"Base", "Old", "New"});
    // Gives each scene one dormant root with a probe labelled by the scene's name, so the log
    // tells whose hook ran. "Broken" throws in its place, before it has made anything.
    world.SetScenePopulator([&](World& w, Scene& scene) {
        if (scene.Name() == "Broken") throw Error(ErrorKind::BadContent, "Broken.json: nothing fits");
        SceneObject& root = w.CreateDormant(scene.Name());
        root.Add<Probe>([&](Probe& probe) {
            probe.log = &log;
            probe.label = scene.Name();
        });
    });
    world.LoadSceneNow("Base");
    const SceneOperation loading = world.LoadScene(1);
    EXPECT_FALSE(loading.IsDone());
    world.Step(0.001);
    ASSERT_TRUE(loading.IsDone());
    // Makes Old the active scene, so "loose" is created in it and has to leave with it.
    world.SetActiveScene(*loading.Scene());
    EXPECT_EQ(world.Create("loose").Scene(), loading.Scene());
    Take();

    // Must turn empty once Old has ended, even though World keeps the dead scene for the rest of
    // the frame.
    const Ref<Scene> old(loading.Scene());
    const SceneOperation leaving = world.UnloadScene(1);
    // Asked for after the unload, so it has to wait for it: still not done after the first step.
    const SceneOperation coming = world.LoadScene(2);
    world.Step(0.001);
    EXPECT_TRUE(leaving.IsDone());
    EXPECT_FALSE(old);
    EXPECT_EQ(loading.Scene(), nullptr);
    EXPECT_FALSE(coming.IsDone());
    world.Step(0.001);
    EXPECT_EQ(Take(), "Baseu Oldu Basel Oldl OldD OldX NewC NewE NewS Baseu Newu Basel Newl ");
    EXPECT_EQ(world.FindByName("loose"), nullptr);
    // Old was active when it left; the oldest scene still there takes its place.
    EXPECT_EQ(&world.ActiveScene(), world.FindScene("Base"));

    LogCapture capture;
    const SceneOperation broken = world.LoadScene("Broken");
    world.Step(0.001);
    EXPECT_TRUE(broken.IsDone());
    EXPECT_EQ(broken.Scene(), nullptr);
    EXPECT_EQ(broken.Failure(), "Broken.json: nothing fits");
    // Base and New: the half-made "Broken" has been taken out again.
    EXPECT_EQ(world.Scenes().size(), 2u);
    // Index 1 was Old, which is gone, and New has 2. No step is needed, since the operation comes
    // back finished.
    const SceneOperation twice = world.UnloadScene(1);
    EXPECT_TRUE(twice.IsDone());
    EXPECT_EQ(twice.Failure(), "Scene 1 is not loaded.");
}

TEST_F(WorldTest, WhatLastHooksMakeInALeavingSceneLeavesWithoutHooks) {
    Scene& scene = world.CreateScene("Leaving");
    // Refers to itself, so each last hook that runs makes another object with the same hook.
    // Unloading ends only because the remade object's hooks stay silent; hence no "again" in the
    // log.
    const std::function<void(Probe&)> remake = [&](Probe&) { Add("again", nullptr, {{"X", remake}}); };
    Add("a", nullptr, {{"X", remake}});
    Take();
    world.UnloadScene(scene);
    world.Step(0.001);
    EXPECT_EQ(Take(), "aS au al aD aX ");
    EXPECT_EQ(world.FindFirst<Probe>(true), nullptr);
    world.Validate();
}

TEST_F(WorldTest, AnHeirMadeByALastHookLivesWhenItIsKept) {
    Scene& scene = world.CreateScene("Leaving");
    // Keeping the heir moves it out of the ending scene while the last hook is still running.
    // Unlike "again" above, it then gets its C and E.
    Add("a", nullptr, {{"X", [&](Probe&) { world.KeepAcrossScenes(Add("heir").Object()); }}});
    Take();
    world.UnloadScene(scene);
    world.Step(0.001);
    EXPECT_EQ(Take(), "aS au al aD aX heirC heirE ");
    world.Validate();
}

TEST_F(WorldTest, AServiceBroughtUpByAnotherRunsInItsPlaceAndNobodyTwice) {
    bool isFirst = true;
    world.AddToFrame(FramePlace::Prepare, 5, [&] {
        log += "5 ";
        // Adds the two services in the first frame only. Place 9 is still ahead then and runs at
        // once; place 1 has been passed and waits for the second frame.
        if (!std::exchange(isFirst, false)) return;
        world.AddToFrame(FramePlace::Prepare, 1, [&] { log += "1 "; });
        world.AddToFrame(FramePlace::Prepare, 9, [&] { log += "9 "; });
    });
    world.Step(0.001);
    EXPECT_EQ(Take(), "5 9 ");
    world.Step(0.001);
    EXPECT_EQ(Take(), "1 5 9 ");
}

class Saver : public Component {
public:
    std::string* log = nullptr;
    void OnApplicationPause(bool isPaused) override { *log += isPaused ? "paused " : "resumed "; }
    void OnApplicationQuit() override { *log += "quit "; }
    void OnDestroy() override { *log += "gone "; }
};
// Told before the plain Savers because of its order, and destroys one of them during the notice.
// It ignores whether the game pauses or resumes, and inherits the other two hooks.
class EarlySaver : public Saver {
public:
    static constexpr int kOrder = -1;
    void OnApplicationPause(bool) override {
        *log += "early ";
        World().DestroyNow(World().FindFirst<Saver>()->Object());
    }
};

TEST_F(WorldTest, ApplicationNoticesGoByOrderAndPassOverTheDead) {
    const auto tell = [&](Saver& saver) { saver.log = &log; };
    world.Create("a").Add<Saver>(tell);
    world.Create("b").Add<Saver>(tell);
    world.NotifyPause(true);
    world.Create("c").Add<EarlySaver>(tell);
    world.NotifyPause(false);
    // Both Savers hear the pause. On resuming, "early" comes first and ends one of them at once
    // ("gone"); that one is passed over and only the other writes "resumed".
    EXPECT_EQ(Take(), "paused paused early gone resumed ");
    world.ShutDown();
    // The remaining Saver and the EarlySaver: both hear of the quit before either is destroyed.
    EXPECT_EQ(Take(), "quit quit gone gone ");
}

// Stays suspended at Never, so the label is never added and an empty probe does no harm. The guard
// is a local of the coroutine: it goes when the waiting task is dropped.
Task<> WaitForEver(Ref<Probe> probe, std::string* log) {
    Guard guard{log};
    co_await Never({});
    *log += probe->label;
}

TEST(World, CountsGoBackToWhatTheyWereWhenASceneIsLeftAndNamesTellWhatStayed) {
    std::string log;
    World world;
    Event<> bus;
    world.CreateScene("Base");
    const World::Counts before = world.CountLive();
    Scene& scene = world.CreateScene("Guest");
    // Base is still the active scene after Guest is made. Without this line "host" would land in
    // Base and outlive the unload.
    world.SetActiveScene(scene);
    Hearer& host = world.Create("host").Add<Hearer>();
    // The bus isn't part of the world, so the listener has to be removed when its host ends, as
    // checked below.
    bus.Add(&host, &Hearer::Hear);
    host.StartRoutine(CountFrames(&log, "r"));
    std::map<std::string, int> owners = world.LiveOwners();
    EXPECT_EQ(owners["object 'host'"], 1);
    EXPECT_EQ(owners["listener Hearer on 'host'"], 1);
    EXPECT_EQ(owners["routine engine::CountFrames on Hearer on 'host'"], 1);
    world.UnloadScene(scene);
    world.Step(0.001);
    EXPECT_EQ(world.CountLive(), before);
    EXPECT_FALSE(bus.HasListeners());
    // Detached and without a probe: no object owns it, and only its own name can tell that it
    // still waits.
    WaitForEver({}, &log).Detach();
    EXPECT_EQ(world.LiveOwners()["task engine::{anonymous}::WaitForEver"], 1);
}

TEST(World, EndsWithEverythingInFlightAndTheNextOneBeginsClean) {
    // Declared before the world and so destroyed after it: hooks and guards write here while the
    // world ends.
    std::string log;
    auto world = std::make_unique<World>();
    for (int i = 0; i < 3; ++i) {
        Hearer& host = world->Create("host").Add<Hearer>();
        Probe& probe = host.Object().Add<Probe>([&](Probe& p) { p.log = &log; });
        host.StartRoutine(CountFrames(&log, "r"));
        WaitForEver(probe, &log).Detach();
        world->Destroy(host);
        // No step follows, so the load is still queued when the world ends, next to a running
        // routine, a waiting task and a requested destruction.
        world->LoadScene("Nowhere");
        log.clear();
        // The next one is there before the last one goes.
        auto next = std::make_unique<World>();
        // Here the old world is destroyed, with the new one already standing. Its end must not
        // clear what Current() gives, which the next lines check.
        world = std::move(next);
        EXPECT_EQ(log, "D ~ X ~ ");
        EXPECT_EQ(&World::Current(), world.get());
        EXPECT_EQ(&TimeService::Current(), &world->Time());
    }
    log.clear();
    world->Create("host").Add<Hearer>().StartRoutine(CountFrames(&log, "r"));
    world->Step(0.001);
    EXPECT_EQ(log, "r0 r1 ");
}

int resets = 0;
std::string stages;
// Registered before "A", so the result "ab" shows that names decide the order and not
// registration.
REGISTER_HOOK(ProcessStage::BeforeFirstScene, "B", [] { stages += "b"; });
// Leaves its letter before it throws: the test sees that it ran, that its failure was logged and
// that "B" still had its turn.
REGISTER_HOOK(ProcessStage::BeforeFirstScene, "A", [] {
    stages += "a";
    ThrowArgument("broken");
});
REGISTER_HOOK(ProcessStage::Reset, "Counter", [] { ++resets; });

TEST(ProcessHooks, RunByStageAndNameAndOutliveFailures) {
    LogCapture capture;
    resets = 0;
    stages.clear();
    ResetStatics();
    RunProcessHooks(ProcessStage::BeforeFirstScene);
    EXPECT_EQ(resets, 1);
    EXPECT_EQ(stages, "ab");
    ASSERT_EQ(capture.Count(LogType::Exception), 1);
    EXPECT_NE(capture.Entries()[0].message.find("A: broken"), std::string::npos);
}

}  // namespace
}  // namespace engine

/*
 * Drives a GameplayCueManager against a service that writes each call into a string and can be
 * told to fail or to call back. The log counts its reports and then throws as well, so a failure
 * in either place must stay inside the manager. The tests compare the written calls, the returned
 * handles and the number of cues still active.
 */
#include "combat/ability_system/cues/cue_manager.h"

#include "combat/ability_system/callback_world_fake.h"
#include "engine/base/error.h"

#include <gtest/gtest.h>

#include <functional>

namespace game {
namespace {

struct RecordingCues final : IGameplayCueService {
    void Record(const char* what, const GameplayCueRequest& request) {
        // Written before the throw, so failed calls show up too. The number before the slash is
        // the event's enum value, the one after it the stack count: Added with one stack gives
        // "start1/1 ".
        log += what + std::to_string(static_cast<int>(request.event)) + "/" +
               std::to_string(request.stackCount) + " ";
        if (fails) engine::ThrowArgument(what);
    }
    void Execute(const GameplayCueRequest& request) override { Record("execute", request); }
    std::int32_t Start(const GameplayCueRequest& request) override {
        Record("start", request);
        // Handles count up from 0. A test that sets `next` to -1 makes the service refuse the next
        // start.
        return next++;
    }
    void Update(std::int32_t, const GameplayCueRequest& request) override { Record("update", request); }
    void Stop(std::int32_t, const GameplayCueRequest& request) override {
        Record("stop", request);
        if (onStop) onStop();
    }
    std::string log;
    std::int32_t next = 0;
    bool fails = false;
    std::function<void()> onStop;
};

struct CountingLog final : IGameplaySystemLog {
    void ReportAbilityException(EntityHandle, AbilityHandle, std::exception_ptr) override {}
    void ReportCueException(EntityHandle owner, const GameplayCueRequest&, std::exception_ptr) override {
        lastOwner = owner;
        ++count;
        // Thrown after counting, so the report is still seen while the manager's inner catch is
        // put to use.
        engine::ThrowArgument("the log fails too");
    }
    EntityHandle lastOwner;
    int count = 0;
};

struct Cues : testing::Test {
    static GameplayCueRequest Request(GameplayCueEvent event, std::int32_t stacks, EffectHandle effect = {}) {
        return {.cueId = GameplayCueId(1), .event = event, .effect = effect, .stackCount = stacks};
    }
    // The manager keeps the addresses of owner, world and services, so these are declared before
    // it and outlive it.
    EntityHandle owner{1, 1, 1};
    FakeCallbackWorld world;
    std::shared_ptr<RecordingCues> service = std::make_shared<RecordingCues>();
    std::shared_ptr<CountingLog> errors = std::make_shared<CountingLog>();
    GameplayServiceSet services{.log = errors};
    GameplayCueManager cues{owner, service, services, world, 0};
};

TEST_F(Cues, LastingCuesEndOnceWithTheirLatestRequest) {
    const CueHandle cue = cues.Start(Request(GameplayCueEvent::Added, 1));
    EXPECT_TRUE(cues.Update(cue, Request(GameplayCueEvent::StackChanged, 4)));
    EXPECT_TRUE(cues.Stop(cue, GameplayCueEvent::Removed));
    EXPECT_FALSE(cues.Stop(cue, GameplayCueEvent::Removed));
    // StackChanged is 2 and Removed is 4. The stop carries 4 stacks, taken from the update and not
    // from the start. The second Stop leaves no trace.
    EXPECT_EQ(service->log, "start1/1 update2/4 stop4/4 ");
    const CueHandle other = cues.Start(Request(GameplayCueEvent::Added, 1));
    // The freed slot is used again, yet the old handle stays dead because its generation differs.
    EXPECT_EQ(other.index, cue.index);
    EXPECT_FALSE(cues.IsValid(cue));
}

TEST_F(Cues, NothingIsShownWithoutAnId) {
    cues.Execute({});
    EXPECT_FALSE(cues.Start({}).IsValid());
    service->next = -1;
    EXPECT_FALSE(cues.Start(Request(GameplayCueEvent::Added, 1)).IsValid());
    EXPECT_EQ(cues.ActiveCount(), 0);
    // Requests without an id never reach the service. The one with an id does, but its -1 means
    // that no slot is taken.
    EXPECT_EQ(service->log, "start1/1 ");
}

TEST_F(Cues, FailuresOfTheServiceStayThere) {
    const CueHandle cue = cues.Start(Request(GameplayCueEvent::Added, 1));
    service->fails = true;
    cues.Execute(Request(GameplayCueEvent::Execute, 1));
    EXPECT_FALSE(cues.Start(Request(GameplayCueEvent::Added, 1)).IsValid());
    EXPECT_FALSE(cues.Update(cue, Request(GameplayCueEvent::StackChanged, 2)));
    // True although the service threw: the result says that the cue was ended here, not that the
    // service managed it.
    EXPECT_TRUE(cues.Stop(cue, GameplayCueEvent::Removed));
    // One report each for Execute, Start, Update and Stop; the first Start came before the
    // failures.
    EXPECT_EQ(errors->count, 4);
    EXPECT_EQ(errors->lastOwner, owner);
    EXPECT_EQ(cues.ActiveCount(), 0);
}

TEST_F(Cues, AnEffectTakesItsCuesAlong) {
    const EffectHandle effect(2, 1);
    // The middle handle has the same index but another generation, so its cue must survive.
    for (const EffectHandle of : {effect, EffectHandle(2, 2), effect})
        cues.Start(Request(GameplayCueEvent::Added, 1, of));
    cues.StopOwnedBy(effect);
    EXPECT_EQ(cues.ActiveCount(), 1);
}

TEST_F(Cues, TheServiceMayComeBackFromInsideStop) {
    const CueHandle cue = cues.Start(Request(GameplayCueEvent::Added, 1));
    // Allows three new cues in all. Without a limit each stop could start another cue, and StopAll
    // might never finish.
    int left = 3;
    service->onStop = [&] {
        EXPECT_FALSE(cues.Stop(cue, GameplayCueEvent::Removed));
        if (left-- > 0) cues.Start(Request(GameplayCueEvent::Added, 1));
    };
    cues.StopAll();
    cues.Validate();
    EXPECT_FALSE(cues.IsValid(cue));
}

}  // namespace
}  // namespace game

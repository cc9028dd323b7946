/*
 * Checks animators and feedback players by moving time in fixed steps and then reading poses, the
 * current state, the calls heard and the number of log entries. The animator tests share a fixture
 * with a world, the clips and one controller; they fill in the states first and then build an
 * object whose child Blade the tracks can address by name. Where a clip sets no length, the
 * expected numbers rest on the end of its curves.
 */
#include "engine/animation/animator.h"
#include "engine/animation/feedback_player.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

class Steps : public Component {
public:
    std::vector<int> heard;
    void OnStep(int foot) { heard.push_back(foot); }
};
// Clip events find the method by these two names, joined as Steps.OnStep.
REGISTER_TYPE(Steps).Operation("OnStep", &Steps::OnStep);

struct AnimatorTest : ::testing::Test {
    World world;
    // Owns the clips that states refer to. Growing the vector moves the pointers, not the clips,
    // so earlier references still hold.
    std::vector<std::unique_ptr<AnimationClip>> clips;
    std::unique_ptr<AnimatorController> controller = MakeDataAsset<AnimatorController>("Sword");

    Ref<AnimationClip> Clip(std::string name, ClipTrack track) {
        clips.push_back(MakeDataAsset<AnimationClip>(std::move(name),
                                                     [&](AnimationClip& clip) { clip.tracks = {track}; }));
        return clips.back().get();
    }
    Animator& AddAnimator() {
        SceneObject& object = world.Create("sword");
        world.Create("Blade", &object).Add<SpriteRenderer>();
        return object.Add<Animator>([&](Animator& animator) { animator.SetController(controller.get()); });
    }
};

// The clip lasts 0.5 seconds, so two steps of 0.1 give 0.2 / 0.5 = 0.4 and an angle of 0.4 * 90 =
// 36.
TEST_F(AnimatorTest, ASlashPassesItsHitAndFallsBackByItself) {
    controller->states = {
        {.name = "Empty"},
        {.name = "SwordFX",
         .clip = Clip("Slash", {.object = "Blade", .field = "angle", .curve = Curve::Linear(0, 0, 0.5f, 90)}),
         .next = "Empty"}};
    Animator& animator = AddAnimator();
    world.Step(0.1);
    animator.Play("SwordFX");
    EXPECT_TRUE(animator.CurrentState().IsName("SwordFX"));
    EXPECT_EQ(animator.CurrentState().normalizedTime, 0);
    world.Step(0.1);
    world.Step(0.1);
    EXPECT_NEAR(animator.CurrentState().normalizedTime, 0.4f, 1e-4f);
    EXPECT_NEAR(animator.Object().Child(0).Transform().LocalAngle(), 36, 0.01f);
    // Twice the speed turns a step of 0.1 into 0.2, which gives 0.4 / 0.5 = 0.8. The step after it
    // reaches 0.6, past the end, and the follower begins.
    animator.speed = 2;
    world.Step(0.1);
    EXPECT_NEAR(animator.CurrentState().normalizedTime, 0.8f, 1e-4f);
    world.Step(0.1);
    EXPECT_TRUE(animator.CurrentState().IsName("Empty"));

    LogCapture capture;
    animator.Play("Nothing");
    EXPECT_TRUE(animator.CurrentState().IsName("Empty"));
    EXPECT_EQ(capture.Count(LogType::Warning), 1);
}

TEST_F(AnimatorTest, SwitchesAndDirectionsChooseTheClip) {
    // Both ends of the curve have the same value, so x tells which clip was chosen, whatever the
    // time.
    const auto pose = [&](const char* name, float x) {
        return Clip(name, {.field = "position.x", .curve = Curve::Linear(0, x, 1, x)});
    };
    controller->states = {
        {.name = "Idle", .clip = pose("Idle", 1), .loops = true, .changes = {{"IsMoving", true, "Walk"}}},
        {.name = "Walk",
         .directions = {{{0, -1}, pose("Down", 2)}, {{1, 0}, pose("Right", 3)}},
         .loops = true,
         .changes = {{"IsMoving", false, "Idle"}}}};
    Animator& animator = AddAnimator();
    const auto x = [&] { return world.Step(0.1), animator.Transform().LocalPosition().x; };
    EXPECT_EQ(x(), 1);
    animator.SetBool("IsMoving", true);
    // Against (0.8, 0) Right scores 0.8 and Down 0, so Right wins.
    animator.SetFloat("MoveX", 0.8f);
    EXPECT_EQ(x(), 3);
    animator.SetFloat("MoveX", 0);
    animator.SetFloat("MoveY", -1);
    EXPECT_EQ(x(), 2);
    // IsMoving is still true, yet switching the object off goes back to the first state at once;
    // switches are followed only when the animator advances.
    animator.Object().SetActive(false);
    EXPECT_TRUE(animator.CurrentState().IsName("Idle"));
    EXPECT_EQ(animator.ClipLength("Right"), 1);
}

TEST_F(AnimatorTest, TracksReachRegisteredFieldsAndEventsRegisteredOperations) {
    auto clip = MakeDataAsset<AnimationClip>("Blink", [](AnimationClip& c) {
        c.tracks = {
            {.object = "Blade", .field = "SpriteRenderer.color.a", .curve = Curve::Linear(0, 1, 1, 0)},
            {.object = "Blade",
             .field = "SpriteRenderer.flipX",
             .steps = std::make_shared<JsonValue>(ParseJson("[[0, false], [0.5, true]]"))}};
        c.events = {{.time = 0.25f, .call = "Steps.OnStep", .number = 7}};
    });
    controller->states = {{.name = "Blink", .clip = clip.get(), .loops = true}};
    Animator& animator = AddAnimator();
    Steps& steps = animator.Object().Add<Steps>();
    const auto& blade = animator.Object().Child(0).Get<SpriteRenderer>();
    world.Step(0.3);
    EXPECT_NEAR(blade.Color().a, 0.7f, 1e-4f);
    EXPECT_FALSE(blade.FlipX());
    world.Step(0.3);
    EXPECT_TRUE(blade.FlipX());
    // Seven steps lead from 0.6 to 1.3, past the event's second time at 1.25 in the looping clip.
    for (int i = 0; i < 7; ++i) world.Step(0.1);
    EXPECT_EQ(steps.heard, (std::vector<int>{7, 7}));

    LogCapture capture;
    auto wrong = MakeDataAsset<AnimationClip>("Wrong", [](AnimationClip& c) {
        c.tracks = {
            {.object = "Blade", .field = "SpriteRenderer.colour.a", .curve = Curve::Linear(0, 1, 1, 0)}};
    });
    // The animator stays at index 0 and so takes up the replaced state in its next step. Over two
    // steps the missing field is logged once.
    controller->states = {{.name = "Wrong", .clip = wrong.get()}};
    world.Step(0.1);
    world.Step(0.1);
    EXPECT_EQ(capture.Count(LogType::Exception), 1);
}

TEST(FeedbackPlayer, CompletesExactlyOnceHoweverItEnds) {
    World world;
    int completed = 0;
    FeedbackPlayer& player = world.Create("p").Add<FeedbackPlayer>();
    player.completed.listeners.Add(&player, [&] { ++completed; });
    // Without effects it still plays until the next step, so the end does not come inside this
    // call.
    player.Play();
    EXPECT_TRUE(player.IsPlaying());
    EXPECT_EQ(completed, 0);
    world.Step(0.01);
    EXPECT_EQ(completed, 1);
    player.effects.push_back(TypeInfo::TryFind("ScalePunch")->Create<Feedback>());
    player.effects.back()->delay = 0.1f;
    player.Play();
    // The delay of 0.1 is over when the object is switched off, which counts as an end and leaves
    // the scale at 1.
    world.Step(0.15);
    EXPECT_EQ(completed, 1);
    player.Object().SetActive(false);
    EXPECT_EQ(completed, 2);
    EXPECT_EQ(player.Transform().LocalScale(), (Vector3{1, 1, 1}));
    player.Object().SetActive(true);
    player.Play();
    for (int i = 0; i < 10; ++i) world.Step(0.05);
    EXPECT_EQ(completed, 3);
    player.Play();
    KillAllTweens();
    EXPECT_FALSE(player.IsPlaying());
    EXPECT_EQ(completed, 4);
}

TEST_F(AnimatorTest, EventsOfEveryRoundAndOfTheLastMomentAreCalled) {
    auto clip = MakeDataAsset<AnimationClip>("Steps", [](AnimationClip& c) {
        c.length = 0.5f;
        c.events = {{.time = 0.25f, .call = "Steps.OnStep", .number = 1},
                    {.time = 0.5f, .call = "Steps.OnStep", .number = 2}};
    });
    controller->states = {{.name = "Loop", .clip = clip.get(), .loops = true},
                          {.name = "Once", .clip = clip.get(), .next = "Rest"},
                          {.name = "Rest"}};
    Animator& animator = AddAnimator();
    Steps& steps = animator.Object().Add<Steps>();
    // One long frame over almost two and a half rounds.
    animator.Advance(1.2f);
    // Rounds of 0.5 put the events at 0.25, 0.5, 0.75 and 1.0; the next, at 1.25, lies beyond 1.2.
    EXPECT_EQ(steps.heard, (std::vector<int>{1, 2, 1, 2}));
    steps.heard.clear();
    animator.Play("Once");
    // The first step ends on 0.25 and leaves that event to the second, which ends the clip at 0.5
    // and calls both. Two more steps in Rest must add none.
    for (int i = 0; i < 4; ++i) animator.Advance(0.25f);
    EXPECT_EQ(steps.heard, (std::vector<int>{1, 2}));
    EXPECT_TRUE(animator.CurrentState().IsName("Rest"));
}

TEST_F(AnimatorTest, ABrokenTrackStopsNeitherTheOthersNorTime) {
    auto clip = MakeDataAsset<AnimationClip>("Slash", [](AnimationClip& c) {
        // The track with the unknown field comes first, so the angle moves only if that one is
        // passed over alone.
        c.tracks = {
            {.object = "Blade", .field = "SpriteRenderer.colour.a", .curve = Curve::Linear(0, 1, 1, 0)},
            {.object = "Blade", .field = "angle", .curve = Curve::Linear(0, 0, 1, 90)}};
    });
    controller->states = {{.name = "Slash", .clip = clip.get(), .next = "Empty"}, {.name = "Empty"}};
    // Opened before the animator is built, to catch the entry whenever the clip is tied to its
    // objects.
    LogCapture capture;
    Animator& animator = AddAnimator();
    for (int i = 0; i < 2; ++i) world.Step(0.25);
    EXPECT_NEAR(animator.Object().Child(0).Transform().LocalAngle(), 45, 0.01f);
    for (int i = 0; i < 3; ++i) world.Step(0.25);
    EXPECT_TRUE(animator.CurrentState().IsName("Empty"));
    EXPECT_EQ(capture.Count(LogType::Exception), 1);
}

TEST_F(AnimatorTest, AClipPlaysWithoutAStateAtItsOwnSpeed) {
    controller->states = {{.name = "Empty"}};
    Animator& animator = AddAnimator();
    // At speed 2 a quarter second covers half of the clip: 45 of 90 degrees.
    animator.PlayClip(
        Clip("Spark", {.object = "Blade", .field = "angle", .curve = Curve::Linear(0, 0, 1, 90)}), 2);
    world.Step(0.25);
    EXPECT_NEAR(animator.Object().Child(0).Transform().LocalAngle(), 45, 0.01f);
    animator.Play("Empty");
    EXPECT_TRUE(animator.CurrentState().IsName("Empty"));
}

TEST(FeedbackPlayer, MayBeginAnewFromItsOwnEnd) {
    World world;
    FeedbackPlayer& player = world.Create("p").Add<FeedbackPlayer>();
    int completed = 0;
    player.completed.listeners.Add(&player, [&] {
        if (++completed < 3) player.Play();
    });
    player.Play();
    // Restarted while it plays: the first play ends here, and its listener begins the next.
    player.Play();
    // One end so far: had the outer call begun a play over the listener's, that one would have
    // ended too and made it 2.
    EXPECT_EQ(completed, 1);
    for (int i = 0; i < 5; ++i) world.Step(0.01);
    EXPECT_EQ(completed, 3);
    EXPECT_FALSE(player.IsPlaying());
}

}  // namespace
}  // namespace engine

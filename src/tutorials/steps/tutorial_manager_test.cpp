/*
 * Plays a small two-phase tutorial through the manager and checks the announcements, the states of
 * the guides and the scale of time. The fixture writes each announcement it hears down as a verb
 * and a name, so a test can compare a whole course as one list. Steps are ended by firing their
 * triggers, by clicks or by direct calls to the manager. The last test leaves the fixture's config
 * aside and plays the scene's own sequence.
 */
#include "tutorials/steps/tutorial_manager.h"

#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"
#include "run/loop/time_manager.h"
#include "testing/play_fixture.h"
#include "tutorials/first_run/tutorial_sequence_controller.h"
#include "tutorials/steps/tutorial_event_channel.h"
#include "tutorials/steps/tutorial_modules.h"
#include "tutorials/steps/tutorial_triggers.h"

namespace game {
namespace {

using Channel = TutorialEventChannel;
using Heard = std::vector<std::string>;

class TutorialSteps : public PlayFixture {
protected:
    TutorialSteps() {
        Start();
        Hear(Channel::OnTutorialStart, "start", &TutorialConfig::tutorialName);
        Hear(Channel::OnTutorialComplete, "complete", &TutorialConfig::tutorialName);
        Hear(Channel::OnTutorialStopped, "stop", &TutorialConfig::tutorialName);
        Hear(Channel::OnTutorialSkip, "skip", &TutorialConfig::tutorialName);
        Hear(Channel::OnPhaseEnter, "enter", &TutorialPhase::phaseName);
        Hear(Channel::OnPhaseComplete, "complete", &TutorialPhase::phaseName);
        Hear(Channel::OnPhaseExit, "exit", &TutorialPhase::phaseName);
        Hear(Channel::OnStepEnter, "enter", &TutorialStep::stepName);
        Hear(Channel::OnStepComplete, "complete", &TutorialStep::stepName);
        Hear(Channel::OnStepExit, "exit", &TutorialStep::stepName);
        // Two phases of one step, each with a fading popup and a manual trigger.
        config->tutorialName = "T";
        // Capitals name phases and small letters name steps, so "exit A" and "exit a" stay apart
        // in the list.
        for (const auto& [phase, step] : {std::pair("A", "a"), std::pair("B", "b")}) {
            const auto popup = std::make_shared<PopupModule>();
            popup->ConfigurePopup("", step, true, {0, 210}, 520);
            // With a fade, a popup that is told to leave stays active until the fade ends. The
            // tests need this to tell fading from being cut off.
            popup->effectSettings.fadeOutEnabled = true;
            config->phases.push_back({phase, {{step, std::make_shared<ManualTrigger>(), {popup}, {}}}, {}});
        }
    }

    template <class T>
    void Hear(Event<T&>& event, std::string what, std::string T::*name) {
        subscriptions += event.Subscribe([=, this](T& it) { heard.push_back(what + " " + it.*name); });
    }
    static TutorialManager& Manager() { return *TutorialManager::Instance(); }
    TutorialStep& StepOf(std::size_t phase) { return config->phases[phase].steps[0]; }
    // Works only on a step that still has its manual trigger. The cast to a reference throws for
    // another kind.
    static void Fire(TutorialStep& step) {
        dynamic_cast<ManualTrigger&>(*step.completeTrigger).TriggerManually();
    }

    const std::shared_ptr<TutorialConfig> config = std::make_shared<TutorialConfig>();
    Heard heard;
    // Declared after the list, so it is destroyed first, while the list its handlers write to
    // still exists.
    SubscriptionBag subscriptions;
};

TEST_F(TutorialSteps, ARunIsAnnouncedInOrderAndItsLastGuideFades) {
    Manager().StartTutorial(config);
    Fire(StepOf(0));
    // One step of two lies behind, hence 0.5.
    EXPECT_EQ(Manager().Progress(), 0.5f);
    Fire(StepOf(1));
    EXPECT_EQ(heard, (Heard{"start T", "enter A", "enter a", "complete a", "exit a", "exit A", "enter B",
                            "enter b", "complete b", "exit b", "exit B", "complete B", "complete T"}));
    EXPECT_FALSE(Manager().IsRunning());
    // The tutorial is over, yet its last popup is still leaving, so its modules must go on being
    // updated after the end.
    EXPECT_TRUE(StepOf(1).modules[0]->IsDeactivating());
    Run(0.2);
    EXPECT_EQ(TryFind("ButtonRow"), nullptr);
}

TEST_F(TutorialSteps, AStepLeftFromInsideItsEntryShowsNothing) {
    for (const bool byTrigger : {true, false}) {
        // Captures the flag of this round by reference, so it must not outlive the round.
        const Subscription leave = Channel::OnStepEnter.Subscribe([&](TutorialStep& step) {
            if (step.stepName == "a") byTrigger ? Fire(step) : Manager().NextStep();
        });
        // In the second round the first run is still in phase B, so this also restarts a tutorial
        // that is running.
        Manager().StartTutorial(config);
        EXPECT_EQ(Manager().CurrentStep(), &StepOf(1));
        EXPECT_FALSE(StepOf(0).modules[0]->IsActive());
        EXPECT_TRUE(StepOf(1).modules[0]->IsActive());
    }
}

TEST_F(TutorialSteps, ASkipCutsTheGuidesOffAndLetsTheGameGoOn) {
    // The step that would resume the game is never reached, so ending the tutorial has to set time
    // going by itself.
    StepOf(0).pauseOnEnter = StepOf(1).resumeOnExit = true;
    Manager().StartTutorial(config);
    // Skipping isn't allowed yet, so this call changes nothing and the game stays paused.
    Manager().SkipTutorial();
    EXPECT_EQ(TimeManager::Instance()->TimeScale(), 0);

    heard.clear();
    config->canSkip = true;
    Manager().SkipTutorial();
    EXPECT_EQ(heard, (Heard{"exit a", "exit A", "stop T", "skip T"}));
    // Inactive at once, although its popup has a fade.
    EXPECT_FALSE(StepOf(0).modules[0]->IsActive());
    EXPECT_EQ(TimeManager::Instance()->TimeScale(), 1);
}

TEST_F(TutorialSteps, AClickCountsOnlyAfterTheDelayAndBesideButtons) {
    const auto click = std::make_shared<KeyPressTrigger>();
    click->triggerKey = key::kMouse0;
    click->activationDelay = 2;
    StepOf(0).completeTrigger = click;
    Manager().StartTutorial(config);
    // Comes within the two seconds of delay, so it doesn't count.
    Click(Aim::OnScreen({200, 300}));
    Run(2);
    // The delay is over, but this click lands on a button. The check below covers both clicks.
    Click(Find("ButtonRow/Confirm"));
    EXPECT_EQ(Manager().CurrentPhaseIndex(), 0);
    Click(Aim::OnScreen({200, 300}));
    EXPECT_EQ(Manager().CurrentPhaseIndex(), 1);
}

TEST_F(TutorialSteps, AnArrowBelowALabelKeepsItsTipUnderIt) {
    const auto arrow = std::make_shared<ArrowModule>();
    Transform& label = Find("HandbookButton").Transform();
    arrow->FollowRectBelow(label, nullptr);
    StepOf(0).modules = {arrow};
    Manager().StartTutorial(config);
    Step(2);
    const RectTransform& canvas = Manager().targetCanvas->Transform().MakeRect();
    const Rect above = BoundsIn(canvas, label.MakeRect()),
               own = BoundsIn(canvas, arrow->View()->Transform().MakeRect());
    EXPECT_NEAR(own.Center().x, above.Center().x, 0.5f);
    // The arrow is turned to point up, so its top edge is the tip. 24 is the gap that the arrow
    // module keeps below a label.
    EXPECT_NEAR(own.YMax(), above.y - 24, 0.5f);
}

TEST_F(TutorialSteps, TheSequenceStartsTheFirstThatHasNotEnded) {
    auto& sequence = Find<TutorialSequenceController>();
    ASSERT_TRUE(sequence.TryStartTutorialByName("FirstFight"));
    while (Manager().IsRunning()) Manager().NextStep();
    // A tutorial that has run to its end isn't started again, even by name.
    EXPECT_FALSE(sequence.TryStartTutorialByName("FirstFight"));
    ASSERT_TRUE(sequence.TryStartNextTutorial());
    EXPECT_EQ(Manager().CurrentConfig()->tutorialName, "Story");
    EXPECT_FALSE(sequence.AllTutorialsCompleted());
}

}  // namespace
}  // namespace game

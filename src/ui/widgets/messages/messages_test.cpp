/*
 * Tests the message panel, the shared notification queue and the splitting of option cards on
 * small scenes built by the fixtures. The panel and notification tests let simulated time run and
 * compare texts, alpha and position with the default durations. Those durations are written out as
 * numbers here, so a changed default needs a changed test.
 */
#include "engine/language/localized_text.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/input_fixture.h"
#include "ui/widgets/messages/message_pip_panel.h"
#include "ui/widgets/messages/notification_text.h"
#include "ui/widgets/messages/option_splits.h"

#include <gmock/gmock.h>

namespace game {
namespace {

struct MessagesTest : InputFixture {
    MessagesTest() {
        // The names must match the path "Content/MessagePip", by which the panel finds its content
        // when none is set.
        SceneObject& content = AddRect(canvas, "Content", {0, 0, 100, 100});
        pip = AddRect(content, "MessagePip", {10, 20, 50, 50});
        label = AddRect(*pip, "Text", {0, 0, 50, 50}).Add<Label>();
        panel = canvas.Add<MessagePipPanel>();
        // Not added here: the panel adds the group itself while it is created.
        group = canvas.TryGet<CanvasGroup>();
    }
    // Seconds until another text is shown, or none.
    double TimeUntilNext() {
        const std::string shown = label->Text();
        double seconds = 0;
        // Ends when the text changes or playback stops; the 9 seconds keep a stuck panel from
        // looping forever.
        for (; seconds < 9 && panel->IsPlaying() && label->Text() == shown; seconds += 0.02) Step();
        return seconds;
    }

    SceneObject& canvas = AddCanvas().Object();
    Ref<SceneObject> pip;
    Ref<Label> label;
    Ref<MessagePipPanel> panel;
    Ref<CanvasGroup> group;
};

TEST_F(MessagesTest, MessagesTakeTurnsAlsoWhileTimeStandsStill) {
    // With the clock at 0, progress depends on ignoreTimeScale, which is on by default.
    world_.Clock().SetTimeScale(0);
    for (const char* text : {"one", "two", "three", "  "}) panel->Show(text);
    EXPECT_EQ(label->Text(), "one");
    // "one" is already playing and the blank text was ignored, which leaves "two" and "three".
    EXPECT_EQ(panel->PendingCount(), 2);
    // Entrance plus exit; kFrames allows for the frames lost between the steps. The first two stay
    // 1 second because others wait, the last 1.5.
    constexpr double kMoves = 0.22 + 0.16, kFrames = 0.13;
    EXPECT_NEAR(TimeUntilNext(), kMoves + 1, kFrames);
    EXPECT_NEAR(TimeUntilNext(), kMoves + 1, kFrames);
    EXPECT_EQ(label->Text(), "three");
    EXPECT_NEAR(TimeUntilNext(), kMoves + 1.5, kFrames);
    EXPECT_FALSE(panel->IsPlaying());
    EXPECT_FLOAT_EQ(group->Alpha(), 0);
}

TEST_F(MessagesTest, AnUrgentOneTakesOverAndTheOthersGoOn) {
    panel->Enqueue("one");
    panel->Enqueue("two");
    Run(0.5);
    panel->InterruptAndShowImmediately("now");
    EXPECT_EQ(label->Text(), "now");
    EXPECT_FLOAT_EQ(group->Alpha(), 1);
    // No time has passed since the entrance was skipped, so the float hasn't moved the pip yet.
    EXPECT_EQ(pip->Transform().TryRect()->AnchoredPosition(), (Vector2{10, 20}));
    TimeUntilNext();
    EXPECT_EQ(label->Text(), "two");

    panel->clearQueuedMessagesOnInterrupt = true;
    panel->Enqueue("three");
    // Replaces "two" and, with the flag set, drops the waiting "three".
    panel->Show("again", MessagePipPanel::PlayMode::Interrupt);
    EXPECT_EQ(panel->PendingCount(), 0);
    panel->HideImmediately();
    EXPECT_FALSE(panel->IsPlaying());
    // Its place in the scene isn't lost by being hidden in the middle of a movement.
    panel->InterruptAndShowImmediately("back");
    EXPECT_EQ(pip->Transform().TryRect()->AnchoredPosition(), (Vector2{10, 20}));
}

TEST_F(MessagesTest, APlainTextEndsTheBindingOfTheOneBefore) {
    panel->ShowLocalizedFrom("Tower", "T_Pistol_Name", {"a text"});
    const auto& bound = label->Get<LocalizedText>().binding;
    EXPECT_EQ(bound.Key(), "T_Pistol_Name");
    panel->InterruptAndShow("plain");
    // Otherwise a change of language would overwrite the plain text.
    EXPECT_FALSE(bound.IsBound());
    EXPECT_EQ(label->Text(), "plain");
}

TEST_F(MessagesTest, WithoutItsPartsItSaysSoAndRests) {
    LogCapture log;
    // Has neither the content child nor a label. The error is there right after Add, so no frame
    // needs to run.
    auto& empty = world_.Create("Empty").Add<MessagePipPanel>();
    EXPECT_TRUE(log.Has(LogType::Error, "MessagePipPanel: 缺少必要组件引用。"));
    EXPECT_FALSE(empty.IsEnabled());
    empty.Show("lost");
    EXPECT_FALSE(empty.IsPlaying());
}

struct NotificationTest : InputFixture {
    NotificationTest() {
        // The queue is static and would carry texts over from one test to the next; the destructor
        // clears it for the same reason.
        NotificationText::ClearAll();
        SceneObject& object = AddRect(AddCanvas().Object(), "Text", {0, 0, 100, 50});
        label = object.Add<Label>();
        group = object.Add<CanvasGroup>();
        notification = object.Add<NotificationText>();
    }
    ~NotificationTest() override { NotificationText::ClearAll(); }
    Ref<Label> label;
    Ref<CanvasGroup> group;
    Ref<NotificationText> notification;
    LogCapture log;
};

TEST_F(NotificationTest, ShowsOneTextAfterTheOther) {
    for (const char* text : {"a", "a", "b", "a"}) NotificationText::Push(text);
    // Push compares with the front, which is "a" throughout, so the second and the last "a" are
    // dropped and "a", "b" remain.
    EXPECT_EQ(NotificationText::PendingCount(), 2);
    Run(0.5);
    EXPECT_EQ(label->Text(), "a");
    EXPECT_FLOAT_EQ(group->Alpha(), 1);
    // "a" takes 0.3 + 0.65 + 0.3 = 1.25 seconds. At 1.95 in all, "b" is on show.
    Run(0.3 + 0.65 + 0.5);
    EXPECT_EQ(label->Text(), "b");
    Run(4);
    EXPECT_FALSE(notification->IsShowing());
    EXPECT_FLOAT_EQ(group->Alpha(), 0);
}

TEST_F(NotificationTest, DestroyedInTheMiddleItTouchesNothingAnyMore) {
    // With 0.3 for each fade and 1.2 for the stay, these fall in the fade in, the stay and the
    // fade out.
    for (const double moment : {0.1, 0.8, 1.7}) {
        NotificationText::Push("gone");
        auto& other = world_.Create("Other");
        other.Add<CanvasGroup>();
        // Disabled, so that the other component takes the text from the shared queue.
        notification->SetEnabled(false);
        other.Add<NotificationText>();
        Run(moment);
        world_.DestroyNow(other);
        // Long enough for a task that had survived to reach its next steps and report an error.
        Run(3);
    }
    EXPECT_EQ(log.Count(LogType::Error) + log.Count(LogType::Exception), 0);
}

struct Splitter : Component, OptionSplitAnimator {
    std::vector<int> counts;
    void PlayOptionSplit(std::span<RectTransform* const> cards, std::int32_t count,
                         std::function<void()>) override {
        EXPECT_EQ(cards.size(), static_cast<std::size_t>(count));
        counts.push_back(count);
    }
};

TEST_F(MessagesTest, OnlyCardsThatAreShownAreSplit) {
    auto& splitter = canvas.Add<Splitter>();
    auto& splits = canvas.Add<OptionSplits>();
    splits.animator = splitter;
    for (int i = 0; i < 3; ++i) splits.options.emplace_back(AddRect(canvas, "Card", {}));
    // An empty entry beside three cards, one of which is hidden: two are left to split.
    splits.options.emplace_back();
    splits.options[1]->SetActive(false);
    splits.PlayOptionSplit();
    for (const auto& option : splits.options)
        if (option) option->SetActive(false);
    splits.PlayOptionSplit();
    // One entry: with no card shown, the second call doesn't reach the animator.
    EXPECT_EQ(splitter.counts, std::vector<int>{2});
}

}  // namespace
}  // namespace game

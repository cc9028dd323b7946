#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "tutorials/dialogue/dialogue_manager.h"
#include "tutorials/dialogue/dialogue_panel.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;
using Mode = DialoguePlayMode;

class Dialogue : public PlayFixture {
protected:
    Dialogue() {
        StartAtFirstShop(*this);
        Run(10);
        Find<DialogueManager>().CancelAll();
    }
    DialoguePlayback Say(Mode mode, std::string princess, std::string dragon) {
        return Find<DialogueManager>().Play(
            {mode, {{.Text = princess}, {.Text = dragon, .Speaker = DialogueSpeaker::LongLong}}});
    }
    std::vector<std::string> Bubbles() {
        std::vector<std::string> texts;
        for (CanvasGroup* bubble : World().FindAll<CanvasGroup>())
            if (bubble->Object().TryGetAbove<DialoguePanel>() && bubble->Alpha() == 1)
                texts.push_back(bubble->Object().TryGetBelow<Label>()->Text());
        return texts;
    }
};

TEST_F(Dialogue, QueuedLinesComeOneAfterTheOther) {
    const DialoguePlayback playback = Say(Mode::Queue, "One|Two", "Three");
    std::vector<std::string> said;
    ASSERT_TRUE(RunUntil(
        [&] {
            const std::vector<std::string> shown = Bubbles();
            EXPECT_LE(shown.size(), 1u);
            for (const char* line : {"One", "Two", "Three"})
                if (shown == std::vector<std::string>{line} && (said.empty() || said.back() != line))
                    said.push_back(line);
            return playback.IsCompleted();
        },
        20));
    EXPECT_THAT(said, ElementsAre("One", "Two", "Three"));
    EXPECT_FALSE(playback.IsCancelled());
    EXPECT_THAT(Bubbles(), IsEmpty());
}

TEST_F(Dialogue, AnInterruptionEndsWhatBothAreSaying) {
    const DialoguePlayback first = Say(Mode::Simultaneous, "Stand back!", "I'm hungry.");
    Run(1.2);
    EXPECT_THAT(Bubbles(), UnorderedElementsAre("Stand back!", "I'm hungry."));
    SavePicture("dialogue");

    Say(Mode::Interrupt, "", "Ouch!");
    EXPECT_TRUE(first.IsCancelled());
    Run(1);
    EXPECT_THAT(Bubbles(), ElementsAre("Ouch!"));
}

}  // namespace
}  // namespace game

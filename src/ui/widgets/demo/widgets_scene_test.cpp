// Plays the demo as a person would, on the templates that all windows are made of.

#include "engine/content/scene_files.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/input_fixture.h"
#include "ui/widgets/demo/demo_stage.h"
#include "ui/widgets/messages/message_pip_panel.h"

namespace game {
namespace {

// Loads the demo scene and works it through clicks and key taps alone, reading results from the
// labels. The screen size is set before loading, and half a second runs so that the scene has
// started before a test touches it.
struct WidgetsSceneTest : InputFixture {
    WidgetsSceneTest() {
        world_.Module<Screen>().SetSize(1920, 1080);
        ConnectSceneFiles(world_);
        world_.SetActiveScene(*world_.LoadSceneNow("Demos/Widgets"));
        Run(0.5);
    }
    SceneObject& At(const char* path) {
        SceneObject* found = world_.FindByName("Interface")->FindPath(path);
        EXPECT_NE(found, nullptr) << path;
        return *found;
    }
    void Click(SceneObject& object) {
        // Corners 0 and 2 lie opposite each other, so half their sum is the middle: (100, 100) and
        // (300, 200) give (200, 150).
        const auto corners = object.Transform().TryRect()->WorldCorners();
        const Vector3 at = world_.Module<Cameras>().Main()->WorldToScreen((corners[0] + corners[2]) * 0.5f);
        ClickAt({at.x, at.y});
    }
    std::string Message() { return At("Messages/Content/MessagePip/Text").Get<Label>().Text(); }

    // Initialised before the constructor's body, so the key manager exists when the scene is
    // loaded.
    KeyBoardManager& keys = AddKeys();
};

TEST_F(WidgetsSceneTest, AListIsUsedByKeysWhileTimeStandsStill) {
    world_.Clock().SetTimeScale(0);
    SceneObject& princess = *world_.FindByName("Princess");
    const Vector3 before = princess.Transform().Position();
    At("Messages").Get<MessagePipPanel>().HideImmediately();
    // The list starts at its first row; two steps down reach the third, and one step up returns to
    // the second.
    Tap('s');
    Tap(key::kDown);
    EXPECT_EQ(At("Window/List/Name").Get<Label>().Text(), "Sniper");
    Tap('w');
    Tap(key::kReturn);
    EXPECT_EQ(Message(), "Shotgun taken");
    // The window keeps the keys from the field.
    EXPECT_EQ(princess.Transform().Position(), before);
}

TEST_F(WidgetsSceneTest, TabsPagesAndKeysAnswerTheMouse) {
    Click(At("Window/Tabs/People"));
    EXPECT_FALSE(At("Window/List").IsActive());
    Run(0.3);
    Click(At("Window/People/Pager/Next"));
    EXPECT_TRUE(At("Window/People/Cook").IsActive());
    EXPECT_FALSE(At("Window/People/Smith").IsActive());

    Click(At("Window/Tabs/Keys"));
    Run(0.3);
    Click(At("Window/Keys/Interact/Key"));
    // Taken by the waiting key widget, which makes it the new Interact key.
    Tap('f');
    EXPECT_EQ(keys.GetKeyCode(EKeyBoardType::Interact, EKeySlot::Primary), 'f');
    EXPECT_EQ(At("Window/Keys/Interact/Key/Text").Get<Label>().Text(), "<b>F</b>");

    // Out of the window, to the smith.
    Tap(key::kEscape);
    // Closing also lifts the window's input lock, without which the next key wouldn't reach the
    // field.
    EXPECT_FALSE(At("Window").IsActive());
    At("Messages").Get<MessagePipPanel>().HideImmediately();
    // Uses the binding made above. Nothing here moves the walker, so the scene must place her
    // within reach of the smith.
    Tap('f');
    EXPECT_EQ(Message(), "Mind the anvil, princess.");
}

}  // namespace
}  // namespace game

/*
 * Checks the shared prompt, its soft button and the breathing button by stepping a small world and
 * reading positions, scales and alpha. The fixture supplies two owners, and AddPrompt builds the
 * prompt with its manager; the tests then let owners ask, leave or vanish, and send keys and
 * pointer events by hand. The manager sets itself up in the first step, so the prompt tests step
 * once before they ask, except the one about early requests.
 */
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/input_fixture.h"
#include "ui/widgets/prompt/interact_btn.h"
#include "ui/widgets/prompt/interact_btn_manager.h"
#include "ui/widgets/prompt/juicy_button.h"

namespace game {
namespace {

// The references to the prompt and its parts stay empty until a test calls AddPrompt.
struct PromptTest : InputFixture {
    // Not yet begun, so that a test can still ask before the first frame.
    void AddPrompt(CanvasMode mode) {
        AddCamera();
        SceneObject& canvas = AddCanvas(mode).Object();
        prompt = AddRect(canvas, "Prompt", {0, 0, 2, 2});
        group = prompt->Add<CanvasGroup>();
        prompt->Add<Image>();
        button = prompt->Add<JuicyButton>();
        text = AddRect(*prompt, "Key", {0, 0, 1, 1}).Add<Label>();
        button->buttonText = text;
        manager = world_.Create("Manager").Add<InteractBtnManager>();
        manager->interactBtn = prompt;
    }
    bool Asks(const SceneObject& owner) { return InteractBtnManager::GetInteractionDown(&owner); }
    // Calls the hooks directly in the order of a real click, so no hit test takes part.
    void ClickPrompt() {
        PointerEvent event;
        button->OnPointerDown(&event);
        button->OnPointerUp(&event);
        button->OnPointerClick(&event);
    }

    KeyBoardManager& keys = AddKeys();
    Ref<SceneObject> prompt;
    Ref<CanvasGroup> group;
    Ref<JuicyButton> button;
    Ref<Label> text;
    Ref<InteractBtnManager> manager;
    SceneObject& smith = world_.Create("Smith");
    SceneObject& cook = world_.Create("Cook");
};

TEST_F(PromptTest, TheNewestIsShownAndTheOneBeforeComesBack) {
    AddPrompt(CanvasMode::World);
    Step();
    EXPECT_FALSE(prompt->IsActive());
    manager->PopUp(&smith, {1, 1, 0});
    EXPECT_TRUE(manager->IsVisible());
    // Longer than the animDuration of 0.2 s, so the rise is over.
    Run(0.3);
    EXPECT_FLOAT_EQ(prompt->Transform().Position().y, 1);
    EXPECT_FLOAT_EQ(group->Alpha(), 1);

    manager->PopUp(&cook, {3, 3, 0});
    // The rise for the cook has just begun: 3 less the offsetY of 0.5.
    EXPECT_FLOAT_EQ(prompt->Transform().Position().y, 2.5f);
    // Only remembered: the cook keeps the prompt.
    manager->PopUp(&smith, {-2, 1, 0});
    Run(0.3);
    EXPECT_FLOAT_EQ(prompt->Transform().Position().x, 3);
    manager->PopDown(&cook);
    Run(0.3);
    // The smith comes back at the place he gave in his second call.
    EXPECT_FLOAT_EQ(prompt->Transform().Position().x, -2);

    // While it sinks a new one waits.
    manager->PopDown(&smith);
    EXPECT_FALSE(manager->IsVisible());
    manager->PopUp(&cook, {3, 3, 0});
    EXPECT_FALSE(manager->IsVisible());
    // Leaves room for 0.2 s of sinking and 0.2 s of rising.
    Run(0.5);
    EXPECT_TRUE(manager->IsVisible());
    EXPECT_FLOAT_EQ(prompt->Transform().Position().y, 3);
}

TEST_F(PromptTest, WorksWhileTimeStandsStillAndForThoseWhoAskedBeforeTheFirstFrame) {
    AddPrompt(CanvasMode::World);
    // From here only what runs on unscaled time still moves.
    world_.Clock().SetTimeScale(0);
    manager->PopUp(&smith, {1, 1, 0});
    Run(0.5);
    EXPECT_TRUE(manager->IsVisible());
    EXPECT_FLOAT_EQ(group->Alpha(), 1);
    // The button's own pop-in must finish as well; the idle stretch then keeps the width at 0.95
    // or more.
    EXPECT_GT(prompt->Transform().LocalScale().x, 0.9f);
}

TEST_F(PromptTest, OneAnswerForKeyAndClickTogether) {
    AddPrompt(CanvasMode::World);
    Step();
    manager->PopUp(&smith, {});
    Run(0.3);
    ClickPrompt();
    // The cook isn't shown, so he neither gets the click nor uses it up.
    EXPECT_FALSE(Asks(cook));
    EXPECT_TRUE(Asks(smith));
    EXPECT_FALSE(Asks(smith));

    // Heard in the next frame too, but no later.
    Step();
    ClickPrompt();
    Step();
    EXPECT_TRUE(Asks(smith));
    // A new frame is needed, since a click in a frame already answered isn't queued.
    Step();
    ClickPrompt();
    Step();
    Step();
    EXPECT_FALSE(Asks(smith));

    SetKey('e', true);
    Step();
    ClickPrompt();
    // Key and click share one answer: the click is used up here, and the frame rule stops the
    // second call.
    EXPECT_TRUE(Asks(smith));
    EXPECT_FALSE(Asks(smith));
    // Who isn't shown sees the plain key.
    EXPECT_TRUE(Asks(cook));
    EXPECT_TRUE(Asks(cook));

    Step();
    ClickPrompt();
    // Locked after the click was queued: TakeClick checks again whether the prompt can be clicked
    // and drops it.
    GameplayInputGate::Lock(this);
    EXPECT_FALSE(Asks(smith));
}

TEST_F(PromptTest, SuppressedItRemembersWhoIsStillThere) {
    AddPrompt(CanvasMode::World);
    Step();
    manager->SetSuppressed(this, true);
    manager->SetSuppressed(&cook, true);
    manager->PopUp(&smith, {1, 1, 0});
    manager->PopUp(&cook, {2, 2, 0});
    EXPECT_FALSE(manager->IsVisible());
    // The cook's request goes with him, but his suppression is kept by identity and still holds.
    world_.DestroyNow(cook);
    manager->SetSuppressed(this, false);
    EXPECT_FALSE(manager->IsVisible());
    manager->SetSuppressed(&cook, false);
    EXPECT_TRUE(manager->IsVisible());
    Run(0.3);
    EXPECT_FLOAT_EQ(prompt->Transform().Position().x, 1);
}

TEST_F(PromptTest, OnTheScreenItStaysInItsCornerWhenOwnersChange) {
    AddPrompt(CanvasMode::Overlay);
    Step();
    manager->PopUp(&smith, {1, 1, 0});
    Run(0.3);
    EXPECT_EQ(prompt->Transform().TryRect()->AnchoredPosition(), (Vector2{-204, 252}));
    EXPECT_EQ(prompt->Transform().TryRect()->AnchorMin(), (Vector2{1, 0}));
    manager->PopUp(&cook, {9, 9, 0});
    // On the screen a new owner takes over without a new fade.
    EXPECT_FLOAT_EQ(group->Alpha(), 1);
    manager->PopDown(&cook);
    // The handover back to the smith goes through DoPopUp, which starts the fade from 0.
    EXPECT_FLOAT_EQ(group->Alpha(), 0);
}

TEST_F(PromptTest, ShowsTheKeyThatInteracts) {
    AddPrompt(CanvasMode::World);
    Step();
    manager->PopUp(&smith, {});
    Step();
    EXPECT_EQ(text->Text(), "E");
    keys.SetKeyBinding(EKeyBoardType::Interact, EKeySlot::Secondary, key::kSpace, true);
    // A secondary key doesn't show while there is a primary one.
    EXPECT_EQ(text->Text(), "E");
    keys.SetKeyBinding(EKeyBoardType::Interact, EKeySlot::Primary, key::kNone, true);
    EXPECT_EQ(text->Text(), "Space");
}

TEST_F(PromptTest, TheButtonGivesWayToPointerAndKey) {
    AddPrompt(CanvasMode::World);
    Step();
    manager->PopUp(&smith, {});
    Run(0.5);
    SetKey('e', true);
    Run(0.3);
    // The base scale of 1 times the pressedFactor of 1.2 and 0.8.
    EXPECT_NEAR(prompt->Transform().LocalScale().x, 1.2f, 0.01f);
    EXPECT_NEAR(prompt->Transform().LocalScale().y, 0.8f, 0.01f);
    SetKey('e', false);
    Run(0.5);
    // The tolerance leaves room for the idle stretch of 0.05.
    EXPECT_NEAR(prompt->Transform().LocalScale().x, 1, 0.06f);

    // Leaving it takes the press back.
    int clicks = 0;
    const Subscription heard = button->Clicked.Subscribe([&] { ++clicks; });
    PointerEvent event;
    button->OnPointerDown(&event);
    // The exit clears clickEligible, so the click that follows is ignored.
    button->OnPointerExit(&event);
    button->OnPointerClick(&event);
    EXPECT_EQ(clicks, 0);
    event.button = PointerButton::Right;
    button->OnPointerDown(&event);
    button->OnPointerClick(&event);
    EXPECT_EQ(clicks, 0);
}

TEST_F(PromptTest, AnyButtonBreathesAndSpringsBack) {
    SceneObject& object = AddImage(AddCanvas().Object(), "Button", {0, 0, 50, 50}).Object();
    auto& soft = object.Add<InteractBtn>();
    const auto size = [&] { return object.Transform().LocalScale().x; };
    // One breathDuration, which ends at the peak of the breath.
    Run(0.8);
    EXPECT_NEAR(size(), 1.08f, 0.01f);
    soft.OnPointerDown(nullptr);
    Run(0.2);
    EXPECT_FLOAT_EQ(size(), 0.85f);
    soft.OnPointerUp(nullptr);
    float largest = 0;
    for (int frame = 0; frame < 17; ++frame) {
        Step();
        largest = std::max(largest, size());
    }
    // Beyond the breath's peak of 1.08, so only the punch can have brought it there.
    EXPECT_GT(largest, 1.1f);
    Run(0.8);
    // Shows that the breath began again after the punch.
    EXPECT_GT(size(), 1.05f);
    soft.SetEnabled(false);
    // Disabling resets the scale at once, without a step.
    EXPECT_FLOAT_EQ(size(), 1);
}

}  // namespace
}  // namespace game

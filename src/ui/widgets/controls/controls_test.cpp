/*
 * Checks the small menu controls by real clicks on a canvas built in code. The fixture makes a
 * menu that carries a CanvasGroup and a UIGroup, with one button on it, and each test adds the
 * component it needs, moves the pointer or the clock and reads back what changed. Scene and save
 * managers are absent unless a test creates them, and that absence is what drives the refused
 * paths.
 */
#include "core/events/events_manager.h"
#include "engine/registry/type_info.h"
#include "engine/render/sprite.h"
#include "engine/render/texture.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/raw_image.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/input_fixture.h"
#include "run/loop/transition_manager.h"
#include "ui/widgets/controls/small_controls.h"
#include "ui/widgets/controls/ui_button_event.h"

namespace game {
namespace {

struct ButtonEventTest : InputFixture {
    ButtonEventTest() {
        // UIGroup looks for its CanvasGroup once, in OnCreate, so the CanvasGroup has to be there
        // by then.
        menu.Add<CanvasGroup>();
        menu.Add<UIGroup>();
        button = AddImage(menu, "Button", {0, 0, 100, 100}).Object().Add<Button>();
    }

    SceneObject& menu = AddRect(AddCanvas().Object(), "Menu", {0, 0, 500, 500});
    Ref<Button> button;
    LogCapture log;
};

TEST_F(ButtonEventTest, AMenuStaysAliveWhenThereIsNothingToContinue) {
    // The scene's own call comes before the group is switched off, one that is added later comes after it.
    for (const bool isFirst : {true, false}) {
        Ref<UIButtonEvent> event;
        // Holds event by reference, because in the first pass the call is bound while event is
        // still empty.
        const auto bind = [&] {
            button->clicked.listeners.Add(&menu.Get<UIGroup>(), [&event] { event->ContinueGame(); });
        };
        if (isFirst) bind();
        event = button->Object().Add<UIButtonEvent>();
        if (!isFirst) bind();
        ClickAt({50, 50});
        EXPECT_TRUE(button->IsInteractable());
        EXPECT_TRUE(log.Has(LogType::Error, "无法继续游戏"));

        // The listener refers to this pass's event, so it has to go before that variable does.
        button->clicked.listeners.Clear();
        world_.DestroyNow(*event);
        log.Clear();
    }
}

TEST_F(ButtonEventTest, ChangesScenesOnceAndClearsTheBusOnTheWayToTheMenu) {
    auto& event = button->Object().Add<UIButtonEvent>();
    int heard = 0;
    EventsManager::AddEventListening<EventType::T0_OnCombination>(&event, [&heard] { ++heard; });
    // Nobody changes the scene, so its listeners stay.
    event.SwitchSceneToMenu();
    EventsManager::CallEvent<EventType::T0_OnCombination>();
    EXPECT_EQ(heard, 1);

    world_.Create("Scenes").Add<TransitionManager>([](auto& scenes) { scenes.SetEnabled(false); });
    std::vector<int> asked;
    const Subscription listening =
        TransitionManager::OnBeforeTransBeforeFade.Subscribe([&](int index) { asked.push_back(index); });
    // Now the change is granted: the bus is cleared, so heard stays at 1, and the later wish for
    // the camp adds nothing to asked.
    event.SwitchSceneToMenu();
    event.SwitchSceneToCamp();
    EventsManager::CallEvent<EventType::T0_OnCombination>();
    EXPECT_EQ(heard, 1);
    EXPECT_EQ(asked, std::vector<int>{1});
}

TEST_F(ButtonEventTest, AChildIsHitInItsParentsPlace) {
    int clicks = 0;
    const Subscription heard = button->clicked.listeners.Subscribe([&] { ++clicks; });
    AddImage(button->Object(), "Far", {300, 300, 50, 50}).Object().Add<SyncStateToParent>();
    // (320, 320) lies in the child's square from 300 to 350 but outside the button's own 100 by
    // 100, so the press can only come through the child.
    MoveTo({320, 320});
    Press();
    EXPECT_TRUE(button->IsPressed());
    Release();
    EXPECT_FALSE(button->IsPressed());
    EXPECT_EQ(clicks, 1);
}

TEST_F(ButtonEventTest, PicturesSwitchAndWander) {
    Texture texture{"t", 4, 4};
    Sprite on{"on", &texture, {}}, off{"off", &texture, {}};
    Image& image = AddImage(menu, "Switch", {0, 200, 50, 50});
    auto& flip = image.Object().Add<SwichButton>();
    flip.onSprite = on;
    flip.offSprite = off;
    auto& ground = AddRect(menu, "Ground", {0, 0, 9, 9});
    auto& raw = ground.Add<RawImage>();
    ground.Add<UIScroller>().xSpeed = 0.5f;
    Run(1);
    EXPECT_EQ(image.Sprite(), &off);
    flip.OnClick();
    EXPECT_EQ(image.Sprite(), &on);
    EXPECT_NEAR(raw.UvRect().x, 0.5f, 0.001f);
    EXPECT_EQ(raw.UvRect().width, 1);
    // With the clock stopped the picture must stay put; at 0.5 a second it would otherwise reach
    // 1.0.
    world_.Clock().SetTimeScale(0);
    Run(1);
    EXPECT_NEAR(raw.UvRect().x, 0.5f, 0.03f);
}

}  // namespace
}  // namespace game

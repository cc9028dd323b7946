#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/ui_fixture.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/progress_bar.h"
#include "engine/ui/widgets/scroll_view.h"
#include "engine/ui/widgets/scrollbar.h"
#include "engine/ui/widgets/slider.h"
#include "engine/ui/widgets/toggle.h"

namespace engine {
namespace {

class WidgetTest : public UiFixture {
protected:
    WidgetTest() : canvas_(AddCanvas().Object()) {}
    SceneObject& canvas_;
};

TEST_F(WidgetTest, ButtonShowsTheFirstLookThatHolds) {
    Image& image = AddImage(canvas_, "Button", {0, 0, 100, 100});
    auto& button = image.Object().Add<Button>();
    button.SetTints({.highlighted = {0.9f, 0, 0, 1},
                     .pressed = {0.8f, 0, 0, 1},
                     .selected = {0.7f, 0, 0, 1},
                     .disabled = {0.6f, 0, 0, 1},
                     .fadeSeconds = 0.04f});
    EXPECT_EQ(button.Look(), WidgetLook::Normal);
    MoveTo({50, 50});
    EXPECT_EQ(button.Look(), WidgetLook::Highlighted);
    // The colour glides, and the image's own stays.
    EXPECT_GT(image.Tint().g, 0.4f);
    Step();
    Step();
    EXPECT_FLOAT_EQ(image.Tint().r, 0.9f);
    EXPECT_EQ(image.Color(), Color::White());
    Press();
    EXPECT_EQ(button.Look(), WidgetLook::Pressed);
    Release();
    EXPECT_EQ(button.Look(), WidgetLook::Highlighted);
    MoveTo({150, 150});
    EXPECT_EQ(button.Look(), WidgetLook::Normal);
    EXPECT_TRUE(button.IsSelected());
    button.Select();
    EXPECT_EQ(button.Look(), WidgetLook::Selected);
    auto& group = canvas_.Add<CanvasGroup>();
    group.SetInteractable(false);
    EXPECT_EQ(button.Look(), WidgetLook::Disabled);
    int clicks = 0;
    button.clicked.listeners.Add(&button, [&] { ++clicks; });
    ClickAt({50, 50});
    EXPECT_EQ(clicks, 0);
    // Code may click all the same.
    button.Click();
    EXPECT_EQ(clicks, 1);
}

TEST_F(WidgetTest, AButtonUnderThePointerLightsUpOnceItTakesAPress) {
    Image& image = AddImage(canvas_, "Button", {0, 0, 100, 100});
    auto& button = image.Object().Add<Button>();
    button.SetTints({.highlighted = {0.9f, 0, 0, 1}, .fadeSeconds = 0});
    button.TakeNoPressFor(kSecondsToRead);
    MoveTo({50, 50});
    // For another reason, which ends sooner.
    button.TakeNoPressFor();
    for (int i = 0; i < 9; ++i) Step(0.1);
    EXPECT_EQ(image.Tint(), Color::White());
    Step(0.1);
    Step(0.1);
    EXPECT_EQ(image.Tint(), button.Tints().highlighted);
    button.TakeNoPressFor();
    EXPECT_EQ(image.Tint(), Color::White());
}

// As when its window comes to rest between the two.
TEST_F(WidgetTest, AReleaseWhileAButtonWaitsIsNoClick) {
    auto& button = AddImage(canvas_, "Button", {0, 0, 100, 100}).Object().Add<Button>();
    int clicks = 0;
    button.clicked.listeners.Add(&button, [&] { ++clicks; });
    MoveTo({50, 50});
    Press();
    button.TakeNoPressFor();
    Release();
    EXPECT_EQ(clicks, 0);
}

TEST_F(WidgetTest, ToggleTellsOnlyRealChanges) {
    Image& box = AddImage(canvas_, "Toggle", {0, 0, 100, 100});
    Image& mark = AddImage(box.Object(), "Mark", {0, 0, 100, 100});
    auto& toggle = box.Object().Add<Toggle>();
    toggle.SetMark(mark);
    std::string heard;
    toggle.valueChanged.listeners.Add(&toggle, [&](bool isOn) { heard += isOn ? "on " : "off "; });
    EXPECT_FLOAT_EQ(mark.Tint().a, 0);
    ClickAt({50, 50});
    EXPECT_FLOAT_EQ(mark.Tint().a, 1);
    toggle.SetOn(true);
    toggle.SetOnWithoutNotice(false);
    toggle.SetOn(false);
    EXPECT_EQ(heard, "on ");
    ClickAt({50, 50});
    EXPECT_EQ(heard, "on on ");
}

TEST_F(WidgetTest, SliderFollowsPressAndDrag) {
    Image& back = AddImage(canvas_, "Slider", {100, 100, 200, 20});
    auto& slider = back.Object().Add<Slider>();
    Image& fill = AddImage(back.Object(), "Fill", {0, 0, 0, 20});
    fill.Rect().SetAnchors({0, 0}, {0, 1});
    Image& handle = AddImage(back.Object(), "Handle", {0, 0, 20, 20});
    handle.Rect().SetPivot({0.5f, 0});
    slider.SetFill(fill.Object());
    slider.SetHandle(handle.Object());
    slider.SetMaxValue(10);
    slider.SetWholeNumbers(true);
    std::vector<float> heard;
    slider.valueChanged.listeners.Add(&slider, [&](float value) { heard.push_back(value); });

    MoveTo({158, 110});
    Press();
    EXPECT_EQ(slider.Value(), 3);
    EXPECT_FLOAT_EQ(fill.Rect().Size().x, 60);
    MoveTo({162, 110});
    MoveTo({250, 300});
    EXPECT_EQ(slider.Value(), 8);
    MoveTo({999, 300});
    Release();
    EXPECT_EQ(heard, (std::vector<float>{3, 8, 10}));
    // Taken at its edge the handle does not jump.
    MoveTo({292, 110});
    Press();
    EXPECT_EQ(slider.Value(), 10);
    Release();
    slider.SetValueWithoutNotice(2);
    slider.SetValue(2.2f);
    EXPECT_EQ(heard.size(), 3u);
    EXPECT_EQ(slider.Value(), 2);
}

class ScrollTest : public WidgetTest {
protected:
    ScrollTest()
        : view_(AddImage(canvas_, "View", {0, 0, 100, 100}).Object()),
          content_(AddRect(view_, "Content", {0, -300, 100, 400})),
          scroll_(view_.Add<ScrollView>()) {
        scroll_.SetContent(content_);
        scroll_.sensitivity = 30;
    }
    float Top() const {
        const RectTransform& rect = *content_.Transform().TryRect();
        return rect.AnchoredPosition().y + rect.Size().y;
    }
    SceneObject& view_;
    SceneObject& content_;
    ScrollView& scroll_;
};

TEST_F(ScrollTest, WheelMovesByNotchesAndStopsAtTheEdges) {
    MoveTo({50, 50});
    EXPECT_FLOAT_EQ(scroll_.VerticalPosition(), 1);
    Wheel(-1);
    EXPECT_FLOAT_EQ(Top(), 130);
    EXPECT_FLOAT_EQ(scroll_.VerticalPosition(), 0.9f);
    Wheel(+5);
    EXPECT_FLOAT_EQ(Top(), 100);
    Wheel(-50);
    EXPECT_FLOAT_EQ(scroll_.VerticalPosition(), 0);
    scroll_.SetVerticalPosition(0.5f);
    EXPECT_FLOAT_EQ(Top(), 250);
    // Everything fits: it lies at the top, and that is position 1.
    content_.Transform().TryRect()->SetHeight(60);
    Step();
    EXPECT_FLOAT_EQ(Top(), 100);
    EXPECT_FLOAT_EQ(scroll_.VerticalPosition(), 1);
}

TEST_F(ScrollTest, GoesOnAfterASwipeAlsoWhileTheGameStands) {
    world_.Clock().SetTimeScale(0);
    MoveTo({50, 10});
    Press();
    for (int i = 1; i <= 5; ++i) MoveTo({50, 10 + 10.0f * static_cast<float>(i)});
    Release();
    const float released = Top();
    EXPECT_GT(released, 150);
    for (int i = 0; i < 10; ++i) Step();
    EXPECT_GT(Top(), released + 10);
    scroll_.StopMovement();
    const float stopped = Top();
    Step();
    EXPECT_FLOAT_EQ(Top(), stopped);
}

TEST_F(ScrollTest, ADragGoesOnFromWhereTheWheelHasBroughtIt) {
    MoveTo({50, 10});
    Press();
    MoveTo({50, 60});
    Wheel(-2);
    EXPECT_FLOAT_EQ(Top(), 210);
    MoveTo({50, 61});
    EXPECT_FLOAT_EQ(Top(), 211);
    Release();
}

TEST_F(ScrollTest, FollowsTheFingerThatBeganLastWhenTwoTakeTurns) {
    using enum TouchInput::Kind;
    const auto touch = [this](int finger, TouchInput::Kind kind, float y) {
        Input::Shared().Push(TouchInput{finger, kind, {50, y}});
        Step();
    };
    touch(1, Begin, 10);
    touch(1, Move, 60);
    EXPECT_FLOAT_EQ(Top(), 150);
    touch(2, Begin, 10);
    touch(2, Move, 40);
    EXPECT_FLOAT_EQ(Top(), 180);
    // The first one leaves, as when a hand follows the other.
    touch(1, Move, 65);
    EXPECT_FLOAT_EQ(Top(), 180);
    touch(1, End, 65);
    touch(2, Move, 60);
    EXPECT_FLOAT_EQ(Top(), 200);
    touch(2, End, 60);
}

// Each of them brings another button under the finger.
TEST_F(ScrollTest, FollowsQuickSwipesThatBeginOnItsButtons) {
    for (float y = 0; y < 400; y += 40) AddImage(content_, "Row", {0, y, 100, 40}).Object().Add<Button>();
    scroll_.hasInertia = false;
    for (int swipe = 1; swipe <= 4; ++swipe) {
        MoveTo({50, 10});
        Press();
        MoveTo({50, 60});
        Release();
        EXPECT_FLOAT_EQ(Top(), 100 + 50 * static_cast<float>(swipe));
    }
}

TEST_F(ScrollTest, ScrollbarAndViewFollowEachOther) {
    SceneObject& track = AddImage(view_, "Bar", {100, 0, 10, 100}).Object();
    SceneObject& handle = AddImage(track, "Handle", {0, 0, 10, 0}).Object();
    auto& bar = track.Add<Scrollbar>();
    bar.SetDirection(SlideDirection::BottomToTop);
    bar.SetHandle(handle);
    scroll_.SetVerticalScrollbar(bar);
    scroll_.scrollbarVisibility = ScrollbarVisibility::AutoHide;
    Step();
    EXPECT_FLOAT_EQ(bar.Size(), 0.25f);
    EXPECT_FLOAT_EQ(handle.Transform().TryRect()->Size().y, 25);
    EXPECT_FLOAT_EQ(bar.Value(), 1);
    // A press near the low end brings the handle there.
    ClickAt({105, 12.5f});
    EXPECT_FLOAT_EQ(scroll_.VerticalPosition(), 0);
    MoveTo({50, 50});
    Wheel(5);
    EXPECT_FLOAT_EQ(bar.Value(), 0.5f);
    content_.Transform().TryRect()->SetHeight(60);
    Step();
    EXPECT_FALSE(track.IsActive());
}

TEST_F(WidgetTest, ProgressBarGlidesToItsFill) {
    SceneObject& object = AddRect(canvas_, "Bar", {0, 0, 100, 10});
    Image& fill = AddImage(object, "Fill", {0, 0, 0, 10});
    fill.SetKind(ImageKind::Filled);
    auto& bar = object.Add<ProgressBar>();
    bar.SetFillObject(fill.Object());
    bar.animationSeconds = 0.1f;
    Step();
    EXPECT_FLOAT_EQ(fill.FillAmount(), 1);
    bar.AnimateFill(0.5f);
    Step();
    EXPECT_GT(fill.FillAmount(), 0.5f);
    EXPECT_LT(fill.FillAmount(), 1);
    for (int i = 0; i < 5; ++i) Step();
    EXPECT_FLOAT_EQ(fill.FillAmount(), 0.5f);
}

}  // namespace
}  // namespace engine

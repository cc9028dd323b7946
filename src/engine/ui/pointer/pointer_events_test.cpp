/*
 * Feeds simulated mouse, touch, key and focus input into a small interface scene and checks who
 * hears which pointer event, in what order, and how many clicks come of it. Listeners append to
 * one shared log, which the tests take and empty between steps, so an expectation covers only what
 * happened since the last take. Queued input has its effect when a frame is stepped, so pushing
 * several inputs before one step puts them into the same frame. A few tests leave input aside and
 * ask the pointer module or a hit tester directly for the hits at a point.
 */
#include "engine/ui/pointer/pointer_events.h"

#include "engine/render/sorting_group.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/masks.h"
#include "engine/ui/pointer/event_trigger.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/ui_fixture.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"

namespace engine {
namespace {

// Writes down what it hears.
class Listener : public Component,
                 public PointerEnterHandler,
                 public PointerExitHandler,
                 public PointerDownHandler,
                 public PointerUpHandler {
public:
    // Must be set before the first event arrives, because Write dereferences it without a check.
    std::string* log = nullptr;
    void OnPointerEnter(PointerEvent*) override { Write("enter"); }
    void OnPointerExit(PointerEvent*) override { Write("exit"); }
    void OnPointerDown(PointerEvent*) override { Write("down"); }
    void OnPointerUp(PointerEvent*) override { Write("up"); }

private:
    void Write(const char* what) { *log += Name() + " " + what + ", "; }
};

// Refuses every point, so a graphic on the same object is passed over and the click goes to what
// lies behind it.
class Refusal : public Component, public HitFilter {
public:
    bool IsRaycastLocationValid(Vector2, Camera*) override { return false; }
};

class PointerTest : public UiFixture {
protected:
    PointerTest() : canvas_(AddCanvas().Object()) {}
    // The object's name becomes the prefix of its log entries, so names within one test should
    // differ.
    Image& AddHeard(SceneObject& parent, const char* name, Rect place) {
        Image& image = AddImage(parent, name, place);
        image.Object().Add<Listener>().log = &log_;
        return image;
    }
    // The counter is captured by reference and must outlive the last click the button can get.
    Button& AddButton(SceneObject& parent, const char* name, Rect place, int& clicks) {
        auto& button = AddImage(parent, name, place).Object().Add<Button>();
        button.clicked.listeners.Add(&button, [&clicks] { ++clicks; });
        return button;
    }
    // Hands out the text and leaves the log empty in one go, so nothing is checked twice.
    std::string TakeLog() { return std::exchange(log_, {}); }

    SceneObject& canvas_;
    std::string log_;
};

TEST_F(PointerTest, EntersAParentOnceWhileMovingThroughItsChildren) {
    Image& parent = AddHeard(canvas_, "Parent", {0, 0, 200, 200});
    // The child covers 50 to 150 on both axes: (10, 10) meets the parent alone and (100, 100)
    // meets both. The parent stays entered while the pointer is on its child, so it is written
    // down only at the outer border.
    AddHeard(parent.Object(), "Child", {50, 50, 100, 100});
    MoveTo({10, 10});
    EXPECT_EQ(TakeLog(), "Parent enter, ");
    MoveTo({100, 100});
    EXPECT_EQ(TakeLog(), "Child enter, ");
    MoveTo({10, 10});
    EXPECT_EQ(TakeLog(), "Child exit, ");
    MoveTo({500, 10});
    EXPECT_EQ(TakeLog(), "Parent exit, ");
    // A panel that comes up under a resting pointer is entered.
    MoveTo({900, 900});
    AddHeard(canvas_, "Panel", {800, 800, 200, 200});
    // No input is pushed here; stepping a frame is enough to find the new panel under the pointer.
    Step();
    EXPECT_EQ(TakeLog(), "Panel enter, ");
}

TEST_F(PointerTest, HiddenObjectsGetNoExitAndAreEnteredAnew) {
    Image& panel = AddHeard(canvas_, "Panel", {0, 0, 200, 200});
    MoveTo({10, 10});
    // Drops the first enter, so that the empty log below speaks of the hiding alone.
    TakeLog();
    panel.Object().SetActive(false);
    Step();
    EXPECT_EQ(TakeLog(), "");
    panel.Object().SetActive(true);
    // The log then holds an enter and no late exit: the panel was forgotten as hovered while it
    // was hidden.
    Step();
    EXPECT_EQ(TakeLog(), "Panel enter, ");
}

// One way to change the image in front. The expected count is 0 where the front still catches the
// click and 1 where it lets it through to the button.
struct BlockedCase {
    const char* name;
    std::function<void(Image&)> change;
    int clicksBehind;
};

TEST_F(PointerTest, HitsOnlyWhatCountsAndPassesTheRestOn) {
    const BlockedCase cases[] = {
        {"plain", [](Image&) {}, 0},
        {"clear and mirrored",
         [](Image& front) {
             front.SetAlpha(0);
             // With the pivot in the middle at (100, 100), mirroring maps 0 to 200 onto itself.
             // Mirrored about its corner, the image would cover -200 to 0 and the click would miss
             // it for the wrong reason.
             front.Rect().SetPivot({0.5f, 0.5f});
             front.Rect().SetAnchoredPosition({100, 100});
             front.Transform().SetLocalScale({-1, 1, 1});
         },
         0},
        {"group of alpha 0", [](Image& front) { front.Object().Add<CanvasGroup>().SetAlpha(0); }, 0},
        {"no target", [](Image& front) { front.SetPointerTarget(false); }, 1},
        {"refused", [](Image& front) { front.Object().Add<Refusal>(); }, 1},
        {"disabled", [](Image& front) { front.SetEnabled(false); }, 1},
        {"passing group", [](Image& front) { front.Object().Add<CanvasGroup>().SetBlocksPointer(false); }, 1},
        {"canvas without a tester", [](Image& front) { front.Object().Add<Canvas>(); }, 1},
    };
    for (const BlockedCase& c : cases) {
        int behind = 0;
        Button& button = AddButton(canvas_, "Behind", {0, 0, 200, 200}, behind);
        // Added after the button and of the same size, so it lies above it and gets the first say
        // about the click.
        Image& front = AddImage(canvas_, "Front", {0, 0, 200, 200});
        c.change(front);
        ClickAt({100, 100});
        EXPECT_EQ(behind, c.clicksBehind) << c.name;
        world_.Destroy(button.Object());
        world_.Destroy(front.Object());
        // Each round clicks at the same point on fresh objects. Without this the next click could
        // pass for the second half of a double click and be held back.
        LetGoOfMouse();
    }
}

TEST_F(PointerTest, MasksCutHits) {
    SceneObject& window = AddRect(canvas_, "Window", {0, 0, 100, 100});
    window.Add<RectMask>();
    int clicks = 0;
    // The button covers 50 to 150, but the window ends at 100: (80, 80) lies in both, (120, 80) on
    // the cut part of the button.
    AddButton(window, "Button", {50, 50, 100, 100}, clicks);
    ClickAt({80, 80});
    EXPECT_EQ(clicks, 1);
    ClickAt({120, 80});
    EXPECT_EQ(clicks, 1);
    // Turned by 45 degrees about its corner it shows a diamond.
    window.Transform().SetLocalAngle(45);
    // Turned back by 45 degrees, (0, 120) is about (85, 85) in the window's own space, which lies
    // inside both window and button. The hit therefore has to be tested in the mask's turned
    // space.
    ClickAt({0, 120});
    EXPECT_EQ(clicks, 2);
}

TEST_F(PointerTest, ImageMasksLetOnlyTheirShapeBeHit) {
    // The left half of the picture is clear.
    std::vector<Color32> pixels(16);
    // The remainder is the column in a row of four: columns 0 and 1 get alpha 0, columns 2 and 3
    // get 255.
    for (std::size_t i = 0; i < 16; ++i) pixels[i].a = i % 4 < 2 ? 0 : 255;
    Texture texture("Half", 4, 4, pixels);
    Sprite half("Half", texture, SpriteInfo{.rect = {0, 0, 4, 4}});
    Image& shape = AddImage(canvas_, "Shape", {0, 0, 100, 100});
    shape.SetSprite(half);
    shape.Object().Add<ImageMask>();
    int clicks = 0;
    // The button is twice as wide and high as the shape that masks it, so a hit can be inside the
    // button and yet outside the mask.
    AddButton(shape.Object(), "Button", {0, 0, 200, 200}, clicks);
    // The picture is stretched to 100, so a column is 25 wide: x = 25 falls into the clear half
    // and x = 75 into the opaque one. Below, x = 150 is still on the button but beyond the shape.
    ClickAt({25, 50});
    EXPECT_EQ(clicks, 0);
    ClickAt({75, 50});
    EXPECT_EQ(clicks, 1);
    ClickAt({150, 50});
    EXPECT_EQ(clicks, 1);
}

TEST_F(PointerTest, ClickThatDestroysItsButtonAndOpensAPanelIsOneClick) {
    int clicks = 0;
    Button& button = AddButton(canvas_, "Button", {0, 0, 100, 100}, clicks);
    // Runs after the counting listener and destroys the button while its own click is being
    // handled; whoever sends the click must not rely on the button afterwards.
    button.clicked.listeners.Add(&button, [&] {
        world_.DestroyNow(button.Object());
        AddHeard(canvas_, "Panel", {0, 0, 200, 200});
    });
    ClickAt({50, 50});
    EXPECT_EQ(clicks, 1);
    // The new panel lies under the pointer but hears nothing of the click that opened it. It is
    // entered only in the next frame.
    EXPECT_EQ(TakeLog(), "");
    Step();
    EXPECT_EQ(TakeLog(), "Panel enter, ");
    EXPECT_EQ(clicks, 1);
}

TEST_F(PointerTest, DraggingAListOverAButtonScrollsAndDoesNotClick) {
    SceneObject& view = AddImage(canvas_, "View", {0, 0, 200, 100}).Object();
    auto& scroll = view.Add<ScrollView>();
    // The content is 300 high in a view of 100 and starts at -200, which leaves it room to follow
    // the drag.
    SceneObject& content = AddRect(view, "Content", {0, -200, 200, 300});
    scroll.SetContent(content);
    int clicks = 0;
    Button& button = AddButton(content, "Button", {0, 0, 200, 300}, clicks);
    button.Object().Add<Listener>().log = &log_;
    MoveTo({50, 20});
    Press();
    EXPECT_TRUE(button.IsPressed());
    // The 30 units of this move start a drag, which takes the press from the button: it hears its
    // up now and not at the release. The content moves along, from -200 to -170.
    MoveTo({50, 50});
    EXPECT_EQ(TakeLog(), "Button enter, Button down, Button up, ");
    EXPECT_FALSE(button.IsPressed());
    EXPECT_FLOAT_EQ(content.Transform().TryRect()->AnchoredPosition().y, -170);
    Release();
    EXPECT_EQ(clicks, 0);
    EXPECT_EQ(TakeLog(), "");
    // A trembling hand still clicks, and a finger trembles more than a mouse.
    MoveTo({50, 20});
    Press();
    // A move by (3, 4) is 5 long, too little to start a drag, so the release is a click.
    MoveTo({53, 24});
    Release();
    EXPECT_EQ(clicks, 1);
    // The second number is the total of clicks so far. A finger that moves 20 still clicks, from 1
    // to 2; one that moves 30 drags, so the total stays at 2.
    for (const auto& [way, clicksAfter] : {std::pair(20.0f, 2), {30.0f, 2}}) {
        for (const auto& [kind, y] : {std::pair(TouchInput::Kind::Begin, 20.0f),
                                      {TouchInput::Kind::Move, 20 + way},
                                      {TouchInput::Kind::End, 20 + way}}) {
            // Each phase gets a frame of its own, so the finger is seen going down, moving and
            // leaving one after the other.
            Input::Shared().Push(TouchInput{1, kind, {50, y}});
            Step();
        }
        EXPECT_EQ(clicks, clicksAfter) << way;
    }
}

TEST_F(PointerTest, ReleaseReachesWhoWasPressedWhereverThePointerIs) {
    AddHeard(canvas_, "Stick", {0, 0, 100, 100});
    MoveTo({50, 50});
    Press();
    MoveTo({500, 500});
    // Drops what the press and the way off the stick have written, so only the release is left to
    // check.
    TakeLog();
    Release();
    EXPECT_EQ(TakeLog(), "Stick up, ");
}

TEST_F(PointerTest, ClearingEligibilityPreventsTheClick) {
    int clicks = 0;
    Button& button = AddButton(canvas_, "Button", {0, 0, 100, 100}, clicks);
    auto& trigger = button.Object().Add<EventTrigger>();
    // The up handlers run before the click is decided, so a handler can still call it off through
    // the shared event.
    trigger.Add(PointerEventKind::Up, [](PointerEvent* event) { event->isClickEligible = false; });
    ClickAt({50, 50});
    EXPECT_EQ(clicks, 0);
}

TEST_F(PointerTest, WhatIsPressedAsTheFocusGoesIsNotClicked) {
    int clicks = 0;
    AddButton(canvas_, "Button", {0, 0, 100, 100}, clicks);
    MoveTo({50, 50});
    // In the frame before, and in the same one.
    for (const bool isInTime : {true, false}) {
        // No release is ever pushed in this loop; only the loss of focus ends the press.
        Input::Shared().Push(KeyInput{key::kMouse0, true});
        if (isInTime) Step();
        Input::Shared().Push(FocusInput{false});
        // The focus is back before the frame is stepped, so looking at the present state alone
        // would miss that it was gone.
        Input::Shared().Push(FocusInput{true});
        Step();
        // A second frame gives a late click the chance to show itself.
        Step();
        EXPECT_EQ(clicks, 0);
    }
    // A fresh press clicks again, so the lost one leaves nothing stuck behind.
    ClickAt({50, 50});
    EXPECT_EQ(clicks, 1);
}

TEST_F(PointerTest, TriggersHandleOnlyTheirKinds) {
    Image& list = AddImage(canvas_, "List", {0, 0, 100, 100});
    auto& outer = list.Object().Add<EventTrigger>();
    // The row covers the whole list but handles only the press. The wheel has to pass it and reach
    // the list, though both carry the same component; a trigger that claimed every kind would
    // swallow it.
    auto& inner = AddImage(list.Object(), "Row", {0, 0, 100, 100}).Object().Add<EventTrigger>();
    std::string heard;
    outer.Add(PointerEventKind::Scroll,
              [&](PointerEvent* event) { heard += event->scroll.y > 0 ? "up " : "down "; });
    inner.Add(PointerEventKind::Down, [&](PointerEvent*) { heard += "row "; });
    MoveTo({50, 50});
    Wheel(-1);
    Press();
    EXPECT_EQ(heard, "down row ");
}

TEST_F(PointerTest, FingersPressSideBySideAndLeaveWhenTheyEnd) {
    AddHeard(canvas_, "Left", {0, 0, 100, 100});
    AddHeard(canvas_, "Right", {200, 0, 100, 100});
    Input& input = Input::Shared();
    input.Push(TouchInput{7, TouchInput::Kind::Begin, {50, 50}});
    // Both fingers begin in the same frame, and each gets its own enter and down in the order they
    // were pushed.
    input.Push(TouchInput{9, TouchInput::Kind::Begin, {250, 50}});
    Step();
    EXPECT_EQ(TakeLog(), "Left enter, Left down, Right enter, Right down, ");
    EXPECT_TRUE(world_.Module<PointerEvents>().IsOverInterface(input.Touches()[0].id));
    // Only the first finger ends, so the right image hears nothing. Unlike a mouse, a finger that
    // is lifted hovers no longer, hence the exit right after the up.
    input.Push(TouchInput{7, TouchInput::Kind::End, {50, 50}});
    Step();
    EXPECT_EQ(TakeLog(), "Left up, Left exit, ");
}

// A palm on the screen, for example. Nobody hears what the mouse's button does meanwhile.
TEST_F(PointerTest, AFingerTakesTheMouseOffWhatItHoldsAndHovers) {
    int clicks = 0;
    Button& button = AddButton(canvas_, "Button", {0, 0, 100, 100}, clicks);
    auto& trigger = button.Object().Add<EventTrigger>();
    std::string heard;
    trigger.Add(PointerEventKind::Drag, [&](PointerEvent*) { heard += "drag "; });
    trigger.Add(PointerEventKind::EndDrag, [&](PointerEvent*) { heard += "end "; });
    trigger.Add(PointerEventKind::Exit, [&](PointerEvent* event) {
        // The exit must come with an event that has already left: no object hit, and a position at
        // least 50 away from the middle of the button. Otherwise the log reads "stay".
        const bool isThere = event->hit.object || (event->position - Vector2{50, 50}).Length() < 50;
        heard += isThere ? "stay " : "exit ";
    });
    MoveTo({50, 50});
    Press();
    MoveTo({50, 70});
    EXPECT_EQ(std::exchange(heard, {}), "drag ");
    // The finger lands far from the button, so it is its mere arrival that ends the mouse's drag
    // and hover.
    Input::Shared().Push(TouchInput{1, TouchInput::Kind::Begin, {500, 500}});
    Step();
    EXPECT_EQ(std::exchange(heard, {}), "end exit ");
    EXPECT_FALSE(button.IsPressed());
    Release();
    Input::Shared().Push(TouchInput{1, TouchInput::Kind::End, {500, 500}});
    Step();
    Step();
    // This move is on the button again, yet no drag is heard: the old press did not survive the
    // touch. The click below shows that a new one works.
    MoveTo({50, 40});
    EXPECT_EQ(heard, "");
    EXPECT_EQ(clicks, 0);
    ClickAt({50, 50});
    EXPECT_EQ(clicks, 1);
}

TEST_F(PointerTest, TheWheelTurnsWhatLiesUnderTheMouseAlsoAfterATouch) {
    auto& list = AddImage(canvas_, "List", {0, 0, 100, 100}).Object().Add<EventTrigger>();
    int turns = 0;
    list.Add(PointerEventKind::Scroll, [&](PointerEvent*) { ++turns; });
    MoveTo({50, 50});
    for (const auto kind : {TouchInput::Kind::Begin, TouchInput::Kind::End}) {
        // The finger begins and ends away from the list while the mouse stays where it was, so the
        // wheel must go by the mouse's place and not by the last touch.
        Input::Shared().Push(TouchInput{1, kind, {500, 500}});
        Step();
    }
    Step();
    Wheel(-1);
    EXPECT_EQ(turns, 1);
    EXPECT_FALSE(Input::Shared().IsTouchMode());
}

// Has no graphic, so it can be hit only through the collider targets.
class Chest : public Component, public PointerClickHandler {
public:
    int clicks = 0;
    void OnPointerClick(PointerEvent*) override { ++clicks; }
};

TEST_F(PointerTest, CollidersLieBehindAllGraphicsAndAreNoInterface) {
    // Reports the chest at every point, so only the rank of colliders against graphics decides who
    // gets the click.
    struct OneChest : ColliderTargets {
        Ref<SceneObject> chest;
        void CollectHits(Vector2, std::vector<PointerHit>& hits) override {
            hits.push_back({.object = chest});
        }
    } colliders;
    SceneObject& object = world_.Create("Chest");
    auto& chest = object.Add<Chest>();
    colliders.chest = object;
    auto& events = world_.Module<PointerEvents>();
    events.SetColliderTargets(&colliders);
    AddImage(canvas_, "Panel", {0, 0, 100, 100});
    ClickAt({50, 50});
    EXPECT_EQ(chest.clicks, 0);
    EXPECT_TRUE(events.IsOverInterface());
    ClickAt({500, 500});
    EXPECT_EQ(chest.clicks, 1);
    EXPECT_FALSE(events.IsOverInterface());
}

TEST_F(PointerTest, HitsComeFromTheTopmostCanvasDown) {
    Camera& camera = AddCamera();
    // Every image covers (500, 500), so the order of the hits depends on the canvases alone.
    const auto add = [&](const char* name, CanvasMode mode, std::int32_t order) {
        Canvas& canvas = AddCanvas(mode);
        canvas.SetCamera(camera);
        canvas.SetSortingOrder(order);
        AddImage(canvas.Object(), name, {0, 0, 1000, 1000});
        return &canvas;
    };
    add("Near", CanvasMode::Camera, 5);
    add("Far", CanvasMode::Camera, 1);
    // Its order of 3 is below the 5 of the near canvas, yet it comes first: an overlay lies above
    // what a camera shows, and orders are compared only among their like.
    Canvas* top = add("Top", CanvasMode::Overlay, 3);
    SceneObject& inner = AddRect(top->Object(), "Inner", {0, 0, 1000, 1000});
    inner.Add<HitTester>();
    AddImage(inner, "Popup", {0, 0, 1000, 1000});
    // The nested canvas sorts by its own order of 9 instead of its parent's 3, so the popup comes
    // before the top image.
    inner.Add<Canvas>([](Canvas& canvas) {
        canvas.SetOverridesSorting(true);
        canvas.SetSortingOrder(9);
    });
    Step();
    std::vector<PointerHit> hits;
    world_.Module<PointerEvents>().CollectHits({500, 500}, hits);
    std::string names;
    for (const PointerHit& hit : hits) names += hit.object->Name() + " ";
    EXPECT_EQ(names, "Popup Top Near Far ");
    // The vector still holds the four hits from above and has one afterwards: the tester replaces
    // the contents, and finds only what belongs to its own canvas.
    inner.Get<HitTester>().CollectHits({500, 500}, hits);
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_EQ(hits[0].object->Name(), "Popup");
}

TEST_F(PointerTest, SelectionFollowsThePressButOnlyTheKeysOwnAnswersThem) {
    int clicks = 0;
    Button& button = AddButton(canvas_, "Button", {0, 0, 100, 100}, clicks);
    auto& events = world_.Module<PointerEvents>();
    const auto press = [this](std::int32_t code) {
        // Down and up get a frame each, so every call is a complete key press.
        for (const bool isDown : {true, false}) {
            Input::Shared().Push(KeyInput{code, isDown});
            Step();
        }
    };
    // Clicking selects the button, but the two keys below leave the count at 1. Only after it is
    // selected by code does Return count as a click.
    ClickAt({50, 50});
    EXPECT_EQ(events.Selected(), &button.Object());
    // A window may hear the same key, and means something else by it.
    press(key::kReturn);
    press(key::kSpace);
    EXPECT_EQ(clicks, 1);
    button.Select();
    press(key::kReturn);
    EXPECT_EQ(clicks, 2);
    // A hidden button never answers a key, also not when it comes back.
    button.Object().SetActive(false);
    // No frame is stepped in between: hiding the object drops the selection at once.
    EXPECT_EQ(events.Selected(), nullptr);
    button.Object().SetActive(true);
    Input::Shared().Push(KeyInput{key::kSpace, true});
    Step();
    EXPECT_EQ(clicks, 2);
    EXPECT_EQ(events.Selected(), nullptr);
    button.Select();
    // A click on an empty place clears the selection too.
    ClickAt({500, 500});
    EXPECT_EQ(events.Selected(), nullptr);
}

// The first half of the click uncovers or opens it, as "Take it" does with the question that follows.
TEST_F(PointerTest, WhatComesWithAClickDoesNotTakeItsSecondHalf) {
    int answers = 0, agreements = 0;
    AddButton(canvas_, "Beneath", {0, 0, 100, 100}, agreements);
    Button& above = AddButton(canvas_, "Above", {0, 0, 100, 100}, answers);
    above.clicked.listeners.Add(&above, [&] { above.Object().SetActive(false); });
    const auto clickByMouse = [&] { ClickAt({50, 50}); };
    // Keeps its x between calls, which swaps between 60 and 50; both are on the buttons.
    const auto tap = [&, x = 50.0f]() mutable {
        // No finger comes down twice at one place.
        x = 110 - x;
        Input::Shared().Push(TouchInput{7, TouchInput::Kind::Begin, {x, 50}});
        Step();
        Input::Shared().Push(TouchInput{7, TouchInput::Kind::End, {x, 50}});
        Step();
    };
    // The two lambdas have different types, so they are wrapped to run through one loop.
    for (const std::function<void()>& click : std::initializer_list<std::function<void()>>{clickByMouse, tap})
        // The picture may hang while something new comes.
        for (const double frame : {0.02, 0.1, 2.0}) {
            SCOPED_TRACE(frame);
            answers = agreements = 0;
            above.Object().SetActive(true);
            LetGoOfMouse();
            click();
            // The last of these frames lasts 2 seconds, far more than the 0.4 of a double click,
            // and the second click must be held back all the same: a hanging frame gave nobody
            // time to see the change.
            Step(frame);
            click();
            EXPECT_EQ(answers, 1);
            EXPECT_EQ(agreements, 0);
            // Ends the series, so the next two clicks are judged afresh. The button beneath is in
            // view for both and takes both.
            LetGoOfMouse();
            click();
            click();
            EXPECT_EQ(agreements, 2) << "A button that stays takes each click.";
        }
}

TEST_F(PointerTest, AHandThatGoesOnToTheNextButtonMeansIt) {
    int first = 0, second = 0;
    AddButton(canvas_, "First", {0, 0, 100, 100}, first);
    AddButton(canvas_, "Second", {100, 0, 100, 100}, second);
    // The two points are only 10 apart, on either side of the border at x = 100. The second button
    // was there all along, so its quick click counts.
    ClickAt({95, 50});
    ClickAt({105, 50});
    EXPECT_EQ(first + second, 2);
}

TEST_F(PointerTest, AButtonThatOffersSomethingElseTakesNeitherAClickNorAKeyAtOnce) {
    int bought = 0;
    Button& button = AddButton(canvas_, "Buy", {0, 0, 100, 100}, bought);
    // The pause starts within the click itself, so both the next click and the key that follow are
    // ignored.
    button.clicked.listeners.Add(&button, [&] { button.TakeNoPressFor(); });
    const auto pressKey = [&] {
        // Selected by code, because a button that was merely clicked does not answer keys.
        button.Select();
        for (const bool isDown : {true, false}) {
            Input::Shared().Push(KeyInput{key::kReturn, isDown});
            Step();
        }
    };
    ClickAt({50, 50});
    ClickAt({50, 50});
    pressKey();
    EXPECT_EQ(bought, 1);
    LetGoOfMouse();
    pressKey();
    EXPECT_EQ(bought, 2);
}

TEST_F(PointerTest, SortingGroupsCountForHitsAsForDrawing) {
    AddCamera();
    // Two cards in the world; the one of the lower group has the higher order of its own.
    const auto addCard = [&](const char* name, int groupOrder, int canvasOrder) -> SortingGroup& {
        SceneObject& unit = world_.Create("Unit");
        auto& group = unit.Add<SortingGroup>();
        group.SetSortingOrder(groupOrder);
        SceneObject& object = world_.Create("Card", &unit);
        object.Add<HitTester>();
        object.Add<Canvas>([&](Canvas& canvas) {
            canvas.SetMode(CanvasMode::World);
            canvas.SetSortingOrder(canvasOrder);
        });
        object.Transform().MakeRect().SetSizeDelta({4, 4});
        AddImage(object, name, {0, 0, 4, 4});
        return group;
    };
    // The group's order comes first: 2 beats 1, whatever the canvases' own 50 and 3 say. Raised to
    // 3 the low group wins. Without its group the canvas competes with its own 50 against the
    // other group's 2 and wins again.
    SortingGroup& low = addCard("Low", 1, 50);
    addCard("High", 2, 3);
    Step();
    const auto topmost = [&] {
        std::vector<PointerHit> hits;
        world_.Module<PointerEvents>().CollectHits({500, 500}, hits);
        // Both cards must be hit; otherwise the text in place of a name makes the failure
        // readable.
        return hits.size() == 2 ? hits[0].object->Name() : "not two";
    };
    EXPECT_EQ(topmost(), "High");
    // No frame is stepped before the next query, so the hits must follow a changed order at once.
    low.SetSortingOrder(3);
    EXPECT_EQ(topmost(), "Low");
    low.SetSortingOrder(1);
    low.SetEnabled(false);
    EXPECT_EQ(topmost(), "Low") << "without its group the canvas stands in the camera's list by itself";
}

TEST_F(PointerTest, CanvasThatOnlyAnotherCameraShowsIsHitToo) {
    AddCamera().layerMask = {Layers::kDefault};
    Canvas& canvas = AddCanvas(CanvasMode::World);
    canvas.Transform().MakeRect().SetSizeDelta({4, 4});
    // The first camera shows the default layer only, so this canvas is out of its sight and can't
    // be hit until the second camera takes it in.
    canvas.Object().SetLayer(Layers::kGridUnit);
    AddImage(canvas.Object(), "Bar", {0, 0, 4, 4});
    std::vector<PointerHit> hits;
    const auto count = [&] {
        Step();
        world_.Module<PointerEvents>().CollectHits({500, 500}, hits);
        return hits.size();
    };
    EXPECT_EQ(count(), 0u) << "nobody shows it";
    SceneObject& upper = world_.Create("UpperCamera");
    upper.Transform().SetPosition({0, 0, -10});
    upper.Add<Camera>([](Camera& camera) {
        camera.kind = CameraKind::Overlay;
        camera.layerMask = {Layers::kGridUnit};
    });
    EXPECT_EQ(count(), 1u);
}

TEST_F(PointerTest, MasksDoNotCutWhatPopsUpOutOfThem) {
    SceneObject& window = AddRect(canvas_, "Window", {0, 0, 100, 100});
    window.Add<RectMask>();
    SceneObject& popup = AddRect(window, "List", {50, 50, 200, 200});
    popup.Add<HitTester>();
    // The list covers 50 to 250 and the window's mask ends at 100. The own canvas takes the list
    // out of that mask, so the click at (200, 200) arrives.
    popup.Add<Canvas>().SetOverridesSorting(true);
    int clicks = 0;
    AddButton(popup, "Item", {0, 0, 200, 200}, clicks);
    ClickAt({200, 200});
    EXPECT_EQ(clicks, 1);
}

TEST_F(PointerTest, APressCountsWhereItHappenedThoughTheHandMovesOn) {
    int clicks = 0;
    AddButton(canvas_, "Button", {0, 0, 100, 100}, clicks);
    AddHeard(canvas_, "Stick", {200, 0, 100, 100});
    // All within one frame: to the stick, down, and away.
    MoveMouse({250, 50});
    // Queued between two moves, the press belongs to the stick at (250, 50) and not to the last
    // position of the frame.
    Input::Shared().Push(KeyInput{key::kMouse0, true});
    MoveMouse({500, 500});
    Step();
    EXPECT_EQ(TakeLog(), "Stick enter, Stick down, Stick exit, ");
    // The pointer is far away by now, but the up still goes to the stick that was pressed.
    Release();
    EXPECT_EQ(TakeLog(), "Stick up, ");
    // A whole click, then away.
    MoveMouse({50, 50});
    Input::Shared().Push(KeyInput{key::kMouse0, true});
    // Down and up arrive in the same frame, so comparing the button's state between frames would
    // miss the click.
    Input::Shared().Push(KeyInput{key::kMouse0, false});
    MoveMouse({500, 500});
    Step();
    Step();
    EXPECT_EQ(clicks, 1);
}

}  // namespace
}  // namespace engine

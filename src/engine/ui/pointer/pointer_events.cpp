/*
 * Turns the state of mouse, fingers and keys into handler calls, once a frame. Each pointer goes
 * through move, hit test, hover, press, drag and release in that order, and each step reads what
 * the earlier ones left in the pointer's event record. Presses, clicks, drags and scrolls go to
 * the nearest object up the parent chain that handles them, while enter and exit go to every
 * object that joined or left the hovered chain. Handlers may destroy or switch off objects, so
 * targets are held as Ref across calls.
 */
#include "engine/ui/pointer/pointer_events.h"

#include "engine/input/input.h"
#include "engine/scene/object.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/pointer/event_trigger.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/widgets/selectable.h"
#include "engine/window/screen.h"

#include <algorithm>

namespace engine {
namespace {

// Far outside every screen: where a pointer is while there is none.
constexpr Vector2 kNowhere{-1e6f, -1e6f};
// In seconds. A frame that hung for 3 seconds adds only 0.1 to the look time, so it can't use up
// the double-click window while the player saw nothing.
constexpr double kLongestLook = 0.1;
// The two presses of a double click aren't quite at one place. As a share of the screen's shorter side.
constexpr float kHandTrembles = 0.05f;

// How each kind of handler is called.
template <class Handler>
struct Kind;
// Ties a handler interface to its event kind and its method, so that one template argument serves
// both components and EventTriggers. The call text uses the parameter name `event`, so that name
// must stay; the kinds that pass no event leave it unused.
#define HANDLER_KIND(name, kind, call)                                                          \
    template <>                                                                                 \
    struct Kind<name> {                                                                         \
        static constexpr PointerEventKind kKind = PointerEventKind::kind;                       \
        static void Call(name& handler, [[maybe_unused]] PointerEvent* event) { handler.call; } \
    }
HANDLER_KIND(PointerEnterHandler, Enter, OnPointerEnter(event));
HANDLER_KIND(PointerExitHandler, Exit, OnPointerExit(event));
HANDLER_KIND(PointerDownHandler, Down, OnPointerDown(event));
HANDLER_KIND(PointerUpHandler, Up, OnPointerUp(event));
HANDLER_KIND(PointerClickHandler, Click, OnPointerClick(event));
HANDLER_KIND(BeginDragHandler, BeginDrag, OnBeginDrag(event));
HANDLER_KIND(DragHandler, Drag, OnDrag(event));
HANDLER_KIND(EndDragHandler, EndDrag, OnEndDrag(event));
HANDLER_KIND(ScrollHandler, Scroll, OnScroll(event));
HANDLER_KIND(SelectHandler, Select, OnSelect());
HANDLER_KIND(DeselectHandler, Deselect, OnDeselect());
HANDLER_KIND(SubmitHandler, Submit, OnSubmit());
#undef HANDLER_KIND

// Must accept the same components as Send does, or HandlerAbove would stop at an object where
// nobody is then called.
template <class Handler>
bool Handles(const SceneObject& object) {
    for (std::size_t i = 0; i < object.ComponentCount(); ++i) {
        Component& component = object.ComponentAt(i);
        if (!component.IsLive()) continue;
        if (ComponentClass::Cast<Handler>(&component)) return true;
        const auto* trigger = ComponentClass::Cast<EventTrigger>(&component);
        if (trigger && trigger->Handles(Kind<Handler>::kKind)) return true;
    }
    return false;
}

}  // namespace

PointerEvents::PointerEvents(World& world) : world_(world) {
    world.Module<Canvases>();
    world.AddToFrame(FramePlace::PointerEvents, 0, [this] { Update(); });
}

// The search starts with the object itself. Null gives null, so callers can pass an empty hit
// without a test.
template <class Handler>
SceneObject* PointerEvents::HandlerAbove(SceneObject* object) const {
    for (SceneObject* at = object; at; at = at->Parent())
        if (Handles<Handler>(*at)) return at;
    return nullptr;
}

// To all handlers of the object, in the order of its components. A handler may end any of them.
template <class Handler>
bool PointerEvents::Send(const Ref<SceneObject>& object, PointerEvent* event) {
    bool isHandled = false;
    // The Ref and the count are read again on each turn, so the loop stops once a handler has
    // destroyed the object. A null object gets nothing and returns false.
    for (std::size_t i = 0; object && i < object->ComponentCount(); ++i) {
        Component& component = object->ComponentAt(i);
        if (!component.IsLive()) continue;
        if (auto* handler = ComponentClass::Cast<Handler>(&component)) {
            isHandled = true;
            world_.RunHook(component, [=](Component&) { Kind<Handler>::Call(*handler, event); });
        } else if (auto* trigger = ComponentClass::Cast<EventTrigger>(&component);
                   trigger && trigger->Handles(Kind<Handler>::kKind)) {
            isHandled = true;
            world_.RunHook(component, [=](Component&) { trigger->Run(Kind<Handler>::kKind, event); });
        }
    }
    return isHandled;
}

// ---- what the devices say

void PointerEvents::Update() {
    const Input& input = Input::Shared();
    // Unscaled time, so slowing the game down doesn't stretch the double-click window.
    secondsToLook_ += std::min<double>(world_.Clock().UnscaledDelta(), kLongestLook);
    // The two updates below set it again for whoever is still there. A sleeping mouse stays unseen
    // as well and so loses its hover in the loop after them.
    for (const auto& pointer : pointers_) pointer->isSeen = false;
    UpdateMouse(input);
    UpdateTouches(input);
    // A finger that is gone hovers nothing.
    for (std::size_t i = 0; i < pointers_.size(); ++i) {
        if (pointers_[i]->isSeen) continue;
        pointers_[i]->event.hit = {};
        pointers_[i]->event.position = kNowhere;
        // The first time this sends exit to the whole chain; in later frames both chains are empty
        // and nothing is sent.
        Hover(*pointers_[i], nullptr);
    }
    // Comes last, so that a selection made by a press in this frame already counts as one and
    // ignores the key.
    Submit(input);
}

// Records are made on first use and kept, so an id that returns finds its last press again. The
// vector holds them by unique_ptr, which keeps references to them valid when it grows.
PointerEvents::Pointer& PointerEvents::PointerFor(int id, PointerButton button) {
    const auto found = std::find_if(pointers_.begin(), pointers_.end(),
                                    [id](const auto& pointer) { return pointer->event.pointerId == id; });
    if (found != pointers_.end()) return **found;
    auto pointer = std::make_unique<Pointer>();
    pointer->event.pointerId = id;
    pointer->event.button = button;
    pointer->event.isTouch = id >= 0;
    pointers_.push_back(std::move(pointer));
    return *pointers_.back();
}

void PointerEvents::UpdateMouse(const Input& input) {
    constexpr int kIds[] = {PointerEvent::kMouseLeft, PointerEvent::kMouseRight, PointerEvent::kMouseMiddle};
    constexpr PointerButton kButtons[] = {PointerButton::Left, PointerButton::Right, PointerButton::Middle};
    // Touches put the mouse to sleep, and mousePosition_ follows the pointer as long as they last.
    // A pointer that merely stays where the last touch left it therefore doesn't wake the mouse;
    // moving it, pressing the left button or turning the wheel does.
    if (!input.Touches().empty()) {
        if (!isMouseAsleep_) LetGoOfMouse();
        isMouseAsleep_ = true;
        mousePosition_ = input.Pointer();
    } else if (input.Pointer() != mousePosition_ || input.MouseWentDown(0) || input.Wheel() != Vector2{}) {
        isMouseAsleep_ = false;
    }
    if (isMouseAsleep_) return;

    for (int i = 0; i < 3; ++i) {
        // Left must come first: Reach copies its hit for the other two buttons.
        Pointer& pointer = PointerFor(kIds[i], kButtons[i]);
        pointer.isSeen = true;
        pointer.heldSeconds = input.HeldSeconds(key::kMouse0 + i);
        const bool wentDown = input.MouseWentDown(i), wentUp = input.MouseWentUp(i);
        // A press counts where it happened, though a fast hand has moved on within the frame.
        Reach(pointer, wentDown ? input.MouseDownPlace(i) : wentUp ? input.MouseUpPlace(i) : input.Pointer());
        // Only the left record scrolls, or one turn of the wheel would be sent three times. The
        // field is cleared afterwards, so that other handlers don't see a stale scroll.
        if (i == 0 && input.Wheel() != Vector2{}) {
            pointer.event.scroll = input.Wheel();
            Send<ScrollHandler>(HandlerAbove<ScrollHandler>(pointer.event.hit.object.Get()), &pointer.event);
            pointer.event.scroll = {};
        }
        if (wentDown) Press(pointer);
        // Before the release, so that the way to the place where the button went up still reaches
        // the drag handlers.
        Drag(pointer);
        if (wentUp && input.WasMouseTaken(i)) pointer.event.isClickEligible = false;
        if (wentUp) Release(pointer);
        // The rest of the frame's way is made up in a second step. Pressed at x = 100 with the
        // pointer now at x = 130, the first Reach finds what lay at 100, and the second gives a
        // delta of 30, which passes the default threshold of 10 and begins the drag in the same
        // frame.
        if (pointer.event.position == input.Pointer()) continue;
        Reach(pointer, input.Pointer());
        Drag(pointer);
    }
}

// Nobody will hear when its buttons go up, so whatever they hold is let go without a click.
void PointerEvents::LetGoOfMouse() {
    for (std::size_t i = 0; i < pointers_.size(); ++i) {
        if (pointers_[i]->event.isTouch) continue;
        pointers_[i]->event.isClickEligible = false;
        // For a button that holds nothing, all targets are null and nothing is sent.
        Release(*pointers_[i]);
    }
}

// Moves the mouse and looks what is there. The left button's record hovers, for all buttons.
void PointerEvents::Reach(Pointer& pointer, Vector2 position) {
    Move(pointer, position);
    const PointerEvent& left = PointerFor(PointerEvent::kMouseLeft, PointerButton::Left).event;
    if (&left != &pointer.event && left.position == position) {
        // One look is enough.
        pointer.event.hit = left.hit;
        return;
    }
    FindHit(pointer);
    if (&left == &pointer.event) Hover(pointer, pointer.event.hit.object.Get());
}

void PointerEvents::UpdateTouches(const Input& input) {
    for (const Touch& touch : input.Touches()) {
        Pointer& pointer = PointerFor(touch.id, PointerButton::Left);
        const bool hasEnded = touch.phase == TouchPhase::Ended || touch.phase == TouchPhase::Cancelled;
        // An ended finger counts as unseen, so Update clears its hover in this same frame, but
        // only after the release below has used its hit.
        pointer.isSeen = !hasEnded;
        pointer.heldSeconds = touch.heldSeconds;
        // Ids come back. Without this the first delta would span the way from the record's old
        // position, which may be kNowhere.
        if (touch.phase == TouchPhase::Began) pointer.event.position = touch.position;
        Move(pointer, touch.position);
        FindHit(pointer);
        Hover(pointer, pointer.event.hit.object.Get());
        if (touch.phase == TouchPhase::Began) Press(pointer);
        Drag(pointer);
        // The system took the finger away: whatever was pressed is let go without a click.
        if (touch.phase == TouchPhase::Cancelled) pointer.event.isClickEligible = false;
        if (hasEnded) Release(pointer);
    }
}

// ---- one pointer

void PointerEvents::Move(Pointer& pointer, Vector2 position) {
    // Measured from the last Move, which may have been in this same frame. Without movement it is
    // zero, and Drag then sends no drag call.
    pointer.event.delta = position - pointer.event.position;
    pointer.event.position = position;
}

void PointerEvents::CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits) {
    hits.clear();
    world_.Module<Canvases>().CollectHits(screenPoint, hits);
    // Colliders go behind the graphics. FindHit and IsOverInterface look only at the front entry
    // and depend on this order.
    if (colliders_) colliders_->CollectHits(screenPoint, hits);
}

void PointerEvents::FindHit(Pointer& pointer) {
    CollectHits(pointer.event.position, hits_);
    pointer.event.hit = hits_.empty() ? PointerHit{} : hits_.front();
    hits_.clear();
}

// Answers from the last update without a new look; an unknown or unseen pointer is over nothing.
bool PointerEvents::IsOverInterface(int pointerId) const {
    for (const auto& pointer : pointers_)
        if (pointer->event.pointerId == pointerId) return pointer->isSeen && pointer->event.hit.graphic;
    return false;
}

double PointerEvents::HeldSeconds(int pointerId) const {
    for (const auto& pointer : pointers_)
        if (pointer->event.pointerId == pointerId) return pointer->heldSeconds;
    return 0;
}

bool PointerEvents::IsOverInterface(Vector2 screenPoint) {
    std::vector<PointerHit> hits;
    // Borrows the memory of the scratch list and gives it back empty.
    hits.swap(hits_);
    CollectHits(screenPoint, hits);
    // Graphics come before everything in the world.
    const bool isOver = !hits.empty() && hits.front().graphic;
    hits.clear();
    hits_.swap(hits);
    return isOver;
}

void PointerEvents::Hover(Pointer& pointer, SceneObject* object) {
    auto& hovered = pointer.hovered;
    // Who was switched off meanwhile has cleaned up by itself.
    std::erase_if(hovered, [](const Ref<SceneObject>& ref) { return !ref || !ref->IsActive(); });
    line_.clear();
    for (SceneObject* at = object; at; at = at->Parent()) line_.emplace_back(*at);
    if (hovered == line_) return;

    // Only the difference between the chains is told. From button, panel, root to label, panel,
    // root, the button gets exit and the label gets enter, while panel and root hear nothing.
    const auto lacks = [](const auto& list, const Ref<SceneObject>& ref) {
        return std::find(list.begin(), list.end(), ref) == list.end();
    };
    leaving_.clear();
    entering_.clear();
    for (const auto& ref : hovered)
        if (lacks(line_, ref)) leaving_.push_back(ref);
    for (const auto& ref : line_)
        if (lacks(hovered, ref)) entering_.push_back(ref);
    // Stored before anyone is called: if a handler leads to Forget, the object is struck from the
    // new list, and nothing overwrites that afterwards.
    hovered = line_;

    // An object that is missing from the new chain has lost everything below it too, so this holds
    // for each one that gets exit here.
    pointer.event.hasFullyExited = true;
    for (const auto& left : leaving_) Send<PointerExitHandler>(left, &pointer.event);
    pointer.event.hasFullyExited = false;
    // A handler called before may have destroyed or switched off this one.
    for (const auto& entered : entering_)
        if (entered && entered->IsActive()) Send<PointerEnterHandler>(entered, &pointer.event);
}

// Guards against a quick second press landing on something that appeared after the first. It looks
// again at the place of the last press and compares what takes a click there now with what took it
// then.
bool PointerEvents::HasJustCome(const Pointer& pointer, const SceneObject* clickable) {
    const Vector2 screen = world_.Module<Screen>().Size();
    const float shorterSide = std::min(screen.x, screen.y),
                moved = Distance(pointer.event.position, pointer.lastPress);
    // With a shorter side of 1080 pixels, presses more than 54 pixels apart are unrelated. The
    // same clickable as before can't have just come, which lets real double clicks through.
    if (secondsToLook_ - pointer.lastPressAt >= kDoubleClickSeconds || moved > kHandTrembles * shorterSide ||
        pointer.lastClickable == clickable)
        return false;
    CollectHits(pointer.lastPress, hits_);
    const SceneObject* there =
        hits_.empty() ? nullptr : HandlerAbove<PointerClickHandler>(hits_.front().object.Get());
    hits_.clear();
    if (there == clickable) return true;
    // It lies beside the place of the press before. A hand that has gone on to it means it, be it the next
    // button or an entry of the list that has opened there.
    const float still =
        pointer.event.isTouch ? std::max(dragThreshold, touchDragShare * shorterSide) : dragThreshold;
    // At 1080 pixels and default settings the limit is 27 for a finger and 10 for the mouse. A
    // neighbour 20 pixels away thus counts as just come for a finger if the old place has changed,
    // but not for the mouse.
    return there != pointer.lastClickable && moved < still;
}

void PointerEvents::Press(Pointer& pointer) {
    PointerEvent& event = pointer.event;
    SceneObject* const target = event.hit.object.Get();
    event.pressPosition = event.position;
    event.pressHit = event.hit;
    event.isDragging = false;
    event.isClickEligible = true;

    const Ref<SceneObject> clickable = HandlerAbove<PointerClickHandler>(target);
    // Fingers come here too, as their records carry the left button. Other buttons leave the
    // selection alone.
    if (event.button == PointerButton::Left) {
        SceneObject* selectable = HandlerAbove<SelectHandler>(target);
        auto* widget = selectable ? selectable->TryGet<Selectable>() : nullptr;
        if (widget && widget->TakesPress() && HasJustCome(pointer, clickable.Get())) widget->TakeNoPressFor();
        // Overwritten only after HasJustCome has compared with the old values. A press that is
        // refused below is recorded as well, so the next one on the same clickable is no longer
        // held to have just come.
        pointer.lastClickable = clickable;
        pointer.lastPress = event.position;
        pointer.lastPressAt = secondsToLook_;
        // A refused press keeps the selection, sends no "down" and finds no drag target. Without a
        // clickable its release can't become a click either.
        if (widget && !widget->TakesPress()) {
            pointer.clickable = nullptr;
            return;
        }
        // Pressing such a widget, like pressing empty space, clears the selection instead of
        // keeping the old one.
        if (widget && !widget->IsInteractable()) selectable = nullptr;
        Choose(selectable, true);
    }

    // Click, drag and "down" each look for their own nearest handler, so one press may involve
    // several objects: a row can take the click while the list around it takes the drag.
    const Ref<SceneObject> draggable = HandlerAbove<DragHandler>(target);
    const Ref<SceneObject> receiver = HandlerAbove<PointerDownHandler>(target);
    pointer.clickable = clickable;
    pointer.draggable = draggable;
    event.dragged = draggable;
    // Without a receiver the clickable counts as pressed, so that DragThreshold can tell that a
    // drag would cost it the click.
    event.pressed = receiver ? receiver : clickable;
    if (receiver) Send<PointerDownHandler>(receiver, &event);
}

// The threshold is raised only for a finger whose pressed object isn't the dragged one, since only
// then does a drag cancel the click. On a 1080 by 1920 screen with default settings that makes 27
// pixels instead of 10.
float PointerEvents::DragThreshold(const PointerEvent& event) const {
    if (!event.isTouch || !event.pressed || event.pressed == event.dragged) return dragThreshold;
    const Vector2 screen = world_.Module<Screen>().Size();
    return std::max(dragThreshold, touchDragShare * std::min(screen.x, screen.y));
}

void PointerEvents::Drag(Pointer& pointer) {
    PointerEvent& event = pointer.event;
    if (!pointer.draggable) return;
    if (!event.isDragging) {
        // The straight distance from the press counts, not the length of the path: 6 pixels out
        // and 6 back don't begin a drag.
        if (Distance(event.position, event.pressPosition) < DragThreshold(event)) return;
        event.isDragging = true;
        // It isn't the first half of a double click: what has come here since was scrolled under the finger.
        pointer.lastPress = kNowhere;
        Send<BeginDragHandler>(pointer.draggable, &event);
        // Whoever is scrolled or carried by another is no more pressed.
        if (event.pressed && event.pressed != pointer.draggable) {
            // Cleared before the call, so that the handler finds nothing pressed and Release sends
            // no second "up".
            const Ref<SceneObject> pressed = event.pressed;
            event.isClickEligible = false;
            event.pressed = nullptr;
            Send<PointerUpHandler>(pressed, &event);
        }
    }
    // Follows the begin call at once, with the delta of the move that passed the threshold.
    if (event.delta != Vector2{}) Send<DragHandler>(pointer.draggable, &event);
}

void PointerEvents::Release(Pointer& pointer) {
    PointerEvent& event = pointer.event;
    // Copies, because handlers run before the fields are cleared below.
    const Ref<SceneObject> pressed = event.pressed, dragged = pointer.draggable;
    Send<PointerUpHandler>(pressed, &event);
    // Asked after "up", which may have cleared it.
    if (event.isClickEligible && pointer.clickable) {
        // The hit is that of the release, so sliding off and back still clicks if no drag has
        // cancelled it.
        const Ref<SceneObject> under = HandlerAbove<PointerClickHandler>(event.hit.object.Get());
        if (under && under == pointer.clickable) Send<PointerClickHandler>(under, &event);
    }
    // When one object is both pressed and dragged, the click stays possible; released over it, a
    // clickable gets "up", click and end of drag, in that order.
    if (event.isDragging) Send<EndDragHandler>(dragged, &event);
    // The clickable itself is kept, but can't be clicked again until the next press sets this
    // flag.
    event.isClickEligible = false;
    event.isDragging = false;
    event.pressed = nullptr;
    event.dragged = nullptr;
    pointer.draggable = nullptr;
}

// ---- the selected object

SceneObject* PointerEvents::Selected() const {
    // A selection that is switched off reads as null at once, though Submit drops it only later.
    SceneObject* selected = selected_.Get();
    return selected && selected->IsActive() ? selected : nullptr;
}

void PointerEvents::Select(SceneObject* object) {
    Choose(object, false);
}

void PointerEvents::Choose(SceneObject* object, bool isByPress) {
    // Set even if the object stays the same: a press on something selected by code takes it from
    // the keys, and Select gives it back.
    isSelectedByPress_ = isByPress;
    const Ref<SceneObject> before = selected_;
    if (before == object) return;
    // Assigned before the deselect call, so that a choice made by that handler isn't overwritten.
    selected_ = object;
    Send<DeselectHandler>(before, nullptr);
    // The one before may have chosen another.
    if (object && selected_ == object) Send<SelectHandler>(selected_, nullptr);
}

// Sends neither deselect nor exit; the object just vanishes from the records.
void PointerEvents::Forget(SceneObject& object) {
    if (selected_ == &object) selected_ = nullptr;
    for (const auto& pointer : pointers_)
        std::erase_if(pointer->hovered, [&](const Ref<SceneObject>& ref) { return ref == &object; });
}

void PointerEvents::Submit(const Input& input) {
    if (selected_ && !selected_->IsActive()) selected_ = nullptr;
    // What the mouse or a finger has chosen is theirs. A window may hear the same key, and would then do two
    // things at once.
    if (!selected_ || isSelectedByPress_) return;
    if (const auto* widget = selected_->TryGet<Selectable>(); widget && !widget->TakesPress()) return;
    if (input.WentDown(key::kReturn) || input.WentDown(key::kKeypadEnter) || input.WentDown(key::kSpace))
        Send<SubmitHandler>(Ref(selected_), nullptr);
}

}  // namespace engine

/*
 * Stops the two parts of a closing window from blocking the pointer, and lets them block it again
 * before it reopens. If a click or a lifted finger closed it, an invisible square at that place
 * takes the second click until the double-click time is over. LetClicksThrough must run in the
 * frame of that click, as the place is read from the current input.
 */
#include "ui/widgets/motion/closing_window.h"

#include "engine/input/input.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/press_times.h"

#include <optional>

namespace game::closing_window {
namespace {

// In canvas units; the two clicks of a hand aren't quite at one place.
constexpr float kHandTrembles = 48;

// None when a key closes the window.
std::optional<Vector2> PlaceOfThisClick() {
    const Input& input = Input::Shared();
    // A finger that has just been lifted goes before the mouse.
    for (const Touch& touch : input.Touches())
        if (touch.phase == TouchPhase::Ended) return touch.position;
    return input.MouseWentUp(0) ? std::optional(input.MouseUpPlace(0)) : std::nullopt;
}

void CatchSecondClick(SceneObject& window, Vector2 place) {
    const Canvas* canvas = window.TryGetAbove<Canvas>();
    if (!canvas) return;
    // Hung on the canvas and not on the window, so that it doesn't shrink along with it.
    SceneObject& catcher = canvas->Object().AddChild("SecondClick");
    RectTransform& rect = catcher.Transform().MakeRect();
    rect.SetSizeDelta({kHandTrembles, kHandTrembles});
    catcher.Add<Image>().SetAlpha(0);
    Vector3 position;
    if (ScreenToWorld(rect, place, CameraOf(catcher.Transform()), position))
        catcher.Transform().SetPosition(position);
    // Unscaled, so that a paused game doesn't keep the catcher. The Ref covers the case that it is
    // gone before the time is up.
    DelayedCall(kDoubleClickSeconds, [seen = Ref(&catcher)] {
        if (seen) seen->World().Destroy(*seen);
    }).SetUnscaled();
}

void SetTakesClicks(SceneObject& ground, SceneObject& content, bool takesClicks) {
    for (SceneObject* part : {&ground, &content}) part->GetOrAdd<CanvasGroup>().SetBlocksPointer(takesClicks);
}

}  // namespace

void LetClicksThrough(SceneObject& ground, SceneObject& content) {
    SetTakesClicks(ground, content, false);
    if (const auto place = PlaceOfThisClick()) CatchSecondClick(ground, *place);
}

void TakeClicks(SceneObject& ground, SceneObject& content) {
    SetTakesClicks(ground, content, true);
}

}  // namespace game::closing_window

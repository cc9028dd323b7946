#include "economy/storage_box_entrance.h"

#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/pointer/press_times.h"
#include "engine/ui/widgets/button.h"
#include "ui/widgets/motion/ui_follow.h"

namespace game {

REGISTER_TYPE(StorageBoxEntrance);

namespace {

constexpr const char* kLeaving = "Leaving";
constexpr double kComingSeconds = 0.25, kLeavingSeconds = 0.2;
// It slows down on its way, and is to be out of sight by then.
constexpr float kSlowdown = 1.2f;

}  // namespace

Vector2 StorageBoxEntrance::Home() {
    if (!home_) home_ = Get<UIFollowTarget>().offset;
    return *home_;
}

float StorageBoxEntrance::WayOut() {
    const Canvas* canvas = Object().TryGetAbove<Canvas>();
    const RectTransform* picture = canvas ? canvas->Transform().TryRect() : nullptr;
    const float leftEdge = Home().x - Transform().MakeRect().Size().x / 2;
    return picture ? picture->Size().x / 2 - leftEdge : 0;
}

void StorageBoxEntrance::Come() {
    KillTweens(*this, kLeaving);
    // As on the counter: who clicked a guest's words away still clicks, and would put the whole board away.
    for (Button* button : Object().GetAllBelow<Button>(true))
        button->TakeNoPressFor(kComingSeconds + kSecondsToRead);
    Object().GetOrAdd<CanvasGroup>().SetInteractable(true);
    Get<UIFollowTarget>().offset = Home();
    if (Object().IsActiveSelf()) return;
    RectTransform& place = Transform().MakeRect();
    place.SetAnchoredPosition(Home() + Vector2{WayOut(), 0});
    Object().SetActive(true);
}

void StorageBoxEntrance::Leave() {
    if (!Object().IsActive()) return Object().SetActive(false);
    Object().GetOrAdd<CanvasGroup>().SetInteractable(false);
    Get<UIFollowTarget>().offset = Home() + Vector2{WayOut() * kSlowdown, 0};
    DelayedCall(*this, kLeaving, kLeavingSeconds, [this] { Object().SetActive(false); });
}

}  // namespace game

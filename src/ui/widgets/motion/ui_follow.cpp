/*
 * Places UI by points in the world, in two ways. UIFollowTarget eases towards the place of an
 * object on the screen, on scaled time, and waits while the target, the main camera or a canvas
 * with a rectangle is missing. UIFollowWorldObject jumps instead: in each late update with
 * isUpdate on, it sets its position and makes its size span two world points.
 */
#include "ui/widgets/motion/ui_follow.h"

#include "core/helpers/game_utils.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_TYPE(UIFollowTarget)
    .Field("target", &UIFollowTarget::target)
    .Field("offset", &UIFollowTarget::offset)
    .Field("followPositionX", &UIFollowTarget::followPositionX)
    .Field("followPositionY", &UIFollowTarget::followPositionY)
    .Field("parentCanvas", &UIFollowTarget::parentCanvas)
    .Operation("SetTarget", &UIFollowTarget::SetTarget);
MAY_STAY_EMPTY(UIFollowTarget, "parentCanvas", "target");
REGISTER_TYPE(UIFollowWorldObject)
    .Field("mainCamera", &UIFollowWorldObject::mainCamera)
    .Field("isUpdate", &UIFollowWorldObject::isUpdate)
    .Field("worldPoint1", &UIFollowWorldObject::worldPoint1)
    .Field("worldPoint2", &UIFollowWorldObject::worldPoint2);

void UIFollowTarget::OnStart() {
    // A canvas that was set beforehand is kept.
    if (!parentCanvas) parentCanvas = Object().TryGetAbove<Canvas>();
}

void UIFollowTarget::OnUpdate() {
    const Camera* camera = World().Module<Cameras>().Main();
    const RectTransform* canvas = parentCanvas ? parentCanvas->Transform().TryRect() : nullptr;
    if (!target || !camera || !canvas) return;
    const Vector3 screen = camera->WorldToScreen(target->Transform().Position());
    Vector2 place;
    // The result counts from the canvas's pivot, while an anchored position counts from the
    // anchors. For a direct child of the canvas the two agree if its anchors lie at that pivot.
    if (!ScreenToLocal(*canvas, {screen.x, screen.y}, parentCanvas->EventCamera(), place)) return;

    constexpr float kSpeed = 10;
    // The share of the remaining way for this frame: 0.02 s gives 0.2. From 0.1 s on it is the
    // whole way, and the clamp keeps a long frame from overshooting.
    const float part = std::clamp(Clock().Delta() * kSpeed, 0.0f, 1.0f);
    RectTransform& own = Transform().MakeRect();
    Vector2 at = own.AnchoredPosition();
    if (followPositionX) at.x += (place.x + offset.x - at.x) * part;
    if (followPositionY) at.y += (place.y + offset.y - at.y) * part;
    own.SetAnchoredPosition(at);
}

void UIFollowWorldObject::OnCreate() {
    // Looked up only this once; a camera that appears later has to be set from outside.
    if (!mainCamera) mainCamera = World().Module<Cameras>().Main();
}

void UIFollowWorldObject::OnLateUpdate() {
    // Checked before isUpdate, so a missing camera is reported even while updates are off.
    if (!mainCamera) return GameLog::ErrorOnce("UIFollowWorldObject: 摄像机未设置！");
    if (isUpdate) UpdatePosAndBound();
}

void UIFollowWorldObject::UpdatePosAndBound() {
    RectTransform& own = Transform().MakeRect();
    const auto place = [&](Vector2 world) { return GameUtils::WorldPosToUIPos(world, own, own); };
    const Vector2 first = place({worldPoint1.x, worldPoint1.y}),
                  second = place({worldPoint2.x, worldPoint2.y});
    own.SetAnchoredPosition(place({}));
    // The absolute values let the two points come in either order.
    own.SetSizeDelta({std::fabs(first.x - second.x), std::fabs(first.y - second.y)});
}

}  // namespace game

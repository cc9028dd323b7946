/*
 * Converts between shares from 0 to 1 along a slide direction and the anchors or pointer positions
 * of a part. Reversed directions count from the other end.
 */
#include "engine/ui/widgets/bar_geometry.h"

#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_event.h"

namespace engine::bar {

// Turning swaps the ends as well: 0.2 to 0.5 becomes 0.5 to 0.8 when reversed, so from stays the
// lower one. Anchors across the direction are kept.
void Stretch(SceneObject& part, SlideDirection direction, float from, float to) {
    if (IsReversed(direction)) {
        const float turned = 1 - to;
        to = 1 - from;
        from = turned;
    }
    RectTransform& rect = part.Transform().MakeRect();
    Vector2 min = rect.AnchorMin(), max = rect.AnchorMax();
    (IsVertical(direction) ? min.y : min.x) = from;
    (IsVertical(direction) ? max.y : max.x) = to;
    rect.SetAnchors(min, max);
}

bool PointerShare(const SceneObject& part, SlideDirection direction, const PointerEvent& event,
                  float& share) {
    const RectTransform* way = part.Parent() ? part.Parent()->Transform().TryRect() : nullptr;
    Vector2 local;
    if (!way || !ScreenToLocal(*way, event.position, CameraOf(part.Transform()), local)) return false;
    const Rect rect = way->LocalRect();
    const float length = IsVertical(direction) ? rect.height : rect.width;
    if (length <= 0) return false;
    // Not clamped: a pointer beyond the ends gives less than 0 or more than 1.
    share = (IsVertical(direction) ? local.y - rect.y : local.x - rect.x) / length;
    if (IsReversed(direction)) share = 1 - share;
    return true;
}

// Tests where the press began, not where the pointer is now.
bool IsPressed(const SceneObject& part, const PointerEvent& event) {
    const RectTransform* rect = part.Transform().TryRect();
    return rect && ContainsScreenPoint(*rect, event.pressPosition, CameraOf(part.Transform()));
}

}  // namespace engine::bar

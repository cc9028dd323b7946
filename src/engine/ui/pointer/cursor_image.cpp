/*
 * Keeps an object at the pointer by turning the screen position into a world point on the parent's
 * rectangle. Without such a rectangle, or when the conversion fails, it stays where it was.
 */
#include "engine/ui/pointer/cursor_image.h"

#include "engine/input/input.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/graphic.h"

namespace engine {

void CursorImage::OnEnable() {
    // The image lies right under the pointer and would otherwise be hit itself.
    for (Graphic* graphic : Object().GetAllBelow<Graphic>(true)) graphic->SetPointerTarget(false);
    OnLateUpdate();
}

void CursorImage::OnLateUpdate() {
    const auto* parent = Transform().Parent();
    if (!parent || !parent->TryRect()) return;
    Vector3 world;
    if (ScreenToWorld(*parent->TryRect(), Input::Shared().Pointer(), CameraOf(Transform()), world))
        Transform().SetPosition(world);
}

}  // namespace engine

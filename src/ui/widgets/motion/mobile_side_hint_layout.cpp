/*
 * Puts a hint beside the left or right edge of a target, a little higher than its middle, and
 * stops the hint's graphics from taking the pointer.
 */
#include "ui/widgets/motion/mobile_side_hint_layout.h"

#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/graphic.h"

#include <cmath>

namespace game {

void MobileSideHintLayout::Place(SceneObject* hint, const SceneObject* target, bool right) {
    const RectTransform* targetRect = target ? target->Transform().TryRect() : nullptr;
    if (!hint || !targetRect) return;
    // The pivot goes to the side that faces the target, so a wider hint grows away from it.
    hint->Transform().MakeRect().SetPivot({right ? 0.0f : 1.0f, 0.5f});

    constexpr float kAside = 60, kUp = 10;
    const Canvas* canvas = target->TryGetAbove<Canvas>();
    const auto& reference = canvas ? canvas->Root().Transform() : target->Transform();
    // The distances are in canvas units and this scale turns them into world units: at 0.01, 60
    // and 10 become 0.6 and 0.1. Without a canvas the target's own scale serves.
    const Vector3 scale = reference.WorldScale();
    const Rect box = targetRect->LocalRect();
    const Vector3 edge =
        target->Transform().PointToWorld({right ? box.XMax() : box.x, box.y + box.height / 2, 0});
    hint->Transform().SetPosition(edge +
                                  reference.Right() * ((right ? kAside : -kAside) * std::fabs(scale.x)) +
                                  reference.Up() * (kUp * std::fabs(scale.y)));

    for (Graphic* graphic : hint->GetAllBelow<Graphic>(true)) graphic->SetPointerTarget(false);
}

}  // namespace game

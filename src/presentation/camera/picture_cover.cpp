#include "presentation/camera/picture_cover.h"

#include "core/prelude.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"

namespace game {

REGISTER_TYPE(PictureCover);

std::optional<Rect> PictureCover::TryGetPlace(const Camera& camera) const {
    const RectTransform* rect = Transform().TryRect();
    // The stick of the fingers, for one, is always there, but seen by fingers alone.
    if (!rect || CanvasGroup::Above(Object()).alpha <= 0) return {};
    const auto corners = rect->WorldCorners();
    const Vector2 middle = camera.Transform().Position().XY();
    const Rect place = Rect::FromMinMax((corners[0].XY() - middle) / camera.halfHeight,
                                        (corners[2].XY() - middle) / camera.halfHeight);
    const float side = camera.Aspect();
    if (!place.Overlaps({-side, -1, 2 * side, 2})) return {};
    return place;
}

}  // namespace game

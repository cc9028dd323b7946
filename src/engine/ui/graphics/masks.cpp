/*
 * Works out the rectangle that a mask leaves visible and marks the canvas when a mask goes live,
 * stops or changes its showing.
 */
#include "engine/ui/graphics/masks.h"

#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"

namespace engine {

void RectMask::OnAttached() {
    Transform().MakeRect();
}

void RectMask::OnLiveChanged(bool) {
    MarkCanvasOf(Object());
}

Rect RectMask::LocalRect() const {
    const Rect rect = Transform().MakeRect().LocalRect();
    const Vector2 low{rect.x + padding_.x, rect.y + padding_.y};
    // Padding larger than the rectangle leaves it empty at its low edge, never turned inside out.
    return Rect::FromMinMax(
        low, {std::fmax(low.x, rect.XMax() - padding_.z), std::fmax(low.y, rect.YMax() - padding_.w)});
}

void ImageMask::SetShowsImage(bool shows) {
    if (showsImage_ == shows) return;
    showsImage_ = shows;
    MarkCanvasOf(Object());
}

void ImageMask::OnLiveChanged(bool) {
    MarkCanvasOf(Object());
}

}  // namespace engine

/*
 * Resizes an object's own rectangle, one axis per call, to the minimum or preferred size that
 * Layouts reports for it. A changed mode or live state only marks the layout; the resizing itself
 * waits for Arrange.
 */
#include "engine/ui/layout/size_fitter.h"

#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/layout/layouts.h"

namespace engine {

void SizeFitter::OnAttached() {
    Transform().MakeRect();
}

void SizeFitter::OnLiveChanged(bool) {
    MarkLayoutOf(Object());
}

void SizeFitter::Set(FitMode& field, FitMode mode) {
    if (field == mode) return;
    field = mode;
    MarkLayoutOf(Object());
}

void SizeFitter::Arrange(LayoutAxis axis) {
    const FitMode mode = fits_[static_cast<int>(axis)];
    if (mode == FitMode::Unconstrained) return;
    const float size =
        mode == FitMode::MinSize ? Layouts::MinSize(Object(), axis) : Layouts::PreferredSize(Object(), axis);
    // OnAttached has made the rectangle, so it is used here without a test.
    RectTransform& rect = *Transform().TryRect();
    if (axis == LayoutAxis::Horizontal)
        rect.SetWidth(size);
    else
        rect.SetHeight(size);
}

}  // namespace engine

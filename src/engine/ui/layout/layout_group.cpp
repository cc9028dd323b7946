/*
 * Holds what layout groups share: picking the children that take part, turning the alignment into
 * offsets and writing a child's rectangle. Subclasses call CollectMembers when widths are
 * calculated, then StartOffset and PlaceChild while arranging. A changed padding, alignment or
 * live state marks the layout.
 */
#include "engine/ui/layout/layout_group.h"

#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layouts.h"

namespace engine {

void LayoutGroup::OnAttached() {
    // StartOffset uses the rectangle without checking for it.
    Transform().MakeRect();
}

void LayoutGroup::OnLiveChanged(bool) {
    MarkLayout();
}

void LayoutGroup::MarkLayout() {
    MarkLayoutOf(Object());
}

void LayoutGroup::SetPadding(const LayoutPadding& padding) {
    if (padding == padding_) return;
    padding_ = padding;
    MarkLayout();
}

void LayoutGroup::SetChildAlignment(LayoutAlignment alignment) {
    if (alignment == alignment_) return;
    alignment_ = alignment;
    MarkLayout();
}

void LayoutGroup::CollectMembers() {
    members_.clear();
    const SceneObject& object = Object();
    for (int i = 0; i < object.ChildCount(); ++i) {
        SceneObject& child = object.Child(i);
        RectTransform* rect = child.Transform().TryRect();
        if (!child.IsActiveSelf() || !rect) continue;
        const auto* element = child.TryGet<LayoutElement>();
        // A disabled element can't take its object out of the layout.
        if (element && element->IsEnabled() && element->IgnoresLayout()) continue;
        members_.push_back(rect);
    }
}

float LayoutGroup::AlignmentShare(LayoutAxis axis) const {
    // Relies on the order of LayoutAlignment, three to a row: LowerCenter is 7, so 7 % 3 = 1 gives
    // 0.5 and 7 / 3 = 2 gives 1.
    const int place = static_cast<int>(alignment_);
    return static_cast<float>(axis == LayoutAxis::Horizontal ? place % 3 : place / 3) / 2;
}

float LayoutGroup::StartOffset(LayoutAxis axis, float needed) const {
    const Vector2 size = Transform().TryRect()->Size();
    const float room = (axis == LayoutAxis::Horizontal ? size.x : size.y) - padding_.Along(axis);
    // With more need than room the difference is negative, so a right-aligned line sticks out on
    // the left.
    return padding_.Before(axis) + (room - needed) * AlignmentShare(axis);
}

void LayoutGroup::PlaceChild(RectTransform& child, LayoutAxis axis, float position, const float* size,
                             float scale) const {
    // Placed from the upper left corner; the axis that isn't meant keeps what it has.
    constexpr Vector2 kCorner{0, 1};
    const Vector2 pivot = child.Pivot();
    Vector2 place = child.AnchoredPosition(), extent = child.Size();
    if (axis == LayoutAxis::Horizontal) {
        if (size) extent.x = *size;
        place.x = position + extent.x * pivot.x * scale;
    } else {
        if (size) extent.y = *size;
        // y grows upward but position counts down: 30 down with height 20, pivot 0.5 and scale 1
        // gives -40.
        place.y = -position - extent.y * (1 - pivot.y) * scale;
    }
    child.SetAll(kCorner, kCorner, pivot, place, extent);
}

}  // namespace engine

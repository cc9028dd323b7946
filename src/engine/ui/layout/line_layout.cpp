/*
 * Sets children one after the other along line_ and aligns them across it. CalculateLayoutInput
 * turns each child into a Wish, adds these up along the line or takes the largest across it, and
 * stores the total with padding. Arrange works out the wishes again and, along the line, weighs
 * the stored total against the rectangle's real size, so the totals of that axis must have been
 * calculated before.
 */
#include "engine/ui/layout/line_layout.h"

#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/layout/layouts.h"

namespace engine {
namespace {

float Along(Vector2 v, LayoutAxis axis) {
    return axis == LayoutAxis::Horizontal ? v.x : v.y;
}

}  // namespace

// Sizes are before scaling; scale stays 1 unless the axis uses it.
struct LineLayout::Wish {
    float min, preferred, flexible;
    float scale;
};

void LineLayout::Set(bool& field, bool value) {
    if (field == value) return;
    field = value;
    MarkLayout();
}

void LineLayout::SetSpacing(float spacing) {
    if (spacing == spacing_) return;
    spacing_ = spacing;
    MarkLayout();
}

void LineLayout::SetReversed(bool isReversed) {
    Set(isReversed_, isReversed);
}

LineLayout::Wish LineLayout::WishOf(RectTransform& child, LayoutAxis axis) const {
    const AxisSettings& settings = axes_[static_cast<int>(axis)];
    const SceneObject& object = child.Owner().Object();
    Wish wish{0, 0, 0, 1};
    if (settings.controls) {
        const LayoutSizes sizes = Layouts::SizesOf(object, axis);
        wish.min = sizes.min;
        wish.preferred = sizes.preferred;
        wish.flexible = sizes.flexible;
    } else {
        // An uncontrolled child asks for exactly the size it has, as minimum and as preference.
        wish.min = wish.preferred = Along(child.Size(), axis);
    }
    if (settings.expands) wish.flexible = std::fmax(wish.flexible, 1);
    if (settings.usesScale) wish.scale = Along(child.Owner().LocalScale().XY(), axis);
    return wish;
}

void LineLayout::CalculateLayoutInput(LayoutAxis axis) {
    if (axis == LayoutAxis::Horizontal) CollectMembers();
    float min = 0, preferred = 0, flexible = 0;
    for (RectTransform* child : Members()) {
        const Wish wish = WishOf(*child, axis);
        if (axis == line_) {
            // One spacing too many is added here and taken back after the loop: three minima of 50
            // with gaps of 10 give 180 - 10 = 170.
            min += wish.min * wish.scale + spacing_;
            preferred += wish.preferred * wish.scale + spacing_;
            flexible += wish.flexible * wish.scale;
        } else {
            min = std::fmax(min, wish.min * wish.scale);
            preferred = std::fmax(preferred, wish.preferred * wish.scale);
            flexible = std::fmax(flexible, wish.flexible * wish.scale);
        }
    }
    if (axis == line_ && !Members().empty()) {
        min -= spacing_;
        preferred -= spacing_;
    }
    const float padding = padding_.Along(axis);
    SetTotal(axis, {min + padding, std::fmax(min, preferred) + padding, flexible});
}

void LineLayout::Arrange(LayoutAxis axis) {
    if (axis == line_)
        ArrangeAlong(axis);
    else
        ArrangeAcross(axis);
}

void LineLayout::ArrangeAcross(LayoutAxis axis) {
    const AxisSettings& settings = axes_[static_cast<int>(axis)];
    const float size = Along(Transform().TryRect()->Size(), axis);
    const float room = size - padding_.Along(axis);
    for (RectTransform* child : Members()) {
        const Wish wish = WishOf(*child, axis);
        // Never below the minimum, even if that exceeds the room. In a room of 100 a child that
        // prefers 20 gets 20 without weight and the full 100 with it.
        const float extent =
            Clamp(room, wish.min, std::fmax(wish.min, wish.flexible > 0 ? size : wish.preferred));
        const float start = StartOffset(axis, extent * wish.scale);
        if (settings.controls) {
            PlaceChild(*child, axis, start, &extent, wish.scale);
        } else {
            const float spare = (extent - Along(child->Size(), axis)) * wish.scale;
            PlaceChild(*child, axis, start + spare * AlignmentShare(axis), nullptr, wish.scale);
        }
    }
}

void LineLayout::ArrangeAlong(LayoutAxis axis) {
    const AxisSettings& settings = axes_[static_cast<int>(axis)];
    const LayoutSizes total = Measure(axis);
    const float size = Along(Transform().TryRect()->Size(), axis);
    // The totals include the padding, so they are compared with the full size and not with the
    // room.
    const float surplus = size - total.preferred;
    // The weights were summed with their scale, and extents are scaled when placed, so the shares
    // add up to the surplus: 60 over three weights of 1 gives 20 each.
    const float perWeight = surplus > 0 && total.flexible > 0 ? surplus / total.flexible : 0;
    // 0 gives all their minimum, 1 what they prefer.
    const float growth =
        total.preferred > total.min ? Clamp01((size - total.min) / (total.preferred - total.min)) : 0;
    float position = padding_.Before(axis);
    // With any weight the children fill the line and nothing is left to align. StartOffset wants
    // the need without padding, so it is taken off.
    if (surplus > 0 && total.flexible == 0)
        position = StartOffset(axis, total.preferred - padding_.Along(axis));

    const std::size_t count = Members().size();
    for (std::size_t i = 0; i < count; ++i) {
        RectTransform& child = *Members()[isReversed_ ? count - 1 - i : i];
        const Wish wish = WishOf(child, axis);
        const float extent = Lerp(wish.min, wish.preferred, growth) + wish.flexible * perWeight;
        if (settings.controls) {
            PlaceChild(child, axis, position, &extent, wish.scale);
        } else {
            // The child keeps its size and is aligned within the slot worked out for it.
            const float spare = (extent - Along(child.Size(), axis)) * wish.scale;
            PlaceChild(child, axis, position + spare * AlignmentShare(axis), nullptr, wish.scale);
        }
        // Moves on by the slot and not by the child's own size, so uncontrolled children still
        // spread out when they expand.
        position += extent * wish.scale + spacing_;
    }
}

}  // namespace engine

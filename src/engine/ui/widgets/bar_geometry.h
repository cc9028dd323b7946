#pragma once

#include "engine/ui/widgets/slider.h"

namespace engine {

struct PointerEvent;

// What sliders and scrollbars share: parts that are placed by shares of their parent's length.
namespace bar {

inline bool IsVertical(SlideDirection direction) {
    return direction == SlideDirection::BottomToTop || direction == SlideDirection::TopToBottom;
}
inline bool IsReversed(SlideDirection direction) {
    return direction == SlideDirection::RightToLeft || direction == SlideDirection::TopToBottom;
}

// Anchors the part from one share to another, counted from the low end of the direction.
void Stretch(SceneObject& part, SlideDirection direction, float from, float to);
// The pointer's share of the way that `part` moves along; false when the part has no way.
bool PointerShare(const SceneObject& part, SlideDirection direction, const PointerEvent& event, float& share);
// Whether the pointer was pressed on the part.
bool IsPressed(const SceneObject& part, const PointerEvent& event);

}  // namespace bar

}  // namespace engine

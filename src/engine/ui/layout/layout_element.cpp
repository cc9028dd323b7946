/*
 * Stores the values set by hand and marks the layout around the object when one differs, so
 * setting the same value again causes no rebuild. A change of the live state marks it without any
 * comparison.
 */
#include "engine/ui/layout/layout_element.h"

#include "engine/scene/object.h"
#include "engine/ui/layout/layouts.h"

namespace engine {

void LayoutElement::OnAttached() {
    Transform().MakeRect();
}

void LayoutElement::OnLiveChanged(bool) {
    MarkLayoutOf(Object());
}

void LayoutElement::Set(float& field, float value) {
    if (field == value) return;
    field = value;
    MarkLayoutOf(Object());
}

void LayoutElement::SetIgnoresLayout(bool ignores) {
    if (ignoresLayout_ == ignores) return;
    ignoresLayout_ = ignores;
    MarkLayoutOf(Object());
}

void LayoutElement::SetLayoutPriority(int priority) {
    if (priority_ == priority) return;
    priority_ = priority;
    MarkLayoutOf(Object());
}

}  // namespace engine

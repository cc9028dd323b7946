#include "engine/ui/widgets/scrollbar.h"

#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/widgets/bar_geometry.h"

namespace engine {

void Scrollbar::Set(float value, bool tells) {
    value = Clamp01(value);
    const bool isChanged = value != value_;
    value_ = value;
    ShowValue();
    if (isChanged && tells) valueChanged.Run(value_);
}

void Scrollbar::SetValue(float value) {
    Set(value, true);
}
void Scrollbar::SetValueWithoutNotice(float value) {
    Set(value, false);
}
void Scrollbar::SetSize(float size) {
    size_ = Clamp01(size);
    ShowValue();
}
void Scrollbar::SetDirection(SlideDirection direction) {
    direction_ = direction;
    ShowValue();
}
void Scrollbar::SetHandle(Ref<SceneObject> handle) {
    handle_ = std::move(handle);
    ShowValue();
}

void Scrollbar::ShowValue() {
    const float start = value_ * (1 - size_);
    if (SceneObject* handle = handle_.Get()) bar::Stretch(*handle, direction_, start, start + size_);
}

void Scrollbar::OnLiveChanged(bool isLive) {
    Selectable::OnLiveChanged(isLive);
    if (isLive) ShowValue();
}

void Scrollbar::FollowPointer(const PointerEvent& event, bool isPress) {
    float share = 0;
    if (!handle_ || size_ >= 1 || !bar::PointerShare(*handle_, direction_, event, share)) return;
    const float start = value_ * (1 - size_);
    // Beside the handle its middle comes to the pointer.
    if (isPress) grip_ = bar::IsPressed(*handle_, event) ? share - start : size_ / 2;
    SetValue((share - grip_) / (1 - size_));
}

void Scrollbar::OnPointerDown(PointerEvent* event) {
    Selectable::OnPointerDown(event);
    if (event && event->button == PointerButton::Left && CanBeUsed()) FollowPointer(*event, true);
}

void Scrollbar::OnDrag(PointerEvent* event) {
    if (event && event->button == PointerButton::Left && CanBeUsed()) FollowPointer(*event, false);
}

}  // namespace engine

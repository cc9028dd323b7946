#include "engine/ui/widgets/slider.h"

#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/widgets/bar_geometry.h"

namespace engine {

float Slider::Fit(float value) const {
    value = Clamp(value, std::fmin(min_, max_), std::fmax(min_, max_));
    return usesWholeNumbers_ ? RoundHalfToEven(value) : value;
}

void Slider::Set(float value, bool tells) {
    if (WasCreated()) value = Fit(value);
    const bool isChanged = value != value_;
    value_ = value;
    ShowValue();
    if (isChanged && tells) valueChanged.Run(Value());
}

void Slider::SetValue(float value) {
    Set(value, true);
}
void Slider::SetValueWithoutNotice(float value) {
    Set(value, false);
}
void Slider::SetMinValue(float value) {
    min_ = value;
    Set(value_, true);
}
void Slider::SetMaxValue(float value) {
    max_ = value;
    Set(value_, true);
}
void Slider::SetWholeNumbers(bool uses) {
    usesWholeNumbers_ = uses;
    Set(value_, true);
}

float Slider::NormalizedValue() const {
    return InverseLerp(min_, max_, Value());
}
void Slider::SetNormalizedValue(float value) {
    SetValue(Lerp(min_, max_, value));
}

void Slider::SetDirection(SlideDirection direction) {
    direction_ = direction;
    ShowValue();
}
void Slider::SetFill(Ref<SceneObject> fill) {
    fill_ = std::move(fill);
    ShowValue();
}
void Slider::SetHandle(Ref<SceneObject> handle) {
    handle_ = std::move(handle);
    ShowValue();
}

void Slider::ShowValue() {
    const float share = NormalizedValue();
    if (SceneObject* fill = fill_.Get()) {
        auto* image = fill->TryGet<Image>();
        if (image && image->Kind() == ImageKind::Filled)
            image->SetFillAmount(share);
        else
            bar::Stretch(*fill, direction_, 0, share);
    }
    if (SceneObject* handle = handle_.Get()) bar::Stretch(*handle, direction_, share, share);
}

void Slider::OnLiveChanged(bool isLive) {
    Selectable::OnLiveChanged(isLive);
    if (isLive) ShowValue();
}

void Slider::FollowPointer(const PointerEvent& event, bool isPress) {
    const SceneObject* part = handle_ ? handle_.Get() : fill_.Get();
    float share = 0;
    if (!part || !bar::PointerShare(*part, direction_, event, share)) return;
    // The handle stays under the finger as it was taken; a press beside it brings it there.
    if (isPress) grip_ = handle_ && bar::IsPressed(*handle_, event) ? share - NormalizedValue() : 0;
    SetNormalizedValue(Clamp01(share - grip_));
}

void Slider::OnPointerDown(PointerEvent* event) {
    Selectable::OnPointerDown(event);
    if (event && event->button == PointerButton::Left && CanBeUsed()) FollowPointer(*event, true);
}

void Slider::OnDrag(PointerEvent* event) {
    if (event && event->button == PointerButton::Left && CanBeUsed()) FollowPointer(*event, false);
}

}  // namespace engine

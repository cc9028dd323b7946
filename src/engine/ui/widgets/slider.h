#pragma once

#include "engine/base/vector.h"
#include "engine/registry/operations.h"
#include "engine/ui/widgets/selectable.h"

namespace engine {

class SceneObject;

enum class SlideDirection { LeftToRight, RightToLeft, BottomToTop, TopToBottom };

// A value between two limits, set by pressing or dragging along the bar.
class Slider : public Selectable, public DragHandler {
public:
    // Only real changes are told.
    Operations<float> valueChanged;

    float Value() const { return Fit(value_); }
    void SetValue(float value);
    void SetValueWithoutNotice(float value);
    // 0 to 1 between the limits.
    float NormalizedValue() const;
    void SetNormalizedValue(float value);
    float MinValue() const { return min_; }
    void SetMinValue(float value);
    float MaxValue() const { return max_; }
    void SetMaxValue(float value);
    bool UsesWholeNumbers() const { return usesWholeNumbers_; }
    void SetWholeNumbers(bool uses);
    SlideDirection Direction() const { return direction_; }
    void SetDirection(SlideDirection direction);

    // Stretched from the low end to the value; a filled image is filled instead.
    SceneObject* Fill() const { return fill_.Get(); }
    void SetFill(Ref<SceneObject> fill);
    // Sits at the value; its parent is the way it can go.
    SceneObject* Handle() const { return handle_.Get(); }
    void SetHandle(Ref<SceneObject> handle);

    void OnCreate() override { value_ = Fit(value_); }
    void OnPointerDown(PointerEvent* event) override;
    void OnDrag(PointerEvent* event) override;
    void OnLiveChanged(bool isLive) override;

private:
    float Fit(float value) const;
    void Set(float value, bool tells);
    void ShowValue();
    void FollowPointer(const PointerEvent& event, bool isPress);

    Ref<SceneObject> fill_, handle_;
    SlideDirection direction_ = SlideDirection::LeftToRight;
    float min_ = 0, max_ = 1;
    // Before the slider is created a file may set the value first and its limits later.
    float value_ = 0;
    bool usesWholeNumbers_ = false;
    // Where the handle was taken, from its value.
    float grip_ = 0;
};

}  // namespace engine

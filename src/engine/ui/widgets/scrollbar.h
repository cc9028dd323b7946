#pragma once

#include "engine/registry/operations.h"
#include "engine/ui/widgets/selectable.h"
#include "engine/ui/widgets/slider.h"

namespace engine {

// A handle as long as the share of a list that is visible.
class Scrollbar : public Selectable, public DragHandler {
public:
    // Only real changes are told.
    Operations<float> valueChanged;

    // 0 to 1, from the low end of its direction.
    float Value() const { return value_; }
    void SetValue(float value);
    void SetValueWithoutNotice(float value);
    // The handle's share of the way, 0 to 1.
    float Size() const { return size_; }
    void SetSize(float size);
    SlideDirection Direction() const { return direction_; }
    void SetDirection(SlideDirection direction);
    SceneObject* Handle() const { return handle_.Get(); }
    void SetHandle(Ref<SceneObject> handle);

    // A press beside the handle moves it there.
    void OnPointerDown(PointerEvent* event) override;
    void OnDrag(PointerEvent* event) override;
    void OnLiveChanged(bool isLive) override;

private:
    void Set(float value, bool tells);
    void ShowValue();
    void FollowPointer(const PointerEvent& event, bool isPress);

    Ref<SceneObject> handle_;
    SlideDirection direction_ = SlideDirection::LeftToRight;
    float value_ = 0, size_ = 0.2f;
    float grip_ = 0;
};

}  // namespace engine

#pragma once

#include "engine/registry/operations.h"
#include "engine/ui/widgets/selectable.h"

namespace engine {

// A switch that shows its mark while it is on.
class Toggle : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    // Only real changes are told.
    Operations<bool> valueChanged;

    bool IsOn() const { return isOn_; }
    void SetOn(bool isOn);
    void SetOnWithoutNotice(bool isOn);
    // Visible while it is on.
    Graphic* Mark() const { return mark_.Get(); }
    void SetMark(Ref<Graphic> mark);

    void OnPointerClick(PointerEvent* event) override;
    void OnSubmit() override;
    void OnLiveChanged(bool isLive) override;

private:
    void ShowMark();

    Ref<Graphic> mark_;
    bool isOn_ = false;
};

}  // namespace engine

#include "engine/ui/widgets/toggle.h"

#include "engine/ui/graphics/graphic.h"
#include "engine/ui/pointer/pointer_event.h"

namespace engine {

void Toggle::SetOnWithoutNotice(bool isOn) {
    isOn_ = isOn;
    ShowMark();
}

void Toggle::SetOn(bool isOn) {
    if (isOn == isOn_) return;
    SetOnWithoutNotice(isOn);
    valueChanged.Run(isOn);
}

void Toggle::SetMark(Ref<Graphic> mark) {
    mark_ = std::move(mark);
    ShowMark();
}

// Hidden by its tint, so that its colour and object stay the game's.
void Toggle::ShowMark() {
    if (Graphic* mark = mark_.Get()) mark->SetTint(isOn_ ? Color::White() : Color{1, 1, 1, 0});
}

void Toggle::OnPointerClick(PointerEvent* event) {
    if (event && event->button != PointerButton::Left) return;
    if (CanBeUsed()) SetOn(!isOn_);
}

void Toggle::OnSubmit() {
    if (CanBeUsed()) SetOn(!isOn_);
}

void Toggle::OnLiveChanged(bool isLive) {
    Selectable::OnLiveChanged(isLive);
    ShowMark();
}

}  // namespace engine

#include "engine/ui/widgets/button.h"

#include "engine/ui/pointer/pointer_event.h"

namespace engine {

void Button::OnPointerClick(PointerEvent* event) {
    if (event && event->button != PointerButton::Left) return;
    if (CanBeUsed()) Click();
}

void Button::OnSubmit() {
    if (CanBeUsed()) Click();
}

}  // namespace engine

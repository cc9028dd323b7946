#include "engine/ui/widgets/button.h"

#include "engine/ui/pointer/pointer_event.h"

namespace engine {

void Button::OnPointerClick(PointerEvent* event) {
    if (event && event->button != PointerButton::Left) return;
    // The press may have begun before the wait.
    if (CanBeUsed() && TakesPress()) Click();
}

void Button::OnSubmit() {
    if (CanBeUsed()) Click();
}

}  // namespace engine

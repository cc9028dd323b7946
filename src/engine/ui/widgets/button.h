#pragma once

#include "engine/base/event.h"
#include "engine/ui/widgets/selectable.h"

namespace engine {

// A click counts with the left button, while the button is live and interactable by itself and all its groups.
class Button : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    // Listeners added at run time; clicked.Clear() leaves those that the scene's file names.
    Event<> clicked;

    // Runs the listeners without any test: first the scene's, then the added ones.
    void Click();

    void OnPointerClick(PointerEvent* event) override;
    void OnSubmit() override;
};

}  // namespace engine

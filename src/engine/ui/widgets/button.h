#pragma once

#include "engine/registry/operations.h"
#include "engine/ui/widgets/selectable.h"

namespace engine {

// A click counts with the left button, while the button is live and interactable by itself and all its
// groups.
class Button : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    // clicked.listeners are those added at run time.
    OperationList clicked;

    // Runs all listeners without any test.
    void Click() { clicked.Run(); }

    void OnPointerClick(PointerEvent* event) override;
    void OnSubmit() override;
};

}  // namespace engine

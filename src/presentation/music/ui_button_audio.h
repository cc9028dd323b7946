#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace game {

// The click and hover sounds of the button on its object.
class UIButtonAudio : public Component, public PointerEnterHandler {
public:
    bool playClickAudio = true;
    bool playHoverAudio = true;

    void PlayClickAudio();
    void OnPointerEnter(PointerEvent* event) override;
    void OnCreate() override;
};

}  // namespace game

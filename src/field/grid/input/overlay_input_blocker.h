#pragma once

#include "engine/scene/component.h"
#include "field/grid/input/overlay_mouse_input_listener.h"

namespace game {

// Catches the pointer for a panel or card that lies above the field: nothing beneath it is hovered or
// pressed.
class OverlayInputBlocker : public Component, public IOverlayMouseInputListener {
public:
    // Tips of what lies beneath go away.
    void OnOverlayMouseEnter() override;
    void OnOverlayMouseExit() override {}
    void OnOverlayMouseOver() override {}
    void OnOverlayMouseDown() override {}
    void OnOverlayMouseUp() override {}
    void OnOverlayMouseClick() override {}
    bool SupportsClickToFollow() const override { return false; }
    SceneObject* GetSceneObject() const override { return &Object(); }
};

}  // namespace game

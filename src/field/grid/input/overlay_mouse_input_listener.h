#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

// A component whose collider lies above the field and hears of the pointer there.
class IOverlayMouseInputListener {
public:
    virtual void OnOverlayMouseEnter() = 0;
    virtual void OnOverlayMouseExit() = 0;
    // Every frame while hovered.
    virtual void OnOverlayMouseOver() = 0;
    virtual void OnOverlayMouseDown() = 0;
    // After a press on it, wherever the pointer is by then.
    virtual void OnOverlayMouseUp() = 0;
    // After the release that ends a click.
    virtual void OnOverlayMouseClick() = 0;
    // Whether it takes clicks at all.
    virtual bool SupportsClickToFollow() const = 0;
    virtual SceneObject* GetSceneObject() const = 0;

protected:
    ~IOverlayMouseInputListener() = default;
};

}  // namespace game

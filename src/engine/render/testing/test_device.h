#pragma once

#include "engine/render/graphics_device.h"
#include "engine/window/window.h"

namespace engine {

// One context serves all tests of a program. It is never closed: the driver would be unloaded with it, and
// the leak checker could no longer tell the driver's memory from ours.
inline GraphicsDevice* TestDevice() {
    static Window& window =
        *Window::Open({.title = "Test", .width = 64, .height = 64, .isOffscreen = true}).release();
    static GraphicsDevice* const device = GraphicsDevice::Create(window).release();
    return device;
}

}  // namespace engine

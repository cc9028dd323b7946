#pragma once

#include "engine/base/event.h"
#include "engine/base/rect.h"

namespace engine {

class Window;
class World;

// The drawn picture: world.Module<Screen>(). All screen points count its pixels from the bottom left. The
// window may show it larger or smaller; pointer positions are already the picture's.
class Screen {
public:
    explicit Screen(World&) {}

    int Width() const { return width_; }
    int Height() const { return height_; }
    Vector2 Size() const { return {static_cast<float>(width_), static_cast<float>(height_)}; }
    // The whole picture on desktops.
    Rect SafeArea() const { return {0, 0, Size().x, Size().y}; }
    // 0 = unknown.
    float DotsPerInch() const { return dotsPerInch_; }

    // For modes, resolutions and frame rates; the null version without one.
    engine::Window& Window() const;
    void SetWindow(engine::Window* window) { window_ = window; }

    // By the window, or a test. At least 1 × 1.
    void SetSize(int width, int height);
    void SetDotsPerInch(float dots) { dotsPerInch_ = dots; }
    Event<> sizeChanged;

private:
    int width_ = 1920, height_ = 1080;
    float dotsPerInch_ = 0;
    engine::Window* window_ = nullptr;
};

}  // namespace engine

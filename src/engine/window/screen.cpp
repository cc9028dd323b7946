#include "engine/window/screen.h"

#include "engine/window/window.h"

namespace engine {

engine::Window& Screen::Window() const {
    static const std::unique_ptr<engine::Window> none = engine::Window::OpenNull();
    return window_ ? *window_ : *none;
}

void Screen::SetSize(int width, int height) {
    width = std::max(width, 1);
    height = std::max(height, 1);
    if (width == width_ && height == height_) return;
    width_ = width;
    height_ = height;
    sizeChanged.Raise();
}

}  // namespace engine

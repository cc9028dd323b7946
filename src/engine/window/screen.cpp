#include "engine/window/screen.h"

namespace engine {

void Screen::SetSize(int width, int height) {
    width = std::max(width, 1);
    height = std::max(height, 1);
    if (width == width_ && height == height_) return;
    width_ = width;
    height_ = height;
    sizeChanged.Raise();
}

}  // namespace engine

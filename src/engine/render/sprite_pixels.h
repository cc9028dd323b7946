#pragma once

#include "engine/render/bitmap.h"
#include "engine/render/sprite.h"

namespace engine {

// The sprite's part of its texture; empty when the pixels can't be had. A page that keeps no pixels is read
// from its file for this, which may take a third of a second: keep the result.
Bitmap ReadPixels(const Sprite& sprite);

}  // namespace engine

#pragma once

#include "engine/render/material.h"
#include "engine/render/texture.h"
#include "engine/text/font.h"

namespace engine {

// The page as the screen sees it, with all glyphs that were made until now.
Texture& TextureOf(const Font& font, int page);

// The standard material of texts; emboldened for fonts without a bold face. `margin` is the font's.
Material& TextMaterial(bool isEmboldened = false, int margin = 6);

// "Fonts/Default" of the content, unless somebody set another. A missing one is logged once.
Ref<Font> DefaultFont();

}  // namespace engine

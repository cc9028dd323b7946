/*
 * Copies a sprite's rectangle out of its page, row by row from the bottom, taking the pixels from
 * the texture if it keeps them and from its file otherwise.
 */
#include "engine/render/sprite_pixels.h"

#include "engine/base/numbers.h"
#include "engine/render/picture_read_ahead.h"
#include "engine/render/texture.h"

namespace engine {

Bitmap ReadPixels(const Sprite& sprite) {
    const Texture* texture = sprite.Texture();
    // Without kept pixels or a file there is no source.
    if (!texture || (!texture->IsReadable() && texture->File().empty())) return {};
    const Rect& rect = sprite.PixelRect();
    const int left = RoundToInt(rect.x), bottom = RoundToInt(rect.y);
    Bitmap part{RoundToInt(rect.width), RoundToInt(rect.height), {}};
    std::shared_ptr<const Bitmap> page;
    try {
        // The page stays null for a readable texture, which makes the loop below ask the texture
        // instead.
        if (!texture->IsReadable()) page = PictureReadAhead::Read(texture->File());
    } catch (const Error&) {
        // Whoever draws it tells of it.
        return Bitmap::Plain(part.width, part.height);
    }
    for (int y = bottom; y < bottom + part.height; ++y)
        for (int x = left; x < left + part.width; ++x)
            part.pixels.push_back(page ? page->At(x, y) : texture->Pixel(x, y));
    return part;
}

}  // namespace engine

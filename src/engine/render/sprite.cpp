/*
 * Works out once, when a sprite is made, its corners about the pivot in world units and the
 * matching corners in the texture.
 */
#include "engine/render/sprite.h"

namespace engine {

Sprite::Sprite(std::string name, Ref<engine::Texture> texture, const SpriteInfo& info)
    : texture_(std::move(texture)), info_(info) {
    SetAssetName(std::move(name));
    // Written as a negation so that NaN fails too.
    if (!(info_.pixelsPerUnit > 0))
        ThrowOutOfRange("pixelsPerUnit", "'" + Name() + "' needs pixels per unit above 0.");
    const Vector2 size = info_.rect.Size() / info_.pixelsPerUnit;
    // A rectangle of 2 by 3 pixels at 2 pixels per unit with pivot (0.5, 0) runs from (-0.5, 0) to
    // (0.5, 1.5).
    const Vector2 min{-info_.pivot.x * size.x, -info_.pivot.y * size.y};
    const Vector2 max = min + size;
    bounds_ = engine::Bounds::FromMinMax(Vector3(min), Vector3(max));
    vertices_ = {min, Vector2{min.x, max.y}, max, Vector2{max.x, min.y}};
    if (const engine::Texture* page = texture_.Get()) {
        const auto width = static_cast<float>(page->Width()), height = static_cast<float>(page->Height());
        uv_ = {info_.rect.x / width, info_.rect.y / height, info_.rect.width / width,
               info_.rect.height / height};
    }
    uvs_ = {uv_.Min(), Vector2{uv_.x, uv_.YMax()}, uv_.Max(), Vector2{uv_.XMax(), uv_.y}};
}

}  // namespace engine

#pragma once

#include "engine/base/rect.h"
#include "engine/registry/asset.h"
#include "engine/render/texture.h"

namespace engine {

struct SpriteInfo {
    // Pixels of the texture, from its bottom left.
    Rect rect;
    // Share of the rectangle, from its bottom left.
    Vector2 pivot{0.5f, 0.5f};
    float pixelsPerUnit = 100;
    // Left, bottom, right, top, in pixels: the parts of a sliced picture that keep their size.
    Vector4 border;
};

// A part of a texture with a size in the world. Atlas pages hold most of them:
// Load<Sprite>("Sprites/Towers/T_Pistol").
class Sprite : public Asset {
public:
    Sprite(std::string name, Ref<engine::Texture> texture, const SpriteInfo& info);

    const std::string& Name() const { return AssetName(); }
    // Null once the texture is gone.
    engine::Texture* Texture() const { return texture_.Get(); }
    const Rect& PixelRect() const { return info_.rect; }
    Vector2 Pivot() const { return info_.pivot; }
    float PixelsPerUnit() const { return info_.pixelsPerUnit; }
    const Vector4& Border() const { return info_.border; }
    bool HasBorder() const { return !(info_.border == Vector4{}); }

    // World units, about the pivot.
    const engine::Bounds& Bounds() const { return bounds_; }
    Vector2 Size() const { return {bounds_.extents.x * 2, bounds_.extents.y * 2}; }
    // The rectangle in the texture, 0 to 1.
    const Rect& Uv() const { return uv_; }

    // The geometry about the pivot: bottom left, top left, top right, bottom right.
    std::span<const Vector2> Vertices() const { return vertices_; }
    std::span<const Vector2> Uvs() const { return uvs_; }

private:
    Ref<engine::Texture> texture_;
    SpriteInfo info_;
    engine::Bounds bounds_;
    Rect uv_;
    std::array<Vector2, 4> vertices_;
    std::array<Vector2, 4> uvs_;
};

}  // namespace engine

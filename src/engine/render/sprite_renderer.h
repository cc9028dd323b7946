#pragma once

#include "engine/render/renderer.h"
#include "engine/render/sprite.h"

namespace engine {

enum class SpriteDrawMode : std::uint8_t { Simple, Sliced, Tiled };
enum class SpriteMaskInteraction : std::uint8_t { None, VisibleInsideMask, VisibleOutsideMask };
enum class SpriteSortPoint : std::uint8_t { Center, Pivot };

// Draws a sprite where its object stands.
class SpriteRenderer : public Renderer {
public:
    SpriteRenderer() { item_.isLit = true; }

    engine::Sprite* Sprite() const { return sprite_.Get(); }
    void SetSprite(Ref<engine::Sprite> sprite);
    const engine::Color& Color() const { return color_; }
    void SetColor(const engine::Color& color);
    bool FlipX() const { return flipX_; }
    void SetFlipX(bool flip);
    bool FlipY() const { return flipY_; }
    void SetFlipY(bool flip);
    SpriteDrawMode DrawMode() const { return drawMode_; }
    void SetDrawMode(SpriteDrawMode mode);
    // World units before the object's scale, for sliced and tiled pictures; else the sprite's own size.
    Vector2 Size() const;
    void SetSize(Vector2 size);
    // Stored and copied only.
    SpriteMaskInteraction maskInteraction = SpriteMaskInteraction::None;
    SpriteSortPoint sortPoint = SpriteSortPoint::Center;

    // Looks, sorting, materials and values; not the object's place.
    void CopyLookFrom(const SpriteRenderer& other);

    engine::Bounds Bounds() const override;
    void PrepareDraw() override;
    void Draw(DrawSink& sink) override;

private:
    // A part of a sliced or tiled picture: place in the texture, and within the whole from 0 to 1.
    struct Part {
        Rect uv, share;
    };
    // From the pivot, before flipping.
    Rect LocalRect() const;
    void CutParts();
    engine::Bounds PlaceCorners(std::array<Vector3, 4>& corners) const;

    Ref<engine::Sprite> sprite_;
    engine::Color color_;
    Vector2 size_{1, 1};
    bool flipX_ = false, flipY_ = false;
    SpriteDrawMode drawMode_ = SpriteDrawMode::Simple;
    // World corners; good while the object stands still and nothing is set.
    bool isCurrent_ = false;
    std::uint32_t seenMoves_ = 0;
    std::array<Vector3, 4> corners_;
    // Empty for simple pictures.
    std::vector<Part> parts_;
};

}  // namespace engine

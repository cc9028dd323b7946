#pragma once

#include "engine/base/gradient.h"
#include "engine/render/renderer.h"

namespace engine {

enum class LineTexture : std::uint8_t {
    // Once along the whole line.
    Stretch,
    // Again after each length of one width.
    Tile,
};

// A band through points. Fewer than two points draw nothing.
class LineRenderer : public Renderer {
public:
    LineRenderer() { item_.isCarried = false; }

    int PointCount() const { return static_cast<int>(points_.size()); }
    // New points lie at the origin.
    void SetPointCount(int count);
    Vector3 Point(int index) const;
    // Nothing happens outside the count.
    void SetPoint(int index, Vector3 point);
    void SetPoints(std::span<const Vector3> points);
    const std::vector<Vector3>& Points() const { return points_; }

    // Points are world points; otherwise the object carries them.
    bool UsesWorldSpace() const { return usesWorldSpace_; }
    void SetUsesWorldSpace(bool world);
    bool IsClosed() const { return isClosed_; }
    void SetClosed(bool closed);

    float StartWidth() const { return startWidth_; }
    float EndWidth() const { return endWidth_; }
    void SetWidths(float start, float end);
    void SetStartWidth(float width) { SetWidths(width, endWidth_); }
    void SetEndWidth(float width) { SetWidths(startWidth_, width); }

    const Gradient& Colors() const { return colors_; }
    void SetColors(Gradient gradient);

    // Extra corners that round the ends and the bends.
    void SetRounding(int capVertices, int cornerVertices);
    void SetCapVertices(int count) { SetRounding(count, cornerVertices_); }
    void SetCornerVertices(int count) { SetRounding(capVertices_, count); }
    int CapVertices() const { return capVertices_; }
    int CornerVertices() const { return cornerVertices_; }
    LineTexture TextureMode() const { return textureMode_; }
    void SetTextureMode(LineTexture mode);

    engine::Bounds Bounds() const override;
    void PrepareDraw() override;
    void Draw(DrawSink& sink) override;

private:
    void Build(std::vector<Vertex>& vertices, std::vector<std::uint16_t>& indices) const;

    std::vector<Vector3> points_;
    Gradient colors_;
    float startWidth_ = 1, endWidth_ = 1;
    int capVertices_ = 0, cornerVertices_ = 0;
    bool usesWorldSpace_ = true, isClosed_ = false;
    LineTexture textureMode_ = LineTexture::Stretch;
    bool isCurrent_ = false;
    std::uint32_t seenMoves_ = 0;
    std::vector<Vertex> vertices_;
    std::vector<std::uint16_t> indices_;
};

}  // namespace engine

/*
 * Turns points into a band of triangles whose width, colour and texture coordinate follow the
 * length along the line. Setters only mark the stored triangles as stale; PrepareDraw rebuilds
 * them and Draw hands them on, so PrepareDraw must run between a change and the drawing. Bounds
 * makes a full build of its own at each call and leaves the stored triangles alone.
 */
#include "engine/render/line_renderer.h"

#include "engine/registry/register.h"
#include "engine/render/band.h"
#include "engine/scene/transform.h"

namespace engine {

// Exactly 1,048,576 points still pass. A wrong count throws before the line is touched.
void LineRenderer::SetPointCount(int count) {
    // Far more than 16-bit indices can draw; a wrong number must not eat the memory.
    if (count < 0 || count > 1 << 20) ThrowOutOfRange("count");
    points_.resize(static_cast<std::size_t>(count));
    isCurrent_ = false;
}
Vector3 LineRenderer::Point(int index) const {
    return index >= 0 && index < PointCount() ? points_[static_cast<std::size_t>(index)] : Vector3{};
}
void LineRenderer::SetPoint(int index, Vector3 point) {
    if (index < 0 || index >= PointCount()) return;
    points_[static_cast<std::size_t>(index)] = point;
    isCurrent_ = false;
}
void LineRenderer::SetPoints(std::span<const Vector3> points) {
    points_.assign(points.begin(), points.end());
    isCurrent_ = false;
}
void LineRenderer::SetUsesWorldSpace(bool world) {
    usesWorldSpace_ = world;
    // Must stay the opposite of usesWorldSpace_, as the constructor sets it up.
    item_.isCarried = !world;
    isCurrent_ = false;
}
void LineRenderer::SetClosed(bool closed) {
    isClosed_ = closed;
    isCurrent_ = false;
}
void LineRenderer::SetWidths(float start, float end) {
    startWidth_ = start;
    endWidth_ = end;
    isCurrent_ = false;
}
void LineRenderer::SetColors(Gradient gradient) {
    colors_ = std::move(gradient);
    isCurrent_ = false;
}
void LineRenderer::SetRounding(int capVertices, int cornerVertices) {
    capVertices_ = std::clamp(capVertices, 0, 90);
    cornerVertices_ = std::clamp(cornerVertices, 0, 90);
    isCurrent_ = false;
}
void LineRenderer::SetTextureMode(LineTexture mode) {
    textureMode_ = mode;
    isCurrent_ = false;
}

void LineRenderer::Build(std::vector<Vertex>& vertices, std::vector<std::uint16_t>& indices) const {
    // Emptied before the count is checked, so a line cut down to one point loses its old
    // triangles.
    vertices.clear();
    indices.clear();
    if (points_.size() < 2) return;
    // Kept for its memory: lines between moving things are built in every frame.
    static std::vector<BandPoint> band;
    // Resets each element, as the band still holds the points of the line built before.
    band.assign(points_.size(), {});
    float length = 0;
    for (std::size_t i = 0; i < points_.size(); ++i) {
        band[i].place = usesWorldSpace_ ? points_[i] : Transform().PointToWorld(points_[i]);
        // Measured in x and y after the move to world space: depth adds no length, but the
        // object's scale does.
        if (i > 0) length += Distance(band[i].place.XY(), band[i - 1].place.XY());
        band[i].u = length;
    }
    // A closed line counts the way back too. A unit square of four points has a whole of 4, so its
    // last point gets a share of 0.75 and not 1.
    const float whole = length + (isClosed_ ? Distance(band.back().place.XY(), band.front().place.XY()) : 0);
    const float tile = std::max(startWidth_, endWidth_);
    for (BandPoint& point : band) {
        // If all points coincide in x and y the whole is 0, and each takes the start's width and
        // colour.
        const float share = whole > 0 ? point.u / whole : 0;
        point.width = startWidth_ + (endWidth_ - startWidth_) * share;
        point.color = colors_.Evaluate(share);
        // Comes last because the share is worked out from the length held in u. Tiled, a length of
        // 2 at width 0.5 gives 4; a tapering line goes by its wider end.
        point.u = textureMode_ == LineTexture::Stretch ? share : tile > 0 ? point.u / tile : 0;
    }
    AddBand(band, {capVertices_, cornerVertices_, isClosed_}, vertices, indices);
}

engine::Bounds LineRenderer::Bounds() const {
    std::vector<Vertex> vertices;
    std::vector<std::uint16_t> indices;
    Build(vertices, indices);
    return vertices.empty() ? engine::Bounds{Transform().Position(), {}} : BoundsOf(vertices);
}

void LineRenderer::PrepareDraw() {
    const std::uint32_t moves = Transform().MoveCount();
    // The triangles hold world places, so a carried line is also stale once its object has moved.
    // World points don't depend on the object.
    if (isCurrent_ && (usesWorldSpace_ || moves == seenMoves_)) return;
    Build(vertices_, indices_);
    item_.bounds = BoundsOf(vertices_);
    isCurrent_ = true;
    seenMoves_ = moves;
}

void LineRenderer::Draw(DrawSink& sink) {
    DrawState state = StateFor(nullptr);
    // Only a default: properties that StateFor has already supplied are kept.
    if (!state.materialProperties) state.materialProperties = &SoftEdges();
    sink.AddTriangles(state, vertices_, indices_);
}

REGISTER_ENUM(LineTexture).All();
// Going through the setters makes values set by name mark the triangles as stale, and clamps the
// vertex counts.
REGISTER_TYPE(LineRenderer)
    .Base<Renderer>()
    .Property("points", &LineRenderer::Points, &LineRenderer::SetPoints)
    .Property("usesWorldSpace", &LineRenderer::UsesWorldSpace, &LineRenderer::SetUsesWorldSpace)
    .Property("isClosed", &LineRenderer::IsClosed, &LineRenderer::SetClosed)
    .Property("startWidth", &LineRenderer::StartWidth, &LineRenderer::SetStartWidth)
    .Property("endWidth", &LineRenderer::EndWidth, &LineRenderer::SetEndWidth)
    .Property("colors", &LineRenderer::Colors, &LineRenderer::SetColors)
    .Property("capVertices", &LineRenderer::CapVertices, &LineRenderer::SetCapVertices)
    .Property("cornerVertices", &LineRenderer::CornerVertices, &LineRenderer::SetCornerVertices)
    .Property("textureMode", &LineRenderer::TextureMode, &LineRenderer::SetTextureMode);

}  // namespace engine

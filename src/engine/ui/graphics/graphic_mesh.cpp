/*
 * Collects vertices and indices, and divides the indices into consecutive runs that share one
 * texture and material. Use chooses the run, and triangles and quads added afterwards lengthen the
 * last one.
 */
#include "engine/ui/graphics/graphic_mesh.h"

namespace engine {

void GraphicMesh::Clear() {
    vertices_.clear();
    indices_.clear();
    runs_.clear();
}

void GraphicMesh::Use(Texture* texture, Material* material) {
    if (!runs_.empty()) {
        Run& last = runs_.back();
        if (last.texture == texture && last.material == material) return;
        // A run without indices is taken over instead of being left behind empty.
        if (last.indexCount == 0) {
            last.texture = texture;
            last.material = material;
            return;
        }
    }
    runs_.push_back({texture, material, static_cast<std::uint32_t>(indices_.size()), 0});
}

std::uint32_t GraphicMesh::AddVertex(const Vertex& vertex) {
    vertices_.push_back(vertex);
    return VertexCount() - 1;
}

std::uint32_t GraphicMesh::AddVertex(Vector2 position, const Color& color, Vector2 uv) {
    return AddVertex({position, color, {uv.x, uv.y, 0, 0}, {}});
}

void GraphicMesh::AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    // Triangles added before any Use go into a default run.
    if (runs_.empty()) runs_.push_back({});
    indices_.push_back(a);
    indices_.push_back(b);
    indices_.push_back(c);
    runs_.back().indexCount += 3;
}

std::uint32_t GraphicMesh::AddQuad(const Vertex (&corners)[4]) {
    const std::uint32_t first = VertexCount();
    std::copy_n(corners, 4, AddQuad().begin());
    return first;
}

// The four corners must be given in order around the quad: with 8 vertices present, the triangles
// are 8-9-10 and 8-10-11. The span points into vertices_, so it must be filled before another
// vertex is added, which may move the storage.
std::span<Vertex, 4> GraphicMesh::AddQuad() {
    const std::uint32_t first = VertexCount();
    vertices_.resize(vertices_.size() + 4);
    if (runs_.empty()) runs_.push_back({});
    const std::uint32_t indices[] = {first, first + 1, first + 2, first, first + 2, first + 3};
    indices_.insert(indices_.end(), indices, indices + 6);
    runs_.back().indexCount += 6;
    return std::span<Vertex, 4>(vertices_.data() + first, 4);
}

std::uint32_t GraphicMesh::AddRect(const Rect& rect, const Rect& uv, const Color& color) {
    const Vector2 a = rect.Min(), b = rect.Max(), s = uv.Min(), t = uv.Max();
    // The second coordinates run from 0 to 1 across the rectangle, whatever part of the texture
    // `uv` picks.
    return AddQuad({{Vector2{a.x, a.y}, color, {s.x, s.y, 0, 0}, {0, 0}},
                    {Vector2{a.x, b.y}, color, {s.x, t.y, 0, 0}, {0, 1}},
                    {Vector2{b.x, b.y}, color, {t.x, t.y, 0, 0}, {1, 1}},
                    {Vector2{b.x, a.y}, color, {t.x, s.y, 0, 0}, {1, 0}}});
}

}  // namespace engine

#pragma once

#include "engine/base/rect.h"
#include "engine/render/draw_list.h"

#include <cstdint>
#include <span>
#include <vector>

namespace engine {

// What a graphic looks like: triangles in its own local units, measured from its pivot. Each run of triangles
// has a texture and a material of its own; none means the white texture and the interface's material.
class GraphicMesh {
public:
    struct Run {
        Ref<Texture> texture;
        Ref<Material> material;
        std::uint32_t firstIndex = 0;
        std::uint32_t indexCount = 0;
    };

    // Keeps its memory for the next filling.
    void Clear();
    // For all triangles that follow. A graphic starts with its own texture and material.
    void Use(Texture* texture, Material* material);

    std::uint32_t VertexCount() const { return static_cast<std::uint32_t>(vertices_.size()); }
    // Each returns the index of the new vertex, or of the first one.
    std::uint32_t AddVertex(const Vertex& vertex);
    std::uint32_t AddVertex(Vector2 position, const Color& color, Vector2 uv = {});
    void AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c);
    // Bottom left, top left, top right, bottom right.
    std::uint32_t AddQuad(const Vertex (&corners)[4]);
    // The same, to be filled at once by the caller: quicker where there are many.
    std::span<Vertex, 4> AddQuad();
    std::uint32_t AddRect(const Rect& rect, const Rect& uv, const Color& color);

    // Existing vertices may be moved or recoloured.
    std::vector<Vertex>& Vertices() { return vertices_; }
    const std::vector<Vertex>& Vertices() const { return vertices_; }
    const std::vector<std::uint32_t>& Indices() const { return indices_; }
    const std::vector<Run>& Runs() const { return runs_; }

private:
    std::vector<Vertex> vertices_;
    std::vector<std::uint32_t> indices_;
    std::vector<Run> runs_;
};

}  // namespace engine

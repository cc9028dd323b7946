#pragma once

#include "engine/text/text_layout.h"
#include "engine/ui/graphics/graphic_mesh.h"

namespace engine {

// How a laid-out text becomes triangles.
struct TextMeshOptions {
    // Where the lower left corner of the text's area lies.
    Vector2 corner;
    // Units of the mesh for one of the text.
    float scale = 1;
    Color color;
    // None: the standard one.
    Material* material = nullptr;
};

// Appends a quad for each visible character: letters first, one run for each page of glyphs, then pictures.
// With `firstVertices` it says where each of the layout's quads begins.
void AddText(const TextLayout& layout, const TextMeshOptions& options, GraphicMesh& mesh,
             std::vector<std::uint32_t>* firstVertices = nullptr);

}  // namespace engine

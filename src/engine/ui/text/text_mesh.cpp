/*
 * Writes the quads of a finished layout into a mesh. Letters that share a texture and a material
 * are gathered into one run, wherever they stand in the text, and the pictures follow after the
 * last run. Vertices therefore don't lie in the order of the text, which is why callers can ask
 * for the first vertex of each quad. Places are scaled and shifted on the way, and colours are
 * settled per vertex.
 */
#include "engine/ui/text/text_mesh.h"

#include "engine/render/sprite.h"
#include "engine/ui/text/font_textures.h"

#include <algorithm>

namespace engine {
namespace {

bool IsSameRun(const TextQuad& a, const TextQuad& b) {
    // Page and font choose the texture, boldness and the font's margin the material. Colour may
    // differ within a run, as it lies in the vertices.
    return a.font == b.font && a.page == b.page && a.isEmboldened == b.isEmboldened;
}

Color ColorOf(const TextQuad& quad, const Color& text) {
    // For a text of alpha 0.5, a quad with its own opaque green becomes (0, 1, 0, 0.5): it keeps
    // its hue but fades along.
    return quad.takesTextColor ? quad.color * text : quad.color.WithAlpha(quad.color.a * text.a);
}

Rect Place(const Rect& place, const TextMeshOptions& options) {
    return {place.x * options.scale + options.corner.x, place.y * options.scale + options.corner.y,
            place.width * options.scale, place.height * options.scale};
}

void AddLetter(const TextQuad& quad, const TextMeshOptions& options, Vector2 texel, GraphicMesh& mesh) {
    const Color color = ColorOf(quad, options.color);
    const Rect place = Place(quad.place, options);
    const float scale = quad.fieldScale * options.scale;
    const std::span<Vertex, 4> corners = mesh.AddQuad();
    // Lower left, upper left, upper right, lower right. RebuildLetters hands out the first of
    // them, so its users rely on this order.
    constexpr Vector2 kShares[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
    for (std::size_t i = 0; i < 4; ++i) {
        const Vector2 share = kShares[i];
        Vertex& corner = corners[i];
        corner.position.x = place.x + place.width * share.x;
        corner.position.y = place.y + place.height * share.y;
        corner.color = color;
        // On a page 128 wide, a glyph at texel 32 with a width of 16 runs from 0.25 to 0.375.
        corner.uv0.x = (quad.texels.x + quad.texels.width * share.x) * texel.x;
        corner.uv0.y = (quad.texels.y + quad.texels.height * share.y) * texel.y;
        corner.uv0.w = scale;
        corner.uv1 = share;
    }
}

}  // namespace

void AddText(const TextLayout& layout, const TextMeshOptions& options, GraphicMesh& mesh,
             std::vector<std::uint32_t>* firstVertices) {
    const std::vector<TextQuad>& quads = layout.Quads();
    // Quads that are passed over below keep 0.
    if (firstVertices) firstVertices->assign(quads.size(), 0);
    const auto note = [&](std::size_t quad) {
        // Must run before the quad is added, while the count is still the index of its first
        // vertex.
        if (firstVertices) (*firstVertices)[quad] = mesh.VertexCount();
    };
    const auto addPage = [&](std::size_t from) {
        const TextQuad& first = quads[from];
        // Also uploads glyphs that were added to the page since the last call.
        Texture& texture = TextureOf(*first.font, first.page);
        mesh.Use(&texture, options.material ? options.material
                                            : &TextMaterial(first.isEmboldened, first.font->Margin()));
        const Vector2 texel{1 / static_cast<float>(texture.Width()),
                            1 / static_cast<float>(texture.Height())};
        for (std::size_t i = from; i < quads.size(); ++i) {
            if (!IsSameRun(quads[i], first)) continue;
            note(i);
            AddLetter(quads[i], options, texel, mesh);
        }
    };
    for (std::size_t i = 0; i < quads.size(); ++i) {
        if (!quads[i].font) continue;
        // Most texts live on one page: look further back only when something differs.
        const auto isSame = [&](const TextQuad& other) { return IsSameRun(other, quads[i]); };
        const auto here = quads.begin() + static_cast<std::ptrdiff_t>(i);
        // With pages 0, 1, 0 the first quad brings the third along, the second starts its own run
        // and the third is skipped here.
        if (i > 0 && (isSame(quads[i - 1]) || std::any_of(quads.begin(), here, isSame))) continue;
        addPage(i);
    }
    for (std::size_t i = 0; i < quads.size(); ++i) {
        if (quads[i].picture < 0) continue;
        const Ref<Tracked>& picture = layout.Pictures()[static_cast<std::size_t>(quads[i].picture)];
        // The cast relies on sheets storing nothing but sprites as pictures, as PictureOf does.
        const auto* sprite = static_cast<const Sprite*>(picture.Get());
        // The sprite may have gone since the text was laid out.
        if (!sprite) continue;
        mesh.Use(sprite->Texture(), nullptr);
        note(i);
        mesh.AddRect(Place(quads[i].place, options), sprite->Uv(), ColorOf(quads[i], options.color));
    }
}

}  // namespace engine

/*
 * Sends the finished meshes of the interface to the drawing system, layer by layer, so that
 * overlay rectangles cover ordinary text and overlay text covers both.
 */
#include "debug_console/ui/vesk_render_pass.h"

#include "debug_console/ui/vesk_context.h"
#include "engine/render/draw_system.h"
#include "engine/ui/text/font_textures.h"

namespace game {
namespace {

void DrawRects(const VeskDrawList& list, DrawSink& sink) {
    if (!list.Mesh().empty()) sink.AddQuads({.material = &Material::ForInterface()}, list.Mesh());
}

void DrawTexts(const VeskTextRenderer& renderer, DrawSink& sink) {
    std::span<const Vertex> rest = renderer.TextMesh();
    for (const VeskTextRenderer::PageRun& run : renderer.TextMeshRuns()) {
        if (run.font)
            sink.AddQuads({.texture = &TextureOf(*run.font, run.page), .material = renderer.FontMaterial()},
                          rest.first(run.vertexCount));
        // Runs lie one after another in the same mesh, so the count is skipped even when the run
        // has no font. With runs of 8 and 4, the second still starts at vertex 8.
        rest = rest.subspan(run.vertexCount);
    }
}

}  // namespace

void VeskRenderPass::Record(const VeskContext& context, DrawSink& sink) {
    DrawRects(context.DrawListBackground, sink);
    DrawRects(context.DrawListForeground, sink);
    DrawTexts(context.TextRenderer, sink);
    DrawRects(context.DrawListOverlay, sink);
    DrawTexts(context.TextRendererOverlay, sink);
}

VeskRendererFeature::VeskRendererFeature(World& world)
    : renderPass_(world.Module<DrawSystem>().AddPass(PassMoment::AfterPicture, [](DrawSink& sink) {
          VeskRenderPass::Record(VeskContext::Current(), sink);
      })) {}

}  // namespace game

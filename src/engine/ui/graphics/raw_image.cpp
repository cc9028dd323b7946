/*
 * Stretches the chosen part of a texture over the graphic's rectangle as one quad; setting an
 * equal value again marks nothing.
 */
#include "engine/ui/graphics/raw_image.h"

#include "engine/render/texture.h"

namespace engine {

void RawImage::SetTexture(Ref<engine::Texture> texture) {
    if (texture == texture_) return;
    texture_ = std::move(texture);
    MarkMesh();
}

void RawImage::SetUvRect(const engine::Rect& rect) {
    if (rect == uvRect_) return;
    uvRect_ = rect;
    MarkMesh();
}

void RawImage::OnPopulateMesh(GraphicMesh& mesh) {
    mesh.AddRect(PixelRect(), uvRect_, Color());
}

}  // namespace engine

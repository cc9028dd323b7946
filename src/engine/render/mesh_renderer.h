#pragma once

#include "engine/render/mesh.h"
#include "engine/render/renderer.h"

namespace engine {

// Draws a mesh at its object. Sorted and culled by the mesh's bounds, wherever the object stands.
class MeshRenderer : public Renderer {
public:
    engine::Mesh* Mesh() const { return mesh_.Get(); }
    void SetMesh(Ref<engine::Mesh> mesh) { mesh_ = std::move(mesh); }

    engine::Bounds Bounds() const override;
    void PrepareDraw() override;
    void Draw(DrawSink& sink) override;

private:
    Ref<engine::Mesh> mesh_;
};

}  // namespace engine

/*
 * Places a mesh in the world by its object's transform, giving a world box as bounds and the mesh
 * itself for drawing.
 */
#include "engine/render/mesh_renderer.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/transform.h"

namespace engine {

engine::Bounds MeshRenderer::Bounds() const {
    const engine::Mesh* mesh = mesh_.Get();
    // Without a mesh the box shrinks to the object's position.
    if (!mesh) return {Transform().Position(), {}};
    const engine::Bounds& local = mesh->Bounds();
    const Matrix4& m = Transform().LocalToWorld();
    const Vector3 e = local.extents;
    const auto reach = [&](int row) {
        const auto r = static_cast<std::size_t>(row);
        // Absolute values keep the axes from cancelling each other. Extents (2, 1, 0) turned by 90
        // degrees about z become (1, 2, 0).
        return std::abs(m.m[r]) * e.x + std::abs(m.m[4 + r]) * e.y + std::abs(m.m[8 + r]) * e.z;
    };
    return {m.MultiplyPoint(local.center), {reach(0), reach(1), reach(2)}};
}

void MeshRenderer::PrepareDraw() {
    item_.bounds = Bounds();
}

void MeshRenderer::Draw(DrawSink& sink) {
    if (engine::Mesh* mesh = mesh_.Get(); mesh && mesh->IndexCount() > 0)
        sink.AddMesh(StateFor(nullptr), *mesh, Transform().LocalToWorld());
}

REGISTER_TYPE(MeshRenderer).Base<Renderer>().Property("mesh", &MeshRenderer::Mesh, &MeshRenderer::SetMesh);
MAY_STAY_EMPTY(MeshRenderer, "mesh");

}  // namespace engine

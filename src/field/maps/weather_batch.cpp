/*
 * Keeps a set of weather quads in one mesh and draws them with one renderer on a child object. The
 * constructor fixes the picture corners and triangles once; after that a caller writes each quad
 * in world coordinates with Quad and sends them all with Upload. Beside it stand a measure of the
 * ground that a camera sees and a shared piece of shader noise.
 */
#include "field/maps/weather_batch.h"

#include "engine/base/exact_math.h"
#include "engine/render/camera.h"
#include "engine/render/mesh_renderer.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

constexpr Vector2 kCorners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
constexpr float kLeastViewSide = 0.01f;

constexpr const char* kCloudNoise = R"(
float CloudHash(vec2 p) { return fract(sin(dot(mod(p, 289.0), vec2(127.1, 311.7))) * 43758.5453); }
float CloudNoise(vec2 p) {
    vec2 i = floor(p), f = fract(p);
    f = f * f * (3.0 - 2.0 * f);
    return mix(mix(CloudHash(i), CloudHash(i + vec2(1, 0)), f.x),
               mix(CloudHash(i + vec2(0, 1)), CloudHash(i + vec2(1, 1)), f.x), f.y);
}
float Clouds(vec2 p) { return CloudNoise(p) * 0.65 + CloudNoise(p * 2.3 + 7.0) * 0.35; }
)";

}  // namespace

bool TryGetGroundViewRect(const Camera* camera, Rect& view) {
    Vector3 a, b;
    if (!camera || !TryHitGround(camera->ViewportRay({0, 0}), a) ||
        !TryHitGround(camera->ViewportRay({1, 1}), b))
        return false;
    // The two hits can lie either way round, so the smaller coordinates make the corner: (3, 5)
    // and (-1, 2) give x -1, y 2, width 4 and height 3.
    view = {std::min(a.x, b.x), std::min(a.y, b.y), std::abs(b.x - a.x), std::abs(b.y - a.y)};
    return view.width > kLeastViewSide && view.height > kLeastViewSide;
}

std::string WithCloudNoise(const char* fragment) {
    return std::string(kCloudNoise) + fragment;
}

WeatherBatch::WeatherBatch(SceneObject& parent, std::string name, std::size_t count, Ref<Material> material,
                           std::int32_t sortingOrder)
    : mesh_(name), vertices_(count * 4), colors_(count * 4) {
    std::vector<Vector2> uvs;
    std::vector<std::uint32_t> triangles;
    for (std::uint32_t first = 0; first < vertices_.size(); first += 4) {
        uvs.insert(uvs.end(), std::begin(kCorners), std::end(kCorners));
        // The second quad starts at 4 and gets the triangles 4, 5, 6 and 4, 6, 7.
        triangles.insert(triangles.end(), {first, first + 1, first + 2, first, first + 2, first + 3});
    }
    mesh_.SetVertices(vertices_);
    mesh_.SetUvs(uvs);
    mesh_.SetTriangles(triangles);

    SceneObject& root = parent.AddChild(std::move(name));
    root.SetLayer(parent.Layer());
    renderer_ = root.Add<MeshRenderer>();
    renderer_->SetMesh(mesh_);
    renderer_->SetSharedMaterial(std::move(material));
    renderer_->SetSortingLayerName("FG");
    renderer_->SetSortingOrder(sortingOrder);
}

WeatherBatch::~WeatherBatch() {
    if (!renderer_) return;
    // The mesh ends with this batch, so the renderer stops drawing it at once, whenever the world
    // removes the child.
    renderer_->SetEnabled(false);
    renderer_->World().Destroy(renderer_->Object());
}

MeshRenderer& WeatherBatch::Renderer() const {
    return *renderer_;
}

void WeatherBatch::Quad(std::size_t index, Vector2 center, Vector2 size, float angle, const Color& color) {
    const Vector2 right{exact::Cos(angle), exact::Sin(angle)}, up{-right.y, right.x};
    for (std::size_t corner = 0; corner < 4; ++corner) {
        const Vector2 reach = (kCorners[corner] - Vector2{0.5f, 0.5f}) * size;
        // `at` throws for an index past the count before `colors_`, which has the same length, is
        // written unchecked.
        vertices_.at(index * 4 + corner) = center + right * reach.x + up * reach.y;
        colors_[index * 4 + corner] = color;
    }
}

void WeatherBatch::Upload() {
    const Matrix4 toLocal = renderer_->Transform().WorldToLocal();
    // Turns the world points into local ones in place, so each quad must be written again before
    // the next Upload; an old one would be converted twice.
    for (Vector3& vertex : vertices_) vertex = toLocal.MultiplyPoint(vertex);
    mesh_.SetVertices(vertices_);
    mesh_.SetColors(colors_);
    mesh_.RecalculateBounds();
}

AtmosphereQuad::AtmosphereQuad(SceneObject& parent, std::string name, Ref<Material> material, int layer,
                               std::int32_t sortingOrder)
    : WeatherBatch(parent, std::move(name), 1, std::move(material), sortingOrder) {
    Renderer().Object().SetLayer(layer);
}

void AtmosphereQuad::SetBounds(Vector2 center, Vector2 size) {
    Quad(0, center, size);
    Upload();
}

}  // namespace game

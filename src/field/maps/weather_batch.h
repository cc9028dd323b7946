#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/rect.h"
#include "engine/base/ref.h"
#include "engine/render/mesh.h"

#include <string>
#include <vector>

namespace engine {
class Camera;
class Material;
class MeshRenderer;
class SceneObject;
}  // namespace engine

namespace game {

// The part of the ground that a camera sees. False when it sees next to none.
bool TryGetGroundViewRect(const Camera* camera, Rect& view);

// Shader code that the weather's shaders share: `float Clouds(vec2)` is soft noise between 0 and 1.
std::string WithCloudNoise(const char* fragment);

// Some quads that the weather rewrites every frame and that are drawn at once, above the units. It owns a
// child object, which ends with it.
class WeatherBatch {
public:
    WeatherBatch(SceneObject& parent, std::string name, std::size_t count, Ref<Material> material,
                 std::int32_t sortingOrder);
    WeatherBatch(const WeatherBatch&) = delete;
    ~WeatherBatch();

    MeshRenderer& Renderer() const;
    // In the world; the angle is in radians.
    void Quad(std::size_t index, Vector2 center, Vector2 size, float angle = 0, const Color& color = {});
    void Upload();

private:
    Ref<MeshRenderer> renderer_;
    Mesh mesh_;
    std::vector<Vector3> vertices_;
    std::vector<Color> colors_;
};

// A batch of one quad.
class AtmosphereQuad : public WeatherBatch {
public:
    AtmosphereQuad(SceneObject& parent, std::string name, Ref<Material> material, int layer,
                   std::int32_t sortingOrder);

    void SetBounds(Vector2 center, Vector2 size);
};

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "engine/base/rect.h"
#include "engine/render/property_set.h"
#include "engine/scene/component.h"

#include <memory>
#include <vector>

namespace engine {
class Camera;
class Material;
}  // namespace engine

namespace game {

class WeatherBatch;

// Snowflakes and drifting mist over what the camera sees. Nothing in the game reads it.
class ProceduralSnowWeather : public Component {
public:
    // After the camera has moved.
    static constexpr int kOrder = 950;
    static constexpr std::int32_t kMostFlakes = 512, kMostMists = 12;

    ProceduralSnowWeather();
    ~ProceduralSnowWeather() override;

    // It stays off without both.
    Ref<Material> snowMaterial, fogMaterial;
    std::int32_t snowCount = 220;
    // Each pair is the least and the most, in world units and world units a second.
    Vector2 snowSize{0.045f, 0.13f}, fallSpeed{0.5f, 1.65f};
    float snowOpacity = 0.8f, windSpeed = 0.25f;
    std::int32_t fogCount = 12;
    float fogOpacity = 0.36f;
    Vector2 fogWidth{9, 16};
    float fogSpeed = 0.24f;
    std::int32_t visualSeed = 27183;

    void SetCamera(Camera* camera);
    // Patches of mist stand in two rows, each somewhere in the middle of its own cell.
    static Vector2 GetMistSeedUv(int index, int count, float jitterX, float jitterY);
    static float Wrap(float value, float minimum, float length);
    // Where a flake goes when the view moves or zooms. Wrapping alone would let a zoom sweep the flakes
    // together at the edges, from where they drift in as one column.
    static Vector2 Carry(Vector2 place, const Rect& from, const Rect& to);

    void OnEnable() override;
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    struct Flake {
        Vector2 position;
        float size = 0, speed = 0, phase = 0, alpha = 1;
    };
    struct Mist {
        // Its place in the weather's area, from 0 to 1.
        Vector2 uv;
        float width = 0, aspect = 0, phase = 0, speed = 0;
    };

    void Seed(const Rect& area);
    void MoveFlakes(const Rect& area, float seconds, float visibility);
    void MoveMists(const Rect& area, float seconds, float visibility);

    std::vector<Flake> flakes;
    // What the flakes are spread over.
    Rect snowfall;
    std::vector<Mist> mists;
    std::unique_ptr<WeatherBatch> snow, fog;
    Ref<Camera> viewCamera;
    PropertySet properties;
    float elapsed = 0, visibilityElapsed = 0;
    bool seeded = false;
};

}  // namespace game

#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/rect.h"
#include "engine/render/property_set.h"
#include "engine/scene/component.h"

#include <array>
#include <memory>
#include <vector>

namespace engine {
class Camera;
class Material;
class Scene;
}  // namespace engine

namespace game {

class AtmosphereQuad;

// A crystal of the scenery that shines: it has a pulsing halo, and keeps a hole in the fog.
class CrystalGlowSource : public Component {
public:
    CrystalGlowSource();
    ~CrystalGlowSource() override;

    Color glowColor{0, 1, 1, 1};
    float glowRadius = 2;
    // From the middle of the picture.
    Vector2 glowOffset{0, 0.35f};
    float glowIntensity = 0.8f;
    float glowBreathing = 0.25f, glowBreathingSpeed = 0.4f;
    float revealRadius = 1.8f, revealFeather = 0.6f;

    Vector3 Center() const;
    bool IsEmitting() const;
    // About 1.
    float LightPulse() const { return lightPulse_; }
    void Refresh(Material* haloMaterial, float time);
    void Release();

    void OnDisable() override { Release(); }

private:
    std::unique_ptr<AtmosphereQuad> halo;
    PropertySet properties;
    float lightPulse_ = 1;
};

// The air of a land. In the desert gusts blow sand over the field, and hasten or hinder whoever walks. In the
// crystal caves a dark fog lies on all but the princess and the shining crystals.
class MapAtmosphere : public Component {
public:
    // After the camera has moved.
    static constexpr int kOrder = 950;
    static constexpr std::size_t MaxReveals = 96;

    enum class EnvironmentKind : std::int32_t { Desert, Crystal };

    MapAtmosphere();
    ~MapAtmosphere() override;

    EnvironmentKind environmentKind = EnvironmentKind::Desert;

    // Every second gust blows the other way.
    Vector2 windDirection{1, 0.12f};
    // Seconds: of a whole cycle, of the calm at its end, and of a gust's rise and fall.
    float windCycleDuration = 26, windCalmDuration = 8, windRampDuration = 4;
    float windMaxAngle = 20;
    // The share of speed that a full gust gives or takes, and the speed at which it carries the idle
    // princess.
    float windMovementInfluence = 0.35f, windIdlePlayerSpeed = 0.35f;

    Ref<Material> overlayMaterial, heatMaterial, crystalHaloMaterial;
    Color dustColor{0.96f, 0.82f, 0.57f, 1};
    float dustOpacity = 0.48f, dustSpeed = 4.2f, gustStrength = 1;
    Color edgeDustColor{0.32f, 0.19f, 0.085f, 1};
    float edgeDustOpacity = 0.55f, edgeDustWidth = 0.23f;
    float dustCenterBrightening = 0.1f, dustCenterReduction = 0.3f;
    // At 0 there is no haze.
    float heatStrengthPixels = 1.8f, heatEdgeWidth = 0.22f;

    Color fogColor{0.12f, 0.13f, 0.24f, 1};
    float fogOpacity = 0.62f;
    float fogMotionSpeed = 0.65f, fogEdgeMotion = 0.62f, fogDensityVariation = 0.5f, fogBreathing = 0.12f;
    float princessVisionRadius = 6, princessVisionFeather = 1.5f;
    float crystalEdgeDarkness = 0.48f, crystalEdgeWidth = 0.28f;
    // Left open, the fog clears round the princess.
    Ref<engine::Transform> visionTarget;

    // The direction in x and y, and the strength from 0 to 1 in z.
    Vector3 SampleWind(float time) const;
    static float CalculateMovementMultiplier(Vector2 movement, Vector3 wind, float influence);
    // These two are neutral in a scene without a desert.
    static float MovementMultiplier(const Scene* scene, Vector2 movement);
    static Vector2 IdlePlayerDrift(const Scene* scene);

    void SetCamera(Camera* camera);
    void RefreshVisuals(float seconds);
    // The haze that this camera sees through; null when there is none.
    static Material* HeatFor(const Camera* camera);

    void OnEnable() override;
    void OnLateUpdate() override { RefreshVisuals(Clock().Delta()); }
    void OnDisable() override;

private:
    bool IsDesert() const { return environmentKind == EnvironmentKind::Desert; }
    static const MapAtmosphere* FindDesert(const Scene* scene);
    void WriteOverlayProperties(const Rect& view);
    void WriteReveals();
    Vector3 VisionPoint() const;
    void RefreshHeat(const Rect& view);

    float elapsed = 0;
    Vector3 currentWind;
    // How far the wind has carried the dust.
    Vector2 windOffset;
    Ref<Camera> viewCamera;
    std::vector<Ref<CrystalGlowSource>> crystals;
    std::array<Vector4, MaxReveals> reveals{};
    std::array<float, MaxReveals> revealPulses{};
    std::unique_ptr<AtmosphereQuad> overlay, haze;
    std::unique_ptr<Material> runtimeHeat;
    PropertySet properties;
};

}  // namespace game

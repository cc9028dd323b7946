#pragma once

#include "core/scene/singleton.h"

#include <optional>

namespace engine {
class Camera;
class Material;
}  // namespace engine

namespace game {

struct BlackholeParams {
    Vector3 position;
    float radius = 0;  // World units.
    float distortStrength = 0, falloff = 0, edgeGlow = 0;
};

// Bends the picture of the field around the black holes that were reported since the last frame. One that is
// no longer reported is gone at once.
class BlackholeController : public Singleton<BlackholeController> {
public:
    static constexpr std::size_t MaxBlackholes = 64;

    // For callers that have no values of their own.
    float radius = 0.3f, distortStrength = 1.5f, falloff = 0.5f, edgeGlow = 0.8f;
    Ref<Material> distortMaterial;

    BlackholeController();
    ~BlackholeController() override;

    void AddBlackhole(Vector3 position, float worldRadius, float strength, float holeFalloff, float glow);
    // Off until ResumeBlackhole.
    void ClearBlackhole();
    // The same in the first frame without a black hole, but not before the frame after the next.
    void ClearBlackholeWhenIdle() { clearWhenIdleRequestFrame_ = Clock().Frame(); }
    void ResumeBlackhole();
    // As a share of the view's width.
    static float WorldRadiusToScreenRadius(Vector3 worldPosition, float worldRadius, const Camera& camera);

    // In this frame.
    std::size_t DrawnCount() const;

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    class BlackHoleDistortFeature;

    std::vector<BlackholeParams> blackholeList_;
    std::unique_ptr<BlackHoleDistortFeature> distortFeature_;
    std::optional<std::int32_t> clearWhenIdleRequestFrame_;
    bool isClear_ = false;
};

}  // namespace game

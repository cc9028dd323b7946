#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/scene/component.h"

#include <memory>

namespace engine {
class Mesh;
class MeshRenderer;
}  // namespace engine

namespace game {

// Shows an attack range as a soft, pulsing disc with a bright rim. Scale its object to size it.
class ProceduralAttackRangeSigner final : public Component {
public:
    static constexpr std::int32_t DefaultSegmentCount = 720;
    static constexpr float DefaultRadius = 0.5f;
    static constexpr const char* RangeCircleSpriteName = "RangeCircle";
    static constexpr const char* RenderObjectName = "__ProceduralRangeRenderer";

    std::int32_t segmentCount = DefaultSegmentCount;
    float radius = DefaultRadius;
    Color baseColor{1, 0.635f, 0, 1};
    float minAlpha = 0.4f;
    float maxAlpha = 0.7f;
    // Seconds of one pulse.
    float cycleTime = 1;

    // Puts the disc in the place of the marker's range sprite, and takes over its colour, order and pulse.
    // Null for a marker with a picture of its own, which stays.
    static ProceduralAttackRangeSigner* Install(SceneObject* marker);
    bool Configure(Color color, float minAlphaValue, float maxAlphaValue, float cycleTimeValue,
                   std::int32_t sortingLayerId, std::int32_t sortingOrder);
    bool EnsureInitialized();
    void BuildMesh();
    // Unless forced, changes too small to see are left out.
    void ApplyAlpha(bool force);

    void OnCreate() override { EnsureInitialized(); }
    void OnEnable() override;
    void OnUpdate() override { ApplyAlpha(false); }
    void OnDisable() override { lastAlpha_ = -1; }

private:
    Ref<MeshRenderer> meshRenderer_;
    std::shared_ptr<Mesh> mesh_;
    float lastAlpha_ = -1;
};

}  // namespace game

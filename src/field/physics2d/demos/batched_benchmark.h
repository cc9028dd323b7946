#pragma once

#include "engine/scene/layers.h"
#include "field/physics2d/demos/demo_tools.h"
#include "field/physics2d/world/collider_data.h"

#include <vector>

namespace game {

// Thousands of moving circles in a private physics world: either as colliders, each with an object of its
// own, or as snapshots that are injected every frame, as bullets are. The box on the screen shows what each
// way costs.
class LightPhysicsBatchedBenchmarkSpawner final : public Component {
public:
    enum class BenchmarkBackend { LightPhysicsClassic = 0, LightPhysicsBatched = 1 };
    // Of the first injected circle; the others count up from it.
    static constexpr std::int32_t BatchedInstanceIdBase = -2000000000;

    BenchmarkBackend backend = BenchmarkBackend::LightPhysicsClassic;
    int spawnCount = 5000;
    int columnCount = 100;
    Vector2 spacing{0.8f, 0.8f};
    Vector2 spawnCenter;
    std::uint32_t randomSeed = 12345;
    bool spawnOnStart = true;
    float circleRadius = 0.25f;
    float moveSpeed = 4;
    float movementBoundsPadding = 8;
    std::string bodyLayerName = "Enemy";
    bool useSelfLayerAsCollisionTarget = true;
    std::string collisionTargetLayerName = "Bullet";
    bool autoCreateWorld = true;
    float lightWorldPadding = 4;
    float lightGridCellSize = 1;
    bool showStatsOverlay = true;
    bool logAfterBuild = true;
    float warmupSeconds = 3;

    void BuildBenchmark();
    void ClearBenchmark();
    void ResetBenchmarkRecording() { meter_.Restart(*this, warmupSeconds); }

    std::span<const LightColliderSnapshot> BatchedSnapshots() const { return snapshots_; }
    LightPhysicsSystem* RuntimeWorld() const { return system_.Get(); }

    void OnCreate() override { ClampSettings(); }
    void OnStart() override;
    void OnUpdate() override;
    void OnLateUpdate() override;

private:
    // A circle's way. Those with an object move it.
    struct Circle {
        Vector2 position, velocity;
        Ref<class Transform> transform;
    };

    void ClampSettings();
    void ResolveLayers();
    void BuildCircles(SceneObject& root);
    void FitBounds();
    void MoveClassic();
    void MoveBatched();
    Vector2 RandomVelocity(XorShift32& random) const;
    void ShowFigures();

    std::vector<Circle> circles_;
    std::vector<LightColliderSnapshot> snapshots_;
    LightColliderSnapshot template_;
    Ref<LightPhysicsSystem> system_;
    int bodyLayer_ = 0, targetLayer_ = -1;
    LayerMask targetMask_;
    Vector2 movementMin_, movementMax_;
    int builtCount_ = 0;
    FrameRateMeter meter_;
    DemoOverlay overlay_;
};

}  // namespace game

#pragma once

#include "engine/base/color.h"
#include "engine/scene/layers.h"
#include "field/physics2d/demos/collider_listeners.h"
#include "field/physics2d/demos/demo_tools.h"

#include <vector>

namespace engine {
class SpriteRenderer;
}

namespace game {

// Carries one actor about: it turns a little now and then, and bounces off the edges.
class LightPhysicsBenchmarkRandomMover final : public Component {
public:
    struct Motion {
        Vector2 position;
        float rotation = 0;
        Vector2 velocity;
        // Degrees per second.
        float angularVelocity = 0;
    };
    void Configure(Body* engineBody, const Motion& motion);
    void SetBounds(Vector2 min, Vector2 max);
    void OnFixedUpdate() override;

private:
    Ref<Body> engineBody_;
    Motion motion_;
    Vector2 min_, max_;
    float directionJitterTimer_ = 0;
};

// Up to a thousand small actors that move and bounce within a rectangle, tinted while they touch another: on
// the light physics world or on the engine's own 2D physics, found by contact events or by one search for
// each in every frame.
class LightPhysicsBenchmarkSpawner final : public Component {
public:
    enum class BenchmarkBackend { LightPhysics = 0, EngineCollider2D = 1 };
    enum class BenchmarkMode { GameplayTriggerPath = 0, OverlapQueryCore = 1 };
    // Whether the actors move themselves, turning now and then, or all are moved in one place.
    enum class BenchmarkPresentationMode { Visual = 0, RealTest = 1 };
    enum class BenchmarkShape { Circle = 0, Box = 1 };
    enum class MovementMode { None = 0, RandomBounce = 1 };

    BenchmarkPresentationMode presentationMode = BenchmarkPresentationMode::Visual;
    BenchmarkBackend backend = BenchmarkBackend::LightPhysics;
    BenchmarkMode benchmarkMode = BenchmarkMode::GameplayTriggerPath;
    BenchmarkShape shape = BenchmarkShape::Circle;
    int spawnCount = 1000;
    int columnCount = 40;
    Vector2 spacing{1.2f, 1.2f};
    Vector2 spawnCenter;
    std::string bodyLayerName = "Enemy";
    bool useSelfLayerAsCollisionTarget = true;
    std::string collisionTargetLayerName = "Bullet";
    bool spawnOnStart = true;
    float circleRadius = 0.35f;
    Vector2 boxSize{0.7f, 0.7f};
    Color normalColor{0.9f, 0.95f, 1, 1};
    Color collidingColor{1, 0.35f, 0.25f, 1};
    MovementMode movementMode = MovementMode::RandomBounce;
    float movementBoundsPadding = 6;
    float moveSpeed = 1.5f;
    bool enableRandomRotation = false;
    Vector2 randomRotationSpeedRange{45, 180};
    bool autoCreateWorld = true;
    float lightWorldPadding = 4;
    float lightGridCellSize = 1;
    bool showStatsOverlay = true;
    bool logAfterBuild = true;

    void BuildBenchmark();
    void ClearBenchmark();

    struct SpawnedActor {
        Ref<class Transform> transform;
        // Of the engine's side; none on the other.
        Ref<Body> engineBody;
        Ref<ILightPhysicsBenchmarkOverlapQueryListener> overlapListener;
        LightPhysicsBenchmarkRandomMover::Motion motion;
    };
    const std::vector<SpawnedActor>& Actors() const { return actors_; }
    LightPhysicsSystem* RuntimeWorld() const { return runtimeWorld_.Get(); }
    int LastQueryHitCount() const { return lastQueryHitCount_; }

    void OnCreate() override { ClampSettings(); }
    void OnStart() override;
    void OnFixedUpdate() override;
    void OnUpdate() override { meter_.Count(*this); }
    void OnLateUpdate() override;

private:
    void ClampSettings();
    void ResolveLayers();
    void SpawnOneActor(int index);
    void AttachLightSide(SceneObject& object, SpriteRenderer& renderer, SpawnedActor& actor);
    void AttachEngineSide(SceneObject& object, SpriteRenderer& renderer, SpawnedActor& actor);
    void GiveMotion(SpawnedActor& actor) const;
    Vector2 ActorHalfSize() const;
    void FitBounds();
    std::string TargetLayerText(const char* selfMark) const;
    void ShowFigures();

    std::vector<SpawnedActor> actors_;
    std::vector<Ref<LightPhysicsBenchmarkRandomMover>> movers_;
    Ref<SceneObject> root_;
    Ref<LightPhysicsSystem> runtimeWorld_;
    int bodyLayer_ = 0;
    LayerMask targetMask_;
    Vector2 movementMin_, movementMax_;
    int lastBuiltCount_ = -1, lastQueryActorCount_ = 0, lastQueryHitCount_ = 0;
    FrameRateMeter meter_;
    DemoOverlay overlay_;
};

}  // namespace game

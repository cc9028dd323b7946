/*
 * Declares a side-by-side load test of two physics back ends that share one set of sizes, speeds
 * and counts. The public fields are the settings, and OnCreate clamps them before OnStart can use
 * them. The private building methods take a Group, so the same steps serve either arena and a
 * difference between the two belongs in that struct. Balls of both sides use the same Ball record,
 * which keeps its arena's centre because MaintainVelocity takes one.
 */
#pragma once

#include "engine/base/color.h"
#include "engine/bodies/body.h"
#include "engine/bodies/body_contact.h"
#include "field/physics2d/demos/demo_common.h"
#include "field/physics2d/demos/demo_tools.h"

#include <vector>

namespace game {

class LightBody2D;

// Tints a ball of either arena while it touches something.
class LightPhysicsBodyBenchmarkCollisionTint final : public LightPhysicsDemoCollisionTint,
                                                     public ContactEnteredHandler,
                                                     public ContactLeftHandler {
public:
    // Entered and left calls are passed on one for one, without looking at the other body, so the
    // base class hears of two contacts when a ball touches two others at once.
    void OnContactEntered(const BodyContact&) override { AddContact(); }
    void OnContactLeft(const BodyContact&) override { RemoveContact(); }
};

// Two walled arenas side by side, full of balls that never rest: light bodies on the left, the engine's own
// rigid bodies on the right. A ball is tinted while it touches something.
class LightPhysicsBodyBenchmarkSpawner final : public Component {
public:
    bool spawnOnStart = true;
    bool clearBeforeBuild = true;
    int randomSeed = 20260430;
    bool useDeterministicSeed = true;
    // With arenaSize.x at 14 the areas run from -15.5 to -1.5 and from 1.5 to 15.5, which leaves 3
    // units between them; a width above 17 would make them overlap.
    Vector2 lightArenaCenter{-8.5f, 0};
    Vector2 rigidbodyArenaCenter{8.5f, 0};
    Vector2 arenaSize{14, 9};
    float wallThickness = 0.45f;
    Color lightWallColor{0.22f, 0.55f, 0.95f, 1};
    Color rigidbodyWallColor{0.95f, 0.62f, 0.18f, 1};
    int ballCountPerGroup = 180;
    float ballRadius = 0.18f;
    float ballMass = 1;
    Vector2 initialSpeedRange{2.5f, 5.5f};
    // The band from 2.2 to 6.5 encloses the 2.5 to 5.5 of initialSpeedRange; keep it so when
    // changing either, or balls may start outside the speeds they are held to.
    float minMaintainSpeed = 2.2f;
    float maxMaintainSpeed = 6.5f;
    // Seconds between changes of direction.
    Vector2 jitterIntervalRange{0.25f, 0.9f};
    float jitterAngle = 24;
    bool boundaryVelocityAssist = true;
    Color lightBallColor{0.35f, 0.78f, 1, 1};
    Color rigidbodyBallColor{1, 0.82f, 0.28f, 1};
    Color collidingColor{1, 0.24f, 0.18f, 1};
    bool autoCreateLightWorld = true;
    float lightWorldPadding = 2;
    float lightGridCellSize = 0.75f;
    bool useBouncyPhysicsMaterial = true;
    float engineBounciness = 1;
    float engineFriction = 0;
    bool createLabels = true;
    int ballSortingOrder = 10;
    int wallSortingOrder = 0;
    bool showStatsOverlay = true;
    bool logAfterBuild = true;

    void BuildBenchmark();
    void ClearBenchmark();

    struct Ball {
        Ref<class Transform> transform;
        // One of the two.
        Ref<LightBody2D> lightBody;
        Ref<Body> engineBody;
        Vector2 arenaCenter;
        float jitterTimer = 0;
    };
    const std::vector<Ball>& Balls() const { return balls_; }
    // Where balls are kept, from the arena's middle.
    Vector2 GetInnerHalfSize() const;
    Vector2 MaintainVelocity(Vector2 position, Vector2 velocity, Vector2 arenaCenter) const;

    void OnCreate() override { ClampSettings(); }
    void OnStart() override;
    void OnFixedUpdate() override;
    void OnUpdate() override;

private:
    // What differs between the two arenas.
    struct Group {
        bool isLight;
        std::string word, label;
        Vector2 center;
        Color wallColor, ballColor;
    };
    Group GroupOf(bool isLight) const;

    void ClampSettings();
    void CreateWorld();
    void CreateArena(const Group& group);
    void CreateWall(const Group& group, const std::string& side, Vector2 offset, Vector2 size);
    void MakeBouncy(Collider& collider) const;
    void SpawnBalls(const Group& group);
    void CreateBall(const Group& group, int index, Vector2 position);
    // The list of occupied places is read-only here, so the caller must add the returned place
    // itself before asking for the next.
    Vector2 GetSpawnPosition(Vector2 center, const std::vector<Vector2>& occupied) const;
    void CreateLabel(const Group& group);
    Vector2 ApplyVelocityJitter(Vector2 velocity) const;
    void ShowFigures();

    std::vector<Ball> balls_;
    Ref<SceneObject> root_;
    Ref<LightPhysicsSystem> lightWorld_;
    int lightBallCount_ = 0, rigidbodyBallCount_ = 0;
    FrameRateMeter meter_;
    DemoOverlay overlay_;
};

}  // namespace game

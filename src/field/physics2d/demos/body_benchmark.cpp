#include "field/physics2d/demos/body_benchmark.h"

#include "core/logging/game_log.h"
#include "engine/base/exact_math.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/text/label.h"
#include "field/physics2d/demos/demo_tools.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>

namespace game {
namespace {

using namespace LightPhysicsDemoCommon;
using Spawner = LightPhysicsBodyBenchmarkSpawner;

constexpr const char* kRootName = "BodyBenchmarkRuntimeRoot";
constexpr float kSlowest = 0.0001f;
constexpr float kTurn = 6.2831855f;

float Between(Vector2 range) {
    return Random::Shared().Range(range.x, range.y);
}

Vector2 GetRandomDirection() {
    const float angle = Random::Shared().Range(0.0f, kTurn);
    return {exact::Cos(angle), exact::Sin(angle)};
}

Vector2 GetRandomVelocity(Vector2 speeds) {
    const float speed = Between(speeds);
    return GetRandomDirection() * speed;
}

LayerMask DefaultMask() {
    return LayerMask{GetDefaultLayer()};
}

}  // namespace

REGISTER_TYPE(LightPhysicsBodyBenchmarkCollisionTint);
REGISTER_TYPE(LightPhysicsBodyBenchmarkSpawner)
    .Field("spawnOnStart", &Spawner::spawnOnStart)
    .Field("clearBeforeBuild", &Spawner::clearBeforeBuild)
    .Field("randomSeed", &Spawner::randomSeed)
    .Field("useDeterministicSeed", &Spawner::useDeterministicSeed)
    .Field("lightArenaCenter", &Spawner::lightArenaCenter)
    .Field("rigidbodyArenaCenter", &Spawner::rigidbodyArenaCenter)
    .Field("arenaSize", &Spawner::arenaSize)
    .Field("wallThickness", &Spawner::wallThickness)
    .Field("lightWallColor", &Spawner::lightWallColor)
    .Field("rigidbodyWallColor", &Spawner::rigidbodyWallColor)
    .Field("ballCountPerGroup", &Spawner::ballCountPerGroup)
    .Field("ballRadius", &Spawner::ballRadius)
    .Field("ballMass", &Spawner::ballMass)
    .Field("initialSpeedRange", &Spawner::initialSpeedRange)
    .Field("minMaintainSpeed", &Spawner::minMaintainSpeed)
    .Field("maxMaintainSpeed", &Spawner::maxMaintainSpeed)
    .Field("jitterIntervalRange", &Spawner::jitterIntervalRange)
    .Field("jitterAngle", &Spawner::jitterAngle)
    .Field("boundaryVelocityAssist", &Spawner::boundaryVelocityAssist)
    .Field("lightBallColor", &Spawner::lightBallColor)
    .Field("rigidbodyBallColor", &Spawner::rigidbodyBallColor)
    .Field("collidingColor", &Spawner::collidingColor)
    .Field("autoCreateLightWorld", &Spawner::autoCreateLightWorld)
    .Field("lightWorldPadding", &Spawner::lightWorldPadding)
    .Field("lightGridCellSize", &Spawner::lightGridCellSize)
    .Field("useBouncyPhysicsMaterial", &Spawner::useBouncyPhysicsMaterial)
    .Field("engineBounciness", &Spawner::engineBounciness)
    .Field("engineFriction", &Spawner::engineFriction)
    .Field("createLabels", &Spawner::createLabels)
    .Field("ballSortingOrder", &Spawner::ballSortingOrder)
    .Field("wallSortingOrder", &Spawner::wallSortingOrder)
    .Field("showStatsOverlay", &Spawner::showStatsOverlay)
    .Field("logAfterBuild", &Spawner::logAfterBuild);

void Spawner::ClampSettings() {
    const auto range = [](Vector2 v, float least) {
        const float x = std::max(v.x, least);
        return Vector2{x, std::max(v.y, x)};
    };
    arenaSize = {std::max(arenaSize.x, 2.0f), std::max(arenaSize.y, 2.0f)};
    wallThickness = std::max(wallThickness, 0.05f);
    ballCountPerGroup = std::max(ballCountPerGroup, 0);
    ballRadius = std::max(ballRadius, 0.03f);
    ballMass = std::max(ballMass, LightBody2D::MinMass);
    initialSpeedRange = range(initialSpeedRange, 0);
    minMaintainSpeed = std::max(minMaintainSpeed, 0.0f);
    maxMaintainSpeed = std::max(maxMaintainSpeed, minMaintainSpeed);
    jitterIntervalRange = range(jitterIntervalRange, 0.02f);
    jitterAngle = std::max(jitterAngle, 0.0f);
    lightWorldPadding = std::max(lightWorldPadding, 0.0f);
    lightGridCellSize = std::max(lightGridCellSize, 0.1f);
    engineBounciness = std::max(engineBounciness, 0.0f);
    engineFriction = std::max(engineFriction, 0.0f);
}

Spawner::Group Spawner::GroupOf(bool isLight) const {
    return isLight ? Group{true, "Light", "LightBody2D", lightArenaCenter, lightWallColor, lightBallColor}
                   : Group{false,
                           "RigidBody",
                           "RigidBody",
                           rigidbodyArenaCenter,
                           rigidbodyWallColor,
                           rigidbodyBallColor};
}

void Spawner::OnStart() {
    if (spawnOnStart) BuildBenchmark();
}

void Spawner::BuildBenchmark() {
    SceneObject* old = Object().FindChild(kRootName);
    root_ = old && !clearBeforeBuild ? *old : PrepareRuntimeRoot(Object(), kRootName);
    balls_.clear();
    lightWorld_ = nullptr;
    lightBallCount_ = rigidbodyBallCount_ = 0;
    if (useDeterministicSeed) Random::Shared() = Random(static_cast<std::uint64_t>(randomSeed));
    CreateWorld();
    const Group groups[] = {GroupOf(true), GroupOf(false)};
    for (const Group& group : groups) CreateArena(group);
    for (const Group& group : groups) SpawnBalls(group);
    if (createLabels)
        for (const Group& group : groups) CreateLabel(group);
    if (logAfterBuild)
        GameLog::LogInfo(Format("[LightPhysicsBodyBenchmarkSpawner] Built body benchmark: lightBalls={0}, "
                                "rigidbodyBalls={1}, arena=({2:0.00}, {3:0.00}), radius={4}",
                                lightBallCount_, rigidbodyBallCount_, arenaSize.x, arenaSize.y, ballRadius),
                         this);
}

void Spawner::ClearBenchmark() {
    root_ = PrepareRuntimeRoot(Object(), kRootName);
    balls_.clear();
    lightWorld_ = nullptr;
    lightBallCount_ = rigidbodyBallCount_ = 0;
}

void Spawner::CreateWorld() {
    if (!autoCreateLightWorld) return;
    LightPhysicsSystem& system =
        World().Create("Body Benchmark LightPhysicsSystem", root_.Get()).Add<LightPhysicsSystem>();
    system.ConfigureWorldBounds(lightArenaCenter, arenaSize + Vector2::One() * (2 * lightWorldPadding));
    system.ConfigureGrid(lightGridCellSize);
    lightWorld_ = system;
}

void Spawner::CreateArena(const Group& group) {
    const Vector2 half = arenaSize / 2, lying{arenaSize.x + 2 * wallThickness, wallThickness},
                  standing{wallThickness, arenaSize.y};
    CreateWall(group, "Top", {0, half.y}, lying);
    CreateWall(group, "Bottom", {0, -half.y}, lying);
    CreateWall(group, "Left", {-half.x, 0}, standing);
    CreateWall(group, "Right", {half.x, 0}, standing);
}

void Spawner::MakeBouncy(Collider& collider) const {
    if (!useBouncyPhysicsMaterial) return;
    collider.SetBounciness(engineBounciness);
    collider.SetFriction(engineFriction);
}

void Spawner::CreateWall(const Group& group, const std::string& side, Vector2 offset, Vector2 size) {
    SceneObject& wall = CreateActorRoot(*root_, group.word + " Wall " + side, {}, GetDefaultLayer());
    wall.Transform().SetPosition(group.center + offset);
    CreateVisual(wall, GetSquareSprite(), size, group.wallColor, wallSortingOrder);
    if (!group.isLight) {
        wall.Add<BoxCollider>([&](BoxCollider& box) {
            box.SetSize(size);
            MakeBouncy(box);
        });
        return;
    }
    wall.Add<LightBoxCollider2D>([&](LightBoxCollider2D& box) {
        box.SetSize(size);
        box.SetStatic(true);
        box.SetTrigger(false);
        box.SetCollisionMask(DefaultMask());
    });
}

Vector2 Spawner::GetInnerHalfSize() const {
    const float margin = wallThickness / 2 + ballRadius + 0.02f;
    return {std::max(arenaSize.x / 2 - margin, 0.1f), std::max(arenaSize.y / 2 - margin, 0.1f)};
}

void Spawner::SpawnBalls(const Group& group) {
    std::vector<Vector2> occupied;
    for (int index = 0; index < ballCountPerGroup; ++index) {
        occupied.push_back(GetSpawnPosition(group.center, occupied));
        CreateBall(group, index, occupied.back());
    }
}

Vector2 Spawner::GetSpawnPosition(Vector2 center, const std::vector<Vector2>& occupied) const {
    const Vector2 half = GetInnerHalfSize();
    const auto draw = [&] {
        const float x = Random::Shared().Range(center.x - half.x, center.x + half.x);
        return Vector2{x, Random::Shared().Range(center.y - half.y, center.y + half.y)};
    };
    const float apart = 2.15f * ballRadius;
    for (int attempts = std::max(ballCountPerGroup / 2, 24); attempts > 0; --attempts) {
        const Vector2 place = draw();
        if (std::all_of(occupied.begin(), occupied.end(),
                        [&](Vector2 other) { return (other - place).SquaredLength() >= apart * apart; }))
            return place;
    }
    return draw();
}

void Spawner::CreateBall(const Group& group, int index, Vector2 position) {
    // Asleep while it is put together: its body wakes up with collider and settings in place.
    SceneObject& object = World().CreateDormant(
        Format(group.isLight ? "LightBody Ball {0:000}" : "RigidBody Ball {0:000}", index), root_.Get());
    object.SetLayer(GetDefaultLayer());
    object.Transform().SetPosition(position);
    SpriteRenderer& visual = CreateVisual(object, GetCircleSprite(), Vector2::One() * (2 * ballRadius),
                                          group.ballColor, ballSortingOrder);
    object.Add<LightPhysicsBodyBenchmarkCollisionTint>().Configure(&visual, group.ballColor, collidingColor);
    Ball ball{.transform = object.Transform(),
              .arenaCenter = group.center,
              .jitterTimer = Between(jitterIntervalRange)};
    if (group.isLight) {
        auto& circle = object.Add<LightCircleCollider2D>();
        circle.SetRadius(ballRadius);
        circle.SetTrigger(false);
        circle.SetCollisionMask(DefaultMask());
        auto& body = object.Add<LightBody2D>();
        body.SetAttachedCollider(&circle);
        body.SetMass(ballMass);
        body.SetLinearDrag(0);
        body.SetLinearVelocity(GetRandomVelocity(initialSpeedRange));
        ball.lightBody = body;
        ++lightBallCount_;
    } else {
        auto& circle = object.Add<CircleCollider>();
        circle.SetRadius(ballRadius);
        MakeBouncy(circle);
        auto& body = object.Add<Body>();
        body.gravityScale = 0;
        body.mass = ballMass;
        body.damping = body.angularDamping = 0;
        body.isRotationFrozen = true;
        body.velocity = GetRandomVelocity(initialSpeedRange);
        ball.engineBody = body;
        ++rigidbodyBallCount_;
    }
    World().Wake(object);
    balls_.push_back(std::move(ball));
}

void Spawner::CreateLabel(const Group& group) {
    SceneObject& object = CreateActorRoot(*root_, group.label, {}, GetDefaultLayer());
    object.Add<Canvas>([](Canvas& canvas) { canvas.SetMode(CanvasMode::World); });
    object.Transform().SetPosition(group.center + Vector2{0, arenaSize.y / 2 + 0.65f});
    // Canvas units are pixels; the text stands 0.45 units high.
    object.Transform().SetLocalScale(Vector3{1, 1, 1} * (0.45f / 48));
    Label& label = World().Create("Text", &object).Add<Label>();
    label.Rect().SetSizeDelta({800, 80});
    label.SetText(group.label);
    label.SetSize(48);
    label.SetHorizontal(HorizontalAlign::Center);
    label.SetVertical(VerticalAlign::Middle);
    label.SetColor(group.wallColor);
}

void Spawner::OnFixedUpdate() {
    for (Ball& ball : balls_) {
        if (!ball.transform) continue;
        const Vector2 position =
            ball.lightBody ? ball.lightBody->Position() : ball.transform->Position().XY();
        Vector2 velocity = ball.lightBody ? ball.lightBody->LinearVelocity() : ball.engineBody->velocity;
        ball.jitterTimer -= Clock().FixedDelta();
        if (ball.jitterTimer <= 0) {
            velocity = ApplyVelocityJitter(velocity);
            ball.jitterTimer = Between(jitterIntervalRange);
        }
        velocity = MaintainVelocity(position, velocity, ball.arenaCenter);
        if (ball.lightBody)
            ball.lightBody->SetLinearVelocity(velocity);
        else
            ball.engineBody->velocity = velocity;
    }
}

Vector2 Spawner::ApplyVelocityJitter(Vector2 velocity) const {
    if (velocity.Length() <= kSlowest) return GetRandomVelocity(initialSpeedRange);
    return Rotate(velocity, Random::Shared().Range(-jitterAngle, jitterAngle));
}

Vector2 Spawner::MaintainVelocity(Vector2 position, Vector2 velocity, Vector2 arenaCenter) const {
    float speed = velocity.Length();
    if (speed < minMaintainSpeed) {
        velocity = (speed > kSlowest ? velocity / speed : GetRandomDirection()) * minMaintainSpeed;
        speed = minMaintainSpeed;
    }
    if (speed > maxMaintainSpeed) velocity *= maxMaintainSpeed / speed;
    if (!boundaryVelocityAssist) return velocity;
    const Vector2 half = GetInnerHalfSize(), offset = position - arenaCenter;
    const auto turnBack = [](float& v, float place, float edge) {
        if ((place <= -edge && v < 0) || (place >= edge && v > 0)) v = -v;
    };
    turnBack(velocity.x, offset.x, half.x);
    turnBack(velocity.y, offset.y, half.y);
    return velocity;
}

void Spawner::OnUpdate() {
    meter_.Count(*this);
    if (showStatsOverlay) ShowFigures();
}

void Spawner::ShowFigures() {
    std::string text = Format(
        "LightBody Balls: {0}\nRigidBody Balls: {1}\nTotal Balls: {2}\nArena Size: {3:0.0} x {4:0.0}\n"
        "Ball Radius: {5:0.00}\nFPS: {6:0.0}",
        lightBallCount_, rigidbodyBallCount_, static_cast<int>(balls_.size()), arenaSize.x, arenaSize.y,
        ballRadius, meter_.FramesPerSecond());
    if (LightPhysicsSystem* system = lightWorld_.Get())
        text += Format("\nLight Colliders: {0}\nLight Candidates: {1}\nLight Hits: {2}",
                       system->ActiveColliderCount(), system->BroadPhaseCandidateCount(),
                       system->NarrowPhaseHitCount());
    overlay_.Show(Object(), {12, 12, 300, 190}, text);
}

}  // namespace game

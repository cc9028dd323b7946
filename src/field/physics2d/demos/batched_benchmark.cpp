#include "field/physics2d/demos/batched_benchmark.h"

#include "core/logging/game_log.h"
#include "engine/base/exact_math.h"
#include "engine/base/format.h"
#include "engine/jobs/parallel_for.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>

namespace game {

using Spawner = LightPhysicsBatchedBenchmarkSpawner;

REGISTER_ENUM(LightPhysicsBatchedBenchmarkSpawner::BenchmarkBackend).All();
REGISTER_TYPE(LightPhysicsBatchedBenchmarkSpawner)
    .Field("backend", &Spawner::backend)
    .Field("spawnCount", &Spawner::spawnCount)
    .Field("columnCount", &Spawner::columnCount)
    .Field("spacing", &Spawner::spacing)
    .Field("spawnCenter", &Spawner::spawnCenter)
    .Field("randomSeed", &Spawner::randomSeed)
    .Field("spawnOnStart", &Spawner::spawnOnStart)
    .Field("circleRadius", &Spawner::circleRadius)
    .Field("moveSpeed", &Spawner::moveSpeed)
    .Field("movementBoundsPadding", &Spawner::movementBoundsPadding)
    .Field("bodyLayerName", &Spawner::bodyLayerName)
    .Field("useSelfLayerAsCollisionTarget", &Spawner::useSelfLayerAsCollisionTarget)
    .Field("collisionTargetLayerName", &Spawner::collisionTargetLayerName)
    .Field("autoCreateWorld", &Spawner::autoCreateWorld)
    .Field("lightWorldPadding", &Spawner::lightWorldPadding)
    .Field("lightGridCellSize", &Spawner::lightGridCellSize)
    .Field("showStatsOverlay", &Spawner::showStatsOverlay)
    .Field("logAfterBuild", &Spawner::logAfterBuild)
    .Field("warmupSeconds", &Spawner::warmupSeconds);

void Spawner::ClampSettings() {
    spawnCount = std::max(spawnCount, 0);
    columnCount = std::max(columnCount, 1);
    movementBoundsPadding = std::max(movementBoundsPadding, 0.0f);
    circleRadius = std::max(circleRadius, 0.01f);
    moveSpeed = std::max(moveSpeed, 0.0f);
    spacing = {std::max(spacing.x, 0.05f), std::max(spacing.y, 0.05f)};
    warmupSeconds = std::max(warmupSeconds, 0.0f);
    lightWorldPadding = std::max(lightWorldPadding, 0.0f);
    lightGridCellSize = std::max(lightGridCellSize, 0.05f);
    randomSeed = std::max(randomSeed, 1u);
}

void Spawner::OnStart() {
    if (spawnOnStart) BuildBenchmark();
}

void Spawner::BuildBenchmark() {
    ResolveLayers();
    SceneObject& root = PrepareRuntimeRoot(Object(), "BatchedBenchmarkRuntimeRoot");
    circles_.clear();
    snapshots_.clear();
    system_ = nullptr;
    if (autoCreateWorld) system_ = World().Create("Auto LightPhysicsSystem", &root).Add<LightPhysicsSystem>();
    if (system_) {
        system_->SetAutoSimulate(false);
        system_->ConfigureGrid(lightGridCellSize);
    }
    BuildCircles(root);
    builtCount_ = spawnCount;
    FitBounds();
    ResetBenchmarkRecording();
    if (logAfterBuild)
        GameLog::LogInfo(
            Format("[LightPhysicsBatchedBenchmarkSpawner] Built benchmark: backend={0}, count={1}, "
                   "radius={2:0.###}, grid={3:0.###}",
                   EnumName(backend), builtCount_, circleRadius, lightGridCellSize),
            this);
}

void Spawner::ClearBenchmark() {
    PrepareRuntimeRoot(Object(), "BatchedBenchmarkRuntimeRoot");
    circles_.clear();
    snapshots_.clear();
    system_ = nullptr;
    builtCount_ = 0;
    ResetBenchmarkRecording();
}

void Spawner::ResolveLayers() {
    bodyLayer_ = std::max(Layers::NumberOf(bodyLayerName), 0);
    targetLayer_ = useSelfLayerAsCollisionTarget ? bodyLayer_ : Layers::NumberOf(collisionTargetLayerName);
    targetMask_ = targetLayer_ < 0 ? LayerMask() : LayerMask{targetLayer_};
}

Vector2 Spawner::RandomVelocity(XorShift32& random) const {
    if (moveSpeed <= 0) return {};
    const float angle = random.Unit() * 6.2831855f;
    const float speed = moveSpeed * (0.75f + 0.5f * random.Unit());
    return Vector2{exact::Cos(angle), exact::Sin(angle)} * speed;
}

void Spawner::BuildCircles(SceneObject& root) {
    XorShift32 random(randomSeed);
    for (int i = 0; i < spawnCount; ++i) {
        const Vector2 position = spawnCenter + GridPlace(i, spawnCount, columnCount, spacing);
        circles_.push_back({position, RandomVelocity(random), {}});
    }
    if (backend == BenchmarkBackend::LightPhysicsBatched) {
        snapshots_.resize(circles_.size());
        template_ = {.Layer = bodyLayer_,
                     .CollisionMask = static_cast<std::int32_t>(targetMask_.bits),
                     .Size = {2 * circleRadius, 2 * circleRadius},
                     .Radius = circleRadius};
        return;
    }
    for (int i = 0; i < spawnCount; ++i) {
        Circle& circle = circles_[static_cast<std::size_t>(i)];
        SceneObject& object = World().Create(Format("ClassicCircle_{0:00000}", i), &root);
        object.SetLayer(bodyLayer_);
        object.Transform().SetPosition(circle.position);
        object.Add<LightCircleCollider2D>([&](LightCircleCollider2D& collider) {
            collider.SetRadius(circleRadius);
            collider.SetCollisionMask(targetMask_);
        });
        circle.transform = object.Transform();
    }
}

void Spawner::FitBounds() {
    movementMin_ = movementMax_ = circles_.empty() ? spawnCenter : circles_.front().position;
    for (const Circle& circle : circles_) {
        movementMin_ = {std::min(movementMin_.x, circle.position.x),
                        std::min(movementMin_.y, circle.position.y)};
        movementMax_ = {std::max(movementMax_.x, circle.position.x),
                        std::max(movementMax_.y, circle.position.y)};
    }
    Vector2 size{2, 2};
    if (!circles_.empty()) {
        movementMin_ -= Vector2::One() * movementBoundsPadding;
        movementMax_ += Vector2::One() * movementBoundsPadding;
        size = movementMax_ - movementMin_ + Vector2::One() * (2 * (circleRadius + lightWorldPadding));
    }
    if (system_) system_->ConfigureWorldBounds((movementMin_ + movementMax_) / 2, size);
}

void Spawner::OnUpdate() {
    meter_.Count(*this);
    if (backend == BenchmarkBackend::LightPhysicsClassic) MoveClassic();
}

void Spawner::MoveClassic() {
    const float seconds = Clock().Delta();
    if (!(seconds > 0)) return;
    for (Circle& circle : circles_) {
        if (!circle.transform) continue;
        circle.position += circle.velocity * seconds;
        Bounce(circle.position, circle.velocity, movementMin_, movementMax_);
        circle.transform->SetPosition(circle.position);
    }
}

void Spawner::MoveBatched() {
    const float seconds = Clock().Delta() > 0 ? Clock().Delta() : 0;
    const Vector2 extents{circleRadius, circleRadius};
    ParallelFor(std::ssize(circles_), 128, [&](std::int32_t begin, std::int32_t end) {
        for (std::int32_t i = begin; i < end; ++i) {
            Circle& circle = circles_[static_cast<std::size_t>(i)];
            circle.position += circle.velocity * seconds;
            Bounce(circle.position, circle.velocity, movementMin_, movementMax_);
            LightColliderSnapshot& snapshot = snapshots_[static_cast<std::size_t>(i)];
            snapshot = template_;
            snapshot.InstanceId = BatchedInstanceIdBase + i;
            snapshot.Center = circle.position;
            snapshot.BoundsMin = circle.position - extents;
            snapshot.BoundsMax = circle.position + extents;
        }
    });
}

void Spawner::OnLateUpdate() {
    if (system_ && backend == BenchmarkBackend::LightPhysicsClassic) system_->Simulate();
    if (system_ && backend == BenchmarkBackend::LightPhysicsBatched) {
        if (!snapshots_.empty()) MoveBatched();
        system_->InjectBatchedSnapshots(snapshots_);
        system_->SimulateCurrentSnapshots();
    }
    if (showStatsOverlay) ShowFigures();
}

void Spawner::ShowFigures() {
    const std::string target =
        useSelfLayerAsCollisionTarget ? bodyLayerName + " (Self)" : collisionTargetLayerName;
    overlay_.Show(
        Object(), {12, 12, 340, 190},
        Format(
            "Backend: {0}\nSpawn Count: {1}\nBody Layer: {2}\nTarget Layer: {3}\nFPS: {4:0.0}\nAvg FPS: {5}",
            EnumName(backend), builtCount_, bodyLayerName, target, meter_.FramesPerSecond(),
            meter_.AverageText(*this)) +
            PhysicsFigures(system_.Get()));
}

}  // namespace game

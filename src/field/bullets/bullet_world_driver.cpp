#include "field/bullets/bullet_world_driver.h"

#include "core/hooks/laser_performance_profiler.h"
#include "core/logging/game_log.h"
#include "engine/base/profiler_counter.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_world.h"

namespace game {

REGISTER_TYPE(BulletWorldDriver);

namespace {

// It empties itself when the driver is destroyed.
Ref<BulletWorldDriver> instance;

void PublishFrameStatistics(const BulletFrameStatistics& frame) {
    using engine::ProfilerCounter;
    constexpr std::string_view kScripts = ProfilerCounter::kScripts;
    static ProfilerCounter counters[] = {
        {kScripts, "BulletRuntime.Hit.Queued"},         {kScripts, "BulletRuntime.Hit.Attempted"},
        {kScripts, "BulletRuntime.Hit.Resolved"},       {kScripts, "BulletRuntime.Hit.Unresolved"},
        {kScripts, "BulletRuntime.Hit.Final"},          {kScripts, "BulletRuntime.Hit.Rules"},
        {kScripts, "BulletRuntime.Hit.RuntimeEffects"}, {kScripts, "BulletRuntime.End.Requests"},
        {kScripts, "BulletRuntime.End.Effects"}};
    // The hits of areas are resolved without an attempt.
    const std::int32_t unresolved = std::max(0, frame.attemptedHits - frame.resolvedHits);
    const std::int32_t values[] = {frame.queuedHits,     frame.attemptedHits, frame.resolvedHits,
                                   unresolved,           frame.finalHits,     frame.hitRules,
                                   frame.runtimeEffects, frame.endRequests,   frame.endEffects};
    for (std::size_t i = 0; i < std::size(counters); ++i) counters[i].Set(values[i]);
}

}  // namespace

BulletWorldDriver* BulletWorldDriver::Instance() {
    return instance.Get();
}

bool BulletWorldDriver::Initialize(BulletWorld* world, IBulletCollisionBackend* collisionBackend) {
    if (instance || world_) {
        GameLog::LogError("场景中存在多个已初始化的 BulletWorldDriver。", this);
        return false;
    }
    world_ = world;
    collisionBackend_ = collisionBackend;
    instance = this;
    return true;
}

void BulletWorldDriver::Shutdown() {
    if (instance == this) instance = nullptr;
    world_ = nullptr;
    collisionBackend_ = nullptr;
}

BulletRuntime* BulletWorldDriver::Spawn(const BulletSpawnRequest& request) {
    if (instance) return instance->InternalSpawn(request);
    GameLog::WarnOnce("BulletWorldDriver 尚未由 GameplayRuntimeCompositionRoot 初始化。");
    return nullptr;
}

bool BulletWorldDriver::RequestEnd(BulletRuntime* bullet) {
    return instance && instance->world_ && instance->world_->RequestEnd(bullet);
}

bool BulletWorldDriver::TrySpawnDerived(BulletRuntime* sourceBullet, Vector2 direction, Vector3 position,
                                        std::int32_t damage) {
    return instance && instance->world_ && sourceBullet && sourceBullet->Active &&
           instance->world_->TrySpawnDerivedBullet(sourceBullet, direction, position, damage);
}

BulletRuntime* BulletWorldDriver::InternalSpawn(const BulletSpawnRequest& request) {
    return world_ ? world_->Spawn(request) : nullptr;
}

std::int32_t BulletWorldDriver::ActiveCount() const {
    return world_ ? world_->ActiveCount() : 0;
}

std::int32_t BulletWorldDriver::PoolCount() const {
    return world_ ? world_->PoolCount() : 0;
}

std::int32_t BulletWorldDriver::VisibleRenderCount() const {
    return world_ ? world_->VisibleRenderCount() : 0;
}

std::int32_t BulletWorldDriver::FadingRenderCount() const {
    return world_ ? world_->FadingRenderCount() : 0;
}

const std::vector<BulletRuntime*>& BulletWorldDriver::ActiveBullets() const {
    static const std::vector<BulletRuntime*> kNone;
    return world_ ? world_->ActiveBullets() : kNone;
}

void BulletWorldDriver::OnLateUpdate() {
    isTicking_ = true;
    std::exception_ptr failure;
    try {
        Tick();
    } catch (...) {
        failure = std::current_exception();
    }
    isTicking_ = false;
    TickCompleted.RaiseOnce();
    if (!failure) {
        FrameCompleted.Raise();
        return;
    }
    // A bullet that fails does so in every frame of its life; once in the log is enough.
    if (GameLog::TryMarkLoggedOnce(DescribeFailure(failure))) std::rethrow_exception(failure);
}

// A rule may shut the driver down at any moment, so the world is asked for anew before each step.
void BulletWorldDriver::Tick() {
    LaserPerformanceProfiler::RecordBulletRuntimeState(ActiveCount(), PoolCount());
    if (world_ && (world_->ActiveCount() > 0 || world_->HasTransientVisuals())) {
        const bool hasBullets = world_->BeginTick(Clock().Delta());
        // While time stands still nothing is swept: a shot that starts inside an enemy waits with its hit.
        if (hasBullets && Clock().Delta() > 0 && world_ && collisionBackend_) {
            world_->Isolate(
                [&] { collisionBackend_->Simulate(world_->ActiveBullets(), world_->CollisionHitEvents()); });
            if (world_) world_->CompleteCollisionQuery();
        }
        if (!world_) return;
        world_->FinishTick();
        if (world_) LaserPerformanceProfiler::RecordBulletRuntimeState(ActiveCount(), PoolCount());
    }
    if (world_) PublishFrameStatistics(world_->FrameStatistics());
    LaserPerformanceProfiler::FlushFrameCounters();
}

}  // namespace game

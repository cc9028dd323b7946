#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "field/bullets/bullet_spawn_request.h"

namespace game {

class IBulletCollisionBackend;

// Ticks the scene's bullet world late in every frame, and lets the game reach it. The world and its backend
// are borrowed: shut the driver down before they are freed, and never free them while IsTicking.
class BulletWorldDriver : public Component {
public:
    static constexpr int kOrder = -40;

    // Raised after the next tick, also a failed one; then all its listeners are dropped.
    Event<> TickCompleted;
    // Raised in every frame whose tick did not fail, after TickCompleted.
    Event<> FrameCompleted;

    // The initialised driver; null when there is none.
    static BulletWorldDriver* Instance();
    static BulletWorldDriver* Current() { return Instance(); }

    // False, with an error in the log, when a driver is initialised already.
    bool Initialize(BulletWorld* world, IBulletCollisionBackend* collisionBackend);
    void Shutdown();

    static BulletRuntime* Spawn(const BulletSpawnRequest& request);
    static bool RequestEnd(BulletRuntime* bullet);
    static bool TrySpawnDerived(BulletRuntime* sourceBullet, Vector2 direction, Vector3 position,
                                std::int32_t damage);
    BulletRuntime* InternalSpawn(const BulletSpawnRequest& request);

    BulletWorld* Bullets() const { return world_; }
    bool IsTicking() const { return isTicking_; }
    std::int32_t ActiveCount() const;
    std::int32_t PoolCount() const;
    std::int32_t VisibleRenderCount() const;
    std::int32_t FadingRenderCount() const;
    // Empty without a world. Spawning appends to it: walk it by index.
    const std::vector<BulletRuntime*>& ActiveBullets() const;

    void OnLateUpdate() override;
    void OnDestroy() override { Shutdown(); }

private:
    void Tick();

    BulletWorld* world_ = nullptr;
    IBulletCollisionBackend* collisionBackend_ = nullptr;
    bool isTicking_ = false;
};

}  // namespace game

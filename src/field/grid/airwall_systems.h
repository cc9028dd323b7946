#pragma once

#include "core/vocabulary/level_state.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"
#include "field/bullets/bullet_world_ports.h"
#include "seeds/seed_manager.h"

#include <vector>

namespace game {

class AirwallController;

// Keeps the princess's circle inside her rectangle.
class PlayerAirwallSystem : public Component {
public:
    // After those who set velocities, before the physics step that uses them.
    static constexpr int kOrder = -10;

    // A circle wider than the rectangle is pinned to its middle.
    static Vector2 ClampCircleCenter(Vector2 center, float radius, const Bounds& bounds);

    void OnFixedUpdate() override;
};

// Keeps the enemies inside their rectangle.
class EnemyAirwallSystem : public Component {
public:
    static constexpr int kOrder = PlayerAirwallSystem::kOrder;

    bool onlyClampDuringCombat = true;

    static Vector2 ClampPoint(Vector2 point, const Bounds& bounds);

    void OnFixedUpdate() override;
};

// A circle round the enemies' rectangle and a margin, beyond which things are taken out of play.
class CircleAirwallSystem : public Component {
public:
    float padding = 3;
    // It looks once in this many calls.
    std::int32_t checkFrameInterval = 1;
    bool onlyDuringCombat = true;

    bool IsOutsideBounds(Vector2 position) const;
    void RefreshBounds();
    void RefreshCombatState();
    void HandleLevelStateChange(LevelState state);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

protected:
    bool IsCheckDue();

private:
    Ref<AirwallController> airwallController;
    bool hasBounds = false, isCombatState = false;
    Vector2 cachedCenter;
    float cachedRadiusSqr = 0;
    std::int32_t checkFrameCountdown = 0;
};

// Ends the bullets that have flown far beyond the field.
class BulletAirwallSystem : public CircleAirwallSystem, public IBulletRuntimePreCollisionProcessor {
public:
    bool projectileOnly = true;

    std::int32_t RecycledCount() const { return recycledCount; }
    bool ShouldProcess(float /*deltaTime*/) override { return IsCheckDue(); }
    bool ShouldRecycle(BulletRuntime& bullet) override;

    void OnEnable() override;
    void OnDisable() override;

private:
    std::int32_t recycledCount = 0;
};

// Removes the seeds and fruits that lie far beyond the field.
class SeedAirwallSystem : public CircleAirwallSystem {
public:
    SeedAirwallSystem() { checkFrameInterval = 10; }

    std::int32_t DestroyedCount() const { return destroyedCount; }
    void ProcessSeedAirwall();

    void OnLateUpdate() override;

private:
    std::vector<SeedHandle> scanHandles;
    std::int32_t destroyedCount = 0;
};

}  // namespace game

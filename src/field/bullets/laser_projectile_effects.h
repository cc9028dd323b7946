#pragma once

#include "field/bullets/bullet_effect_pool.h"

namespace game {

class SessionScreenBoundsCache;

// The beam of the blood laser: it bounces off the edges of the view and off enemies.
class BloodLaserProjectileEffect final : public PooledBulletEffect {
public:
    // UNBUILT: must keep its numbers, draw the trail and bounce.
    static std::shared_ptr<BloodLaserProjectileEffect> Rent(
        BulletEffectPool<BloodLaserProjectileEffect>& pool, std::shared_ptr<SessionScreenBoundsCache>,
        SceneObject* /*trailTemplate*/, std::int32_t /*bounceCount*/, float /*preserveChancePercent*/) {
        return pool.Rent();
    }
    // UNBUILT: must measure the way to the edge of the view.
    static bool TryResolveDistanceToScreenEdge(SessionScreenBoundsCache&, Vector2 /*origin*/,
                                               Vector2 /*direction*/, float& /*distance*/) {
        return false;
    }

private:
    void Reset() override {}
};

}  // namespace game

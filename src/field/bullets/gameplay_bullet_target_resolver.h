#pragma once

#include "field/bullets/bullet_world_ports.h"

namespace game {

// Knows the sides of the game: which unit stands behind a collider, and whom a bullet may hurt or chase.
class GameplayBulletTargetResolver final : public IBulletTargetResolver {
public:
    // Nothing is kept within a batch: finding a unit's components is as cheap as looking them up in a cache.
    void BeginBatch() override {}
    void EndBatch() override {}
    bool IsAliveObject(const SceneObject* targetObject) const override;
    bool HasPotentialTarget(const BulletRuntime& bullet) const override;
    LayerMask ResolveCollisionMask(UnitStandPoint standPoint) const override;
    LayerMask ResolveRetargetMask(UnitStandPoint standPoint) const override;
    bool TryResolveTarget(LightCollider2D* collider, BulletResolvedTarget& target) override;
    bool CanDamageTarget(const BulletRuntime& bullet, const BulletResolvedTarget& target) const override;
    void AddIgnoreTarget(BulletRuntime& bullet, SceneObject* targetObject) const override;
    void OnBulletRetargeted(BulletRuntime&) override {}
    void Dispose() override {}
};

}  // namespace game

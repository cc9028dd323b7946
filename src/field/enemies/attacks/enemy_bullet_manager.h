#pragma once

#include "core/scene/singleton.h"
#include "field/bullets/bullet_info.h"
#include "field/bullets/bullet_runtime_effect.h"

#include <optional>

namespace engine {
class Sprite;
}

namespace game {

// Rides on an enemy's bullet, and stops the automatic attacks of the tower that it hits for some seconds.
class EnemyDisableProjectileEffect : public IBulletRuntimeEffect {
public:
    explicit EnemyDisableProjectileEffect(float duration) : duration_(duration) {}
    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;

private:
    float duration_;
};

// Fires the bullets of enemies.
class EnemyBulletManager : public Singleton<EnemyBulletManager> {
public:
    // Without a direction the bullet flies at its target, or to the right.
    void SpawnBullet(SceneObject* prefab, Vector3 position, BulletInfo info, SceneObject* target,
                     std::optional<Vector2> direction = {}, Sprite* sprite = nullptr,
                     float disableDuration = 0);

    // Once a fight is won, the last enemy's arrow must not take a unit, or the dragon, from the player.
    static void EndBulletsInFlight();
};

}  // namespace game

#pragma once

#include "core/scene/singleton.h"
#include "field/bullets/bullet_info.h"
#include "field/bullets/bullet_runtime_effect.h"

#include <optional>

namespace engine {
class Sprite;
}

namespace game {

enum class LevelState : std::int32_t;

// Rides on an enemy's bullet, and stops the automatic attacks of the tower that it hits for some seconds.
class EnemyDisableProjectileEffect : public IBulletRuntimeEffect {
public:
    explicit EnemyDisableProjectileEffect(float duration) : duration_(duration) {}
    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;

private:
    float duration_;
};

// Fires the bullets of enemies, and takes those away that are still on their way when a fight ends.
class EnemyBulletManager : public Singleton<EnemyBulletManager> {
public:
    // Without a direction the bullet flies at its target, or to the right.
    void SpawnBullet(SceneObject* prefab, Vector3 position, BulletInfo info, SceneObject* target,
                     std::optional<Vector2> direction = {}, Sprite* sprite = nullptr,
                     float disableDuration = 0);

    void OnEnable() override;
    void OnDisable() override;

private:
    void HandleLevelState(LevelState state);
};

}  // namespace game

#pragma once

#include "core/scene/singleton.h"
#include "field/bullets/bullet_info.h"

#include <optional>

namespace engine {
class Sprite;
}

namespace game {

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

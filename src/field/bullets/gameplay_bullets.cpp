/*
 * Joins the bullet world to its resolver, its sinks and the physics queries, and disposes of the
 * collision backend before the world.
 */
#include "field/bullets/gameplay_bullets.h"

#include "field/physics2d/light_physics_system.h"

namespace game {

GameplayBullets::GameplayBullets(LightPhysicsSystem& physics, std::int32_t maxSnapshotsPerBullet)
    : world_(&targetResolver_, &hitSink_, visualSink_, &physics.Queries()),
      collisionBackend_(&physics, maxSnapshotsPerBullet) {}

void GameplayBullets::Dispose() {
    collisionBackend_.Dispose();
    world_.Dispose();
}

}  // namespace game

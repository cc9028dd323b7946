#pragma once

#include "field/bullets/bullet_collision_backend_light_physics.h"
#include "field/bullets/bullet_render_backend_batched_mesh.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/gameplay_bullet_hit_sink.h"
#include "field/bullets/gameplay_bullet_target_resolver.h"
#include "field/bullets/gameplay_bullet_visual_sink.h"

namespace game {

// The bullet world of a gameplay scene, with all that it needs to hit, hurt and be seen.
class GameplayBullets {
public:
    GameplayBullets(LightPhysicsSystem& physics, std::int32_t maxSnapshotsPerBullet);

    BulletWorld& World() { return world_; }
    IBulletCollisionBackend& CollisionBackend() { return collisionBackend_; }
    // Until then no hit rule runs.
    void Bind(CombatHostServicesPtr services) { hitSink_.BindServices(std::move(services)); }
    void Dispose();

private:
    BulletRenderBackend_BatchedMesh renderBackend_;
    GameplayBulletTargetResolver targetResolver_;
    GameplayBulletHitSink hitSink_;
    GameplayBulletVisualSink visualSink_{renderBackend_};
    BulletWorld world_;
    BulletCollisionBackend_LightPhysics collisionBackend_;
};

}  // namespace game

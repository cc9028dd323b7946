/*
 * Lets only active bullets with a sprite to draw into the render backend, and sends impacts and
 * area pulses to the shared effect manager.
 */
#include "field/bullets/gameplay_bullet_visual_sink.h"

#include "field/bullets/bullet_effect_manager.h"
#include "field/bullets/bullet_runtime.h"

namespace game {

bool GameplayBulletVisualSink::ShouldRenderBullet(const BulletRuntime& bullet) {
    return bullet.Active && bullet.Visual.RenderKind == BulletRenderKind::Sprite && bullet.Visual.Sprite;
}

void GameplayBulletVisualSink::RegisterBullet(BulletRuntime& bullet) {
    // SyncBullet and RecycleBullet don't repeat this check, so the backend can be told of a bullet
    // it was never given.
    if (ShouldRenderBullet(bullet)) renderBackend_.RegisterBullet(bullet);
}

void GameplayBulletVisualSink::PlayImpact(BulletRuntime& bullet, const BulletHitContext& hit) {
    BulletEffectManager::Instance()->PlayImpact(bullet, hit);
}

void GameplayBulletVisualSink::PlayAreaPulse(BulletRuntime& bullet) {
    BulletEffectManager::Instance()->PlayAreaPulse(bullet);
}

}  // namespace game

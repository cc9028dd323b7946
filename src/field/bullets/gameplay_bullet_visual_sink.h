/*
 * Stands between the bullet world and a render backend, and passes counts, syncing, recycling and
 * drawing straight on. Registration alone is filtered, by ShouldRenderBullet.
 */
#pragma once

#include "field/bullets/bullet_world_ports.h"

namespace game {

// Hands the drawing of bullets to a render backend, and their impacts and pulses to the BulletEffectManager.
class GameplayBulletVisualSink final : public IBulletVisualSink {
public:
    explicit GameplayBulletVisualSink(IBulletRenderBackend& renderBackend) : renderBackend_(renderBackend) {}

    static bool ShouldRenderBullet(const BulletRuntime& bullet);

    bool HasTransientVisuals() const override { return renderBackend_.HasTransientVisuals(); }
    std::int32_t VisibleRenderCount() const override { return renderBackend_.VisibleRenderCount(); }
    std::int32_t FadingRenderCount() const override { return renderBackend_.FadingRenderCount(); }
    void RegisterBullet(BulletRuntime& bullet) override;
    void RecycleBullet(BulletRuntime& bullet) override { renderBackend_.NotifyBulletRecycled(bullet); }
    void SyncBullet(BulletRuntime& bullet) override { renderBackend_.SyncBullet(bullet); }
    void Render() override { renderBackend_.Render(); }
    void PlayImpact(BulletRuntime& bullet, const BulletHitContext& hit) override;
    void PlayAreaPulse(BulletRuntime& bullet) override;
    void Dispose() override { renderBackend_.Dispose(); }

private:
    // Held by reference and not owned, so the backend must outlive the sink; GameplayBullets sees
    // to this by declaring its backend first. Dispose is still passed on to it.
    IBulletRenderBackend& renderBackend_;
};

}  // namespace game

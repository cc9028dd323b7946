#pragma once

#include "field/bullets/bullet_world_ports.h"

namespace game {

class BulletRenderBatch;

// Draws bullets without a scene object each: one batch for each sprite, material, layer, order and depth,
// lower bullets over higher ones. Batches that share a texture join into one draw call. A bullet whose life
// runs out leaves a copy that shrinks away.
class BulletRenderBackend_BatchedMesh final : public IBulletRenderBackend {
public:
    BulletRenderBackend_BatchedMesh();
    ~BulletRenderBackend_BatchedMesh() override;

    bool HasTransientVisuals() const override { return fadingRenderCount_ > 0; }
    std::int32_t VisibleRenderCount() const override { return activeRenderCount_; }
    std::int32_t FadingRenderCount() const override { return fadingRenderCount_; }
    void RegisterBullet(BulletRuntime& bullet) override;
    void SyncBullet(BulletRuntime& bullet) override;
    void Render() override;
    void NotifyBulletRecycled(BulletRuntime& bullet) override;
    void Dispose() override;

    std::int32_t BatchCount() const { return static_cast<std::int32_t>(batches_.size()); }
    // What the last Render left after culling.
    std::int32_t PreparedInstanceCount() const { return preparedInstanceCount_; }

private:
    std::int32_t FindOrMakeBatch(const BulletRuntime& bullet);
    // Null for a bullet that isn't registered, and once the batch's scene is gone.
    BulletRenderBatch* BatchOf(const BulletRuntime& bullet) const;

    Ref<SceneObject> backendRoot_;
    std::vector<Ref<BulletRenderBatch>> batches_;
    std::int32_t activeRenderCount_ = 0, fadingRenderCount_ = 0, syncedRenderCount_ = 0,
                 preparedInstanceCount_ = 0;
};

// Draws nothing.
class BulletRenderBackend_Null final : public IBulletRenderBackend {
public:
    bool HasTransientVisuals() const override { return false; }
    std::int32_t VisibleRenderCount() const override { return 0; }
    std::int32_t FadingRenderCount() const override { return 0; }
    void RegisterBullet(BulletRuntime&) override {}
    void SyncBullet(BulletRuntime&) override {}
    void Render() override {}
    void NotifyBulletRecycled(BulletRuntime&) override {}
};

}  // namespace game
